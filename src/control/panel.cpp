/*
 * Runs one panel with two threads that meet at lock_. show() stores the wanted faces and wakes
 * write(), which sends the keys whose face differs from shown_. read() turns reports into presses;
 * when the connection gives no more, it sets gone_, which ends write() as well. The lock is given
 * up during each transfer to the device, so show() doesn't wait for it.
 */
#include "control/panel.h"

#include <algorithm>
#include <chrono>
#include <set>

namespace zuno {

using namespace std::chrono_literals;

void Panel::show(DeckKeyFaces faces) {
  std::lock_guard held(lock_);
  // Before the first call wanted_ is none, which differs even from an empty map. A first call
  // without faces is therefore stored, and makes a panel with displays draw all its keys dark.
  if (wanted_ == faces) return;
  wanted_ = std::move(faces);
  changed_.notify_one();
}

void Panel::read(const std::function<void(const std::string& key)>& pressed) {
  std::vector<bool> before;
  while (const auto report = connection_->read()) {
    auto down = read_keys(model, *report);
    if (!down) continue;
    // Places that are new count as up before, so a key held during the first report is a press. It
    // also keeps `before[place]` in range if the length changes.
    before.resize(down->size());
    for (size_t place = 0; place < down->size(); ++place) {
      if ((*down)[place] && !before[place]) pressed(panel_key_name(model, place));
    }
    before = std::move(*down);
  }
  std::lock_guard held(lock_);
  gone_ = true;
  changed_.notify_one();
}

// Needs the lock, and wanted_ must be set.
DeckKeyFace Panel::wanted_face(uint64_t key) const {
  const auto found = wanted_->find(key);
  return found == wanted_->end() ? DeckKeyFace() : found->second;
}

// Needs the lock. X-keys panels don't tell their number of keys, so the wanted and the shown ones
// are compared together: a key that is no longer wanted must still be put out. With displays every
// key is checked, and those never written count as outdated. Other panels have nothing to write.
std::vector<uint64_t> Panel::outdated_keys() const {
  std::set<uint64_t> keys;
  if (wanted_ && model.family == PanelModel::Family::XKeys) {
    for (const DeckKeyFaces& faces : {*wanted_, shown_}) {
      for (const auto& [key, _] : faces) keys.insert(key);
    }
  } else if (wanted_ && model.picture_size) {
    for (uint64_t key = 1; key <= model.keys; ++key) keys.insert(key);
  }
  std::vector<uint64_t> outdated;
  std::ranges::copy_if(keys, std::back_inserter(outdated), [&](uint64_t key) {
    const auto shown = shown_.find(key);
    return shown == shown_.end() || shown->second != wanted_face(key);
  });
  return outdated;
}

void Panel::write() {
  if (model.picture_size) {
    std::vector<uint8_t> brightness{3, 8, 70};
    brightness.resize(32);
    (void)connection_->set_feature(brightness);
  }
  std::unique_lock held(lock_);
  while (!gone_) {
    const std::vector<uint64_t> keys = outdated_keys();
    if (keys.empty()) {
      // The loop tests gone_ and the keys anew after each wake, so waking without a reason does no
      // harm.
      changed_.wait(held);
      continue;
    }
    bool failed = false;
    for (const uint64_t key : keys) {
      if (gone_) return;
      // Read just before its transfer, as show() may have changed it since the list was made.
      const DeckKeyFace face = wanted_face(key);
      held.unlock();
      const bool written = write_key(key, face).has_value();
      held.lock();
      // Records what was sent, not what is wanted by now. If show() changed the face meanwhile,
      // the next round finds the key outdated again.
      if (written) shown_[key] = face;
      failed |= !written;
    }
    // Failed keys stay outdated and are tried again. The pause keeps a failing device from being
    // written to without rest; only the panel's going ends it early.
    if (failed) changed_.wait_for(held, 300ms, [&] { return gone_; });
  }
}

Result<> Panel::write_key(uint64_t key, const DeckKeyFace& face) {
  if (model.family == PanelModel::Family::XKeys) {
    const bool lit = face.colour != KeyColour();
    // Keys count from 1 here but from 0 in the report: key 3 is sent as 2.
    std::vector<uint8_t> report{0, 0xB5, static_cast<uint8_t>(key - 1), lit};
    report.resize(std::max<size_t>(device.output_length, 36));
    return connection_->write(report);
  }
  const auto image = TRY(render_key_image(model.picture_size, face, model.upside_down));
  for (const auto& report : key_image_reports(key, image)) TRY(connection_->write(report));
  return {};
}

// Cuts the image into pieces of up to 1016 bytes behind a head of 8. An image of 2500 bytes gives
// pieces of 1016, 1016 and 468, numbered 0 to 2. An empty image still gives one report, marked as
// the last.
std::vector<std::vector<uint8_t>> key_image_reports(uint64_t key, std::span<const uint8_t> image) {
  constexpr size_t length = 1024, head = 8;
  std::vector<std::vector<uint8_t>> reports;
  do {
    const auto piece = image.first(std::min(image.size(), length - head));
    image = image.subspan(piece.size());
    const auto low = [](size_t number) { return static_cast<uint8_t>(number); };
    // The fourth byte is 1 only in the last report, as `image` is by now what remains. Length and
    // number go low byte first: 1016 is 0xF8, 0x03.
    std::vector<uint8_t> report{2, 7, low(key - 1), image.empty(), low(piece.size()), low(piece.size() >> 8),
                                low(reports.size()), low(reports.size() >> 8)};
    report.insert(report.end(), piece.begin(), piece.end());
    report.resize(length);
    reports.push_back(std::move(report));
  } while (!image.empty());
  return reports;
}

}  // namespace zuno
