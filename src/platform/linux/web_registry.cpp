/*
 * Keeps the program's web windows under their labels and carries calls from other threads to them.
 * A call that changes an existing window runs as a task on the UI thread, where its label is
 * looked up, so a window that has gone meanwhile is passed over in silence. Questions about
 * handle, place or address are answered from a locked table beside the windows. The windows
 * refresh that table through the note functions, which update an entry that exists but never make
 * one. Creating a window, changing its frame and evaluating a script wait for the UI thread to
 * answer.
 */
#include "platform/linux/web_registry.h"

#include <QWebEnginePage>
#include <algorithm>
#include <map>
#include <thread>
#include <tuple>

#include "base/channel.h"
#include "base/guarded.h"
#include "platform/linux/web_internal.h"
#include "platform/linux/web_view.h"
#include "platform/linux/x11_window_list.h"

namespace zuno {

namespace {

struct Facts {
  WindowId id = 0;
  Rect rect;
  std::string address;
  QUrl opened;  // by the program, whatever the page has led to since
  bool keeps_picture = false;
};
// The table is made on first use and never destroyed, so a thread that still runs while the
// program ends can lock it. std::less<> lets it be searched with a string_view without building a
// string.
Guarded<std::map<std::string, Facts, std::less<>>>& facts() {
  static auto& only = *new Guarded<std::map<std::string, Facts, std::less<>>>;
  return only;
}

std::map<std::string, web::Window*, std::less<>> windows;  // UI thread
WebWindowEvents events;                                     // set before the first window

// Hands out a copy, so the lock is free again before the caller looks at it.
std::optional<Facts> facts_of(std::string_view label) {
  auto known = facts().lock();
  auto found = known->find(label);
  if (found == known->end()) return std::nullopt;
  return found->second;
}

// The table entry is made after the window, so notes that come while the window is being built
// find no entry and are dropped. That is why handle and place are read here. The entry has to
// stand before load(), whose events may already want to write to it.
Result<> create_here(const WebWindowOptions& options) {
  if (windows.contains(options.label)) return fail("a window named " + options.label + " exists already");
  auto* window = new web::Window(options);
  windows[options.label] = window;
  const QRect place = window->geometry();
  const QUrl address = web::page_url(options.page);
  (*facts().lock())[options.label] = {window->winId(), {place.x(), place.y(), place.width(), place.height()}, {}, address};
  window->load(address);
  if (options.visible) window->show_page();
  return {};
}

// Runs `work` with the window on the UI thread, if it still exists then.
void with_window(std::string_view label, std::function<void(web::Window&)> work) {
  // The task owns its label and work, because it may run after the caller's string_view has lost
  // its text.
  auto task = [label = std::string(label), work = std::move(work)] {
    if (web::Window* window = web::window_named(label)) work(*window);
  };
  // On the UI thread the work is done when this returns; from another thread it may still be
  // ahead.
  if (on_ui_thread()) task();
  else run_on_ui(std::move(task));
}

// The same, and waits until it is done. Not on the UI thread.
void in_window(std::string_view label, std::function<void(web::Window&)> work) {
  auto [slot, answer] = make_channel<bool>();
  // The answer is sent after the work has returned, so the caller can build on its result.
  with_window(label, [work = std::move(work), slot = std::move(slot)](web::Window& window) {
    work(window);
    slot.send(true);
  });
  slot.close();
  answer.receive();
}

// Takes the window off the screen behind the toolkit's back, whose way has the page stop drawing. The window manager
// takes it out of its frame then, and gives it a place of its own choice.
void withdraw(WindowId window) {
  const auto display = x11::shared_display();
  if (!display) return;
  xcb_unmap_notify_event_t event{};  // for one that is minimised: it is not mapped
  event.response_type = XCB_UNMAP_NOTIFY;
  event.event = display->root();
  const xcb_window_t id = event.window = static_cast<xcb_window_t>(window);
  xcb_unmap_window(display->connection(), id);
  xcb_send_event(display->connection(), 0, display->root(),
                 XCB_EVENT_MASK_SUBSTRUCTURE_NOTIFY | XCB_EVENT_MASK_SUBSTRUCTURE_REDIRECT,
                 reinterpret_cast<const char*>(&event));
  display->finish();
  // Waits until the window is its own top level again, in up to 500 rounds of 2 ms, so about a
  // second. After that the caller goes on regardless.
  for (int i = 0; i < 500 && x11::top_level_of(*display, id) != id; ++i) {
    std::this_thread::sleep_for(std::chrono::milliseconds(2));
  }
}

Json to_json(const QVariant& value) {
  switch (value.typeId()) {
    case QMetaType::Bool: return value.toBool();
    case QMetaType::Int: return value.toInt();
    case QMetaType::LongLong: return int64_t(value.toLongLong());
    case QMetaType::Double: {
      const double number = value.toDouble();
      // A whole number becomes an integer: 3.0 turns into 3, while 2.5 stays as it is. Below 9e15
      // a double still holds each whole number exactly. The size is tested first because NaN and
      // infinity fail there and must not reach the cast.
      if (std::abs(number) < 9e15 && number == double(int64_t(number))) return int64_t(number);
      return number;
    }
    case QMetaType::QString: return value.toString().toStdString();
    case QMetaType::QVariantList: {
      Json::Array list;
      for (const QVariant& item : value.toList()) list.push_back(to_json(item));
      return list;
    }
    case QMetaType::QVariantMap: {
      Json::Object object;
      const QVariantMap map = value.toMap();
      for (auto item = map.begin(); item != map.end(); ++item) object[item.key().toStdString()] = to_json(item.value());
      return object;
    }
    default: return {};
  }
}

}  // namespace

namespace web {

Window* window_named(std::string_view label) {
  auto found = windows.find(label);
  return found == windows.end() ? nullptr : found->second;
}

// Frees the label but does not delete the window; that stays with the caller, which does it with
// deleteLater().
void forget_window(Window& window) {
  windows.erase(window.label());
  facts().lock()->erase(window.label());
}

void close_all_windows() {
  facts().lock()->clear();
  // The map is emptied before the first window is deleted, so code that runs during a destructor
  // finds no half-destroyed window by label, and an erase there cannot disturb this loop.
  for (auto& [label, window] : std::exchange(windows, {})) delete window;
}

void note_native_window(const Window& window) {
  auto known = facts().lock();
  auto found = known->find(window.label());
  // internalWinId() just reads the handle, whereas winId() would make a native window if there
  // were none.
  if (found != known->end()) found->second.id = window.internalWinId();
}

// Move and resize events both end here, so a place that is already known is dropped. The lock is
// released before the event goes out, because a handler may well ask for web_window_rect(), which
// takes the same lock.
void note_window_place(const Window& window) {
  const QRect place = window.geometry();
  const Rect rect{place.x(), place.y(), place.width(), place.height()};
  {
    auto known = facts().lock();
    auto found = known->find(window.label());
    if (found == known->end() || found->second.rect == rect) return;
    found->second.rect = rect;
  }
  send_window_place(window.label(), rect);
  if (events.moved_or_resized) events.moved_or_resized(window.label());
}

void note_page_address(const Window& window) {
  auto known = facts().lock();
  auto found = known->find(window.label());
  if (found != known->end()) found->second.address = window.url().toString(QUrl::FullyEncoded).toStdString();
}

bool was_opened(const QUrl& address) {
  // As the browser writes it: it escapes more than the operator has to.
  const auto plain = [](const QUrl& url) {
    const QUrl shown = url.adjusted(QUrl::RemoveUserInfo | QUrl::RemoveFragment);
    return QByteArray::fromPercentEncoding((shown.path().isEmpty() ? shown.resolved(QUrl("/")) : shown).toEncoded());
  };
  const QByteArray asked = plain(address);
  const auto known = facts().lock();
  // A site leads on from there, as from "/" to "/login". What a remote control is to do stands in the query.
  const auto site = [](const QUrl& url) { return std::tuple(url.scheme(), url.host(), url.port()); };
  return std::ranges::any_of(*known, [&](const auto& window) {
    const QUrl& opened = window.second.opened;
    return plain(opened) == asked || (!address.hasQuery() && site(opened) == site(address));
  });
}

void note_kept_picture(const Window& window) {
  auto known = facts().lock();
  auto found = known->find(window.label());
  // The picture is kept just while the window's updates are off, so the flag is read from there.
  if (found != known->end()) found->second.keeps_picture = !window.updatesEnabled();
}

const WebWindowEvents& window_events() { return events; }

}  // namespace web

Result<> create_web_window(const WebWindowOptions& options) {
  // The UI thread must not wait for a task that it would have to run itself.
  if (on_ui_thread()) return create_here(options);
  auto [slot, answer] = make_channel<Result<>>();
  run_on_ui([options, slot = std::move(slot)] { slot.send(create_here(options)); });
  slot.close();
  auto result = answer.receive();
  // No answer at all means that the task went away without running.
  if (!result) return fail("the program is ending");
  return std::move(*result);
}

bool has_web_window(std::string_view label) { return facts_of(label).has_value(); }

// The label is given up first, so it can be used again at once. The window itself is deleted
// later, from the event loop, since this call may come out of one of its own events.
void destroy_web_window(std::string_view label) {
  with_window(label, [](web::Window& window) {
    web::forget_window(window);
    window.hide();
    window.deleteLater();
  });
}

// Zero when no window has this label.
WindowId native_window(std::string_view label) {
  auto known = facts_of(label);
  return known ? known->id : 0;
}

void show_web_window(std::string_view label) {
  with_window(label, [](web::Window& window) { window.show_page(); });
}
void hide_web_window(std::string_view label) {
  with_window(label, [](web::Window& window) { window.hide(); });
}
void set_web_window_title(std::string_view label, std::string_view title) {
  with_window(label, [title = web::to_qt(title)](web::Window& window) { window.setWindowTitle(title); });
}
void set_web_window_rect(std::string_view label, Rect inner) {
  // The rectangle is that of the content; a frame of the window manager lies outside it.
  with_window(label, [inner](web::Window& window) { window.setGeometry(inner.x, inner.y, inner.w, inner.h); });
}
void move_web_window_to(std::string_view label, Rect monitor) {
  with_window(label, [monitor](web::Window& window) {
    const bool maximized = window.isMaximized();
    if (maximized) window.showNormal();  // window managers hold a maximized one where it is
    const QSize size = window.size().boundedTo(QSize(monitor.w, monitor.h));
    // Centred on the monitor: a window of 800x600 on one of 1920x1080 that begins at x 1920 goes
    // to x 1920 + 560 = 2480 and y 240. One larger than the monitor has been cut down to it above.
    window.setGeometry(monitor.x + (monitor.w - size.width()) / 2, monitor.y + (monitor.h - size.height()) / 2, size.width(),
                       size.height());
    if (maximized) window.showMaximized();
  });
}
void set_web_window_frame(std::string_view label, bool frame, Rect inner) {
  // Window managers look at whether they should leave a window alone when it is mapped, so it has
  // to be off the screen while set_frame() changes that.
  withdraw(native_window(label));
  in_window(label, [=](web::Window& window) {
    const bool minimised = window.isMinimized();
    if (minimised) window.hide();
    window.set_frame(frame);
    window.setGeometry(inner.x, inner.y, inner.w, inner.h);
    if (minimised) window.showNormal();
  });
  // in_window() has waited for the new flags and geometry, so this comes after them. The handle is
  // asked for anew instead of being kept from above.
  place_window(native_window(label), inner, Placement::Topmost);
}
std::optional<Rect> web_window_rect(std::string_view label) {
  auto known = facts_of(label);
  if (!known) return std::nullopt;
  return known->rect;
}
void set_web_window_focusable(std::string_view label, bool focusable) {
  with_window(label, [focusable](web::Window& window) { window.set_focusable(focusable); });
}

bool keeps_last_picture(std::string_view label) {
  const auto known = facts_of(label);
  return known && known->keeps_picture;
}
void show_new_picture(std::string_view label) {
  // Turning the updates on again also repaints and clears the flag in the table.
  with_window(label, [](web::Window& window) { window.keep_picture(false); });
}

void navigate(std::string_view label, std::string_view address) {
  with_window(label, [address = web::page_url(address)](web::Window& window) {
    window.end_hung_page();
    {
      // The new address is entered before the page is sent there, so was_opened() already knows it
      // when the load begins. The block ends the lock before the page does anything.
      auto known = facts().lock();
      if (auto found = known->find(window.label()); found != known->end()) found->second.opened = address;
    }
    web::open(*window.page(), address);
  });
}
void load_html(std::string_view label, std::string_view html) {
  // The table keeps the address that was opened last; content set this way does not change it.
  with_window(label, [html = web::to_qt(html)](web::Window& window) { window.setHtml(html); });
}
void go_back(std::string_view label) {
  with_window(label, [](web::Window& window) { window.back(); });
}
void go_forward(std::string_view label) {
  with_window(label, [](web::Window& window) { window.forward(); });
}
void reload_page(std::string_view label) {
  with_window(label, [](web::Window& window) {
    window.end_hung_page();
    web::reload(*window.page());
  });
}
void set_page_muted(std::string_view label, bool muted) {
  with_window(label, [muted](web::Window& window) { window.page()->setAudioMuted(muted); });
}
void set_page_zoom(std::string_view label, double factor) {
  with_window(label, [factor](web::Window& window) { window.page()->setZoomFactor(factor); });
}
std::string page_address(std::string_view label) {
  auto known = facts_of(label);
  return known ? known->address : std::string();
}

// True means that the window was known when asked, not that the script has run.
bool run_script(std::string_view label, std::string_view script) {
  if (!has_web_window(label)) return false;
  with_window(label, [script = web::to_qt(script)](web::Window& window) { window.page()->runJavaScript(script); });
  return true;
}

std::optional<Json> evaluate_script(std::string_view label, std::string_view script, std::chrono::milliseconds limit) {
  // The script's result arrives on the UI thread, which therefore cannot wait for it here.
  if (on_ui_thread() || !has_web_window(label)) return std::nullopt;
  auto [slot, answer] = make_channel<Json>();
  with_window(label, [script = web::to_qt(script), slot = std::move(slot)](web::Window& window) {
    window.page()->runJavaScript(script, [slot](const QVariant& value) { slot.send(to_json(value)); });
  });
  slot.close();
  // The limit covers the way to the UI thread as well as the script. When it runs out, the caller
  // gets nothing, though the script may still go on.
  auto value = answer.receive_for(limit);
  if (!value) return std::nullopt;
  return std::move(*value);
}

// The handlers are read without a lock and by reference, so they have to be in place before a
// window can send events.
void set_web_window_events(WebWindowEvents handlers) { events = std::move(handlers); }

}  // namespace zuno
