/*
 * Turns stereo samples into loudness figures. Each side runs through two filter stages, and the
 * squares of both sides add up to one mean energy per 100 ms block. The newest 30 blocks give the
 * momentary and short-term values, while two histograms gather the windows since the last reset
 * for the integrated value and the range. Feeding and reading share one state under one lock.
 */
#include "audio/loudness_meter.h"

#include <algorithm>
#include <cmath>
#include <numeric>

namespace zuno {

namespace {

constexpr uint32_t block_frames = 4'800;
// In blocks of 100 ms: 400 ms and 3 s.
constexpr size_t momentary_blocks = 4, short_term_blocks = 30;
constexpr double lowest = -70, inaudible = 1e-12;
constexpr float no_value = -99;

// K-weighting at 48 kHz: a shelf for the head, a high pass for the ear.
struct Coefficients {
  double b0, b1, b2, a1, a2;
};
constexpr Coefficients k_weighting[2] = {
    {1.53512485958697, -2.69169618940638, 1.19839281085285, -1.69065929318241, 0.73248077421585},
    {1.0, -2.0, 1.0, -1.99004745483398, 0.99007225036621},
};

double loudness(double energy) { return 10 * std::log10(energy) - 0.691; }
float shown(double energy) { return energy > inaudible ? static_cast<float>(loudness(energy)) : no_value; }

// Needs at least `count` blocks, or the start lies before the deque; callers check the size first.
double mean_of_newest(const std::deque<double>& blocks, size_t count) {
  return std::accumulate(blocks.end() - static_cast<ptrdiff_t>(count), blocks.end(), 0.0) / static_cast<double>(count);
}

// Silence fades into numbers that the processor handles a hundred times slower.
void forget_inaudible(double& memory) {
  if (std::abs(memory) < 1e-30) memory = 0;
}

}  // namespace

void LoudnessMeter::Histogram::add(double energy) {
  if (energy <= inaudible) return;
  const auto value = static_cast<float>(loudness(energy));
  if (value < static_cast<float>(lowest)) return;
  // A loudness of -23 goes to bin 470; what is louder than the last bin is counted there.
  Bin& bin = bins[std::min(static_cast<size_t>((value + 70) * 10), bins.size() - 1)];
  ++bin.count;
  bin.energy += energy;
}

// Takes the mean of the energies, not of the decibels. With a mean of -23 and `below` 10 the
// answer is bin 370. An empty histogram gives the bin count, so that loops from there do nothing.
size_t LoudnessMeter::Histogram::gate(double below) const {
  Bin all;
  for (const Bin& bin : bins) {
    all.count += bin.count;
    all.energy += bin.energy;
  }
  if (all.count == 0) return bins.size();
  const double mean = all.energy / static_cast<double>(all.count);
  if (mean <= inaudible) return 0;
  return static_cast<size_t>(std::clamp((loudness(mean) - below - lowest) * 10, 0.0, static_cast<double>(bins.size())));
}

// Called with the lock held. The windows overlap: each new block completes another one of 400 ms,
// and of 3 s once 30 blocks are there.
void LoudnessMeter::close_block(Clock::time_point now) {
  State& all = state_;
  all.blocks.push_back(all.energy / block_frames);
  if (all.blocks.size() > short_term_blocks) all.blocks.pop_front();
  all.energy = 0;
  all.frames = 0;
  if (all.blocks.size() >= momentary_blocks) all.momentary.add(mean_of_newest(all.blocks, momentary_blocks));
  if (all.blocks.size() == short_term_blocks) all.short_term.add(mean_of_newest(all.blocks, short_term_blocks));
  // A peak as loud or louder starts the 3 s again; after them the held one drops to that of this
  // block.
  if (all.peak >= all.held_peak || now - all.held_since > std::chrono::seconds(3)) {
    all.held_peak = all.peak;
    all.held_since = now;
  }
  all.peak = 0;
  for (auto& side : all.filters) {
    for (Section& section : side) {
      forget_inaudible(section.s1);
      forget_inaudible(section.s2);
    }
  }
}

void LoudnessMeter::feed(const std::vector<int16_t>& samples, Clock::time_point now) {
  std::lock_guard held(lock_);
  // A last sample without a partner is left out. An unfinished block waits in the state for the
  // next call.
  for (size_t i = 0; i + 1 < samples.size(); i += 2) {
    for (size_t side = 0; side < 2; ++side) {
      const int sample = samples[i + side];
      state_.peak = std::max(state_.peak, std::abs(sample));
      double x = sample / 32768.0;
      for (size_t stage = 0; stage < 2; ++stage) {
        const Coefficients& k = k_weighting[stage];
        Section& section = state_.filters[side][stage];
        // The two memories carry the filter from sample to sample, also across calls. `s1` must be
        // renewed first, as it needs the old `s2`.
        const double y = k.b0 * x + section.s1;
        section.s1 = k.b1 * x - k.a1 * y + section.s2;
        section.s2 = k.b2 * x - k.a2 * y;
        x = y;
      }
      state_.energy += x * x;
    }
    if (++state_.frames == block_frames) close_block(now);
  }
  state_.fed = now;
}

LoudnessReadout LoudnessMeter::read(Clock::time_point now) {
  std::lock_guard held(lock_);
  LoudnessReadout result;
  // These names are bound by position, so they must keep the order of the fields in State.
  const auto& [filters, energy, frames, peak, blocks, momentary, short_term, held_peak, held_since, fed] = state_;
  if (blocks.size() >= momentary_blocks) result.momentary = shown(mean_of_newest(blocks, momentary_blocks));
  if (blocks.size() == short_term_blocks) result.short_term = shown(mean_of_newest(blocks, short_term_blocks));

  Histogram::Bin loud;
  for (size_t i = momentary.gate(10); i < momentary.bins.size(); ++i) {
    loud.count += momentary.bins[i].count;
    loud.energy += momentary.bins[i].energy;
  }
  if (loud.count > 0) result.integrated = shown(loud.energy / static_cast<double>(loud.count));

  const size_t first = short_term.gate(20);
  uint64_t count = 0;
  for (size_t i = first; i < short_term.bins.size(); ++i) count += short_term.bins[i].count;
  if (count > 0) {
    auto percentile = [&](double part) {
      // Ranks count from 0: of 101 windows, the 10th and 95th percentiles are ranks 10 and 95. The
      // search stops in the bin that holds the rank, which exists because rank is below `count`.
      const auto rank = static_cast<uint64_t>(std::llround(static_cast<double>(count - 1) * part));
      size_t i = first;
      for (uint64_t passed = short_term.bins[i].count; passed <= rank;) passed += short_term.bins[++i].count;
      return static_cast<double>(i) / 10;
    };
    result.range = static_cast<float>(percentile(0.95) - percentile(0.1));
  }
  if (held_peak > 0) result.peak = 20 * std::log10(static_cast<float>(held_peak) / 32768);
  // The second test keeps a meter that was never fed inactive, even when the clock has only just
  // started.
  result.active = now - fed < std::chrono::milliseconds(1'500) && fed != Clock::time_point();
  return result;
}

void LoudnessMeter::reset() {
  std::lock_guard held(lock_);
  state_ = State();
}

}  // namespace zuno
