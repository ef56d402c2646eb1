#pragma once

#include <cstdint>
#include <mutex>
#include <optional>
#include <string>

#include "base/result.h"
#include "model/screen_id.h"

namespace zuno {

struct App;

// The Program that a guest sees, on the live channel that the call's page reads: of a size that every line takes, and only
// while there is somebody to see it. Guests who see the same screen share one encoder.
class ReturnPicture {
 public:
  ReturnPicture(App& app, const std::string& room);
  ~ReturnPicture();
  ReturnPicture(const ReturnPicture&) = delete;

  // Shows this screen, by its place in the list, from now on; the last one when there are fewer. May wait for windows.
  Result<> show(uint64_t screen);
  void stop();

 private:
  App& app_;
  const std::string pipeline_, channel_;
  std::mutex lock_;
  std::optional<ScreenId> shown_;
};

// The live channel of a room's return picture.
std::string return_channel(const std::string& room);

}  // namespace zuno
