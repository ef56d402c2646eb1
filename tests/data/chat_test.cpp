/*
 * Checks how chat comments are cleaned, limited and read, from what people paste as a channel or
 * video up to two readers that talk to local servers. The messages are one list for the whole
 * process, so tests take the id of a mark first and look only at what came after it. Each reader
 * runs in a thread of its own and stops when end_chat_feeds() ends its feed, which must happen
 * before the join.
 */
#include "data/chat.h"

#include <fmt/format.h>
#include <gmock/gmock.h>

#include <thread>

#include "data/chat_readers.h"
#include "platform/sockets.h"
#include "support/http_server.h"

namespace zuno {

namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::HasSubstr;

// Asks every 20 ms for about 20 seconds and once more at the end, so the condition has to stay
// true once it has been.
template <class Reached>
bool eventually(Reached reached) {
  for (int i = 0; i < 1000 && !reached(); ++i) std::this_thread::sleep_for(20ms);
  return reached();
}

// The texts that came after the message with this id.
std::vector<std::string> texts_after(uint64_t id) {
  std::vector<std::string> texts;
  for (const ChatMessage& each : chat_messages()) {
    if (each.id > id) texts.push_back(each.author + ": " + each.text);
  }
  return texts;
}

// The mark makes sure that the list is not empty, so back() is valid.
uint64_t newest_id() {
  add_social_message("Test", "mark", "mark");
  return chat_messages().back().id;
}

bool status_has(std::string_view text) {
  const ChatStatus status = chat_status();
  return !status.empty() && status.back().second.contains(text);
}

TEST(Chat, KeepsTheNewestCommentsInOneLineEach) {
  const uint64_t before = newest_id();
  // The first comment has nothing left once control characters and blanks are gone, and is
  // dropped. The name of 61 letters is cut to 60, and the line break becomes two blanks, one for
  // each character. The 401 emoji of four bytes each lose one: the limit of 400 counts characters,
  // not bytes.
  add_social_message("Test", " An\n", "\x01 \t");
  add_social_message("Test", std::string(61, 'a'), "one\r\ntwo");
  std::string fires;
  for (int i = 0; i < 401; ++i) fires += "🔥";
  add_social_message("Test", "b", fires);
  EXPECT_THAT(texts_after(before), ElementsAre(std::string(60, 'a') + ": one  two", "b: " + fires.substr(4)));
  EXPECT_EQ(chat_messages().back().id, before + 3);
  // 310 more push the mark out of a list that holds 300.
  for (int i = 0; i < 310; ++i) add_social_message("Test", "c", "many");
  EXPECT_EQ(chat_messages().size(), 300u);
  EXPECT_FALSE(find_chat_message(before));
}

TEST(Chat, FindsChannelsAndVideosInWhatPeopleCopy) {
  for (const char* text : {" #Zuno_TV ", "https://www.twitch.tv/zuno_tv", "twitch.tv/Zuno_TV", "https://m.twitch.tv/zuno_tv/",
                           "https://www.twitch.tv/popout/zuno_tv/chat?popout=", "https://www.twitch.tv/popout/moderator/zuno_tv/chat",
                           "https://twitch.tv/zuno_tv?sr=a"}) {
    EXPECT_EQ(twitch_channel(text), "zuno_tv") << text;
  }
  // The name becomes part of a JOIN line, where a line break would begin another command and a
  // comma another channel.
  for (const char* text : {"a\r\nQUIT", "a b", "a,b", "#", "https://twitch.tv/", "https://youtu.be/x"}) EXPECT_FALSE(twitch_channel(text)) << text;
  for (const char* text : {"https://www.youtube.com/watch?v=abc-DEF_123&t=5", "https://youtu.be/abc-DEF_123?si=x",
                           "https://www.youtube.com/live/abc-DEF_123/", " abc-DEF_123 "}) {
    EXPECT_EQ(youtube_video_id(text), "abc-DEF_123") << text;
  }
  for (const char* text : {"abc-DEF_12", "abc.DEF_123", "", "https://youtu.be/"}) EXPECT_FALSE(youtube_video_id(text)) << text;
}

TEST(Chat, ReadsTheLinesOfTwitch) {
  // The display name wins over the nick unless it is blank. Only the first colon after the channel
  // begins the text, so the smiley survives. The literal with ACTION is split because the hex
  // escape would take its first two letters as digits.
  const std::pair<const char*, const char*> cases[] = {
      {":an!an@host PRIVMSG #zuno :hello :) \r", "an: hello :)"},
      {"@badge=1;display-name=An;x=y :an!an@host PRIVMSG #zuno :hi", "An: hi"},
      {"@display-name= :an!an@host PRIVMSG #zuno :hi", "an: hi"},
      {":an!an@host PRIVMSG #zuno :\x01" "ACTION waves\x01", "an: waves"},
      {":an!an@host PRIVMSG #zuno", "nothing"},
      {":an!an@host JOIN #zuno :hi", "nothing"},
      {"@display-name=An", "nothing"},
      {"", "nothing"},
  };
  for (const auto& [line, expected] : cases) {
    const auto comment = read_twitch_line(line);
    EXPECT_EQ(comment ? comment->first + ": " + comment->second : "nothing", expected) << line;
  }
}

TEST(Chat, FollowsATwitchChannelUntilAnotherIsChosen) {
  ListenerPtr listener = *listen_tcp("127.0.0.1", 0);
  const uint64_t before = newest_id();
  const ChatFeed feed(end_chat_feeds(), "Twitch");
  std::thread reader([&] { read_twitch_chat({"", "127.0.0.1", listener->port()}, feed, "Zuno"); });
  const ConnectionPtr server = *listener->accept(20s);
  std::string heard;
  const auto hears = [&](std::string_view text) {
    return eventually([&] {
      std::array<uint8_t, 500> room;
      if (const auto read = server->read(room, 20ms); read && read->state == ReadState::Data) heard.append(room.begin(), room.begin() + static_cast<ptrdiff_t>(read->size));
      return heard.contains(text);
    });
  };
  EXPECT_TRUE(hears("JOIN #zuno\r\n"));
  EXPECT_TRUE(eventually([] { return status_has("Twitch #zuno: connected"); }));
  const std::string beginning = ":an!a@h PRIVMSG #zuno :";
  // Four things in one write: a PING to answer, a line far too long that must be skipped without
  // losing the next, a whole comment, and the beginning of one. Its rest follows after a pause, so
  // the reader has to keep the half line.
  ASSERT_TRUE(server->write_all("PING :there\r\n" + beginning + std::string(40000, 'x') + "\r\n" + beginning + "one\r\n:an!a@h PRIV", 5s));
  EXPECT_TRUE(hears("PONG :there\r\n"));
  EXPECT_TRUE(eventually([&] { return !texts_after(before).empty(); }));
  std::this_thread::sleep_for(700ms);  // longer than one wait for data
  ASSERT_TRUE(server->write_all("MSG #zuno :two\r\n", 5s));
  EXPECT_TRUE(eventually([&] { return texts_after(before).size() == 2; }));
  EXPECT_THAT(texts_after(before), ElementsAre("an: one", "an: two"));

  // The feed has ended, so what a slow reader still adds or reports through it goes nowhere.
  end_chat_feeds();
  feed.add("an", "too late");
  feed.set_status("too late");
  reader.join();
  EXPECT_EQ(texts_after(before).size(), 2u);
  EXPECT_TRUE(chat_status().empty());
}

TEST(Chat, FollowsAYouTubeChatAndSaysWhatIsWrong) {
  std::string asked;
  bool refuse = false;
  HttpServer server([&](const std::string& head, const HttpServer::Writer& write) {
    asked += head.substr(0, head.find('\r')) + "\n";
    if (refuse) return void(write("HTTP/1.1 403 Forbidden\r\nContent-Length: 0\r\nConnection: close\r\n\r\n"));
    if (head.contains("/videos?")) {
      return void(write(HttpServer::page(R"({"items":[{"liveStreamingDetails":{"activeLiveChatId":"a&b"}}]})")));
    }
    std::string items;
    for (int i = 0; i < 25; ++i) {
      items += fmt::format(R"({}{{"snippet":{{"displayMessage":"{}"}},"authorDetails":{{"displayName":"An"}}}})", i ? "," : "", i);
    }
    // The first page of comments is the last good answer; the request after it gets the 403. Of
    // its 25 texts, 0 to 24, only the newest 20 are taken, so the first one shown is 5.
    refuse = true;
    write(HttpServer::page(R"({"nextPageToken":"p=1","pollingIntervalMillis":1,"items":[{"snippet":{}},)" + items + "]}"));
  });
  const uint64_t before = newest_id();
  const ChatFeed feed(end_chat_feeds(), "YouTube");
  std::thread reader([&] { read_youtube_chat({server.address(""), "", 0}, feed, "youtu.be/abc-DEF_123", "secret&key"); });
  EXPECT_TRUE(eventually([] { return status_has("HTTP 403 (API key / quota?)"); }));
  end_chat_feeds();
  reader.join();
  const auto texts = texts_after(before);
  ASSERT_EQ(texts.size(), 20u);
  EXPECT_EQ(texts.front(), "An: 5");
  EXPECT_THAT(asked, HasSubstr("id=abc-DEF_123&key=secret%26key "));
  EXPECT_THAT(asked, HasSubstr("liveChatId=a%26b&part=snippet,authorDetails&maxResults=200&key=secret%26key&pageToken=p%3D1 "));
}

}  // namespace
}  // namespace zuno
