/*
 * Polls the live chat of a video and hands its comments to a ChatFeed. read_youtube_chat finds the
 * video id in the address and then runs follow_chat, which looks up the id of the chat once and
 * fetches page after page, passing on the token from the page before. A failed request ends
 * follow_chat; its error becomes the status of the feed, and after 15 seconds the chat is looked
 * up anew. This goes on until the feed is over.
 */
#include <algorithm>
#include <chrono>

#include "base/json.h"
#include "base/strings.h"
#include "base/text.h"
#include "data/chat_readers.h"
#include "platform/http.h"

namespace zuno {

namespace {

using namespace std::chrono_literals;
using std::chrono::milliseconds;

constexpr milliseconds longest_wait = 30s;

// Errors are for the operator and never hold the address, in which the key stands.
Result<Json> get_json(HttpSession& session, const std::string& url) {
  const auto answer = http_get(session, url, {.bytes = 8 << 20, .connect = 10s, .whole = 10s, .range = {}});
  if (!answer) return fail(fmt::format("network error ({})", answer.error().full()));
  if (answer->status >= 400) return fail(fmt::format("HTTP {} (API key / quota?)", answer->status));
  return parse_json(answer->body);
}

using Comments = std::vector<std::pair<std::string, std::string>>;

// An item without an author or a text is passed over, and a page without items gives an empty
// list, which follow_chat takes as a quiet chat.
Comments comments_of(const Json& page) {
  Comments found;
  const Json::Array* items = page["items"].as_array();
  if (!items) return found;
  for (const Json& item : *items) {
    const std::string* author = item["authorDetails"]["displayName"].as_text();
    const std::string* text = item["snippet"]["displayMessage"].as_text();
    if (author && text) found.emplace_back(*author, *text);
  }
  return found;
}

milliseconds wanted_interval(const Json& page) {
  const uint64_t* wanted = page["pollingIntervalMillis"].as_unsigned();
  // Limited before the conversion, so a huge number cannot overflow the signed milliseconds. 500
  // becomes 2 s, 7000 stays 7 s, 90000 becomes 30 s, and without a number it is 5 s.
  return wanted ? std::clamp<milliseconds>(milliseconds(std::min<uint64_t>(*wanted, 30'000)), 2s, longest_wait) : 5s;
}

// Follows the chat until something fails; without an error once the feed is over.
Result<> follow_chat(const ChatServers& servers, const ChatFeed& feed, const std::string& video, const std::string& key) {
  HttpSession session([&feed] { return feed.is_over(); });
  const Json details = TRY(get_json(session, fmt::format("{}/youtube/v3/videos?part=liveStreamingDetails&id={}&key={}",
                                                         servers.youtube, video, key)));
  const Json::Array* items = details["items"].as_array();
  // Points into `details`, which must stay alive through the loop below.
  const std::string* chat = items && !items->empty() ? items->front()["liveStreamingDetails"]["activeLiveChatId"].as_text() : nullptr;
  if (!chat) return fail("the video is not live (no live chat)");
  feed.set_status(fmt::format("YouTube {}: connected", video));

  std::string page_token;
  milliseconds wait = 0ms;
  for (bool is_first = true; !feed.is_over(); is_first = false) {
    std::string url = fmt::format("{}/youtube/v3/liveChat/messages?liveChatId={}&part=snippet,authorDetails&maxResults=200&key={}",
                                  servers.youtube, percent_encoded(*chat), key);
    if (!page_token.empty()) url += "&pageToken=" + percent_encoded(page_token);
    const Json page = TRY(get_json(session, url));
    Comments comments = comments_of(page);
    // The first page can bring a long past of the chat; its last 20 comments are enough.
    if (is_first && comments.size() > 20) comments.erase(comments.begin(), comments.end() - 20);
    for (const auto& [author, text] : comments) feed.add(author, text);
    page_token = page["nextPageToken"].text_or("");
    // A key is good for some two thousand questions a day: a quiet chat is asked less and less often.
    const milliseconds wanted = wanted_interval(page);
    // With a wanted interval of 5 s, quiet pages lead to waits of 5, 7.5, 11.25 s and so on up to
    // 30 s, and one comment brings it back to 5 s. The clamp needs `wanted` to be no more than
    // longest_wait, which wanted_interval ensures.
    wait = comments.empty() ? std::clamp(wait * 3 / 2, wanted, longest_wait) : wanted;
    feed.wait(wait);
  }
  return {};
}

}  // namespace

std::optional<std::string> youtube_video_id(std::string_view address) {
  address = trimmed(address);
  std::string_view id = address, ends = "";
  const auto after = [&](std::string_view mark, std::string_view stops) {
    const size_t at = address.find(mark);
    if (at == std::string_view::npos) return false;
    id = address.substr(at + mark.size());
    ends = stops;
    return true;
  };
  // The first mark that is found decides where the id starts and which characters end it. Without
  // a mark the whole text must be the id.
  after("v=", "#&") || after("youtu.be/", "&/?") || after("/live/", "&/?");
  if (!ends.empty()) id = id.substr(0, id.find_first_of(ends));
  // follow_chat puts the id into its requests without encoding it, so no other characters may
  // pass.
  const bool is_id = id.size() == 11 && std::ranges::all_of(id, [](char c) {
    return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') || c == '-' || c == '_';
  });
  return is_id ? std::optional(std::string(id)) : std::nullopt;
}

void read_youtube_chat(const ChatServers& servers, const ChatFeed& feed, std::string_view address, std::string_view key) {
  const auto video = youtube_video_id(address);
  if (!video) {
    return feed.set_status(tr("YouTube: not a video address / id", "YouTube: không phải địa chỉ / mã video"));
  }
  do {
    // The key is encoded here, once; follow_chat inserts it as it gets it.
    if (const auto followed = follow_chat(servers, feed, *video, percent_encoded(key)); !followed) {
      feed.set_status("YouTube: " + followed.error().full());
    }
  } while (feed.wait(15s));
}

}  // namespace zuno
