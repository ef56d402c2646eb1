#pragma once

#include <cstdint>
#include <mutex>
#include <optional>
#include <string>

#include "base/result.h"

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
  // What it shows: a screen is known by the number that stays, and captured by the one that moves.
  struct Shown {
    uint64_t screen, window;
    bool operator==(const Shown&) const = default;
  };
  std::optional<Shown> shown_;
};

// The live channel of a room's return picture.
std::string return_channel(const std::string& room);

}  // namespace zuno
