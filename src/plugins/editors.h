#pragma once

#include <memory>
#include <vector>

#include "plugins/plugin.h"
#include "plugins/run_loop.h"

struct _XDisplay;

namespace zuno::vst {

// The windows in which plug-ins show their controls, one for each, above all others. Main thread.
class Editors {
 public:
  explicit Editors(RunLoop& loop);

  // With its corner at this place of the desktop; one that is open comes to the front.
  Result<> open(const std::shared_ptr<Plugin>& plugin, int x, int y);
  void close(const Plugin& plugin);
  void close_all();
  // Serves the X server's events. Answers plug-ins whose window the operator has closed.
  std::vector<std::shared_ptr<Plugin>> tend();

 private:
  using Window = unsigned long;
  class Frame;
  struct Editor {
    Window window;
    std::shared_ptr<Plugin> plugin;
    Ref<IPlugFrame> frame;
    Ref<IPlugView> view;
  };
  void resize(Window window, int width, int height);
  void fix_size(Window window, int width, int height, int x, int y);
  Window make_window(const std::string& title, int width, int height, int x, int y);
  void end(size_t index);

  RunLoop& loop_;
  _XDisplay* display_ = nullptr;
  unsigned long protocols_{}, delete_window_{};
  std::vector<Editor> editors_;
};

}  // namespace zuno::vst
