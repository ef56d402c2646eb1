/*
 * Answers requests for the program's own address scheme with interface files, files from disk and
 * content from memory. The handler decides by the host of the address and by who asks, then leaves
 * opening and fetching to a worker and replies on the UI thread. A job can end in between, so it
 * is held by a weak pointer and looked at again before the reply. Pages from different folders get
 * different hosts, made from a hash of the folder, and the same hash later tells which folder a
 * page may read. The scheme has to be registered before the application object exists, and
 * installed in a profile afterwards.
 */
#include <QBuffer>
#include <QCryptographicHash>
#include <QFile>
#include <QFileInfo>
#include <QMimeDatabase>
#include <QPointer>
#include <QWebEngineProfile>
#include <QWebEngineUrlRequestJob>
#include <QWebEngineUrlScheme>
#include <QWebEngineUrlSchemeHandler>
#include <optional>

#include "base/guarded.h"
#include "base/worker_pool.h"
#include "platform/file_scope.h"
#include "platform/linux/web_file.h"
#include "platform/linux/web_internal.h"
#include "platform/web_window.h"

namespace zuno {

namespace {

Guarded<std::function<std::optional<PageContent>(std::string_view)>> content_source;

// By the name alone: looking into the file would mean waiting for the disk. Chromium plays QuickTime files only under
// the name of MP4.
QByteArray mime_of(const QString& path) {
  static const QMimeDatabase database;
  const QString ending = QFileInfo(path).suffix().toLower();
  // Browsers run module scripts only under a JavaScript type, so these endings do not depend on
  // the system's type database.
  if (ending == "js" || ending == "mjs") return "text/javascript";
  if (ending == "cube") return "text/plain";
  if (ending == "m4v" || ending == "mov") return "video/mp4";
  return database.mimeTypeForFile(path, QMimeDatabase::MatchExtension).name().toUtf8();
}

// The decoded path; empty when it holds steps that could lead out of an allowed folder.
std::string clean_path(const QUrl& address) {
  // Decoded before the check, so "%2e%2e" is seen as "..". It stays bytes, since a file name need
  // not be valid UTF-8.
  const QByteArray raw = QByteArray::fromPercentEncoding(address.path(QUrl::FullyEncoded).toUtf8());
  std::string path(raw.constData(), size_t(raw.size()));
  // The added slash catches a step at the very end, as in "/a/..". A name like "/a..b" passes.
  const std::string closed = path + '/';
  const bool steps = closed.find("/../") != std::string::npos || closed.find("/./") != std::string::npos;
  // A zero byte would cut the name short in the system's file calls, so the path checked would not
  // be the one opened.
  return steps || raw.contains('\0') ? std::string() : path;
}

// Where the part begins that a page asks for ("bytes=4096-"); none when it asks for the whole file.
std::optional<qint64> first_byte(const QWebEngineUrlRequestJob& job) {
  const QByteArray range = job.requestHeaders().value("Range");
  if (!range.startsWith("bytes=")) return {};
  // From "bytes=4096-8191" this takes the four characters between "=" and "-", so 4096. The end of
  // the range is not used.
  return range.mid(6, range.indexOf('-') - 6).toLongLong();
}

// Opens the file beside the UI thread (one on a network disk may take its time) and answers with it. No link leads out of
// `folder`, if there is one.
void reply_with_file(QWebEngineUrlRequestJob* job, const QString& name, std::shared_ptr<QIODevice> file, const std::string& folder = "") {
  QPointer<QWebEngineUrlRequestJob> waiting(job);
  run_blocking([waiting, name, file, folder] {
    const std::string path = QFile::encodeName(name).toStdString();
    // An empty folder means that the caller has already decided; otherwise the check happens here,
    // on the worker, because it may need the disk.
    const bool allowed = folder.empty() || is_in_folder(folder, path);
    if (!allowed) note_refused_file(folder, path);
    const bool opened = allowed && file->open(QIODevice::ReadOnly);
    run_on_ui([waiting, name, file, opened] {
      if (!waiting) return;
      // A refused file and a missing one look the same to the page.
      if (!opened) return waiting->fail(QWebEngineUrlRequestJob::UrlNotFound);
      // The job reads the file until it ends and destroys itself; the file goes with it.
      QObject::connect(waiting.data(), &QObject::destroyed, [held = file]() mutable { held.reset(); });
      waiting->reply(mime_of(name), file.get());
    });
  });
}

const QString& page_folder() {
  // Read once, at the first request; a later change of the variable has no effect. The default
  // lies in the resources built into the program.
  static const QString folder = qEnvironmentVariable("ZUNO_UI_DIR", ":/ui");
  return folder;
}

class SchemeHandler : public QWebEngineUrlSchemeHandler {
 public:
  // Interface pages, the script page and memory content go to the program and its own pages alone.
  // File hosts also answer pages that came from the same host. An unknown host counts as not
  // found, not as refused.
  void requestStarted(QWebEngineUrlRequestJob* job) override {
    const QUrl address = job->requestUrl();
    // Empty when the program itself opens the address; "null" for content without an origin of its own.
    const QUrl from = job->initiator();
    const bool own = from.isEmpty() || web::is_own_page(from);
    const QString host = address.host();
    if (host == web::page_host) return own ? page(job, clean_path(address)) : refuse(job);
    if (host == web::script_host) return own ? page(job, "/script.html") : refuse(job);
    const bool same_host = from.scheme() == web::page_scheme && from.host() == host;
    if (host == web::file_host) return own || same_host ? file(job, address, "") : refuse(job);
    if (web::is_page_file_host(host)) {
      // The folder is worked out just for a page of this very host. The program's own requests go
      // on with an empty one, so is_file_allowed() decides about them.
      const std::string folder = same_host ? web::folder_of_page_files(host, address) : "";
      return own || !folder.empty() ? file(job, address, folder) : refuse(job);
    }
    if (host == web::memory_host) return own ? memory(job, address) : refuse(job);
    job->fail(QWebEngineUrlRequestJob::UrlNotFound);
  }

 private:
  static void refuse(QWebEngineUrlRequestJob* job) { job->fail(QWebEngineUrlRequestJob::RequestDenied); }

  static void page(QWebEngineUrlRequestJob* job, const std::string& path) {
    // Too short to name a file: "/" alone, or the empty result of a path that clean_path() turned
    // down.
    if (path.size() < 2) return job->fail(QWebEngineUrlRequestJob::UrlNotFound);
    const QString name = page_folder() + web::to_qt(path);
    reply_with_file(job, name, std::make_shared<QFile>(name));
  }

  // What lies beside a page that the show names is the page's, named or not.
  static void file(QWebEngineUrlRequestJob* job, const QUrl& address, const std::string& folder_of_page) {
    const std::string asked = clean_path(address);
    const std::string path(path_on_disk(asked));
    // With a folder the list of allowed files is not asked; reply_with_file() then checks that the
    // file lies within the folder.
    if (path.empty() || (folder_of_page.empty() && !is_file_allowed(path))) return refuse(job);
    const QString name = QFile::decodeName(QByteArray(path.data(), qsizetype(path.size())));
    reply_with_file(job, name, std::make_shared<web::PageFile>(asked, first_byte(*job)), folder_of_page);
  }

  static void memory(QWebEngineUrlRequestJob* job, const QUrl& address) {
    const std::string key = clean_path(address);
    QPointer<QWebEngineUrlRequestJob> waiting(job);
    run_blocking([waiting, key] {
      auto source = content_source.copy();
      // The key goes without its leading slash: "/thumb/7" asks for "thumb/7". The source is
      // called on a worker and outside the lock, so it must not touch windows directly.
      auto content = source && !key.empty() ? source(std::string_view(key).substr(1)) : std::nullopt;
      run_on_ui([waiting, content = std::move(content)] {
        if (!waiting) return;
        if (!content || !content->bytes) return waiting->fail(QWebEngineUrlRequestJob::UrlNotFound);
        // The buffer belongs to the job and goes with it. setData() copies the bytes, so the
        // content may be dropped right after.
        auto* buffer = new QBuffer(waiting.data());
        buffer->setData(reinterpret_cast<const char*>(content->bytes->data()), qsizetype(content->bytes->size()));
        buffer->open(QIODevice::ReadOnly);
        waiting->reply(QByteArray::fromStdString(content->mime), buffer);
      });
    });
  }
};

}  // namespace

// Nothing when the file cannot be opened; an empty file gives an empty string.
std::optional<std::string> read_page_file(std::string_view name) {
  QFile file(page_folder() + "/" + web::to_qt(std::string(name)));
  if (!file.open(QIODevice::ReadOnly)) return {};
  return file.readAll().toStdString();
}

namespace web {

constexpr auto page_file_hosts = "file-";

bool is_own_page(const QUrl& address) {
  return address.scheme() == page_scheme && address.host() == page_host;
}

// A path cannot stand in a host name, but its hash can: "file-" and 40 lower-case hex digits stay
// within the 63 characters of a host label. A host for each folder makes the browser treat pages
// of different folders as different origins.
static QString host_of_folder(std::string_view folder) {
  const QByteArray name = QByteArray::fromRawData(folder.data(), qsizetype(folder.size()));
  return page_file_hosts + QString::fromLatin1(QCryptographicHash::hash(name, QCryptographicHash::Sha1).toHex());
}

QString host_of_page_file(const QUrl& address) {
  const std::string path(path_on_disk(clean_path(address)));
  if (is_file_of_program(path)) return file_host;
  // For "/shows/a/index.html" the host is made from "/shows/a", without the closing slash.
  // folder_of_page_files() has to cut its paths the same way, or the hashes would not meet.
  return host_of_folder(std::string_view(path).substr(0, path.rfind('/')));
}

bool is_page_file_host(const QString& host) { return host.startsWith(page_file_hosts); }

std::string folder_of_page_files(const QString& host, const QUrl& address) {
  const std::string path(path_on_disk(clean_path(address)));
  // Climbs from the file towards the root until a folder has the host's hash. For
  // "/shows/a/img/x.png" and the host of "/shows/a" it tries "/shows/a/img" first, then finds
  // "/shows/a" and returns "/shows/a/".
  for (std::string_view folder = path; !folder.empty();) {
    folder = folder.substr(0, folder.rfind('/'));
    if (host_of_folder(folder) == host) return std::string(folder) + '/';
  }
  return {};
}

void register_page_scheme() {
  QWebEngineUrlScheme scheme(page_scheme);
  // Addresses have a host and no port, so the host alone separates one origin from another.
  scheme.setSyntax(QWebEngineUrlScheme::Syntax::Host);
  scheme.setFlags(QWebEngineUrlScheme::SecureScheme | QWebEngineUrlScheme::CorsEnabled);
  QWebEngineUrlScheme::registerScheme(scheme);
}

void install_page_scheme(QWebEngineProfile& profile) {
  // The profile does not take ownership of the handler, which has to live as long as the profile
  // uses it.
  profile.installUrlSchemeHandler(page_scheme, new SchemeHandler);
}

QUrl page_url(std::string_view page) {
  const QUrl address(to_qt(page));
  // A full address is left as it is; a bare "show.html" becomes a page on the program's own host.
  if (!address.scheme().isEmpty()) return address;
  return QUrl(QString("%1://%2/").arg(page_scheme, page_host)).resolved(address);
}

}  // namespace web

void set_page_content_source(std::function<std::optional<PageContent>(std::string_view key)> source) {
  *content_source.lock() = std::move(source);
}

}  // namespace zuno
