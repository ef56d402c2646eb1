#pragma once

namespace zuno {

// Whether the monitors are to stay on and the computer awake, though nobody touches it. To be repeated every second, always
// by the same thread: a desktop that does not answer holds it up for half a minute.
void keep_awake(bool wanted);

}  // namespace zuno
