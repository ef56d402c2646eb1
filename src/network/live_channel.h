#pragma once

#include <chrono>
#include <condition_variable>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/channel.h"
#include "platform/encoded_media.h"

namespace zuno {

// What one live input shows: its status in words and its picture as fragmented MP4, for any number of readers. The
// receiver writes, pages and recordings read. Any thread may use it; nobody here ever waits for a reader.

struct LiveStatus {
  std::string text;
  bool active = false;  // a picture came during the last 2 s
  bool flawed = false;  // a part of what comes cannot be played
};

struct LivePiece {
  enum class Kind { Format, KeyPicture, Picture };
  Kind kind = Kind::Picture;
  SharedBytes data;
  std::chrono::steady_clock::time_point came;
  bool after_pause = false;  // the sender was away before this picture; only `came` says for how long
};

// What a reader gets: the way the stream began, and then every piece in its order. The queue closes when the input ends
// or when the reader is too slow; whoever wants more subscribes again.
struct LiveSubscription {
  std::string codecs;
  SharedBytes init;
  std::vector<LivePiece> backlog;  // from the last key picture on
  Receiver<LivePiece> pieces;
};

// Players take another format down the same line. Files can't: their queue closes with it.
enum class NewFormat { Follow, End };

class LiveChannel {
 public:
  explicit LiveChannel(std::string key) : key(std::move(key)) {}
  const std::string key;

  void set_live_status(std::string text);
  // What arrives; `when_silent` takes its place once no picture has come for 2 s.
  void set_arriving(std::string text, std::string when_silent, bool flawed);
  LiveStatus get_live_status();

  // The same again changes nothing. `more_tracks`: nobody can follow, all readers begin anew.
  void set_live_init(std::vector<uint8_t> init, std::string codecs, bool more_tracks = false);
  void push_live_fragment(std::vector<uint8_t> fragment, bool key_picture, bool after_pause = false);

  // None while there is no format yet.
  std::optional<LiveSubscription> subscribe_live_channel(NewFormat on_new_format, size_t most_pieces = 240);
  bool has_readers();
  // Until there is a format, or until the limit. False once the input has ended.
  bool wait_for_format(std::chrono::milliseconds limit);
  // The input has ended: so do all readers.
  void close();

 private:
  struct Reader {
    Sender<LivePiece> queue;
    NewFormat on_new_format;
    bool started;  // what follows a key picture is of no use without it
  };
  void send(const LivePiece& piece);

  std::mutex lock_;
  std::condition_variable format_came_;
  bool closed_ = false;
  std::string status_, silent_status_, codecs_;
  bool flawed_ = false;
  std::optional<std::chrono::steady_clock::time_point> pushed_;
  SharedBytes init_;
  std::vector<LivePiece> backlog_;  // empty, or from a key picture on
  size_t backlog_bytes_ = 0;
  std::vector<Reader> readers_;
};
using LiveChannelPtr = std::shared_ptr<LiveChannel>;

// The channel registered under this key, made when there is none.
LiveChannelPtr get_live_channel(std::string_view key);
// Null when there is none.
LiveChannelPtr find_live_channel(std::string_view key);
// Takes it out, unless another one is registered under the key by now, and ends its readers.
void remove_live_channel(const LiveChannelPtr& channel);

}  // namespace zuno
