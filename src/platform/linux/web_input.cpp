/*
 * Plays key strokes and mouse events into a web window as if they came from real devices. Both
 * functions copy the label, since the caller's text may be gone when the UI thread gets to it.
 * There they look up the window and send Qt events to its focus proxy; without a window or a proxy
 * nothing happens.
 */
#include <QCoreApplication>
#include <QKeyEvent>
#include <QMouseEvent>

#include "platform/linux/web_internal.h"
#include "platform/linux/web_registry.h"
#include "platform/linux/web_view.h"
#include "platform/web_window.h"

namespace zuno {

namespace {

struct Key {
  int code;
  QString text;
};

Key key_of(const std::string& name) {
  static const std::map<std::string, int> named = {
      {"ArrowLeft", Qt::Key_Left}, {"ArrowRight", Qt::Key_Right}, {"ArrowUp", Qt::Key_Up}, {"ArrowDown", Qt::Key_Down},
      {"Escape", Qt::Key_Escape}, {"Enter", Qt::Key_Return}, {"Tab", Qt::Key_Tab}, {"Backspace", Qt::Key_Backspace},
      {"Delete", Qt::Key_Delete}, {"Home", Qt::Key_Home}, {"End", Qt::Key_End}, {"PageUp", Qt::Key_PageUp},
      {"PageDown", Qt::Key_PageDown}, {"Space", Qt::Key_Space}};
  if (auto found = named.find(name); found != named.end()) {
    // Enter and Space also type something, so they carry text; the other named keys have only a
    // code.
    return {found->second, name == "Enter" ? "\r" : name == "Space" ? " " : ""};
  }
  // "F5" becomes Key_F1 + 5 - 1, which is Key_F5. A lone "F" is a letter and goes on below.
  if (name.size() > 1 && name[0] == 'F') return {Qt::Key_F1 + std::atoi(name.c_str() + 1) - 1, ""};
  const QString text = web::to_qt(name);
  // Qt's codes for letters are those of the capitals: "a" gives code 65 with the text "a".
  return {text.isEmpty() ? 0 : text[0].toUpper().unicode(), text};
}

}  // namespace

void press_key(std::string_view label, std::string_view name) {
  run_on_ui([label = std::string(label), name = std::string(name)] {
    web::Window* window = web::window_named(label);
    QWidget* target = window ? window->focusProxy() : nullptr;
    if (!target) return;
    const Key key = key_of(name);
    for (auto type : {QEvent::KeyPress, QEvent::KeyRelease}) {
      QKeyEvent event(type, key.code, Qt::NoModifier, key.text);
      QCoreApplication::sendEvent(target, &event);
    }
  });
}

void send_mouse(std::string_view label, MouseEvent kind, double x, double y, bool held) {
  run_on_ui([=, label = std::string(label)] {
    web::Window* window = web::window_named(label);
    QWidget* target = window ? window->focusProxy() : nullptr;
    if (!target) return;
    const auto type = kind == MouseEvent::Move    ? QEvent::MouseMove
                      : kind == MouseEvent::Press ? QEvent::MouseButtonPress
                                                  : QEvent::MouseButtonRelease;
    // At a zoom of 1.5, the page's point (100, 40) lies at (150, 60) in the widget.
    const QPointF place = QPointF(x, y) * window->zoomFactor();
    const auto button = kind == MouseEvent::Move ? Qt::NoButton : Qt::LeftButton;
    // Qt wants the buttons as they are after the event: a press counts its own, a release does
    // not. A move with `held` is a drag.
    const auto buttons = held || kind == MouseEvent::Press ? Qt::LeftButton : Qt::NoButton;
    QMouseEvent event(type, place, target->mapToGlobal(place), button, buttons, Qt::NoModifier);
    QCoreApplication::sendEvent(target, &event);
  });
}

}  // namespace zuno
