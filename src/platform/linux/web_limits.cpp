#include <QWebEngineProfile>
#include <QWebEngineUrlRequestInfo>
#include <QWebEngineUrlRequestInterceptor>
#include <algorithm>

#include "base/guarded.h"
#include "base/uuid.h"
#include "base/worker_pool.h"
#include "platform/file_scope.h"
#include "platform/linux/web_internal.h"
#include "platform/linux/web_registry.h"
#include "platform/own_browser.h"
#include "platform/web_window.h"

namespace zuno {

namespace {

using Info = QWebEngineUrlRequestInfo;
using namespace std::chrono_literals;

Guarded<std::vector<uint16_t>> guarded_ports;
Guarded<std::string> own_program;  // as which our browser introduces itself

// Of this run; no page can know it.
const std::string& page_mark() {
  static const std::string mark = new_uuid().value_or(Uuid{}).text();
  return mark;
}

bool is_guarded(const QUrl& address) {
  const int port = address.port(address.scheme() == "https" || address.scheme() == "wss" ? 443 : 80);
  const auto ports = guarded_ports.lock();
  return std::ranges::find(*ports, port) != ports->end();
}

// An image, a frame or a redirect is enough to run a function of the remote control. And nobody's request is not the
// operator's: frames without an origin, redirects of a page and windows that a page opens have no initiator either.
bool may_reach_guarded(const Info& request) {
  const QUrl from = request.initiator(), to = request.requestUrl();
  if (!from.isEmpty()) return from.scheme() == to.scheme() && from.host() == to.host() && from.port() == to.port();
  return request.resourceType() == Info::ResourceTypeMainFrame && web::was_opened(to);
}

std::string path_of(const QUrl& file) {
  return QByteArray::fromPercentEncoding(file.path(QUrl::FullyEncoded).toLatin1()).toStdString();
}

void limit_opened_file(Info& request) {
  const QUrl page = request.firstPartyUrl();
  if (request.resourceType() == Info::ResourceTypeMainFrame) return forget_refused_file(path_of(page));
  // The program's own pages show pictures of the operator's choice.
  if (request.resourceType() == Info::ResourceTypeImage && is_file_of_program(path_of(page))) return;
  if (!web::may_use_file(page, request.requestUrl())) request.block(true);
}

// Where it stands in a frame, the scheme's handler sees to that: by the host, which is given here.
void limit_framed_file(Info& request) {
  QUrl to = request.requestUrl();
  if (to.host() != web::file_host || request.resourceType() != Info::ResourceTypeSubFrame) return;
  const QString host = web::host_of_page_file(to);
  if (host == web::file_host) return;
  to.setHost(host);
  request.redirect(to);
}

class PageLimits : public QWebEngineUrlRequestInterceptor {
  void interceptRequest(Info& request) override {
    const QUrl to = request.requestUrl();
    if (to.isLocalFile()) return limit_opened_file(request);
    if (to.scheme() == web::page_scheme) return limit_framed_file(request);
    if (!is_guarded(to)) return;
    if (!may_reach_guarded(request)) return request.block(true);
    request.setHttpHeader(QByteArray(page_mark_header.data(), page_mark_header.size()), QByteArray::fromStdString(page_mark()));
  }
};

}  // namespace

void guard_ports_from_web_pages(std::vector<uint16_t> ports) { *guarded_ports.lock() = std::move(ports); }

bool is_refused_page(std::string_view program, std::string_view mark) {
  return !program.empty() && program == *own_program.lock() && mark != page_mark();
}

bool web::may_use_file(const QUrl& page, const QUrl& file) {
  const std::string from = path_of(page), to = path_of(file);
  const std::string folder = from.substr(0, from.rfind('/') + 1);
  const auto inside = std::make_shared<bool>(false);
  // The browser engine wants the answer at once, on the thread that also serves the console. The drive may have gone away.
  const bool known = page.isLocalFile() && read_in_time(to, 500ms, [=] { *inside = is_in_folder(folder, to); });
  if (known && *inside) return true;
  note_refused_file(from, to);
  return false;
}

void web::limit_pages(QWebEngineProfile& profile) {
  *own_program.lock() = profile.httpUserAgent().toStdString();
  profile.setUrlRequestInterceptor(new PageLimits);
}

}  // namespace zuno
