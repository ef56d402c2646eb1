/*
 * Feeds a GStreamer pipeline with two sources, one for pictures and one for sound, and stamps what
 * it pushes with times of one common clock. The constructor builds the pipeline and begin() starts
 * it with black and silence. After that, take_picture and take_sound turn the sender's times into
 * play times through play_time(), whose shared delay keeps the two together. Pictures are also put
 * on the grid of the mode by number, with next_ as the first one not yet pushed. The first error
 * stays in problem_ and ends the playing.
 */
#include "card/card_player.h"

#include <fmt/format.h>
#include <gst/video/video.h>

#include <algorithm>

namespace zuno {
namespace {

constexpr int64_t second = GST_SECOND;
constexpr int64_t latency = second / 10;  // pictures are with the card before their time has come
constexpr int64_t most_delay = 4 * latency;  // that frames which come late put on the others
constexpr int64_t longest_picture_queue = 7 * latency, longest_sound_queue = 2 * second;
constexpr int most_repeated = 6;  // pictures; after a pause a card keeps its last one by itself
constexpr int64_t longest_start = 4 * second;
constexpr size_t frame_bytes = 4, rate = 48'000;  // of the sound

// UYVY of the same size: both rows of a pair take the chroma of that pair.
void write_uyvy(const uint8_t* nv12, uint8_t* out, size_t width, size_t height) {
  for (size_t y = 0; y < height; ++y) {
    const uint8_t* luma = nv12 + y * width;
    const uint8_t* chroma = nv12 + width * (height + y / 2);
    for (size_t x = 0; x < width; ++x, out += 2) {
      // Even x carries Cb and odd x carries Cr, which gives the order U, Y, V, Y.
      out[0] = chroma[x];
      out[1] = luma[x];
    }
  }
}

}  // namespace

CardPlayer::CardPlayer(const DecklinkMode& mode, const Sinks& sinks) : mode_(mode) {
  const auto source = [](const char* name, int64_t longest_queue, const std::string& caps) {
    // With the limits on buffers and bytes off, the queue is bounded by time; when it is full, the
    // oldest data is dropped.
    return fmt::format("appsrc name={} is-live=true format=time min-latency={} max-buffers=0 max-bytes=0 max-time={} "
                       "leaky-type=downstream caps=\"{}\"", name, latency, longest_queue, caps);
  };
  const std::string picture_caps = fmt::format(
      "video/x-raw,format=UYVY,width={},height={},framerate={}/{},pixel-aspect-ratio=1/1,colorimetry=bt709,interlace-mode={}",
      mode.width, mode.height, mode.rate_numerator, mode.rate_denominator,
      mode.interlaced ? "interleaved,field-order=top-field-first" : "progressive");
  const std::string description =
      source("pictures", longest_picture_queue, picture_caps) + " ! " + sinks.picture + " " +
      source("sound", longest_sound_queue, "audio/x-raw,format=S16LE,layout=interleaved,rate=48000,channels=2") +
      " ! " + sinks.sound;
  GError* error = nullptr;
  pipeline_ = gst_parse_launch(description.c_str(), &error);
  // The elements and the pool are still null here, so the destructor tests each pointer, and
  // problem() answers without the pipeline.
  if (error) {
    problem_ = error->message;
    g_error_free(error);
    return;
  }
  pictures_ = gst_bin_get_by_name(GST_BIN(pipeline_), "pictures");
  sound_ = gst_bin_get_by_name(GST_BIN(pipeline_), "sound");

  pool_ = gst_buffer_pool_new();
  GstStructure* config = gst_buffer_pool_get_config(pool_);
  // UYVY takes 2 bytes a pixel. The pool starts with 4 buffers, and a maximum of 0 lets it grow.
  gst_buffer_pool_config_set_params(config, nullptr, mode.width * mode.height * 2, 4, 0);
  gst_buffer_pool_set_config(pool_, config);
  gst_buffer_pool_set_active(pool_, true);

  begin();
}

void CardPlayer::begin() {
  // The sender's times are the system's: the card follows that clock, and not the other way round.
  GstClock* clock = gst_system_clock_obtain();
  gst_pipeline_use_clock(GST_PIPELINE(pipeline_), clock);
  gst_object_unref(clock);
  gst_element_set_state(pipeline_, GST_STATE_PLAYING);

  const size_t size = size_t{mode_.width} * mode_.height;
  // Black in NV12: 128 everywhere, then 16 over the luma part.
  std::vector<uint8_t> black(size * 3 / 2, 128);
  std::fill_n(black.begin(), size, 16);
  // This takes number 0, so the first picture from the sender gets 1 or more.
  show(black, next_++);
  play_sound(std::vector<uint8_t>(rate / 10 * frame_bytes), 0);  // a card begins when both are there
  GstBus* bus = gst_element_get_bus(pipeline_);
  // The wait ends when the sinks have taken their first data, on an error, or with null after 4
  // seconds.
  GstMessage* message = gst_bus_timed_pop_filtered(bus, GstClockTime(longest_start),
                                                   GstMessageType(GST_MESSAGE_ERROR | GST_MESSAGE_ASYNC_DONE));
  if (!message) problem_ = "no answer";
  if (message) note(message);
  gst_object_unref(bus);
}

CardPlayer::~CardPlayer() {
  // An element must be back in the NULL state before its last reference is dropped.
  if (pipeline_) gst_element_set_state(pipeline_, GST_STATE_NULL);
  for (GstElement* element : {pictures_, sound_, pipeline_}) {
    if (element) gst_object_unref(element);
  }
  if (pool_) gst_object_unref(pool_);
}

// Pictures and sound take ways of different length to here. Both are played as if they had taken the longer one.
int64_t CardPlayer::play_time(int64_t time) {
  const GstClockTime running = gst_element_get_current_running_time(pipeline_);
  // The sender counts in units of 100 ns, hence the factor.
  const int64_t delay = (GST_CLOCK_TIME_IS_VALID(running) ? int64_t(running) : 0) - time * 100;
  if (!delay_) delay_ = least_delay_ = delay;
  least_delay_ = std::min(least_delay_, delay);
  // The delay grows but doesn't shrink, and a frame up to 50 ms late doesn't move it. If the first
  // frame had 20 ms, one with 60 changes nothing, one with 120 raises it to 120, and one with 900
  // raises it to the cap of 20 + 400 = 420.
  if (delay > *delay_ + latency / 2) delay_ = std::max(*delay_, std::min(delay, least_delay_ + most_delay));
  return time * 100 + *delay_;
}

void CardPlayer::show(const std::vector<uint8_t>& nv12, int64_t number) {
  GstBuffer* buffer = nullptr;
  if (gst_buffer_pool_acquire_buffer(pool_, &buffer, nullptr) != GST_FLOW_OK) return;
  GstMapInfo room;
  if (gst_buffer_map(buffer, &room, GST_MAP_WRITE)) {
    write_uyvy(nv12.data(), room.data, mode_.width, mode_.height);
    gst_buffer_unmap(buffer, &room);
  }
  if (mode_.interlaced) GST_BUFFER_FLAG_SET(buffer, GST_VIDEO_BUFFER_FLAG_INTERLACED | GST_VIDEO_BUFFER_FLAG_TFF);
  const uint64_t step = uint64_t(second) * mode_.rate_denominator;
  // Computed from the number and not by adding durations, so rounding doesn't pile up: at
  // 30000/1001, picture 30000 falls on exactly 1001 s.
  GST_BUFFER_PTS(buffer) = gst_util_uint64_scale(uint64_t(number), step, mode_.rate_numerator);
  GST_BUFFER_DURATION(buffer) = step / mode_.rate_numerator;
  // The source takes over the buffer, so it isn't released here.
  gst_app_src_push_buffer(GST_APP_SRC(pictures_), buffer);
}

void CardPlayer::take_picture(const std::vector<uint8_t>& nv12, int64_t time) {
  // write_uyvy reads this many bytes without checking.
  if (problem_ || nv12.size() < size_t{mode_.width} * mode_.height * 3 / 2) return;
  const uint64_t at = uint64_t(std::max<int64_t>(play_time(time), 0));
  // The nearest picture of the mode: at 25 a second, 1.00 s and 1.01 s both give 25, and the
  // second of them is left out by the loop below.
  const auto number = int64_t(gst_util_uint64_scale_round(at, mode_.rate_numerator, uint64_t(second) * mode_.rate_denominator));
  // Bounds the catching up after a gap: with next_ at 10 and number at 30, it jumps to 24 and
  // shows the new picture as 24 to 30.
  next_ = std::max(next_, number - most_repeated);
  for (; next_ <= number; ++next_) show(nv12, next_);
}

void CardPlayer::take_sound(const std::vector<uint8_t>& samples, int64_t time) {
  const int64_t at = play_time(time);
  if (!problem_ && at >= 0 && samples.size() >= frame_bytes) play_sound(samples, at);
}

void CardPlayer::play_sound(const std::vector<uint8_t>& samples, int64_t at) {
  // Copies the samples, so the caller can reuse its memory at once.
  GstBuffer* buffer = gst_buffer_new_memdup(samples.data(), samples.size());
  GST_BUFFER_PTS(buffer) = GstClockTime(at);
  // 19200 bytes are 4800 frames, or 100 ms.
  GST_BUFFER_DURATION(buffer) = samples.size() / frame_bytes * GST_SECOND / rate;
  gst_app_src_push_buffer(GST_APP_SRC(sound_), buffer);
}

// Takes over the message and releases it, whatever its type.
void CardPlayer::note(GstMessage* message) {
  if (GST_MESSAGE_TYPE(message) == GST_MESSAGE_ERROR) {
    GError* error = nullptr;
    gst_message_parse_error(message, &error, nullptr);
    problem_ = error->message;
    g_error_free(error);
  }
  gst_message_unref(message);
}

std::optional<std::string> CardPlayer::problem() {
  if (problem_) return problem_;
  GstBus* bus = gst_element_get_bus(pipeline_);
  // Doesn't wait. Messages of other kinds that come before an error are thrown away, which also
  // keeps the bus from filling up.
  if (GstMessage* message = gst_bus_pop_filtered(bus, GST_MESSAGE_ERROR)) note(message);
  gst_object_unref(bus);
  return problem_;
}

}  // namespace zuno
