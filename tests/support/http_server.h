#pragma once

#include <arpa/inet.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include <atomic>
#include <functional>
#include <string>
#include <thread>

namespace zuno {

// A web server on a free port of 127.0.0.1. `answer` gets the head of each request ("GET /path HTTP/1.1" and so on)
// and a place to write the whole answer to; the connection closes when it returns.
class HttpServer {
 public:
  using Writer = std::function<bool(const std::string&)>;

  explicit HttpServer(std::function<void(const std::string& head, const Writer& write)> answer)
      : answer_(std::move(answer)), listener_(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0)) {
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    socklen_t size = sizeof address;
    bind(listener_, reinterpret_cast<sockaddr*>(&address), size);
    listen(listener_, 16);
    getsockname(listener_, reinterpret_cast<sockaddr*>(&address), &size);
    port_ = ntohs(address.sin_port);
    thread_ = std::thread([this] { serve(); });
  }
  ~HttpServer() {
    stop_ = true;
    thread_.join();
    close(listener_);
  }

  std::string address(const std::string& path) const {
    return "http://127.0.0.1:" + std::to_string(port_) + path;
  }
  static std::string page(const std::string& body, const std::string& extra_head = {}) {
    return "HTTP/1.1 200 OK\r\n" + extra_head + "Content-Length: " + std::to_string(body.size()) +
           "\r\nConnection: close\r\n\r\n" + body;
  }

 private:
  void serve() {
    while (!stop_) {
      pollfd waiting{listener_, POLLIN, 0};
      if (poll(&waiting, 1, 50) <= 0) continue;
      const int client = accept4(listener_, nullptr, nullptr, SOCK_CLOEXEC);
      if (client < 0) continue;
      std::string head;
      char data[4096];
      while (head.find("\r\n\r\n") == std::string::npos) {
        const ssize_t count = recv(client, data, sizeof data, 0);
        if (count <= 0) break;
        head.append(data, size_t(count));
      }
      // On a busy machine a caller may have given up before it has asked.
      if (!head.empty()) answer_(head, [&](const std::string& bytes) {
        return !stop_ && send(client, bytes.data(), bytes.size(), MSG_NOSIGNAL) == ssize_t(bytes.size());
      });
      close(client);
    }
  }

  std::function<void(const std::string&, const Writer&)> answer_;
  int listener_;
  int port_ = 0;
  std::atomic<bool> stop_ = false;
  std::thread thread_;
};

}  // namespace zuno
