/*
 * Reads the comments of a Twitch channel over its IRC chat, without an account. read_twitch_chat
 * turns the setting into a channel name and connects again after each break; follow_channel holds
 * one connection, cuts what arrives into lines, answers pings and passes comments to the feed.
 * Nothing is read once the feed is over.
 */
#include <algorithm>
#include <array>
#include <chrono>

#include "base/strings.h"
#include "base/text.h"
#include "data/chat_readers.h"
#include "platform/sockets.h"

namespace zuno {

namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

constexpr size_t longest_line = 16 << 10;  // twice what the service sends
// The server asks for a sign of life every five minutes: when it has not, the line is dead.
constexpr auto longest_silence = 6min;

std::string login(std::string_view channel) {
  // A number from 10000 to 89999, taken from the clock so that readers are unlikely to share a
  // name. The tags are asked for because they carry the display name.
  const auto number = Clock::now().time_since_epoch().count() / 1000 % 80000 + 10000;
  return fmt::format("CAP REQ :twitch.tv/tags\r\nPASS QUOKKABLUE\r\nNICK justinfan{}\r\nJOIN #{}\r\n", number, channel);
}

// Reads comments until the line breaks; without an error once the feed is over.
Result<> follow_channel(const ChatServers& servers, const ChatFeed& feed, const std::string& channel) {
  const ConnectionPtr connection = TRY(connect_tcp(servers.twitch, servers.twitch_port, 10s));
  TRY(connection->write_all(login(channel), 10s));
  feed.set_status(fmt::format("Twitch #{}: connected", channel));

  std::string received;
  std::array<uint8_t, 8192> room;
  bool too_long = false;  // what still comes of such a line is left out
  auto heard = Clock::now();
  while (!feed.is_over()) {
    // The short wait is there to look at feed.is_over() twice a second, even in a silent chat.
    const ReadOutcome read = TRY(connection->read(room, 500ms));
    if (read.state == ReadState::Ended) return fail("disconnected");
    if (read.state == ReadState::TimedOut) {
      if (Clock::now() - heard > longest_silence) return fail("no answer");
      continue;
    }
    heard = Clock::now();
    received.append(reinterpret_cast<const char*>(room.data()), read.size);
    size_t start = 0;
    for (size_t end; (end = received.find('\n', start)) != std::string::npos; start = end + 1) {
      const std::string_view line = std::string_view(received).substr(start, end - start);
      // This is the end of a line whose beginning was thrown away; the next one is whole again.
      if (std::exchange(too_long, false)) continue;
      if (line.starts_with("PING")) {
        const std::string_view rest = line.substr(4);
        // The PING's own words go back without the line end. With nothing after PING, npos + 1 is
        // 0 and the answer is a bare PONG.
        const size_t length = rest.find_last_not_of(" \r") + 1;
        TRY(connection->write_all(fmt::format("PONG{}\r\n", rest.substr(0, length)), 10s));
      } else if (const auto comment = read_twitch_line(line)) {
        feed.add(comment->first, comment->second);
      }
    }
    // What is left is the start of a line that the next read continues. `line` points into this
    // text, so it is cut after the loop.
    received.erase(0, start);
    if (received.size() > longest_line) {
      received.clear();
      too_long = true;
    }
  }
  return {};
}

}  // namespace

std::optional<std::string> twitch_channel(std::string_view text) {
  std::string name = lower_ascii(trimmed(text));
  constexpr std::string_view site = "twitch.tv/";
  if (const size_t start = name.find(site); start != name.npos) {
    name.erase(0, start + site.size());
    // Pages of a channel other than its own: "popout/name/chat".
    for (const std::string_view part : {"popout/", "moderator/", "embed/"}) {
      if (name.starts_with(part)) name.erase(0, part.size());
    }
    // Without such a character the cut is at the end, as erase would throw for npos.
    name.erase(std::min(name.find_first_of("/?#"), name.size()));
  }
  // "#name" becomes "name"; a text of nothing but '#' becomes empty and is refused below.
  name.erase(0, name.find_first_not_of('#'));
  // Anything else could begin a command of its own.
  if (name.empty() || name.find_first_not_of("abcdefghijklmnopqrstuvwxyz0123456789_") != name.npos) return std::nullopt;
  return name;
}

// Takes "@tags :nick!user@host PRIVMSG #channel :text" apart into author and text; the tags may be
// missing. Other kinds of message give nullopt.
std::optional<std::pair<std::string, std::string>> read_twitch_line(std::string_view line) {
  while (!line.empty() && (line.back() == '\r' || line.back() == ' ')) line.remove_suffix(1);
  std::string_view tags;
  if (line.starts_with('@')) {
    const size_t end = line.find(' ');
    if (end == std::string_view::npos) return std::nullopt;
    tags = line.substr(1, end - 1);
    line.remove_prefix(end + 1);
  }
  const size_t end = line.find(' ');
  if (!line.starts_with(':') || end == std::string_view::npos) return std::nullopt;
  const std::string_view sender = line.substr(1, end - 1), message = line.substr(end + 1);
  // The first " :" begins the text, so colons further on belong to the comment.
  const size_t start = message.find(" :");
  if (!message.starts_with("PRIVMSG ") || start == std::string_view::npos) return std::nullopt;

  std::string author(sender.substr(0, sender.find('!')));
  constexpr std::string_view name_tag = "display-name=";
  while (!tags.empty()) {
    const std::string_view tag = tags.substr(0, tags.find(';'));
    if (tag.starts_with(name_tag)) {
      // An empty display name leaves the nick from before the '!' as the author.
      if (tag.size() > name_tag.size()) author = tag.substr(name_tag.size());
      break;
    }
    // From "a=1;display-name=Ann" this takes 4 characters, the tag and its semicolon; the last tag
    // has none, hence the limit.
    tags.remove_prefix(std::min(tag.size() + 1, tags.size()));
  }
  std::string_view text = message.substr(start + 2);
  constexpr std::string_view action = "\x01" "ACTION ";  // "/me waves"
  if (text.starts_with(action)) text.remove_prefix(action.size());
  if (text.ends_with('\x01')) text.remove_suffix(1);
  return std::pair(std::move(author), std::string(text));
}

void read_twitch_chat(const ChatServers& servers, const ChatFeed& feed, std::string_view text) {
  const auto channel = twitch_channel(text);
  if (!channel) return feed.set_status(tr("Twitch: not a channel name", "Twitch: không phải tên kênh"));
  do {
    if (const auto followed = follow_channel(servers, feed, *channel); !followed) {
      feed.set_status(fmt::format("Twitch: {} - retrying", followed.error().full()));
    }
  } while (feed.wait(5s));
}

}  // namespace zuno
