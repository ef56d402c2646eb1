// Shows the console page without the program: the stand-in answers its calls. With --run it runs a test script in
// the page, prints what the page says and ends with the number of failed tests.
//
//   console_page [--size 1920x1080] [--offscreen] [--run file.test.js]
//
// QTWEBENGINE_REMOTE_DEBUGGING=<port> lets a DevTools client drive and photograph it.
#include <cstdio>

#include <QApplication>
#include <QBuffer>
#include <QFile>
#include <QFileInfo>
#include <QMimeDatabase>
#include <QTimer>
#include <QWebEnginePage>
#include <QWebEngineProfile>
#include <QWebEngineUrlRequestJob>
#include <QWebEngineUrlScheme>
#include <QWebEngineUrlSchemeHandler>
#include <QWebEngineView>

namespace {

const QString source_folder = QStringLiteral(ZUNO_SOURCE_DIR);

// The page's files; the bridge to the program is replaced by the stand-in.
class PageFiles : public QWebEngineUrlSchemeHandler {
 public:
  void requestStarted(QWebEngineUrlRequestJob* job) override {
    QString path = job->requestUrl().path();
    if (path == "/shared/bridge.js") path = source_folder + "/tests/console/stand_in.js";
    else path = source_folder + "/ui" + path;
    auto* file = new QFile(path, job);
    if (path.contains("..") || !file->open(QIODevice::ReadOnly)) {
      job->fail(QWebEngineUrlRequestJob::UrlNotFound);
      return;
    }
    QByteArray type = QMimeDatabase().mimeTypeForFile(path, QMimeDatabase::MatchExtension).name().toUtf8();
    job->reply(type, file);
  }
};

class Page : public QWebEnginePage {
 public:
  using QWebEnginePage::QWebEnginePage;

 protected:
  void javaScriptConsoleMessage(JavaScriptConsoleMessageLevel, const QString& text, int line,
                                const QString& file) override {
    if (text.startsWith("tests done: ")) {
      std::printf("%s\n", qPrintable(text));
      std::fflush(stdout);
      QApplication::exit(text.mid(12).section(' ', 0, 0).toInt() ? 1 : 0);
      return;
    }
    std::printf("%s%s\n", qPrintable(text), text.startsWith("ok ") || text.startsWith("FAILED ") ? "" :
                qPrintable(QString(" (%1:%2)").arg(QFileInfo(file).fileName()).arg(line)));
    std::fflush(stdout);
  }
};

}  // namespace

int main(int argc, char** argv) {
  QString script;
  QSize size(1280, 720);
  for (int i = 1; i < argc; i++) {
    const QByteArray arg = argv[i];
    if (arg == "--offscreen") qputenv("QT_QPA_PLATFORM", "offscreen");
    if (arg == "--run" && i + 1 < argc) script = argv[++i];
    if (arg == "--size" && i + 1 < argc) {
      const QString text = argv[++i];
      size = QSize(text.section('x', 0, 0).toInt(), text.section('x', 1, 1).toInt());
    }
  }
  qputenv("QT_QUICK_BACKEND", "software");
  qputenv("QTWEBENGINE_DISABLE_SANDBOX", "1");
  if (!qEnvironmentVariableIsSet("QTWEBENGINE_CHROMIUM_FLAGS")) {
    qputenv("QTWEBENGINE_CHROMIUM_FLAGS", "--disable-gpu --autoplay-policy=no-user-gesture-required");
  }

  QWebEngineUrlScheme scheme("zuno");
  scheme.setSyntax(QWebEngineUrlScheme::Syntax::Host);
  scheme.setFlags(QWebEngineUrlScheme::SecureScheme | QWebEngineUrlScheme::CorsEnabled |
                  QWebEngineUrlScheme::ContentSecurityPolicyIgnored);
  QWebEngineUrlScheme::registerScheme(scheme);

  QApplication app(argc, argv);
  PageFiles files;
  QWebEngineProfile profile;  // off the record: every run starts without stored layout choices
  profile.installUrlSchemeHandler("zuno", &files);
  Page page(&profile);
  QWebEngineView view(&page);
  view.resize(size);
  view.show();
  page.load(QUrl("zuno://app/index.html"));

  if (!script.isEmpty()) {
    QObject::connect(&page, &QWebEnginePage::loadFinished, [&](bool) {
      QFile file(script);
      if (!file.open(QIODevice::ReadOnly)) return QApplication::exit(2);
      page.runJavaScript(QString::fromUtf8(file.readAll()));
    });
    QTimer::singleShot(100000, [] {
      std::printf("FAILED: no end within 100 s\n");
      QApplication::exit(3);
    });
  }
  return QApplication::exec();
}
