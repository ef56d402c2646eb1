/*
 * Turns incoming fragments into one MP4 file: begin() reads the tracks, add() passes a fragment to
 * write() or holds it back after a pause, and finish() writes the index that was built on the way.
 * write() changes the times in a copy of the fragment so that they count from `zero_`, enters its
 * samples in the index and appends the copy. After a pause write_held() chooses a new `zero_` from
 * the arrivals of about two seconds. Pictures lead: the first track must be video, and a fragment
 * that does not begin with its run is dropped.
 */
#include "containers/fragment_file.h"

#include <algorithm>
#include <ranges>

#include "containers/box_reader.h"
#include "containers/box_writer.h"
#include "platform/audio_encoder.h"

namespace zuno {

namespace {

constexpr int64_t second = 10'000'000;
constexpr uint32_t frame_samples = 1024;
constexpr uint64_t loose_sound = 2 * frame_samples;
constexpr int64_t shortest_picture = second / 60;
constexpr int64_t clock_drift = 300;  // of a sender, at most that much from one picture to the next
constexpr auto settling = std::chrono::seconds(2);

int64_t to_time(uint64_t ticks, uint32_t scale) {
  // Whole seconds and the rest are converted apart, which keeps the products small. 135,000 ticks
  // at a scale of 90,000 give 10,000,000 + 5,000,000.
  return static_cast<int64_t>(ticks / scale) * second + static_cast<int64_t>(ticks % scale * second / scale);
}
int64_t to_ticks(int64_t time, uint32_t scale) { return time / second * scale + time % second * scale / second; }

int64_t moment_of(std::chrono::steady_clock::time_point came) {
  return std::chrono::duration_cast<std::chrono::nanoseconds>(came.time_since_epoch()).count() / 100;
}

void overwrite(std::vector<uint8_t>& bytes, size_t at, uint64_t value, int count) {
  for (int i = 0; i < count; ++i) bytes[at + static_cast<size_t>(i)] = static_cast<uint8_t>(value >> (8 * (count - 1 - i)));
}

}  // namespace

bool have_same_tracks(ByteSpan init, ByteSpan next) {
  const auto headers = [](ByteSpan bytes) {
    std::vector<uint8_t> all;
    each_box(find_box(bytes, {"moov"}), [&](std::string_view type, ByteSpan track) {
      if (type != "trak") return;
      for (const ByteSpan header : {find_box(track, {"tkhd"}), find_box(track, {"mdia", "mdhd"})}) {
        all.insert(all.end(), header.begin(), header.end());
      }
    });
    return all;
  };
  const std::vector<uint8_t> tracks = headers(init);
  // The headers are compared byte by byte, in the order of the tracks. Without this first test two
  // inputs without tracks would count as equal.
  return !tracks.empty() && tracks == headers(next);
}

// The samples of one track in a fragment. Places count from the fragment's beginning.
struct FragmentFile::Run {
  // Points into `tracks_`, which must not grow while runs are in use.
  Track* track;
  size_t name_at, time_at;  // of the box that describes it, and of its time
  bool wide_time;
  uint64_t time, data_at;
  std::vector<Mp4Sample> samples;
};

std::optional<FragmentFile::Track> FragmentFile::read_track(ByteSpan content) {
  const ByteSpan head = find_box(content, {"tkhd"}), media = find_box(content, {"mdia", "mdhd"});
  const ByteSpan handler = find_box(content, {"mdia", "hdlr"});
  const ByteSpan entries = find_box(content, {"mdia", "minf", "stbl", "stsd"});
  if (head.size() < 84 || media.size() < 16 || handler.size() < 12 || entries.size() < 16) return {};
  Track track;
  track.id = u32_at(head, 12);
  Mp4Track& index = track.index;
  const bool pictures = u32_at(handler, 8) == 0x76696465;  // "vide"
  index.kind = pictures ? TrackKind::Video : TrackKind::Sound;
  index.name = pictures ? "Video" : "Sound";
  index.time_scale = u32_at(media, 12);
  index.width = u16_at(head, 76);
  index.height = u16_at(head, 80);
  const size_t size = u32_at(entries, 8);
  // The description is the first entry together with its own header. 36 bytes reach past the
  // channel count at 24, and a scale of 0 would make to_time() divide by zero.
  if (size < 36 || size > entries.size() - 8 || index.time_scale == 0) return {};
  index.description.assign(entries.begin() + 8, entries.begin() + 8 + static_cast<ptrdiff_t>(size));
  if (!pictures) track.channels = u16_at(index.description, 24);
  return track;
}

Result<> FragmentFile::begin(ByteSpan init) {
  size_t movie_at = 0;
  each_box(init, [&](std::string_view type, ByteSpan content) {
    if (type == "moov") movie_at = static_cast<size_t>(content.data() - init.data()) - 8;
  });
  each_box(find_box(init, {"moov"}), [&](std::string_view type, ByteSpan content) {
    if (type != "trak") return;
    if (auto track = read_track(content)) tracks_.push_back(std::move(*track));
  });
  if (tracks_.empty() || tracks_[0].index.kind != TrackKind::Video) return fail("the input's format cannot be read");
  TRY(file_.begin({init.begin(), init.begin() + static_cast<ptrdiff_t>(movie_at)},
                  {init.begin() + static_cast<ptrdiff_t>(movie_at), init.end()}));
  if (tracks_.size() < 2) return {};
  const std::span<const uint8_t> silence = silent_aac_frame(tracks_[1].channels);
  // The content begins 8 bytes after the place where the box will go, so this is read before the
  // box is appended. The frame is stored once, and add_sound() refers to it as often as a pause
  // needs.
  silence_at_ = file_.position() + 8;
  Boxes data;
  data.box("mdat", [&] { data.data({silence.begin(), silence.end()}); });
  return file_.append(std::move(data.bytes));
}

std::vector<FragmentFile::Run> FragmentFile::read_runs(ByteSpan fragment) {
  std::vector<Run> runs;
  const auto place = [&](ByteSpan part) { return static_cast<size_t>(part.data() - fragment.data()); };
  each_box(find_box(fragment, {"moof"}), [&](std::string_view type, ByteSpan content) {
    const ByteSpan head = find_box(content, {"tfhd"}), time = find_box(content, {"tfdt"}), run = find_box(content, {"trun"});
    if (type != "traf" || head.size() < 8 || time.size() < 8 || run.size() < 12) return;
    const auto track = std::ranges::find(tracks_, u32_at(head, 4), &Track::id);
    const bool wide = time[0] == 1;
    const uint32_t has = u32_at(run, 0) & 0xffffff;
    // 0x701 asks for the place of the data and for a duration, size and flags per sample; 0x800
    // may add how much later it is shown. Other fields would shift the entries, so such runs are
    // passed over.
    if (track == tracks_.end() || (wide && time.size() < 12) || (has & ~0x800u) != 0x701) return;
    Run found{&*track, place(content) - 4, place(time) + 4, wide, wide ? number_at<8>(time, 4) : u32_at(time, 4),
              u32_at(run, 8), {}};
    const size_t entry = has & 0x800 ? 16 : 12;
    uint64_t end = found.data_at;
    for (size_t at = 12; at + entry <= run.size(); at += entry) {
      found.samples.push_back({u32_at(run, at + 4), u32_at(run, at), !(u32_at(run, at + 8) & 0x10000),
                               has & 0x800 ? static_cast<int32_t>(u32_at(run, at + 12)) : 0});
      end += found.samples.back().size;
    }
    // A run counts only if it has as many entries as it announces and its data ends within the
    // fragment.
    if (!found.samples.empty() && found.samples.size() == u32_at(run, 4) && end <= fragment.size()) runs.push_back(std::move(found));
  });
  return runs;
}

Result<> FragmentFile::add(ByteSpan fragment, Time came, bool after_pause) {
  // The mark is taken away first, because held fragments written below would otherwise use up what
  // is meant for this one.
  const bool shown_from_here = std::exchange(shown_from_here_, false);
  const bool ends_pause = after_pause && zero_;
  if (ends_pause) TRY(write_held());
  if (!ends_pause && held_.empty()) {
    shown_from_here_ = shown_from_here;
    return write(fragment, came);
  }
  // Once a fragment is held, those after it are held too, which keeps their order, until one comes
  // at least two seconds after the first.
  held_.push_back({{fragment.begin(), fragment.end()}, came, shown_from_here});
  return came - held_.front().came < settling ? Result<>() : write_held();
}

Result<> FragmentFile::write_held() {
  std::optional<int64_t> begin;
  int64_t quickest = INT64_MAX;
  for (const Held& held : held_) {
    const std::vector<Run> runs = read_runs(held.fragment);
    if (runs.empty() || runs[0].track != &tracks_[0]) continue;
    const int64_t time = to_time(runs[0].time, tracks_[0].index.time_scale);
    if (!begin) begin = time;
    quickest = std::min(quickest, moment_of(held.came) - time);
  }
  if (begin) {
    // The quickest arrival shows where the new times belong. If they begin at 1 s, arrive at least
    // 9 s later than they say, and the usual delay is 2 s, the first picture goes to 1 + 9 - 2 = 8
    // s and `zero_` becomes -7 s. It goes at least a sixtieth of a second after the last one, so
    // that time does not run backwards. The old zero is kept for sound from before the pause.
    last_pause_ = *begin;
    zero_before_pause_ = *zero_;
    *zero_ = *begin - std::max(*begin + quickest - usual_delay_, last_ + shortest_picture);
  }
  for (const Held& held : std::exchange(held_, {})) {
    // The mark is added and not assigned: write() may drop a fragment, and then the next one has
    // to carry it.
    shown_from_here_ |= held.shown_from_here;
    TRY(write(held.fragment, held.came));
  }
  return {};
}

Result<> FragmentFile::write(ByteSpan fragment, Time came) {
  const std::vector<Run> runs = read_runs(fragment);
  if (runs.empty() || runs[0].track != &tracks_[0]) return {};
  if (!zero_ && !runs[0].samples[0].key) return {};
  const uint32_t picture_scale = tracks_[0].index.time_scale;
  // Has to come before the loop, since it sets `zero_` at the first picture and `last_` at each
  // one.
  follow_arrival(to_time(runs[0].time, picture_scale), moment_of(came));
  end_ = last_ + to_time(runs[0].samples.back().duration, picture_scale);

  std::vector<uint8_t> bytes(fragment.begin(), fragment.end());
  for (const Run& run : runs) {
    Track& track = *run.track;
    const uint32_t scale = track.index.time_scale;
    const bool pictures = track.index.kind == TrackKind::Video;
    // Sound can come later than the pictures of its moment. What is older than the pause still
    // counts from the zero that was valid then.
    const bool before_pause = !pictures && to_time(run.time, scale) < last_pause_;
    const int64_t at = static_cast<int64_t>(run.time) - to_ticks(before_pause ? zero_before_pause_ : *zero_, scale);
    if (at < 0) {  // sound that is older than the file
      // Renaming the box makes players skip it and changes no length, so the places of the other
      // runs stay right. Its sound remains in the file but is not entered in the index.
      std::ranges::copy(std::string_view("free"), bytes.begin() + static_cast<ptrdiff_t>(run.name_at));
      continue;
    }
    const auto time = static_cast<uint64_t>(at);
    overwrite(bytes, run.time_at, time, run.wide_time ? 8 : 4);
    const uint64_t offset = file_.position() + run.data_at;
    pictures ? add_picture(track, run, time, offset) : add_sound(track, run, time, offset);
  }
  return file_.append(std::move(bytes));
}

// Sets the zero at the first picture and then follows the delay. A quicker picture lowers it at
// once, while a late one raises it by at most 30 microseconds: after one that is 50 ms late the
// delay is still nearly the same.
void FragmentFile::follow_arrival(int64_t time, int64_t arrival) {
  if (!zero_) {
    zero_ = zero_before_pause_ = time;
    usual_delay_ = arrival;
  }
  // The quickest ones tell the delay: others were held up on their way.
  usual_delay_ = std::min(arrival - (time - *zero_), usual_delay_ + clock_drift);
  last_ = time - *zero_;
  if (std::exchange(shown_from_here_, false)) shown_from_ = last_;
}

void FragmentFile::add_picture(Track& track, const Run& run, uint64_t at, uint64_t offset) {
  std::vector<Mp4Sample>& samples = track.index.samples;
  // The true length of a picture is known when the next one comes. For pictures `track.end` is the
  // beginning of the last one: if that is 3000 and the next begins at 6500, the last one gets
  // 3500. It gets at least 1, even if the times stand still.
  if (!samples.empty()) samples.back().duration = static_cast<uint32_t>(std::max(at, track.end + 1) - track.end);
  track.end = at;
  for (size_t i = 0; i + 1 < run.samples.size(); ++i) track.end += run.samples[i].duration;
  samples.insert(samples.end(), run.samples.begin(), run.samples.end());
  track.index.chunks.push_back({offset, static_cast<uint32_t>(run.samples.size())});
}

void FragmentFile::add_sound(Track& track, const Run& run, uint64_t at, uint64_t offset) const {
  Mp4Track& index = track.index;
  if (index.samples.empty()) {
    index.start = track.end = at;
  } else if (at > track.end + loose_sound) {
    // Editing programs lay sound end to end, whatever the times say: a pause needs sound, too.
    const uint64_t frames = (at - track.end) / frame_samples;
    const auto size = static_cast<uint32_t>(silent_aac_frame(track.channels).size());
    if (size > 0) {
      index.samples.insert(index.samples.end(), frames, {size, frame_samples});
      index.chunks.insert(index.chunks.end(), frames, {silence_at_, 1});
      track.end += frames * frame_samples;
    }
    // What whole frames cannot fill goes to the last sample. A gap of 5000 takes 4 silent frames,
    // or 4096, and the last of them lasts 904 longer. Without a silent frame the last sample
    // before the gap is stretched over all of it.
    index.samples.back().duration += static_cast<uint32_t>(at - track.end);
    track.end = at;
  }
  for (const Mp4Sample& sample : run.samples) track.end += sample.duration;
  index.samples.insert(index.samples.end(), run.samples.begin(), run.samples.end());
  index.chunks.push_back({offset, static_cast<uint32_t>(run.samples.size())});
}

// The film begins later than the file.
void FragmentFile::cut_sound(Track& track, int64_t before) {
  Mp4Track& index = track.index;
  const auto begin = static_cast<uint64_t>(to_ticks(before, index.time_scale));
  size_t samples = 0, chunks = 0;
  // Whole samples are dropped until one begins at or after the cut. With frames of 1024 from 0 and
  // a cut at 2500, three go and `start` is 3072, which becomes 572 when counted from the film's
  // beginning.
  while (samples < index.samples.size() && index.start < begin) {
    Mp4Chunk& chunk = index.chunks[chunks];
    const Mp4Sample& sample = index.samples[samples++];
    index.start += sample.duration;
    // A chunk may be cut in its middle: it then begins behind the dropped sample and has one
    // fewer.
    chunk.offset += sample.size;
    if (--chunk.samples == 0) ++chunks;
  }
  index.samples.erase(index.samples.begin(), index.samples.begin() + static_cast<ptrdiff_t>(samples));
  index.chunks.erase(index.chunks.begin(), index.chunks.begin() + static_cast<ptrdiff_t>(chunks));
  index.start -= std::min(begin, index.start);
  // Browsers refuse a film that begins in the middle of its pictures and has a pause before its sound.
  if (before > 0 && index.start < frame_samples) index.start = 0;
}

Result<> FragmentFile::finish() {
  // Fragments still waiting after a pause have to be in the index before it is written.
  TRY(write_held());
  if (!zero_) return {};
  // Where pictures are coded in another order than they are shown, the first one is shown a little later than 0.
  const Mp4Track& pictures = tracks_[0].index;
  // `zero_` is set along with the first picture, so samples[0] exists here.
  const int64_t reordering = to_time(static_cast<uint64_t>(std::max(pictures.samples[0].shown_later, 0)), pictures.time_scale);
  const int64_t film_start = shown_from_ + reordering;
  tracks_[0].index.skip = static_cast<uint64_t>(to_ticks(film_start, pictures.time_scale));
  std::vector<Mp4Track> index;
  for (Track& track : tracks_) {
    // Pictures are not cut but skipped, as the first ones shown may need those before them; sound
    // is cut at the same moment, so both begin together.
    if (track.index.kind == TrackKind::Sound) cut_sound(track, film_start);
    index.push_back(std::move(track.index));
  }
  return file_.finish(movie_box(index, false));
}

}  // namespace zuno
