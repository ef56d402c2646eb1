#pragma once

#include <chrono>
#include <functional>
#include <memory>
#include <string>
#include <string_view>

#include "base/result.h"

namespace zuno {

// Fetches over http and https: through the system's proxy, with certificates checked, following redirects but never
// from https to http. Errors name the host and what went wrong, never the whole address, which may carry a secret.

// What the requests of one reader share: cookies (stream tokens) and open connections. For one thread at a time.
class HttpSession {
 public:
  // `stopped` is asked several times a second while a request runs; true ends it with an error.
  explicit HttpSession(std::function<bool()> stopped = {});
  ~HttpSession();
  HttpSession(HttpSession&&) noexcept;
  HttpSession& operator=(HttpSession&&) noexcept;

  struct Handles;
  Handles& handles() const { return *handles_; }

 private:
  std::unique_ptr<Handles> handles_;
};

struct HttpLimits {
  size_t bytes = 64 << 20;                      // a longer body is cut here, without an error
  std::chrono::milliseconds connect{5'000};     // from the name's look-up to the open connection
  std::chrono::milliseconds silence{10'000};    // without a byte; whole seconds
  std::chrono::milliseconds whole{0};           // for everything, redirects included; 0 = as long as data comes
  int redirects = 10;
  std::string range;                            // "500-999": only these bytes of the file
  bool direct = false;                          // past the system's proxy
  bool packed = false;                          // http_stream: the server may compress the answer
  // Which addresses may be asked, the targets of redirects included; empty: all.
  std::function<bool(const std::string& address)> may_ask;
};

struct WebAddress {
  std::string scheme, host;  // lower case
  bool names_user = false;   // "https://name@host/": what stands before the sign is no host
};
Result<WebAddress> read_web_address(const std::string& text);

struct HttpAnswer {
  int status = 0;       // also 404 and its like are answers, not errors
  std::string body;
  std::string address;  // the one that answered, after all redirects
  std::string content_type;
};

Result<HttpAnswer> http_get(HttpSession& session, const std::string& address, const HttpLimits& limits = {});

// Hands over each piece as it arrives, until the server ends the answer or `piece` says false. Nothing is handed over of
// an answer whose status is 400 or higher. The answer's body stays empty; `limits.bytes` does not count.
Result<HttpAnswer> http_stream(HttpSession& session, const std::string& address,
                               const std::function<bool(std::string_view)>& piece, const HttpLimits& limits = {});

}  // namespace zuno
