/*
 * Puts plug-in views into X11 windows and takes them out again. All windows share one connection,
 * which the first open makes and hands to the run loop. open builds the window, gives the view its
 * frame, attaches it and only then lists it in editors_; end undoes this for every way of closing.
 * While a view is attached it can ask for another size through its frame, and tend reads the X
 * events to find windows that the operator closes.
 */
#include "plugins/editors.h"

#include <X11/Xatom.h>
#include <X11/Xlib.h>
#include <X11/Xutil.h>
#include <fmt/format.h>

#include <algorithm>

namespace zuno::vst {

namespace {
// Also the least size after the view has told its own: one of 150 x 400 gets a window of 200 x
// 400. Later wishes of the plug-in are not held to it.
constexpr int least_width = 200, least_height = 100;  // of a new window
}  // namespace

// What a plug-in asks for a window of another size.
class Editors::Frame final : public HostObject<IPlugFrame> {
 public:
  Frame(Editors& editors, Window window) : editors_(editors), window_(window) {}

  // The window changes first, then the view is told, so that it draws into a window that has been
  // asked to take the new size.
  Answer resizeView(IPlugView* view, ViewRect* size) override {
    if (!size) return no;
    editors_.resize(window_, size->right - size->left, size->bottom - size->top);
    if (view) view->onSize(size);
    return ok;
  }

 private:
  void* other_interface(Id wanted) override { return same_id(wanted, IRunLoop::id) ? &editors_.loop_ : nullptr; }
  Editors& editors_;
  const Window window_;
};

// The handler holds for the whole process and all its connections. A request for a window that is
// gone then simply does nothing.
Editors::Editors(RunLoop& loop) : loop_(loop) {
  // A plug-in's window may vanish at any time. The library's own answer would end the program.
  XSetErrorHandler([](Display*, XErrorEvent*) { return 0; });
}

// Only the plug-in changes the size, and only the operator the place.
void Editors::fix_size(Window window, int width, int height, int x, int y) {
  XSizeHints hints{};
  hints.flags = USPosition | PMinSize | PMaxSize;
  hints.x = x;
  hints.y = y;
  // Equal limits tell the window manager that the operator can't resize the window.
  hints.min_width = hints.max_width = width;
  hints.min_height = hints.max_height = height;
  XSetWMNormalHints(display_, window, &hints);
}

void Editors::resize(Window window, int width, int height) {
  // X refuses a window with a width or height of 0.
  width = std::max(width, 1);
  height = std::max(height, 1);
  XWindowAttributes place{};
  XGetWindowAttributes(display_, window, &place);
  // The limits change before the size, else a window manager could hold the new size to the old
  // ones.
  fix_size(window, width, height, place.x, place.y);
  XResizeWindow(display_, window, static_cast<unsigned>(width), static_cast<unsigned>(height));
  XFlush(display_);
}

Editors::Window Editors::make_window(const std::string& title, int width, int height, int x, int y) {
  const Window window = XCreateSimpleWindow(display_, DefaultRootWindow(display_), x, y, static_cast<unsigned>(width),
                                            static_cast<unsigned>(height), 0, 0, 0);
  const auto atom = [&](const char* name) { return XInternAtom(display_, name, False); };
  const auto set = [&](const char* property, Atom type, int format, const void* data, size_t count) {
    XChangeProperty(display_, window, atom(property), type, format, PropModeReplace, static_cast<const uint8_t*>(data),
                    static_cast<int>(count));
  };
  set("_NET_WM_NAME", atom("UTF8_STRING"), 8, title.data(), title.size());
  // For window managers that don't read the UTF-8 title above.
  XStoreName(display_, window, title.c_str());
  // Set before the window is mapped, when the manager reads this property. Xlib takes items of
  // format 32 as longs, so an Atom fits as it is.
  const Atom above = atom("_NET_WM_STATE_ABOVE");
  set("_NET_WM_STATE", XA_ATOM, 32, &above, 1);
  char name[] = "zuno", kind[] = "ZunoVstEditor";
  XClassHint class_hint{name, kind};
  XSetClassHint(display_, window, &class_hint);
  XSetWMProtocols(display_, window, &delete_window_, 1);  // else closing it cuts the connection
  fix_size(window, width, height, x, y);
  return window;
}

Result<> Editors::open(const std::shared_ptr<Plugin>& plugin, int x, int y) {
  const auto there = std::ranges::find(editors_, plugin, &Editor::plugin);
  if (there != editors_.end()) {
    XMapRaised(display_, there->window);
    XFlush(display_);
    return {};
  }
  if (!plugin->controller()) return fail("this plugin has no editor");
  // When this fails, display_ stays null and the next open tries again.
  if (!display_) {
    display_ = XOpenDisplay(nullptr);
    if (!display_) return fail("cannot open the display");
    protocols_ = XInternAtom(display_, "WM_PROTOCOLS", False);
    delete_window_ = XInternAtom(display_, "WM_DELETE_WINDOW", False);
    loop_.watch(ConnectionNumber(display_));
  }
  Ref<IPlugView> view(plugin->controller()->createView("editor"));
  if (!view) return fail("this plugin has no editor window");
  constexpr const char* kind = "X11EmbedWindowID";
  // Asked before there is a window, so a refusal leaves nothing to undo.
  if (view->isPlatformTypeSupported(kind) != ok) return fail("the plugin editor does not support X11");

  const Window window = make_window(fmt::format("{} - Zuno", plugin->name()), least_width, least_height, x, y);
  XSync(display_, False);  // the plug-in looks for it over a connection of its own
  // Set before attaching, because the view may ask for the run loop or another size while it
  // attaches. That works before the editor is listed, since the frame knows its window by id.
  Ref<IPlugFrame> frame(new Frame(*this, window));
  view->setFrame(frame.get());
  if (view->attached(reinterpret_cast<void*>(window), kind) != ok) {
    view->setFrame(nullptr);
    view = {};
    XDestroyWindow(display_, window);
    XFlush(display_);
    return fail("the plugin editor could not open");
  }
  // Asked before, some plug-ins build all that they show, only to measure it: the window takes twice as long.
  ViewRect size;
  view->getSize(&size);
  resize(window, std::max(size.right - size.left, least_width), std::max(size.bottom - size.top, least_height));
  // Shown only now, with its size known.
  XMapRaised(display_, window);
  XFlush(display_);
  editors_.push_back({window, plugin, std::move(frame), std::move(view)});
  return {};
}

void Editors::end(size_t index) {
  // Taken off the list first, so that whatever the view calls while it goes finds no half-closed
  // editor. The local copy keeps the plug-in and frame alive until the end, and the view lets go
  // before its window is destroyed.
  Editor editor = std::move(editors_[index]);
  editors_.erase(editors_.begin() + static_cast<ptrdiff_t>(index));
  editor.view->setFrame(nullptr);
  editor.view->removed();
  editor.view = {};
  XDestroyWindow(display_, editor.window);
  XFlush(display_);
}

void Editors::close(const Plugin& plugin) {
  const auto is_its = [&](const Editor& editor) { return editor.plugin.get() == &plugin; };
  const auto found = std::ranges::find_if(editors_, is_its);
  if (found != editors_.end()) end(static_cast<size_t>(found - editors_.begin()));
}

void Editors::close_all() {
  while (!editors_.empty()) end(0);
}

std::vector<std::shared_ptr<Plugin>> Editors::tend() {
  std::vector<std::shared_ptr<Plugin>> closed;
  // XNextEvent would block on an empty queue, so XPending is asked each time.
  while (display_ && XPending(display_) > 0) {
    XEvent event;
    XNextEvent(display_, &event);
    // The close button comes as a message, not as a destroyed window; the window stays until end
    // destroys it. Other events are dropped.
    const bool closes = event.type == ClientMessage && event.xclient.message_type == protocols_ &&
                        static_cast<Atom>(event.xclient.data.l[0]) == delete_window_;
    // A second close request for the same window finds nothing here and is skipped.
    const auto its = std::ranges::find(editors_, event.xany.window, &Editor::window);
    if (!closes || its == editors_.end()) continue;
    // Copied before end, which erases the entry that `its` points to.
    closed.push_back(its->plugin);
    end(static_cast<size_t>(its - editors_.begin()));
  }
  return closed;
}

}  // namespace zuno::vst
