#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

namespace zuno {

// The wire between the program and its own pages: calls with one answer each, and events. Pages from elsewhere
// have no access to it, also when they stand in a frame of one of our pages.

// Answers one call, from any thread. Only the first answer counts; letting go of the last copy without an
// answer tells the page that the command failed.
class PageReply {
 public:
  using Send = std::function<void(bool ok, std::string json_or_text, std::vector<uint8_t> bytes, bool is_bytes)>;
  explicit PageReply(std::string command, Send send);

  void json(std::string text) const;  // a JSON text
  void bytes(std::vector<uint8_t> data) const;
  void error(std::string text) const;

 private:
  struct State;
  std::shared_ptr<State> state_;
};

struct PageCall {
  std::string window;  // label of the window that the calling page stands in
  std::string command;
  std::variant<std::string, std::vector<uint8_t>> payload;  // JSON text of the arguments, or bytes
  std::map<std::string, std::string, std::less<>> headers;  // of a call with bytes; lower-case names
  PageReply reply;
};

// Takes every call, in the order each page made them, on the bridge's own thread: it must not wait there.
void set_page_call_handler(std::function<void(PageCall)> handler);
// Told after the last call of a page that has gone, or that begins anew. The same thread.
void set_page_end_handler(std::function<void(const std::string& window)> handler);

// Any thread; never waits. An empty window means all. Events for a page that has not loaded yet are dropped.
void send_page_event(std::string window, std::string event, std::string json);

}  // namespace zuno
