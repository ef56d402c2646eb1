/*
 * Keeps the newest fragments of a live stream in a deque and cuts a film out of them on demand.
 * The stream hands over its init segment with begin and its fragments with push, while trim takes
 * what is too old from the front. For a film, write copies the pieces it needs under the lock and
 * builds the file after releasing it, so that a slow disk does not hold up the stream.
 */
#include "replay/angle_ring.h"

#include <algorithm>
#include <iterator>

#include "containers/fragment_file.h"

namespace zuno {

namespace {

using Clock = std::chrono::steady_clock;
using namespace std::chrono_literals;

constexpr size_t fewest_pictures = 5;
constexpr auto longest_silence = 1s;  // at the end of an event: a camera that was pulled out has no part in it

bool is_key(const LivePiece& piece) { return piece.kind == LivePiece::Kind::KeyPicture; }

}  // namespace

void AngleRing::begin(SharedBytes init, bool joined) {
  // Declared before the lock, so that the old pieces are freed after it is released.
  std::deque<LivePiece> dropped;
  std::lock_guard held(lock_);
  if (!init_ || !have_same_tracks(*init_, *init)) pieces_.swap(dropped);
  init_ = std::move(init);
  // Stays set until push accepts a piece, even if begin is called again without `joined` in
  // between.
  begins_anew_ |= joined;
}

void AngleRing::push(LivePiece piece) {
  std::lock_guard held(lock_);
  // A stream that is joined again brings once more what was there.
  if (pieces_.empty() ? !is_key(piece) : piece.came <= pieces_.back().came) return;
  piece.after_pause |= std::exchange(begins_anew_, false) && is_key(piece);  // else it only goes on
  pieces_.push_back(std::move(piece));
  trim(pieces_.back().came);
}

void AngleRing::set_window(std::chrono::seconds window) {
  std::lock_guard held(lock_);
  window_ = window;
  trim(Clock::now());
}

// The caller holds the lock. Pieces go up to the next key picture, since the front has to be one:
// with a window of 60 s and keys at 0 s and 2 s, a piece at 61 s drops everything before 2 s.
void AngleRing::trim(Time now) {
  while (!pieces_.empty() && now - pieces_.front().came > window_) {
    do pieces_.pop_front();
    while (!pieces_.empty() && !is_key(pieces_.front()));
  }
}

double AngleRing::seconds() {
  std::lock_guard held(lock_);
  if (pieces_.empty() || Clock::now() - pieces_.back().came > longest_silence) return 0;
  return std::chrono::duration<double>(pieces_.back().came - pieces_.front().came).count();
}

std::optional<Result<ClipPtr>> AngleRing::write(Time from, Time to, const std::filesystem::path& path) {
  SharedBytes init;
  std::vector<LivePiece> pieces;
  {
    std::lock_guard held(lock_);
    const auto end = std::ranges::find_if(pieces_, [to](const LivePiece& piece) { return piece.came > to; });
    auto begin = pieces_.begin();
    // Finds the last key picture at or before `from`, as decoding must start there. With keys at
    // 10 s and 12 s and `from` at 13 s the copy begins at 12 s, and the film is shown from the
    // first piece at or after 13 s.
    for (auto at = begin; at != end && at->came <= from; ++at) {
      if (is_key(*at)) begin = at;
    }
    std::copy(begin, end, std::back_inserter(pieces));
    init = init_;
  }
  if (pieces.size() < fewest_pictures || to - pieces.back().came > longest_silence) return {};
  return write_clip(path, [&](WriteAt write) -> Result<> {
    FragmentFile film(std::move(write));
    TRY(film.begin(*init));
    bool shown = false;
    for (const LivePiece& piece : pieces) {
      if (!shown && piece.came >= from) {
        film.show_from_here();
        shown = true;
      }
      TRY(film.add(*piece.data, piece.came, piece.after_pause));
    }
    return film.finish();
  });
}

}  // namespace zuno
