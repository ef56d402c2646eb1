/*
 * Fills the frame structures of the NDI and OMT libraries from raw pictures and sound, and hands
 * them to a sender that lives as long as its output object. An open function first asks for the
 * library's table of functions, then builds the output, whose constructor creates the sender, and
 * tests that before it gives the output away. The send methods rely on this test and use the
 * sender unchecked. Sound is first rearranged in a buffer that each output keeps from block to
 * block. What the libraries answer to a send isn't looked at, so sending reports success here in
 * any case.
 */
#include "devices/network_outputs.h"

#include <algorithm>

#include "base/strings.h"
#include "base/text.h"
#include "devices/ndi_library.h"
#include "devices/omt_library.h"

namespace zuno {
namespace {

// Both outputs announce this rate with each block and nothing here resamples, so the samples must
// already come at it.
constexpr int32_t sample_rate = 48000;

// Names end at their first zero byte in the libraries.
std::string usable_name(const std::string& name) { return name.find('\0') == name.npos ? name : "Zuno"; }

// A height of 0 counts as 1, so nothing is divided by zero: 1920x1080 gives about 1.78, 1920x0
// gives 1920.
float aspect_of(const FrameFormat& format) { return float(format.width) / float(std::max(format.height, 1u)); }

// All left samples, then all right ones, as both libraries want them.
class PlanarSound {
 public:
  // The samples L0 R0 L1 R1 give a count of 2 and the data L0 L1 R0 R1. An odd last sample is
  // dropped by the division. Each call overwrites the block before.
  void take(const std::vector<int16_t>& samples) {
    count = int32_t(samples.size() / 2);
    data.resize(size_t(count) * 2);
    // Taken only after the resize, which may move the buffer.
    float* right = data.data() + count;
    for (int32_t i = 0; i < count; ++i) {
      // -32768 becomes -1, and 32767 a little less than 1.
      data[size_t(i)] = float(samples[size_t(i) * 2]) / 32768;
      right[i] = float(samples[size_t(i) * 2 + 1]) / 32768;
    }
  }
  // Also the distance from the first left sample to the first right one: 480 samples make 1920
  // bytes.
  int32_t channel_bytes() const { return count * int32_t(sizeof(float)); }

  std::vector<float> data;
  int32_t count = 0;  // of each channel
};

class NdiOutput : public FrameOutput {
 public:
  NdiOutput(const NdiSendApi& api, std::string name, const FrameFormat& format)
      : api_(api), name_(std::move(name)), format_(format) {
    const NdiSenderSettings settings{name_.c_str(), nullptr, false, false};
    sender_ = api_.create(&settings);
  }
  ~NdiOutput() override {
    if (sender_) api_.destroy(sender_);
  }
  explicit operator bool() const { return sender_; }

  Result<> send_picture(const RawPicture& picture) override {
    NdiPicture frame{};
    frame.width = int32_t(format_.width);
    frame.height = int32_t(format_.height);
    frame.four_letters = four_letters("NV12");
    // 30 fps are told as 30000/1000.
    frame.rate_numerator = int32_t(format_.fps) * 1000;
    frame.rate_denominator = 1000;
    frame.aspect = aspect_of(format_);
    frame.frame_format = ndi_progressive;
    frame.time_code = ndi_no_time;
    frame.data = const_cast<uint8_t*>(picture.nv12->data());  // the library only reads it
    // The brightness plane of NV12 has one byte for each pixel, so a row is as long as the picture
    // is wide. The size comes from the format, which the picture must match.
    frame.stride = frame.width;
    frame.time = picture.time;
    api_.send_picture(sender_, &frame);
    return {};
  }

  Result<> send_sound(const RawSound& sound) override {
    sound_.take(sound.samples);
    NdiSound frame{};
    frame.rate = sample_rate;
    frame.channels = 2;
    frame.samples = sound_.count;
    frame.time_code = ndi_no_time;
    frame.data = sound_.data.data();
    frame.stride = sound_.channel_bytes();
    frame.time = sound.time;
    api_.send_sound(sender_, &frame);
    return {};
  }

  // Asks with a waiting time of 0; a negative answer counts as nobody.
  uint32_t connections() override { return uint32_t(std::max(api_.connections(sender_, 0), 0)); }

 private:
  const NdiSendApi& api_;
  const std::string name_;  // the library may go on reading it
  const FrameFormat format_;
  NdiSender* sender_ = nullptr;
  PlanarSound sound_;
};

class OmtOutput : public FrameOutput {
 public:
  // The sender is made from `api_` and `name_`, so both must stay declared before `sender_`:
  // members are initialised in the order of their declaration.
  OmtOutput(const OmtApi& api, std::string name, const FrameFormat& format)
      : api_(api), name_(std::move(name)), format_(format), sender_(api_.create_sender(name_.c_str(), default_quality)) {}
  ~OmtOutput() override {
    if (sender_) api_.destroy_sender(sender_);
  }
  explicit operator bool() const { return sender_; }

  Result<> send_picture(const RawPicture& picture) override {
    OmtFrame frame{};
    frame.type = omt_picture;
    frame.time = std::max<int64_t>(picture.time, 1);  // 0 would have it replaced
    frame.four_letters = four_letters("NV12");
    frame.width = frame.stride = int32_t(format_.width);
    frame.height = int32_t(format_.height);
    frame.rate_numerator = std::max(int32_t(format_.fps), 1);
    frame.rate_denominator = 1;
    frame.aspect = aspect_of(format_);
    frame.colour_space = 709;
    frame.data = const_cast<uint8_t*>(picture.nv12->data());
    // NV12 takes one and a half bytes for each pixel, 3110400 for 1920x1080. A shorter buffer is
    // announced with its own length, a longer one without its rest.
    frame.length = int32_t(std::min(picture.nv12->size(), size_t(format_.width) * format_.height * 3 / 2));
    api_.send(sender_, &frame);
    return {};
  }

  Result<> send_sound(const RawSound& sound) override {
    sound_.take(sound.samples);
    OmtFrame frame{};
    frame.type = omt_sound;
    frame.time = std::max<int64_t>(sound.time, 1);
    frame.four_letters = four_letters("FPA1");
    frame.sample_rate = sample_rate;
    frame.channels = 2;
    frame.samples = sound_.count;
    frame.data = sound_.data.data();
    // Both channels together: 480 samples of each make 3840 bytes.
    frame.length = sound_.channel_bytes() * 2;
    api_.send(sender_, &frame);
    return {};
  }

  uint32_t connections() override { return uint32_t(std::max(api_.connections(sender_), 0)); }

  std::string address() override {
    char text[1024] = "";
    // Without an address the answer is empty.
    if (api_.address(sender_, text, sizeof text) <= 0) return {};
    // Ends the text within the buffer even if the library has filled it to the last byte.
    text[sizeof text - 1] = 0;
    return valid_utf8(text);
  }

 private:
  static constexpr int32_t default_quality = 0;
  const OmtApi& api_;
  const std::string name_;
  const FrameFormat format_;
  OmtSender* sender_;
  PlanarSound sound_;
};

}  // namespace

Result<std::unique_ptr<FrameOutput>> open_ndi_output(const std::string& name, const FrameFormat& format) {
  const NdiSendApi* api = TRY(ndi_send_api());
  auto output = std::make_unique<NdiOutput>(*api, usable_name(name), format);
  if (!*output) return fail(tr("cannot create the NDI source", "không tạo được nguồn NDI"));
  return output;
}

Result<std::unique_ptr<FrameOutput>> open_omt_output(const std::string& name, const FrameFormat& format) {
  const OmtApi* api = TRY(omt_api());
  auto output = std::make_unique<OmtOutput>(*api, usable_name(name), format);
  if (!*output) return fail(tr("cannot create the OMT source", "không tạo được nguồn OMT"));
  return output;
}

}  // namespace zuno
