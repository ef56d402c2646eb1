#pragma once

namespace zuno {

// The web engine plays through a process of its own, which never finds a sound server again that it has lost, or that
// was not there when it began. Ended, it is started anew as soon as the pages' videos ask for sound
// (ui/shared/sound-recovery.js).
void end_web_sound_process();

}  // namespace zuno
