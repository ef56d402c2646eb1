#pragma once

#include <functional>
#include <string_view>

#include "platform/web_window.h"

class QUrl;
class QWebEnginePage;

namespace zuno::web {

class Window;

// The windows by label. These belong to the UI thread; what other threads may know of a window (handle, place,
// address) is copied out for them whenever it changes.
Window* window_named(std::string_view label);
void forget_window(Window& window);
void close_all_windows();
void note_native_window(const Window& window);
void note_window_place(const Window& window);
void note_page_address(const Window& window);
void note_kept_picture(const Window& window);
// Whether some window was sent to just this address, and not by a page. Any thread.
bool was_opened(const QUrl& address);
const WebWindowEvents& window_events();

// The page of a new window: permissions, failed loads, windows that it opens itself.
QWebEnginePage* make_page(Window& window, const WebWindowOptions& options);

}  // namespace zuno::web
