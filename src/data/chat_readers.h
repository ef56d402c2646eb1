#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "data/chat.h"

namespace zuno {

// Where the services are.
struct ChatServers {
  std::string youtube = "https://www.googleapis.com";
  std::string twitch = "irc.chat.twitch.tv";
  uint16_t twitch_port = 6667;
};

// The readers' threads: each follows one chat until its feed is over, whatever happens to the network.
void read_youtube_chat(const ChatServers& servers, const ChatFeed& feed, std::string_view address, std::string_view key);
void read_twitch_chat(const ChatServers& servers, const ChatFeed& feed, std::string_view channel);

// The 11 characters that name a video in whatever address the operator has copied.
std::optional<std::string> youtube_video_id(std::string_view address);
// Of "#Name", "name" or any address of the channel; none for what could be no channel.
std::optional<std::string> twitch_channel(std::string_view text);

// Author and text of a line that holds a comment.
std::optional<std::pair<std::string, std::string>> read_twitch_line(std::string_view line);

}  // namespace zuno
