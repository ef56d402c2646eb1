#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace zuno {

// The comments that viewers write in live chats: the newest 300, kept in memory only. Any thread may call these.

struct ChatMessage {
  uint64_t id = 0;
  std::string source;  // "YouTube", "Twitch"
  std::string author, text;  // at most 60 and 400 characters, in one line
};

// Which service said what last about its connection: {"twitch", "Twitch #name: connected"}.
using ChatStatus = std::vector<std::pair<std::string, std::string>>;

// Puts a comment behind the others and shows it in the console; an empty one is dropped.
void add_social_message(std::string_view source, std::string_view author, std::string_view text);

std::vector<ChatMessage> chat_messages();
std::optional<ChatMessage> find_chat_message(uint64_t id);
ChatStatus chat_status();

// What one reader brings in. When the readers are started anew, the old ones may still be waiting for an answer: from
// then on nothing of theirs counts any more.
class ChatFeed {
 public:
  ChatFeed(uint64_t generation, std::string source) : generation_(generation), source_(std::move(source)) {}

  bool is_over() const;
  // Waits that long; false as soon as the feed is over.
  bool wait(std::chrono::milliseconds time) const;
  void add(std::string_view author, std::string_view text) const;
  void set_status(std::string_view text) const;

 private:
  uint64_t generation_;
  std::string source_;
};

// Ends all feeds there are and forgets what they said about themselves. The number is that of the next ones.
uint64_t end_chat_feeds();

}  // namespace zuno
