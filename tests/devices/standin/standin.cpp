// A stand-in for the libraries of NDI and OMT, for tests: built once as libndi.so.6 and once as libomt.so. It carries
// frames between processes through Unix sockets in the folder ZUNO_STANDIN_DIR, one for each source. What it should do
// wrong, files in that folder say while it runs: "hang-load", "hang-create", "hang-send" and "hang-receive" (30 s each),
// "crash-load", "refuse" (it doesn't start), "no-ptz" (sources can't be steered). Commands to cameras are written into the
// file "ptz", a line each.

#include <dirent.h>
#include <poll.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <condition_variable>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <deque>
#include <list>
#include <memory>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

#include "devices/ndi_library.h"
#include "devices/omt_library.h"

// C linkage keeps the names unmangled, so that a lookup by name in the loaded library finds them.
// Default visibility exports them even when the rest of the library is built with hidden symbols.
#define API extern "C" __attribute__((visibility("default")))

namespace {
using namespace std::chrono_literals;
using namespace zuno;

// The environment is read anew at each call, and the result ends in a slash so that callers can
// append a file name directly. Without the variable it is "/tmp/".
std::string folder() {
  const char* chosen = getenv("ZUNO_STANDIN_DIR");
  return std::string(chosen ? chosen : "/tmp") + "/";
}

// A fault is on as long as a file of that name exists; its content isn't read. Since the folder is
// looked at on each call, a test can begin and end a fault while the library is in use.
bool should(const char* fault) { return access((folder() + fault).c_str(), F_OK) == 0; }
// Blocks the calling thread and then goes on as usual, so a hang is a long delay and not a
// failure. The callers do this before they take a lock.
void hang_if_asked(const char* fault) {
  if (should(fault)) std::this_thread::sleep_for(30s);
}

// A static object of this type is constructed while the library is being loaded, so both faults
// strike inside the loader's call, before the host can call a function of the library.
struct Loading {
  Loading() {
    if (should("crash-load")) abort();
    hang_if_asked("hang-load");
  }
} loading;

// A source's name as a file name, and back.
std::string escaped(const std::string& name) {
  std::string text;
  for (const unsigned char letter : name) {
    char code[4];
    // Four bytes hold the percent sign, two digits and the final zero: "/" gives "%2f" and "%"
    // gives "%25". "A/B 5%" thus becomes "A%2fB 5%25". The percent sign has to be replaced too, or
    // unescaped() couldn't tell a code from a plain one.
    snprintf(code, sizeof code, "%%%02x", letter);
    text += letter == '/' || letter == '%' ? code : std::string(1, char(letter));  // a socket's path has 107 bytes
  }
  return text;
}
std::string unescaped(const std::string& text) {
  std::string name;
  for (size_t i = 0; i < text.size(); ++i) {
    name += text[i] == '%' ? char(strtol(text.substr(i + 1, 2).c_str(), nullptr, 16)) : text[i];
    // Skips the two digits only after the line above has used them. In "A%2fB" i goes from 1 to 3,
    // and the loop's own step brings it to the "B" at 4.
    if (text[i] == '%') i += 2;
  }
  return name;
}
// The kind in front keeps NDI and OMT sources apart in one folder, as in "ndi.STUDIO (Cam)".
// running_sources() looks for this prefix and cuts it off again, so the two must change together.
std::string socket_path(const std::string& kind, const std::string& source) { return folder() + kind + "." + escaped(source); }

// A host "studio" and a name "Cam" give "STUDIO (Cam)". The last byte of the buffer isn't offered
// to gethostname, so the text ends in a zero even when the host's name is cut.
std::string with_host(const std::string& name) {
  char host[128] = "";
  gethostname(host, sizeof host - 1);
  for (char* letter = host; *letter; ++letter) *letter = char(toupper(*letter));
  return std::string(host) + " (" + name + ")";
}

int open_socket(const std::string& path, bool listening) {
  const int file = socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0);
  sockaddr_un address{};
  address.sun_family = AF_UNIX;
  // The address was zeroed and its last byte is left alone, so the path stays terminated.
  strncpy(address.sun_path, path.c_str(), sizeof address.sun_path - 1);
  const auto* place = reinterpret_cast<const sockaddr*>(&address);
  // bind fails when the file exists already, and a process that crashed leaves its file behind.
  if (listening) unlink(path.c_str());
  const bool opened = listening ? bind(file, place, sizeof address) == 0 && listen(file, 16) == 0
                                : connect(file, place, sizeof address) == 0;
  if (opened) return file;
  close(file);
  return -1;
}

// A stream socket may accept only part of the data, hence the loop. MSG_NOSIGNAL turns a receiver
// that has left into a false result; without it the signal for a broken pipe would end the host
// process.
bool write_all(int file, const void* data, size_t length) {
  for (auto* at = static_cast<const char*>(data); length > 0;) {
    const ssize_t count = send(file, at, length, MSG_NOSIGNAL);
    if (count <= 0) return false;
    at += count;
    length -= size_t(count);
  }
  return true;
}
// MSG_WAITALL blocks until the whole length is there. A sender that closes in the middle gives a
// shorter count and so false; a length of zero counts as read whatever recv answers.
bool read_all(int file, void* data, size_t length) { return recv(file, data, length, MSG_WAITALL) == ssize_t(length) || !length; }

// Goes through the socket as raw bytes, followed by as many bytes of data as length says. Both
// ends must therefore have the same layout, and a member that owns memory, such as a string, can't
// be added.
struct Head {
  bool is_picture;
  int32_t width, height, rate_numerator, rate_denominator;
  int32_t sample_rate, channels, samples;
  int64_t time;
  uint64_t length;
  // It stands last and has a default, so the functions that build a Head leave it out;
  // Source::send fills it in.
  int64_t number = 0;  // of this source's pictures, as it sent them
};
struct Frame {
  Head head{};
  std::vector<uint8_t> data;  // NV12, or floats, one channel after the other
};
using SharedFrame = std::shared_ptr<const Frame>;

// Each receiver has a thread here, and the three newest frames.
class Source {
 public:
  // The parameter has been moved from by the time the path is made, hence this->name. The socket
  // listens before the hang, so receivers can already connect while the creating call is stuck.
  // The thread starts last, when the lock and the list it uses exist.
  Source(const std::string& kind, std::string name)
      : name(std::move(name)), path_(socket_path(kind, this->name)), listener_(open_socket(path_, true)) {
    hang_if_asked("hang-create");
    accepting_ = std::thread([this] { accept_all(); });
  }
  ~Source() {
    {
      std::lock_guard held(lock_);
      stop_ = true;
      // Ends a write that is blocked on a receiver which doesn't read; such a thread isn't waiting
      // on news_ and wouldn't see stop_.
      for (Peer& peer : peers_) shutdown(peer.file, SHUT_RDWR);
    }
    news_.notify_all();
    // Makes the blocked accept4 fail, which ends accept_all(). Once that thread is joined nobody
    // adds to peers_, so the loop below needs no lock. Holding it there would block the peers'
    // threads, which may take it before they end.
    shutdown(listener_, SHUT_RDWR);
    accepting_.join();
    for (Peer& peer : peers_) {
      peer.thread.join();
      // Closed only after its thread has ended, since the number could otherwise be given to
      // another file while the thread still writes to it.
      close(peer.file);
    }
    close(listener_);
    unlink(path_.c_str());
  }

  void send(const Head& head, const void* data) {
    hang_if_asked("hang-send");
    const auto* bytes = static_cast<const uint8_t*>(data);
    // One copy is shared by the receivers' queues and made before the lock is taken. The caller
    // may reuse its buffer as soon as this returns.
    const auto frame = std::make_shared<Frame>(Frame{head, {bytes, bytes + head.length}});
    std::lock_guard held(lock_);
    // Pictures are counted even if nobody receives them or a queue drops them below, so a gap in
    // the numbers tells a receiver how many it has lost.
    if (head.is_picture) frame->head.number = ++pictures_;
    for (Peer& peer : peers_) {
      if (peer.gone) continue;
      // A slow receiver loses its oldest frame instead of holding up the sender: with 1, 2, 3
      // waiting, frame 4 leaves 2, 3, 4. Pictures and sound share these three places.
      if (peer.queue.size() >= 3) peer.queue.pop_front();
      peer.queue.push_back(frame);
    }
    news_.notify_all();
  }
  int32_t connections() {
    std::lock_guard held(lock_);
    return int32_t(std::ranges::count(peers_, false, &Peer::gone));
  }

  const std::string name;

 private:
  // The peer's thread keeps a reference to it, so it lives in a std::list, where adding others
  // doesn't move it. One that has left is only marked as gone, because its thread is still to be
  // joined by the destructor.
  struct Peer {
    int file;
    std::deque<SharedFrame> queue;
    bool gone = false;
    std::thread thread;
  };

  void accept_all() {
    for (int file; (file = accept4(listener_, nullptr, nullptr, SOCK_CLOEXEC)) >= 0;) {
      std::lock_guard held(lock_);
      // A receiver accepted after the destructor went through the peers would miss its shutdown,
      // so it is turned away here.
      if (stop_) return void(close(file));
      Peer& peer = peers_.emplace_back(Peer{file, {}, false, {}});
      peer.thread = std::thread([this, &peer] { serve(peer); });
    }
  }
  void serve(Peer& peer) {
    for (bool there = true; there;) {
      SharedFrame frame;
      {
        std::unique_lock held(lock_);
        // One that leaves is noticed at the next frame.
        news_.wait(held, [&] { return stop_ || !peer.queue.empty(); });
        // Frames still waiting in the queue are dropped when the source ends.
        if (stop_) return;
        frame = peer.queue.front();
        peer.queue.pop_front();
      }
      // Written without the lock, so a receiver that reads slowly doesn't block send(). Head and
      // data can be two writes because this thread alone writes to the socket.
      there = write_all(peer.file, &frame->head, sizeof(Head)) && write_all(peer.file, frame->data.data(), frame->data.size());
    }
    std::lock_guard held(lock_);
    peer.gone = true;
  }

  const std::string path_;
  const int listener_;
  std::mutex lock_;
  std::condition_variable news_;
  std::list<Peer> peers_;
  int64_t pictures_ = 0;
  bool stop_ = false;
  std::thread accepting_;
};

// Comes back by itself when its source does, as with both libraries.
class Connection {
 public:
  // Opens nothing yet: next() connects, so a receiver can be created before its source exists.
  Connection(std::string kind, std::string source) : source(std::move(source)), path_(socket_path(kind, this->source)) {}
  ~Connection() { disconnect(); }

  // Null when nothing came in this time.
  const Frame* next(int wait_ms) {
    hang_if_asked("hang-receive");
    const auto end = std::chrono::steady_clock::now() + std::chrono::milliseconds(wait_ms);
    for (;;) {
      // Rounded up, so that a rest of 0.4 ms still counts as 1 ms and the wait doesn't end early.
      const auto left = std::chrono::ceil<std::chrono::milliseconds>(end - std::chrono::steady_clock::now());
      if (file_ < 0) file_ = open_socket(path_, false);
      if (file_ < 0) {
        if (left <= 0ms) return nullptr;
        // Tries again at least every 50 ms: with 120 ms left it sleeps 50, 50 and then about 20.
        std::this_thread::sleep_for(std::min(left, 50ms));
        continue;
      }
      pollfd ready{file_, POLLIN, 0};
      // A negative time would make poll wait without end, hence the max; a wait of 0 still looks
      // once. A source that has ended also makes the socket ready, and then the read below fails.
      if (poll(&ready, 1, int(std::max(left, 0ms).count())) == 0) return nullptr;
      // The frame belongs to this object and is overwritten by the next call. Once its first bytes
      // are there, it is read to its end even if that takes longer than the wait.
      if (read_frame()) return &frame_;
      disconnect();
    }
  }
  bool is_connected() const { return file_ >= 0; }
  void* pixels() { return uyvy_.data(); }
  size_t pixel_bytes() const { return uyvy_.size(); }

  const std::string source;
  OmtFrame omt{};

 private:
  void disconnect() {
    // The exchange hands the number to one caller only, so it is closed once.
    const int file = file_.exchange(-1);
    if (file >= 0) close(file);
  }
  bool read_frame() {
    if (!read_all(file_, &frame_.head, sizeof(Head))) return false;
    frame_.data.resize(frame_.head.length);
    if (!read_all(file_, frame_.data.data(), frame_.data.size())) return false;
    if (frame_.head.is_picture) make_uyvy();
    return true;
  }
  // Takes the rows to be exactly width bytes long and both sizes to be even, so a sender's stride
  // has to equal its width.
  void make_uyvy() {
    const size_t width = size_t(frame_.head.width), height = size_t(frame_.head.height);
    uyvy_.resize(width * height * 2);
    uint8_t* out = uyvy_.data();
    for (size_t y = 0; y < height; ++y) {
      const uint8_t* luma = frame_.data.data() + y * width;
      // The colour rows follow the luma rows, one for two of them. In a 4x4 picture they begin at
      // bytes 16 and 20, and rows 2 and 3 both use (4 + 1) * 4 = 20.
      const uint8_t* chroma = frame_.data.data() + (height + y / 2) * width;
      // Two pixels become four bytes that share one pair of colour values.
      for (size_t x = 0; x < width; x += 2, out += 4) {
        out[0] = chroma[x];
        out[1] = luma[x];
        out[2] = chroma[x + 1];
        out[3] = luma[x + 1];
      }
    }
  }

  const std::string path_;
  // Atomic, so that is_connected() can be asked from another thread while next() opens or closes
  // the socket.
  std::atomic<int> file_{-1};
  Frame frame_;
  std::vector<uint8_t> uyvy_;
};

std::vector<std::string> running_sources(const std::string& kind) {
  std::vector<std::string> names;
  DIR* files = opendir(folder().c_str());
  // A folder that can't be opened gives an empty list.
  while (const dirent* entry = files ? readdir(files) : nullptr) {
    const std::string file = entry->d_name;
    if (!file.starts_with(kind + ".")) continue;
    // Each look is a short connection, which the source counts as a receiver until it fails to
    // write the next frame to it.
    const int answers = open_socket(folder() + file, false);  // one that crashed leaves its file
    if (answers < 0) continue;
    close(answers);
    names.push_back(unescaped(file.substr(kind.size() + 1)));
  }
  if (files) closedir(files);
  // readdir promises no order; sorted, the list is the same from one call to the next.
  std::ranges::sort(names);
  return names;
}

// The sources point into the strings of names, so both live in the finder and are renewed
// together. What a caller got from one call is valid until the next call with the same finder.
struct Finder {
  std::vector<std::string> names;
  std::vector<NdiSource> sources;
};

Source* source(void* sender) { return static_cast<Source*>(sender); }
Connection* connection(void* receiver) { return static_cast<Connection*>(receiver); }

template <class... Values>
bool steer(void* receiver, const char* command, Values... values) {
  // Gives lines such as "STUDIO (Cam): move 0.500000 0.000000" or "STUDIO (Cam): store 3";
  // std::to_string writes a float with six decimals.
  std::string line = connection(receiver)->source + ": " + command;
  ((line += " " + std::to_string(values)), ...);
  // Opened for appending and closed again for each command, so a test can read a line as soon as
  // the call has returned.
  FILE* file = fopen((folder() + "ptz").c_str(), "a");
  fprintf(file, "%s\n", line.c_str());
  fclose(file);
  return true;
}
}  // namespace

API bool NDIlib_initialize() { return !should("refuse"); }
API const char* NDIlib_version() { return " stand-in 1 "; }

API void* NDIlib_send_create(const NdiSenderSettings* settings) { return new Source("ndi", with_host(settings->name)); }
API void NDIlib_send_destroy(void* sender) { delete source(sender); }
API void NDIlib_send_send_video_v2(void* sender, const NdiPicture* picture) {
  // The size is that of NV12, one and a half bytes per pixel: 1280x720 with a stride of 1280 gives
  // 1,382,400. It is widened before it is multiplied, so that it can't overflow 32 bits.
  const Head head{true,          picture->width, picture->height, picture->rate_numerator, picture->rate_denominator, 0, 0, 0,
                  picture->time, uint64_t(picture->stride) * uint64_t(picture->height) * 3 / 2};
  source(sender)->send(head, picture->data);
}
API void NDIlib_send_send_audio_v2(void* sender, const NdiSound* sound) {
  // The stride is the bytes of one channel. The receiving side assumes four bytes per sample
  // without gaps, so 1600 samples in two channels need a stride of 6400 and give 12,800 bytes.
  const Head head{false,       0, 0, 0, 0, sound->rate, sound->channels, sound->samples,
                  sound->time, uint64_t(sound->stride) * uint64_t(sound->channels)};
  source(sender)->send(head, sound->data);
}
API int32_t NDIlib_send_get_no_connections(void* sender, uint32_t) { return source(sender)->connections(); }

API void* NDIlib_find_create_v2(const NdiFinderSettings*) { return new Finder; }
API void NDIlib_find_destroy(void* finder) { delete static_cast<Finder*>(finder); }
API bool NDIlib_find_wait_for_sources(void*, uint32_t wait_ms) {
  // Sleeps for the whole time and says true whether or not something has changed.
  std::this_thread::sleep_for(std::chrono::milliseconds(wait_ms));
  return true;
}
API const NdiSource* NDIlib_find_get_current_sources(void* finder, uint32_t* count) {
  auto* found = static_cast<Finder*>(finder);
  found->names = running_sources("ndi");
  found->sources.clear();
  for (const std::string& name : found->names) found->sources.push_back({name.c_str(), nullptr});
  *count = uint32_t(found->sources.size());
  return found->sources.data();
}

API void* NDIlib_recv_create_v3(const NdiReceiverSettings* settings) { return new Connection("ndi", settings->source.name); }
API void NDIlib_recv_destroy(void* receiver) { delete connection(receiver); }
API int32_t NDIlib_recv_capture_v2(void* receiver, NdiPicture* picture, NdiSound* sound, void*, uint32_t wait_ms) {
  Connection& from = *connection(receiver);
  const Frame* frame = from.next(int(wait_ms));
  if (!frame) return 0;
  const Head& head = frame->head;
  if (head.is_picture) {
    // A frame of a kind the caller gave no place for has been read and is dropped, and the answer
    // is the same as for no frame. Below, the picture's number goes where watch-source reads it as
    // time_code.
    if (!picture) return 0;
    *picture = {head.width, head.height, four_letters("UYVY"), head.rate_numerator, head.rate_denominator,
                float(head.width) / float(head.height), ndi_progressive, head.number, static_cast<uint8_t*>(from.pixels()),
                head.width * 2, nullptr, head.time};
    return ndi_got_picture;
  }
  if (!sound) return 0;
  auto* samples = reinterpret_cast<float*>(const_cast<uint8_t*>(frame->data.data()));
  *sound = {head.sample_rate, head.channels, head.samples, 0, samples, head.samples * 4, nullptr, head.time};
  return ndi_got_sound;
}
// Nothing to free: the data lies in the Connection, and the next capture writes over it.
API void NDIlib_recv_free_video_v2(void*, const NdiPicture*) {}
API void NDIlib_recv_free_audio_v2(void*, const NdiSound*) {}
API void NDIlib_recv_free_metadata(void*, const void*) {}
API int32_t NDIlib_recv_get_no_connections(void* receiver) { return connection(receiver)->is_connected(); }

// Needs the socket to be open, so it is false until a capture has connected.
API bool NDIlib_recv_ptz_is_supported(void* receiver) { return connection(receiver)->is_connected() && !should("no-ptz"); }
API bool NDIlib_recv_ptz_zoom_speed(void* receiver, float speed) { return steer(receiver, "zoom", speed); }
API bool NDIlib_recv_ptz_pan_tilt_speed(void* receiver, float pan, float tilt) { return steer(receiver, "move", pan, tilt); }
API bool NDIlib_recv_ptz_pan_tilt(void* receiver, float pan, float tilt) { return steer(receiver, "look", pan, tilt); }
API bool NDIlib_recv_ptz_store_preset(void* receiver, int32_t preset) { return steer(receiver, "store", preset); }
API bool NDIlib_recv_ptz_recall_preset(void* receiver, int32_t preset, float speed) {
  return steer(receiver, "recall", preset, speed);
}
API bool NDIlib_recv_ptz_auto_focus(void* receiver) { return steer(receiver, "focus"); }

API void* omt_send_create(const char* name, int32_t) { return new Source("omt", with_host(name)); }
API void omt_send_destroy(void* sender) { delete source(sender); }
API int32_t omt_send(void* sender, const OmtFrame* frame) {
  const Head head{frame->type == omt_picture, frame->width,         frame->height,   frame->rate_numerator,
                  frame->rate_denominator,    frame->sample_rate,   frame->channels, frame->samples,
                  frame->time,                uint64_t(frame->length)};
  source(sender)->send(head, frame->data);
  return frame->length;
}
API int32_t omt_send_connections(void* sender) { return source(sender)->connections(); }
API int32_t omt_send_getaddress(void* sender, char* text, int32_t size) {
  // The text is cut to size, but the result is the full length of the name.
  return snprintf(text, size_t(size), "%s", source(sender)->name.c_str());
}

API void* omt_receive_create(const char* address, int32_t, int32_t, int32_t) { return new Connection("omt", address); }
API void omt_receive_destroy(void* receiver) { delete connection(receiver); }
API OmtFrame* omt_receive(void* receiver, int32_t, int32_t wait_ms) {
  Connection& from = *connection(receiver);
  const Frame* frame = from.next(wait_ms);
  if (!frame) return nullptr;
  const Head& head = frame->head;
  // The answer lies in the Connection, so the pointer is good until the next call. Its data points
  // there as well.
  from.omt = {};
  from.omt.type = head.is_picture ? omt_picture : omt_sound;
  from.omt.time = head.time;
  from.omt.four_letters = head.is_picture ? four_letters("UYVY") : four_letters("FPA1");
  from.omt.width = head.width;
  from.omt.height = head.height;
  from.omt.stride = head.width * 2;
  from.omt.rate_numerator = head.rate_numerator;
  from.omt.rate_denominator = head.rate_denominator;
  from.omt.colour_space = 709;
  from.omt.sample_rate = head.sample_rate;
  from.omt.channels = head.channels;
  from.omt.samples = head.samples;
  from.omt.data = head.is_picture ? from.pixels() : const_cast<uint8_t*>(frame->data.data());
  // A picture's length is that of the converted UYVY, two bytes per pixel, and not of the NV12
  // that was sent.
  from.omt.length = int32_t(head.is_picture ? from.pixel_bytes() : frame->data.size());
  return &from.omt;
}
API char** omt_discovery_getaddresses(int32_t* count) {
  // Static, so that the addresses outlive the call. They point into the names, hence the list is
  // filled completely before the loop takes them, and the next call makes them invalid.
  static std::vector<std::string> names;
  static std::vector<char*> addresses;
  names = running_sources("omt");
  addresses.clear();
  for (std::string& name : names) addresses.push_back(name.data());
  *count = int32_t(addresses.size());
  return addresses.data();
}
