#include <QMessageBox>
#include <QPushButton>
#include <QSet>
#include <QTimer>
#include <QWebEngineFullScreenRequest>
#include <QWebEngineLoadingInfo>
#include <QWebEngineNewWindowRequest>
#include <QWebEnginePage>
#include <QWebEngineProfile>
#include <QWebEngineScript>
#include <QWebEngineScriptCollection>
#include <QWebEngineSettings>
#include <QWindow>
#include <cstdio>
#include <fstream>

#include "base/log.h"
#include "base/text.h"
#include "platform/linux/web_internal.h"
#include "platform/linux/web_registry.h"
#include "platform/linux/web_view.h"

namespace zuno::web {

namespace {

constexpr auto black_page =
    "<!doctype html><html><head><meta charset=\"utf-8\"><style>html,body{margin:0;height:100%;background:#000;"
    "cursor:default}</style></head><body></body></html>";
constexpr auto retry_after = std::chrono::milliseconds(1500);
// After a crash the last picture stands until the page has loaded, and then for as long as it takes to draw.
constexpr auto time_to_draw = std::chrono::seconds(1), longest_time_to_draw = std::chrono::seconds(15);

// Scripts open no dialogs: while one stands, the console takes no key and no click.
class QuietPage : public QWebEnginePage {
 public:
  using QWebEnginePage::QWebEnginePage;

 protected:
  void javaScriptAlert(const QUrl&, const QString&) override {}
  bool javaScriptConfirm(const QUrl&, const QString&) override { return true; }
  bool javaScriptPrompt(const QUrl&, const QString&, const QString&, QString*) override { return false; }
};

// A page in a window that belongs to the show must never put a dialog or another window over the screens.
class Page : public QuietPage {
 public:
  Page(Window& window, const WebWindowOptions& options)
      : QuietPage(&web::profile(), &window),
        window_(window),
        of_operator_(options.frame),
        transparent_(options.transparent),
        trusted_(options.trusted),
        time_to_draw_(options.tells_when_drawn ? longest_time_to_draw : time_to_draw) {
    drawn_.setSingleShot(true);
    drawn_.callOnTimeout([this] { window_.keep_picture(false); });
    QWebEngineScript link;
    link.setName("zuno-page-link");
    link.setInjectionPoint(QWebEngineScript::DocumentCreation);
    link.setWorldId(QWebEngineScript::MainWorld);
    link.setRunsOnSubFrames(true);
    link.setSourceCode(QString::fromUtf8(page_link(window.label())));
    scripts().insert(link);
    // Ours bring it themselves.
    QWebEngineScript recovery;
    recovery.setName("zuno-sound-recovery");
    recovery.setInjectionPoint(QWebEngineScript::DocumentCreation);
    recovery.setWorldId(QWebEngineScript::ApplicationWorld);
    recovery.setRunsOnSubFrames(true);
    recovery.setSourceCode("if (location.protocol !== 'zuno:') {" +
                           QString::fromStdString(read_page_file("shared/sound-recovery.js").value_or("")) + "}");
    scripts().insert(recovery);

    settings()->setAttribute(QWebEngineSettings::JavascriptCanAccessClipboard, window.label() == "main");  // links to send

    // A key that steps the page counts as its user's wish, and would let it start any program.
    if (!of_operator_) settings()->setUnknownUrlSchemePolicy(QWebEngineSettings::DisallowUnknownUrlSchemes);
    connect(this, &QWebEnginePage::featurePermissionRequested, this, &Page::decide);
    connect(this, &QWebEnginePage::fullScreenRequested, this,
            [](QWebEngineFullScreenRequest request) { request.accept(); });
    connect(this, &QWebEnginePage::newWindowRequested, this, &Page::open_window);
    choose_background();
    connect(this, &QWebEnginePage::urlChanged, this, [this] {
      if (!is_substitute(url())) newest_ = url();
      choose_background();
      note_page_address(window_);
    });
    connect(this, &QWebEnginePage::loadingChanged, this, &Page::loading_changed);
    connect(this, &QWebEnginePage::renderProcessTerminated, this,
            [this](RenderProcessTerminationStatus status, int code) {
              if (status == NormalTerminationStatus) return;
              drawn_.stop();
              if (!of_operator_) window_.keep_picture(true);
              log_error("zuno::cdp", "the page of window {} crashed ({}): loading it again", window_.label(), code);
              crashed_ = true;
              QTimer::singleShot(0, this, [this, address = newest_] { load(address); });
            });
  }

  void reload_own() {
    if (failed_.isEmpty()) triggerAction(QWebEnginePage::Reload);
    else open(failed_);
  }

  // Of two loads at once the browser can drop the second: it waits until the black page has come.
  void open(const QUrl& address) {
    window_.keep_picture(false);
    if (!black_comes_) return load(address);
    next_ = address;
    QTimer::singleShot(std::chrono::seconds(1), this, [this] { black_has_come(); });  // its process may have died
  }

 protected:
  // No page from elsewhere leads to one of ours: the program would open it for real, the console on a screen. In frames
  // there is never one of ours. A page file, too, stays in its folder.
  bool acceptNavigationRequest(const QUrl& address, NavigationType type, bool whole_page) override {
    if (type == NavigationTypeTyped) return true;
    const bool leads_on = type != NavigationTypeBackForward && type != NavigationTypeReload;
    if (address.isLocalFile() && whole_page && leads_on) return may_use_file(url(), address);
    if (address.scheme() != page_scheme) return true;
    return url().scheme() == page_scheme && (whole_page || !is_own_page(address));
  }
  QStringList chooseFiles(FileSelectionMode mode, const QStringList& chosen, const QStringList& kinds) override {
    return of_operator_ ? QWebEnginePage::chooseFiles(mode, chosen, kinds) : QStringList();
  }
  void javaScriptConsoleMessage(JavaScriptConsoleMessageLevel, const QString& text, int line,
                                const QString& source) override {
    if (is_own_page(QUrl(source))) {
      fmt::print(stderr, "[{}] {}:{}: {}\n", window_.label(), QUrl(source).path().toStdString(), line,
                 text.toStdString());
    }
  }

 private:
  // What lies behind a page that sets no colour of its own. Pages from elsewhere count on white; nothing of ours may
  // flash white on a screen.
  void choose_background() {
    const bool ours = trusted_ || url().isEmpty() || url() == QUrl("about:blank") || is_own_page(url());
    setBackgroundColor(transparent_ ? Qt::transparent : ours ? Qt::black : Qt::white);
  }

  // The process that follows a crashed one begins with white, and a colour that is set already would not be handed on.
  void renew_background() {
    setBackgroundColor(Qt::gray);
    choose_background();
  }

  // Once some page has crashed, the browser engine now and then forgets the scripts of this or a later window, however
  // often its page is loaded. Then the page finds its link in its window's storage.
  void ensure_link() {
    runJavaScript("if (!window.zunoPage) {" + QString::fromUtf8(page_link(window_.label())) +
                  "sessionStorage.zunoPage = JSON.stringify(zunoPage); location.reload(); }");
  }

  // When the memory ends, the system ends processes with a high number first. The browser engine gives 300 to every
  // page, and this process has 0. The console is back at once, and Program has not noticed.
  void outlive_console() { std::ofstream(fmt::format("/proc/{}/oom_score_adj", renderProcessPid())) << 200; }

  void decide(const QUrl& origin, Feature feature) {
    const bool media =
        feature == MediaAudioCapture || feature == MediaVideoCapture || feature == MediaAudioVideoCapture;
    if (is_own_page(origin) || (trusted_ && media)) return setFeaturePermission(origin, feature, PermissionGrantedByUser);
    if (!media) return setFeaturePermission(origin, feature, PermissionDeniedByUser);
    ask_operator(origin, feature);
  }

  // Beside the operator's work: the keys go on to the console, and a page that is refused cannot ask on and on.
  void ask_operator(const QUrl& origin, Feature feature) {
    if (refused_.contains(origin)) return setFeaturePermission(origin, feature, PermissionDeniedByUser);
    const std::string site = origin.host().toStdString();
    auto* question = new QMessageBox(
        QMessageBox::Question, "Zuno",
        to_qt(trf("Let the web page {} use the camera or the microphone?",
                  "Cho phép trang web {} dùng camera hoặc micro?", site)),
        QMessageBox::NoButton, window_named("main"));
    const QAbstractButton* allow = question->addButton(to_qt(zuno::tr("Allow", "Cho phép")), QMessageBox::AcceptRole);
    QPushButton* refuse = question->addButton(to_qt(zuno::tr("Refuse", "Từ chối")), QMessageBox::RejectRole);
    question->setEscapeButton(refuse);
    question->setDefaultButton(refuse);
    question->setAttribute(Qt::WA_DeleteOnClose);
    question->setAttribute(Qt::WA_ShowWithoutActivating);
    question->setModal(false);
    connect(question, &QMessageBox::finished, this, [this, origin, feature, question, allow] {
      const bool allowed = question->clickedButton() == allow;
      if (!allowed) refused_.insert(origin);
      setFeaturePermission(origin, feature, allowed ? PermissionGrantedByUser : PermissionDeniedByUser);
    });
    connect(this, &QWebEnginePage::loadStarted, question, &QObject::deleteLater);
    connect(this, &QObject::destroyed, question, &QObject::deleteLater);
    // While nobody sees the page, its question waits: the input may be gone for good, or come back.
    auto* look = new QTimer(question);
    look->callOnTimeout([this, question] { question->setVisible(window_.windowHandle()->isExposed()); });
    look->start(std::chrono::milliseconds(500));
    question->show();
  }

  // Sign-in pages open windows of their own; what a page of the show opens replaces it. Only after a click: pages open
  // advertisements by themselves, and after a key that steps them. The framed pages of others never replace one of ours.
  void open_window(QWebEngineNewWindowRequest& request) {
    if (!request.isUserInitiated()) return;
    if (!of_operator_) {
      const QUrl address = request.requestedUrl();
      const bool may_leave = window_.is_clicked() && !trusted_ && !is_own_page(url());
      if (may_leave && acceptNavigationRequest(address, NavigationTypeLinkClicked, true)) load(address);
      return;
    }
    auto* popup = new QWebEngineView(&window_);
    popup->setWindowFlag(Qt::Window);
    popup->setAttribute(Qt::WA_DeleteOnClose);
    popup->setPage(new QuietPage(&web::profile(), popup));
    popup->setWindowTitle("Zuno");
    popup->page()->setZoomFactor(text_scale());
    connect(popup->page(), &QWebEnginePage::windowCloseRequested, popup, &QWidget::close);
    connect(popup, &QWebEngineView::titleChanged, popup, &QWidget::setWindowTitle);
    const QRect place = request.requestedGeometry();
    popup->resize(place.width() > 100 ? place.size() : QSize(900, 700));
    request.openIn(popup->page());
    popup->show();
  }

  // The black page that stands in for one which could not be loaded.
  bool is_substitute(const QUrl& address) const { return !failed_.isEmpty() && address.scheme() == "data"; }

  void loading_changed(const QWebEngineLoadingInfo& info) {
    using Status = QWebEngineLoadingInfo::LoadStatus;
    if (is_substitute(info.url())) {
      if (info.status() != Status::LoadStartedStatus) black_has_come();
      return;
    }
    const QString address = info.url().toString(QUrl::FullyEncoded);
    if (crashed_) renew_background();
    if (info.status() == Status::LoadStartedStatus) {
      newest_ = info.url();
      black_comes_ = false;
      next_.clear();
      failed_.clear();
      refused_.clear();
      return;
    }
    note_page_address(window_);
    const bool ok = info.status() == Status::LoadSucceededStatus;
    if (ok && std::exchange(crashed_, false)) drawn_.start(time_to_draw_);
    if (ok && is_own_page(url())) ensure_link();
    if (ok && !of_operator_) outlive_console();
    const bool died = !ok && info.errorCode() == 0;  // and is loaded again
    const bool cancelled = info.status() == Status::LoadStoppedStatus || died;
    if (!ok && !cancelled && !address.isEmpty() && !address.startsWith("about:") && !address.startsWith("data:")) {
      // Without what may be secret: a call's credential, a token, a password.
      const QString place = info.url().toString(QUrl::FullyEncoded | QUrl::RemoveUserInfo | QUrl::RemoveQuery | QUrl::RemoveFragment);
      log_warn("zuno::cdp", "page failed to load ({}): {}", info.errorCode(), place.toStdString());
      show_black(info.url());
    }
    if (window_events().navigation_ended) {
      window_events().navigation_ended({window_.label(), address.toStdString(), ok, cancelled, info.errorCode()});
    }
  }

  // One of our own pages tries again until it loads; a page from elsewhere stays black.
  void show_black(const QUrl& failed) {
    window_.keep_picture(false);
    failed_ = failed;
    black_comes_ = true;
    setHtml(black_page);
    if (!is_own_page(failed)) return;
    QTimer::singleShot(retry_after, this, [this, failed] {
      if (url().scheme() == "data" || url().isEmpty() || url() == QUrl("about:blank")) load(failed);
    });
  }

  void black_has_come() {
    black_comes_ = false;
    if (next_.isEmpty()) return;
    QTimer::singleShot(0, this, [this, next = std::exchange(next_, QUrl())] { load(next); });
  }

  Window& window_;
  QUrl newest_;         // of the page, or of the one that is to replace it
  QUrl failed_;         // of the page that a black one stands in for
  bool black_comes_ = false;
  QUrl next_;           // is opened when the black page has come
  QSet<QUrl> refused_;  // sites that get no camera until the page is loaded again
  const bool of_operator_;
  const bool transparent_, trusted_;
  bool crashed_ = false;  // and has not loaded again yet
  const std::chrono::milliseconds time_to_draw_;
  QTimer drawn_;
};

}  // namespace

void reload(QWebEnginePage& page) { static_cast<Page&>(page).reload_own(); }
void open(QWebEnginePage& page, const QUrl& address) { static_cast<Page&>(page).open(address); }

QWebEnginePage* make_page(Window& window, const WebWindowOptions& options) { return new Page(window, options); }

}  // namespace zuno::web
