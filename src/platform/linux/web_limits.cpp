#include <QWebEngineProfile>
#include <QWebEngineUrlRequestInfo>
#include <QWebEngineUrlRequestInterceptor>
#include <algorithm>

#include "base/guarded.h"
#include "base/uuid.h"
#include "platform/linux/web_internal.h"
#include "platform/linux/web_registry.h"
#include "platform/own_browser.h"
#include "platform/web_window.h"

namespace zuno {

namespace {

using Info = QWebEngineUrlRequestInfo;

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

// A page file may come from anyone, and whatever it reads it can send away: it reads only what lies in its own folder.
// Pictures, scripts and styles may lie elsewhere.
bool is_readable(const Info& request) {
  const Info::ResourceType type = request.resourceType();
  return type == Info::ResourceTypeXhr || type == Info::ResourceTypeSubFrame || type == Info::ResourceTypeObject;
}

void limit_opened_file(Info& request) {
  const QUrl folder = request.firstPartyUrl().resolved(QUrl("."));
  if (is_readable(request) && !folder.isParentOf(request.requestUrl())) request.block(true);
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

void web::limit_pages(QWebEngineProfile& profile) {
  *own_program.lock() = profile.httpUserAgent().toStdString();
  profile.setUrlRequestInterceptor(new PageLimits);
}

}  // namespace zuno
