#include "platform/linux/web_view.h"

#include <QCloseEvent>
#include <QGuiApplication>
#include <QMimeData>
#include <QScreen>
#include <QTimer>
#include <QWebEngineContextMenuRequest>
#include <QWebEnginePage>
#include <QWindow>
#include <fstream>

#include "base/json.h"
#include "base/log.h"
#include "base/worker_pool.h"
#include "platform/linux/web_internal.h"
#include "platform/linux/web_registry.h"
#include "platform/page_bridge.h"
#include "platform/window_tools.h"

namespace zuno::web {

namespace {

using Clock = std::chrono::steady_clock;
using namespace std::chrono_literals;

constexpr auto hang_limit = 2s;
constexpr Qt::WindowFlags frameless = Qt::FramelessWindowHint | Qt::X11BypassWindowManagerHint;

// How long the main threads of a page's process and of this one have stood in line for a processor: both carry a question.
std::chrono::nanoseconds waited_for_processor(qint64 page) {
  std::chrono::nanoseconds all{};
  for (const std::string& process : {fmt::to_string(page), std::string("self")}) {
    uint64_t ran = 0, waited = 0;
    std::ifstream("/proc/" + process + "/schedstat") >> ran >> waited;
    all += std::chrono::nanoseconds(waited);
  }
  return all;
}

Qt::WindowFlags flags_of(const WebWindowOptions& options) {
  Qt::WindowFlags flags = Qt::Window;
  if (!options.frame) flags |= frameless;
  if (!options.focusable) flags |= Qt::Tool | Qt::WindowDoesNotAcceptFocus;
  if (options.always_on_top) flags |= Qt::WindowStaysOnTopHint;
  return flags;
}

// Where it opens: unless it is told, on the operator's. A projector may lie left of that.
const QScreen* screen_for(const WebWindowOptions& options) {
  if (const auto& monitor = options.monitor) {
    const QPoint middle(monitor->x + monitor->w / 2, monitor->y + monitor->h / 2);
    if (const QScreen* told = QGuiApplication::screenAt(middle)) return told;
  }
  return QGuiApplication::primaryScreen();
}

// Windows of the operator follow the size of texts on the desktop, as far as their page still fits the screen; output
// windows show every pixel as it is.
double scale_of(const WebWindowOptions& options, const QScreen* screen) {
  if (!options.frame) return 1;
  double scale = text_scale();
  if (options.minimum_size && screen) {
    const QSize room = screen->availableSize() - QSize(20, 60);  // beside the frame and a panel
    scale = std::min(
        {scale, room.width() / double(options.minimum_size->w), room.height() / double(options.minimum_size->h)});
  }
  return std::max(scale, 0.5);
}

}  // namespace

Window::Window(const WebWindowOptions& options) : label_(options.label), maximized_(options.maximized) {
  const QScreen* screen = screen_for(options);
  const double scale = scale_of(options, screen);
  auto scaled = [scale](Size size) { return QSize(int(size.w * scale), int(size.h * scale)); };
  setWindowFlags(flags_of(options));
  setWindowTitle(to_qt(options.title));
  setAttribute(Qt::WA_ShowWithoutActivating, !options.focusable);
  setPage(make_page(*this, options));
  page()->setZoomFactor(scale);
  if (options.transparent) setAttribute(Qt::WA_TranslucentBackground);
  if (options.minimum_size) setMinimumSize(scaled(*options.minimum_size));
  if (options.size) resize(scaled(*options.size));
  if (options.rect) {
    setGeometry(options.rect->x, options.rect->y, options.rect->w, options.rect->h);
  } else if (screen) {
    const QRect room = screen->availableGeometry();
    const QPoint corner = room.center() - rect().center();
    move(std::max(corner.x(), room.x()), std::max(corner.y(), room.y()));
  }
  if (!options.resizable) setFixedSize(size());
  winId();  // makes the native window now
}

void Window::show_page() {
  if (maximized_ && !isVisible()) showMaximized();
  else show();
}

void Window::set_focusable(bool focusable) {
  setAttribute(Qt::WA_ShowWithoutActivating, !focusable);
  if (windowHandle()) windowHandle()->setFlag(Qt::WindowDoesNotAcceptFocus, !focusable);
}

void Window::set_frame(bool frame) {
  overrideWindowFlags(frame ? windowFlags() & ~frameless : windowFlags() | frameless);
  windowHandle()->setFlags(windowFlags());  // setWindowFlags() would make a new native window
}

void Window::keep_picture(bool keep) {
  if (updatesEnabled() != keep) return;
  setUpdatesEnabled(!keep);
  // What wanted to be drawn meanwhile counts as asked for already: without this, nothing would ever be drawn again.
  if (!keep) repaint();
  note_kept_picture(*this);
}

void Window::end_hung_page() {
  const qint64 process = page()->renderProcessPid();
  if (process == 0) return;
  auto answered = std::make_shared<bool>(false);
  page()->runJavaScript("0", [answered](const QVariant&) { *answered = true; });
  auto* look = new QTimer(this);
  // Time in which the machine had no processor for the page is not the page's fault.
  look->callOnTimeout([this, look, process, answered, since = Clock::now(), waited = waited_for_processor(process)] {
    const bool settled = *answered || page()->renderProcessPid() != process;
    const bool hangs = !settled && Clock::now() - since - (waited_for_processor(process) - waited) > hang_limit;
    if (!settled && !hangs) return;
    look->deleteLater();
    if (!hangs) return;
    log_warn("zuno::cdp", "the page of window {} hangs: ending it", label_);
    run_blocking([process] { (void)kill_process(int(process)); });
  });
  look->start(200ms);
}

// With a graphics processor the toolkit replaces the native window when the page gets its first picture surface.
bool Window::event(QEvent* event) {
  // The part that takes the clicks; the toolkit may make another one for the next page.
  if (event->type() == QEvent::ChildAdded) static_cast<QChildEvent*>(event)->child()->installEventFilter(this);
  const bool handled = QWebEngineView::event(event);
  if (event->type() == QEvent::WinIdChange && internalWinId()) note_native_window(*this);
  return handled;
}

// No window manager gives the keyboard to a window without a frame when it is clicked.
bool Window::eventFilter(QObject* part, QEvent* event) {
  const bool pressed = event->type() == QEvent::MouseButtonPress || event->type() == QEvent::TouchBegin;
  if (pressed || event->type() == QEvent::KeyPress) clicked_ = pressed;
  if (pressed && !windowHandle()->flags().testFlag(Qt::WindowDoesNotAcceptFocus)) give_keyboard(winId());
  return QWebEngineView::eventFilter(part, event);
}

void Window::closeEvent(QCloseEvent* event) {
  const auto& asked = window_events().close_requested;
  if (asked && asked(label_)) {
    event->accept();
    forget_window(*this);
    deleteLater();
  } else {
    event->ignore();
  }
}

void Window::moveEvent(QMoveEvent* event) {
  QWebEngineView::moveEvent(event);
  note_window_place(*this);
}

void Window::resizeEvent(QResizeEvent* event) {
  QWebEngineView::resizeEvent(event);
  note_window_place(*this);
}

void Window::changeEvent(QEvent* event) {
  QWebEngineView::changeEvent(event);
  const auto& gained = window_events().focus_gained;
  if (event->type() == QEvent::ActivationChange && isActiveWindow() && gained) gained(label_);
}

// The browser's menu (back, reload, save) has no place in a live show; text fields keep theirs for cut and paste.
void Window::contextMenuEvent(QContextMenuEvent* event) {
  const QWebEngineContextMenuRequest* request = lastContextMenuRequest();
  if (request && request->isContentEditable()) QWebEngineView::contextMenuEvent(event);
}

// A page sees dropped files without their paths, so files go to it as events; everything else that can be
// dragged (texts, elements of the page) takes the browser's own way.
void Window::files_over(bool over) {
  files_over_ = over;
  send_page_event(label_, "files-drag", over ? R"({"over":true})" : R"({"over":false})");
}

void Window::dragEnterEvent(QDragEnterEvent* event) {
  if (!is_own_page(url()) || !event->mimeData()->urls().value(0).isLocalFile()) {
    return QWebEngineView::dragEnterEvent(event);
  }
  event->acceptProposedAction();
  files_over(true);
}

void Window::dragMoveEvent(QDragMoveEvent* event) {
  if (!files_over_) return QWebEngineView::dragMoveEvent(event);
  event->acceptProposedAction();
}

void Window::dragLeaveEvent(QDragLeaveEvent* event) {
  if (!files_over_) return QWebEngineView::dragLeaveEvent(event);
  files_over(false);
}

void Window::dropEvent(QDropEvent* event) {
  if (!files_over_) return QWebEngineView::dropEvent(event);
  event->acceptProposedAction();
  files_over(false);
  Json::Array paths;
  for (const QUrl& url : event->mimeData()->urls()) {
    if (url.isLocalFile()) paths.push_back(url.toLocalFile().toStdString());
  }
  const QPointF place = event->position() / zoomFactor();
  send_page_event(label_, "files-dropped",
                  Json(Json::Object{{"paths", paths}, {"x", place.x()}, {"y", place.y()}}).dump());
}

}  // namespace zuno::web
