#pragma once

#include <condition_variable>
#include <functional>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "control/key_faces.h"
#include "control/panel_model.h"

namespace zuno {

// A panel that is open. One thread reads its keys and another one writes its pictures and lights, each at the device's
// pace: nobody else ever waits for it. It remembers what its keys show, so a steady show writes nothing, and a panel that
// was plugged in anew gets everything.
class Panel {
 public:
  Panel(HidDevice device, PanelModel model, std::shared_ptr<HidConnection> connection)
      : device(std::move(device)), model(std::move(model)), connection_(std::move(connection)) {}

  const HidDevice device;
  const PanelModel model;

  // What its keys show from now on. Those that are not named are dark.
  void show(DeckKeyFaces faces);

  // Calls `pressed` with the name of each key that goes down. Returns when the panel was pulled out.
  void read(const std::function<void(const std::string& key)>& pressed);
  // Brings the keys up to date, until the panel was pulled out.
  void write();

 private:
  DeckKeyFace wanted_face(uint64_t key) const;
  std::vector<uint64_t> outdated_keys() const;
  Result<> write_key(uint64_t key, const DeckKeyFace& face);

  const std::shared_ptr<HidConnection> connection_;
  std::mutex lock_;
  std::condition_variable changed_;
  std::optional<DeckKeyFaces> wanted_;  // none: nobody has said yet
  DeckKeyFaces shown_;                  // written as a whole
  bool gone_ = false;
};

// The reports that write one key's picture.
std::vector<std::vector<uint8_t>> key_image_reports(uint64_t key, std::span<const uint8_t> image);

}  // namespace zuno
