// Shows our pages in the engine that the program uses, without the program: the page interface is a stand-in that
// records calls and lets a test send events. Tests drive it through the remote debugging port.
//   viewer UI_FOLDER BRIDGE.js PAGE[@X,Y,W,H] ...
#include <QApplication>
#include <QFile>
#include <QFileInfo>
#include <QUrl>
#include <QWebEnginePage>
#include <QWebEngineProfile>
#include <QWebEngineSettings>
#include <QWebEngineUrlRequestJob>
#include <QWebEngineUrlScheme>
#include <QWebEngineUrlSchemeHandler>
#include <QWebEngineView>

namespace {

QByteArray mime_of(const QString& path) {
  static const QHash<QString, QByteArray> types = {
      {"html", "text/html"},  {"js", "text/javascript"}, {"css", "text/css"},  {"svg", "image/svg+xml"},
      {"png", "image/png"},   {"jpg", "image/jpeg"},     {"mp4", "video/mp4"}, {"webm", "video/webm"},
      {"cube", "text/plain"}, {"wav", "audio/wav"}};
  // The last suffix decides, in any letter case: "A.PNG" goes out as image/png, and a suffix that
  // is not in the table as plain bytes.
  return types.value(QFileInfo(path).suffix().toLower(), "application/octet-stream");
}

class Files : public QWebEngineUrlSchemeHandler {
 public:
  Files(QString ui, QString bridge) : ui_(std::move(ui)), bridge_(std::move(bridge)) {}
  void requestStarted(QWebEngineUrlRequestJob* job) override {
    QUrl url = job->requestUrl();
    QString path = url.path(QUrl::FullyDecoded);
    if (url.host() == "app") path = path == "/shared/bridge.js" ? bridge_ : ui_ + path;
    // The job reads the file after this method has returned, so the file belongs to the job and
    // goes when the job does.
    auto* file = new QFile(path, job);
    if (!file->open(QIODevice::ReadOnly)) return job->fail(QWebEngineUrlRequestJob::UrlNotFound);
    job->reply(mime_of(path), file);
  }

 private:
  QString ui_, bridge_;
};

}  // namespace

int main(int argc, char** argv) {
  QWebEngineUrlScheme scheme("zuno");
  scheme.setSyntax(QWebEngineUrlScheme::Syntax::Host);
  scheme.setFlags(QWebEngineUrlScheme::SecureScheme | QWebEngineUrlScheme::CorsEnabled);
  // Qt takes custom schemes only before the application object exists, so this cannot move below
  // the next line.
  QWebEngineUrlScheme::registerScheme(scheme);
  QApplication app(argc, argv);
  QStringList arguments = app.arguments();
  if (arguments.size() < 4) return 2;

  // The profile does not own its handler; declared first, the handler outlives it.
  Files files(arguments[1], arguments[2]);
  QWebEngineProfile profile;
  profile.installUrlSchemeHandler("zuno", &files);
  for (const QString& wanted : arguments.mid(3)) {
    QStringList parts = wanted.split('@');
    QStringList box = parts.value(1, "0,0,1280,720").split(',');
    auto* view = new QWebEngineView;
    auto* page = new QWebEnginePage(&profile, view);
    page->settings()->setAttribute(QWebEngineSettings::PlaybackRequiresUserGesture, false);
    page->settings()->setAttribute(QWebEngineSettings::LocalContentCanAccessRemoteUrls, true);
    // Nobody is there to answer a prompt, so a page gets each feature it asks for at once.
    QObject::connect(page, &QWebEnginePage::featurePermissionRequested, page,
                     [page](const QUrl& origin, QWebEnginePage::Feature feature) {
                       page->setFeaturePermission(origin, feature, QWebEnginePage::PermissionGrantedByUser);
                     });
    view->setPage(page);
    // With no window manager to move, resize or frame it, the window keeps the box it is given
    // below.
    view->setWindowFlags(Qt::FramelessWindowHint | Qt::BypassWindowManagerHint);
    bool clear = parts[0].startsWith("overlay");
    if (clear) view->setAttribute(Qt::WA_TranslucentBackground);
    // Window and page must both be see-through, or one of them would paint over what lies behind
    // an overlay.
    page->setBackgroundColor(clear ? Qt::transparent : Qt::black);
    view->setGeometry(box[0].toInt(), box[1].toInt(), box[2].toInt(), box[3].toInt());
    view->load(QUrl("zuno://app/" + parts[0]));
    view->show();
  }
  return app.exec();
}
