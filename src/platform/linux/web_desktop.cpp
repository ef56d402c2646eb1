#include <sys/stat.h>

#include <QApplication>
#include <QFile>
#include <QIcon>
#include <QMessageBox>
#include <QQuickWindow>
#include <QScreen>
#include <QTimer>
#include <QWebEngineProfile>
#include <QWebEngineSettings>
#include <mutex>
#include <optional>
#include <shared_mutex>
#include <sstream>
#include <thread>

#include "base/log.h"
#include "base/text.h"
#include "base/thread.h"
#include "platform/desktop.h"
#include "platform/linux/dialog_looks.h"
#include "platform/linux/error_output.h"
#include "platform/linux/page_storage.h"
#include "platform/linux/web_internal.h"
#include "platform/linux/web_registry.h"
#include "platform/linux/x11_display.h"
#include "platform/process.h"
#include "platform/web_window.h"

namespace zuno {

namespace {

// Held while a task is handed over, so that the application does not end under it.
std::shared_mutex loop_lock;
bool loop_open = false;
std::thread::id ui_thread;  // set before other threads start
QWebEngineProfile* browser_profile = nullptr;

void open_loop(bool open) {
  std::unique_lock held(loop_lock);
  loop_open = open;
}

// A variable of the environment that has another value, or none, for a while. Programs that we start do not inherit it.
class Variable {
 public:
  Variable(const char* name, const std::optional<QByteArray>& value) : name_(name) {
    if (qEnvironmentVariableIsSet(name)) before_ = qgetenv(name);
    set(value);
  }
  ~Variable() { set(before_); }
  Variable(const Variable&) = delete;
  Variable& operator=(const Variable&) = delete;

 private:
  void set(const std::optional<QByteArray>& value) const {
    if (value) qputenv(name_, *value);
    else qunsetenv(name_);
  }

  const char* name_;
  std::optional<QByteArray> before_;
};

void make_profile(const std::filesystem::path& folder) {
  web::limit_page_storage(folder / "storage");
  // A name makes the profile one that is kept on disk.
  browser_profile = new QWebEngineProfile("zuno");
  browser_profile->setPersistentStoragePath(web::to_qt((folder / "storage").string()));
  browser_profile->setCachePath(web::to_qt((folder / "cache").string()));
  browser_profile->setPersistentCookiesPolicy(QWebEngineProfile::ForcePersistentCookies);
  auto* settings = browser_profile->settings();
  settings->setAttribute(QWebEngineSettings::PlaybackRequiresUserGesture, false);
  settings->setAttribute(QWebEngineSettings::FullScreenSupportEnabled, true);
  settings->setAttribute(QWebEngineSettings::LocalContentCanAccessRemoteUrls, true);
  settings->setAttribute(QWebEngineSettings::NavigateOnDropEnabled, false);
  settings->setAttribute(QWebEngineSettings::ErrorPageEnabled, false);
  settings->setAttribute(QWebEngineSettings::ShowScrollBars, true);
  settings->setAttribute(QWebEngineSettings::FocusOnNavigationEnabled, false);
  settings->setAttribute(QWebEngineSettings::WebRTCPublicInterfacesOnly, false);
  web::install_page_scheme(*browser_profile);
  web::limit_pages(*browser_profile);
}

// Qt tells much about itself; only what is wrong is worth a line.
void write_qt_message(QtMsgType kind, const QMessageLogContext&, const QString& text) {
  if (kind == QtDebugMsg || kind == QtInfoMsg) return;
  const std::string message = text.toStdString();
  if (message.starts_with("The X11 connection broke")) {
    log_error("zuno::desktop", "{}: {}", tr("The desktop has ended, and Zuno with it", "Màn hình nền đã kết thúc, Zuno kết thúc theo"), message);
    // When the session ends, Zuno is asked to end at the same moment: recordings are closed meanwhile, on another thread.
    std::this_thread::sleep_for(std::chrono::seconds(2));
    _exit(1);  // Qt would call exit(), which takes down what the other threads still use
  }
  fmt::print(stderr, "Qt: {}\n", message);
}

// What the browser engine needs on this system, whatever the operator's settings: covered windows keep drawing and
// keep their timers, and a web page in an overlay runs in a process of its own, so that it holds up only itself.
constexpr const char* fixed_switches =
    " --disable-renderer-backgrounding --disable-background-timer-throttling --disable-backgrounding-occluded-windows"
    " --site-per-process"
    " --audio-buffer-size=256"  // films with effects are heard 25 ms after their picture, with the usual 512 it is 50
    " --enable-blink-features=CSSIndependentTransformProperties";  // boxes of titles turn by themselves

}  // namespace

namespace web {
QWebEngineProfile& profile() { return *browser_profile; }
double text_scale() {
  const QScreen* screen = QGuiApplication::primaryScreen();
  return screen ? std::clamp(screen->logicalDotsPerInch() / 96.0, 1.0, 4.0) : 1.0;
}
}  // namespace web

bool has_render_device() {
  std::error_code ignored;
  for (const auto& entry : std::filesystem::directory_iterator("/dev/dri", ignored)) {
    const std::string name = entry.path().filename();
    if (name.starts_with("renderD") && access(entry.path().c_str(), R_OK | W_OK) == 0) return true;
  }
  return false;
}

Result<int> run_desktop(const DesktopOptions& options, std::function<Result<>()> set_up) {
  const char* display = getenv("DISPLAY");
  if (!display) return fail("there is no X display: DISPLAY is not set");
  if (!x11::shared_display()) return fail("no X server answers at DISPLAY=" + std::string(display));
  if (geteuid() == 0 && qgetenv("QTWEBENGINE_DISABLE_SANDBOX") != "1") {
    return fail("started as root, where web pages cannot be locked in: start it as an ordinary user "
                "(or set QTWEBENGINE_DISABLE_SANDBOX=1 on a test machine)");
  }

  const ErrorOutput messages;
  qInstallMessageHandler(write_qt_message);
  QApplication::setAttribute(Qt::AA_ShareOpenGLContexts);
  if (options.software_drawing) QQuickWindow::setGraphicsApi(QSGRendererInterface::Software);
  web::register_page_scheme();

  // The browser engine takes its switches from the arguments after --webEngineArgs, which live as long as the process
  // (and are replaced by QTWEBENGINE_CHROMIUM_FLAGS, when someone sets that to try something).
  static std::vector<std::string> words{program_path(), "-platform", "xcb", "--webEngineArgs"};
  std::istringstream switches(options.browser_arguments + fixed_switches +
                              (options.software_drawing ? " --disable-gpu" : ""));
  for (std::string word; switches >> word;) words.push_back(word);
  static std::vector<char*> arguments;
  for (std::string& word : words) arguments.push_back(word.data());
  static int count = int(arguments.size());
  arguments.push_back(nullptr);

  ui_thread = std::this_thread::get_id();
  std::unique_ptr<QApplication> app;
  {
    // One pixel is one pixel, however the desktop is scaled: the windows of the screens are placed in physical pixels.
    const Variable no_scaling("QT_ENABLE_HIGHDPI_SCALING", "0"), same_factor("QT_SCALE_FACTOR", {}),
        same_factors("QT_SCREEN_SCALE_FACTORS", {});
    // The browser engine begins with an OpenGL context, which takes a tenth of a second without a graphics processor, and
    // nothing would use it.
    std::optional<Variable> no_opengl;
    if (options.software_drawing) no_opengl.emplace("QT_XCB_GL_INTEGRATION", "none");
    app = std::make_unique<QApplication>(count, arguments.data());
    web::dress_dialogs();
  }
  app->setApplicationName("Zuno");
  app->setQuitOnLastWindowClosed(false);
  if (const QString logo = ":/ui/logo.svg"; QFile::exists(logo)) QApplication::setWindowIcon(QIcon(logo));
  make_profile(options.browser_data);
  if (!web::start_bridge()) return fail("no local port for the pages could be opened");

  open_loop(true);
  Result<> ready;
  QTimer::singleShot(0, [&] {
    ready = set_up();
    if (!ready) QApplication::exit(1);
  });
  const int code = QApplication::exec();
  open_loop(false);

  // Pages first, then the profile: this is what writes their local storage to the disk.
  web::close_all_windows();
  delete std::exchange(browser_profile, nullptr);
  web::halt_bridge();  // a page that connects now would need what the application takes down
  app.reset();
  if (!ready) return std::unexpected(ready.error());
  return code;
}

void show_start_failure(const std::string& why) {
  struct stat target {};
  const bool is_read = isatty(STDERR_FILENO) ||
                       (fstat(STDERR_FILENO, &target) == 0 && (S_ISFIFO(target.st_mode) || S_ISREG(target.st_mode)));
  if (is_read || !x11::shared_display()) return;
  int count = 1;
  char name[] = "zuno";
  char* words[] = {name, nullptr};
  std::optional<QApplication> app;
  if (!qApp) app.emplace(count, words);
  QMessageBox message(QMessageBox::Warning, "Zuno", web::to_qt(why), QMessageBox::Ok);
  QTimer::singleShot(std::chrono::seconds(10), &message, &QMessageBox::accept);
  message.exec();
}

void end_desktop(int exit_code) {
  run_on_ui([exit_code] { QApplication::exit(exit_code); });
}

bool run_on_ui(std::function<void()> task) {
  std::shared_lock held(loop_lock);
  if (!loop_open) return false;
  return QMetaObject::invokeMethod(
      qApp, [task = std::move(task)] { guarded("task of the UI thread", task); }, Qt::QueuedConnection);
}

bool on_ui_thread() { return std::this_thread::get_id() == ui_thread; }

}  // namespace zuno
