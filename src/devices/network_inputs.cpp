/*
 * Makes live inputs of NDI and OMT sources. Two adapters bring the libraries under one interface:
 * each call waits for one frame and passes it to a taker in the common records. The open
 * functions, registered by scheme, check what can be told at once and start a receiver thread.
 * That thread runs `receive_frames` with a function that makes a connection, so the waiting for a
 * library and a source happens there and not with the caller.
 */
#include "devices/network_inputs.h"

#include "base/strings.h"
#include "base/text.h"
#include "devices/ndi_library.h"
#include "devices/omt_library.h"
#include "devices/receive_frames.h"
#include "network/input_address.h"

namespace zuno {
namespace {

using namespace std::chrono_literals;

// Keeps to the half second that FrameInput allows a call.
constexpr uint32_t wait_ms = 500;  // for the next frame

std::string cannot_connect(const std::string& source) {
  return trf("cannot connect to '{}'", "không kết nối được tới '{}'", source);
}

class NdiInput : public FrameInput {
 public:
  // The settings point into `source_`, which is a member so that the characters stay as long as
  // the receiver. A constructor can't return an error: `receiver_` is null then, and `connect`
  // asks for that before anyone calls `receive`.
  NdiInput(const NdiRecvApi& api, std::string source) : api_(api), source_(std::move(source)) {
    constexpr int32_t uyvy_or_bgra = 1, best_quality = 100;
    const NdiReceiverSettings settings{{source_.c_str(), nullptr}, uyvy_or_bgra, best_quality, false, "Zuno"};
    receiver_ = api_.create(&settings);
  }
  ~NdiInput() override {
    if (receiver_) api_.destroy(receiver_);
  }
  explicit operator bool() const { return receiver_; }

  Result<> receive(FrameTaker& taker) override {
    NdiPicture picture{};
    NdiSound sound{};
    // The data is the library's, so it's handed back only after the taker has returned, and a
    // taker must copy what it wants to keep. Any other answer, such as none in time, counts as
    // success.
    switch (api_.capture(receiver_, &picture, &sound, nullptr, wait_ms)) {
      case ndi_got_picture:
        taker.take_picture({picture.four_letters, picture.width, picture.height, picture.stride, picture.data, {},
                            picture.rate_numerator, picture.rate_denominator, told(picture.time)});
        api_.free_picture(receiver_, &picture);
        break;
      case ndi_got_sound:
        // The library counts the distance in bytes, the taker in samples: 4096 bytes are 1024
        // floats. The cast keeps the division signed; with a plain `sizeof` a negative distance
        // would become a huge positive one.
        taker.take_sound({sound.rate, sound.channels, sound.samples, sound.data, sound.stride / int32_t(sizeof(float)),
                          told(sound.time)});
        api_.free_sound(receiver_, &sound);
        break;
      case ndi_connection_broken: return fail(tr("the NDI connection failed", "kết nối NDI bị lỗi"));
    }
    return {};
  }

 private:
  // Zero, negative times and the library's own mark for "no time" all become none, so that they
  // aren't taken for a moment on the sender's line.
  static std::optional<int64_t> told(int64_t time) {
    if (time <= 0 || time == ndi_no_time) return {};
    return time;
  }

  const NdiRecvApi& api_;
  const std::string source_;
  NdiReceiver* receiver_ = nullptr;
};

class OmtInput : public FrameInput {
 public:
  OmtInput(const OmtApi& api, std::string source) : api_(api), source_(std::move(source)) {
    constexpr int32_t uyvy_or_bgra = 1;
    receiver_ = api_.create_receiver(source_.c_str(), omt_picture + omt_sound, uyvy_or_bgra, 0);
  }
  ~OmtInput() override {
    if (receiver_) api_.destroy_receiver(receiver_);
  }
  explicit operator bool() const { return receiver_; }

  // No frame means that nothing came in time; unlike NdiInput, this reports no lost connection.
  // Frames of another type are passed over.
  Result<> receive(FrameTaker& taker) override {
    const OmtFrame* frame = api_.receive(receiver_, omt_picture + omt_sound, wait_ms);
    if (!frame) return {};
    const std::optional<int64_t> time = frame->time > 0 ? std::optional(frame->time) : std::nullopt;
    if (frame->type == omt_picture) {
      taker.take_picture({frame->four_letters, frame->width, frame->height, frame->stride,
                          static_cast<const uint8_t*>(frame->data), frame->length, frame->rate_numerator,
                          frame->rate_denominator, time});
    } else if (frame->type == omt_sound && is_complete_sound(*frame)) {
      // The channels lie one behind the other without a gap, so the distance is the number of
      // samples.
      taker.take_sound({frame->sample_rate, frame->channels, frame->samples, static_cast<const float*>(frame->data),
                        frame->samples, time});
    }
    return {};
  }

 private:
  // Sound whose data is shorter than its header says is dropped, or the taker would read past the
  // end. Two channels of 1024 samples need 2 * 1024 * 4 = 8192 bytes. The count is made in 64
  // bits, as channels times samples may not fit into 32, and no channels count as one.
  static bool is_complete_sound(const OmtFrame& frame) {
    const int64_t bytes = std::max<int64_t>(frame.channels, 1) * frame.samples * int64_t(sizeof(float));
    return frame.four_letters == four_letters("FPA1") && frame.length >= bytes;
  }

  const OmtApi& api_;
  const std::string source_;
  OmtReceiver* receiver_ = nullptr;
};

template <class Input, class Api>
Result<std::unique_ptr<FrameInput>> connect(const Api& api, const std::string& source) {
  auto input = std::make_unique<Input>(api, source);
  if (!*input) return fail(cannot_connect(source));
  return input;
}

// Runs on the receiver's thread, where waiting holds up nobody else. If the library still isn't
// there after a second, the error from `ndi_recv_api` says so.
Result<std::unique_ptr<FrameInput>> open_ndi_input(const std::string& source) {
  wait_for_ndi(1s);
  return connect<NdiInput>(*TRY(ndi_recv_api()), source);
}

Result<std::unique_ptr<FrameInput>> open_omt_input(const std::string& source) {
  wait_for_omt(1s);
  return connect<OmtInput>(*TRY(omt_api()), source);
}

Result<LiveInput> run_receiver(const std::string& maker, const std::string& thread, std::string source,
                               Result<std::unique_ptr<FrameInput>> (*open)(const std::string&), const LiveChannelPtr& channel) {
  std::erase(source, '\0');
  LiveInput input;
  // The thread outlives this call, so maker, opener and channel are captured as copies, though
  // some came as references. The inner lambda may use references, as it's handed to a call made
  // within the thread's own function.
  TRY(input.run(thread, [=, source = std::move(source), stop = input.stop_flag()] {
    receive_frames(maker, source, [&] { return open(source); }, stop, channel);
  }));
  return input;
}

// A library that can't be used is told at once. One that is still being loaded is waited for by the receiver.
Result<LiveInput> open_ndi(const LiveChannelPtr& channel, const std::string& address) {
  if (!address.starts_with("ndi://") && !address.starts_with("NDI://")) return std::unexpected(unknown_scheme_error());
  if (wait_for_ndi(0ms)) TRY(ndi_recv_api());
  return run_receiver("NDI", "zuno-ndi-in", address.substr(6), open_ndi_input, channel);
}

Result<LiveInput> open_omt(const LiveChannelPtr& channel, const std::string& address) {
  if (wait_for_omt(0ms)) TRY(omt_api());
  return run_receiver("OMT", "zuno-omt-in", parse_omt_address(address), open_omt_input, channel);
}

}  // namespace

// The libraries needn't be loaded yet: the functions entered here ask for them each time an
// address is opened.
void add_network_source_schemes() {
  add_live_input_scheme("ndi://", open_ndi);
  add_live_input_scheme("omt://", open_omt);
}

}  // namespace zuno
