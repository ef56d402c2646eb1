/*
 * Keeps the newest viewer comments and the last status of each source, and tells the main window
 * about changes. All of it lies in one Chat behind a lock. A feed carries the generation it was
 * made with, and what it brings counts only while that is still the current one; end_chat_feeds
 * raises the number and so silences all older feeds at once. Events are sent after the lock is
 * released, from copies made under it.
 */
#include "data/chat.h"

#include <algorithm>
#include <atomic>
#include <deque>
#include <thread>

#include "base/guarded.h"
#include "base/json.h"
#include "base/strings.h"
#include "state/events.h"

namespace zuno {

namespace {

constexpr size_t most_messages = 300;

struct Chat {
  uint64_t last_id = 0;
  std::deque<ChatMessage> messages;
  ChatStatus status;
};

// Never destroyed, so threads that still run while the program ends can go on using it.
Guarded<Chat>& chat() {
  static auto& all = *new Guarded<Chat>;
  return all;
}

// Changed under the lock of the chat only.
std::atomic<uint64_t> generation{0};

// One line of at most `length` characters. Control characters would be boxes on air.
std::string one_line(std::string_view text, size_t length) {
  std::string line = valid_utf8(text);
  for (char& c : line) {
    if (static_cast<unsigned char>(c) < 0x20 || c == 0x7f) c = ' ';
  }
  line = std::string(trimmed(line));
  size_t end = 0;
  for (size_t count = 0; end < line.size(); ++end) {
    // Only bytes that begin a UTF-8 character are counted, and the loop stops at the first one too
    // many. The cut therefore never splits a character.
    if ((line[end] & 0xc0) != 0x80 && ++count > length) break;
  }
  line.resize(end);
  return line;
}

void add_message(std::string_view source, std::string_view author, std::string_view text, std::optional<uint64_t> feed) {
  ChatMessage message{0, std::string(source), one_line(author, 60), one_line(text, 400)};
  {
    auto all = chat().lock();
    // Checked under the lock that end_chat_feeds takes to raise the number: once that has
    // returned, no late comment of an old feed gets in.
    if (feed && *feed != generation) return;
    // Counted before the empty ones are dropped, so ids rise but may have gaps.
    message.id = ++all->last_id;
    if (message.text.empty()) return;
    all->messages.push_back(message);
    if (all->messages.size() > most_messages) all->messages.pop_front();
  }
  std::string event = "{\"id\":" + std::to_string(message.id);
  for (const auto& [name, value] : {std::pair("source", &message.source), {"author", &message.author}, {"text", &message.text}}) {
    event += std::string(",\"") + name + "\":";
    append_json_string(event, *value);
  }
  emit_event("main", "social", event + "}");
}

void emit_status(const ChatStatus& status, uint64_t number) {
  Json::Array pairs;
  for (const auto& [source, text] : status) pairs.push_back(Json::Array{source, text});
  emit_state("main", "social-status", number, Json(std::move(pairs)).dump());
}

}  // namespace

void add_social_message(std::string_view source, std::string_view author, std::string_view text) {
  add_message(source, author, text, std::nullopt);
}

std::vector<ChatMessage> chat_messages() {
  auto all = chat().lock();
  return {all->messages.begin(), all->messages.end()};
}

std::optional<ChatMessage> find_chat_message(uint64_t id) {
  auto all = chat().lock();
  const auto found = std::ranges::find(all->messages, id, &ChatMessage::id);
  return found == all->messages.end() ? std::nullopt : std::optional(*found);
}

ChatStatus chat_status() { return chat().lock()->status; }

bool ChatFeed::is_over() const { return generation_ != generation; }

bool ChatFeed::wait(std::chrono::milliseconds time) const {
  // Sleeps in steps of 100 ms, so a long wait still notices the end of its feed soon.
  const auto end = std::chrono::steady_clock::now() + time;
  while (!is_over() && std::chrono::steady_clock::now() < end) std::this_thread::sleep_for(std::chrono::milliseconds(100));
  return !is_over();
}

void ChatFeed::add(std::string_view author, std::string_view text) const { add_message(source_, author, text, generation_); }

void ChatFeed::set_status(std::string_view text) const {
  ChatStatus status;
  uint64_t number = 0;
  {
    auto all = chat().lock();
    if (is_over()) return;
    const std::string key = lower_ascii(source_);
    // One entry for each source: the old one goes and the new one is put last.
    std::erase_if(all->status, [&key](const auto& each) { return each.first == key; });
    all->status.emplace_back(key, text);
    status = all->status;
    number = next_state_number();
  }
  emit_status(status, number);
}

uint64_t end_chat_feeds() {
  uint64_t next = 0, number = 0;
  {
    auto all = chat().lock();
    // The comments stay; only the status is cleared. Feeds made with the returned number are the
    // ones that count from here on.
    next = ++generation;
    all->status.clear();
    number = next_state_number();
  }
  emit_status({}, number);
  return next;
}

}  // namespace zuno
