/*
 * Fetches web addresses with libcurl, as a whole with http_get or piece by piece with http_stream.
 * Both go through fetch, which follows redirects itself, so that each address can be checked
 * before it is asked. For every hop prepare sets the options anew, perform runs the transfer, and
 * take_piece hands the arriving bytes to the receiver. The easy and multi handles belong to the
 * session and are used again by its next request, which keeps cookies and connections; so a
 * session can run only one request at a time.
 */
#include <curl/curl.h>

#include <algorithm>

#include "base/strings.h"
#include "base/text.h"
#include "platform/http.h"

namespace zuno {

namespace {
using Clock = std::chrono::steady_clock;

// Makes a deleter without state from a C release function, so that a unique_ptr can own a library
// handle.
template <auto release>
struct End {
  template <class Handle>
  void operator()(Handle* handle) const {
    release(handle);
  }
};
}  // namespace

Result<WebAddress> read_web_address(const std::string& text) {
  const std::unique_ptr<CURLU, End<curl_url_cleanup>> parsed(curl_url());
  // The path stays as written, ".." included, just as prepare asks for it in the request. An
  // address without a scheme fails here.
  const CURLUcode code = curl_url_set(parsed.get(), CURLUPART_URL, text.c_str(), CURLU_PATH_AS_IS);
  if (code == CURLUE_BAD_PORT_NUMBER) return fail("bad port");
  if (code != CURLUE_OK) return fail("not an http(s) address");
  const auto part = [&](CURLUPart which) {
    char* found = nullptr;
    if (curl_url_get(parsed.get(), which, &found, 0) != CURLUE_OK) return std::string();
    std::string copy = found;
    curl_free(found);
    return copy;
  };
  WebAddress address{part(CURLUPART_SCHEME), lower_ascii(part(CURLUPART_HOST))};
  address.names_user = !part(CURLUPART_USER).empty() || !part(CURLUPART_PASSWORD).empty();
  if (address.scheme != "http" && address.scheme != "https") return fail("not an http(s) address");
  return address;
}

namespace {
// One answer on its way in.
struct Incoming {
  CURL* easy;
  // Only a reference: the receiver must live until the transfer has ended.
  const std::function<bool(std::string_view)>& piece;
  bool refused = false;  // the receiver wants no more
};

long status_of(CURL* easy) {
  long status = 0;
  curl_easy_getinfo(easy, CURLINFO_RESPONSE_CODE, &status);
  return status;
}

// Returning the full byte count lets the transfer go on. The error value makes curl fail it, which
// perform takes for success because refused is set. The body of a 3xx answer is swallowed even if
// it names no further address.
size_t take_piece(char* data, size_t size, size_t count, void* context) {
  auto& incoming = *static_cast<Incoming*>(context);
  const size_t bytes = size * count;
  const long status = status_of(incoming.easy);
  if (status >= 300 && status < 400) return bytes;  // the page that goes with a redirect
  if (incoming.piece(std::string_view(data, bytes))) return bytes;
  incoming.refused = true;
  return CURL_WRITEFUNC_ERROR;
}
}  // namespace

struct HttpSession::Handles {
  std::function<bool()> stopped;
  std::unique_ptr<CURLM, End<curl_multi_cleanup>> multi;
  std::unique_ptr<CURL, End<curl_easy_cleanup>> easy;

  bool is_stopped() const { return stopped && stopped(); }
};

HttpSession::HttpSession(std::function<bool()> stopped) : handles_(std::make_unique<Handles>()) {
  // A static local runs the global set-up once, even when several threads make their first session
  // together.
  static const CURLcode ready = curl_global_init(CURL_GLOBAL_DEFAULT);
  (void)ready;
  handles_->stopped = std::move(stopped);
  handles_->multi.reset(curl_multi_init());
  handles_->easy.reset(curl_easy_init());
}
// A session that was moved from has no handles left.
HttpSession::~HttpSession() {
  if (handles_ && handles_->easy) handles_->easy.reset();  // before the connections that it used
}
HttpSession::HttpSession(HttpSession&&) noexcept = default;
HttpSession& HttpSession::operator=(HttpSession&&) noexcept = default;

namespace {
void prepare(CURL* easy, const std::string& address, const HttpLimits& limits, Incoming& incoming) {
  curl_easy_reset(easy);  // keeps cookies and connections
  curl_easy_setopt(easy, CURLOPT_URL, address.c_str());
  curl_easy_setopt(easy, CURLOPT_PROTOCOLS_STR, "http,https");
  curl_easy_setopt(easy, CURLOPT_PATH_AS_IS, 1L);
  curl_easy_setopt(easy, CURLOPT_NOSIGNAL, 1L);
  curl_easy_setopt(easy, CURLOPT_QUICK_EXIT, 1L);  // a name look-up that hangs must not hold up the end
  curl_easy_setopt(easy, CURLOPT_COOKIEFILE, "");  // no file, but cookies
  curl_easy_setopt(easy, CURLOPT_USERAGENT, "Mozilla/5.0 (compatible; Zuno)");
  curl_easy_setopt(easy, CURLOPT_CONNECTTIMEOUT_MS, long(limits.connect.count()));
  curl_easy_setopt(easy, CURLOPT_LOW_SPEED_LIMIT, 1L);
  // Rounded up, since curl counts whole seconds and 0 turns the check off: 500 ms become 1 s, 1500
  // ms become 2 s.
  curl_easy_setopt(easy, CURLOPT_LOW_SPEED_TIME,
                   long(std::chrono::ceil<std::chrono::seconds>(limits.silence).count()));
  if (!limits.range.empty()) curl_easy_setopt(easy, CURLOPT_RANGE, limits.range.c_str());
  if (limits.direct) curl_easy_setopt(easy, CURLOPT_NOPROXY, "*");
  curl_easy_setopt(easy, CURLOPT_WRITEFUNCTION, take_piece);
  curl_easy_setopt(easy, CURLOPT_WRITEDATA, &incoming);
}

// Runs the prepared request to its end.
Result<> perform(HttpSession::Handles& handles, const std::string& host, Clock::time_point deadline,
                 const Incoming& incoming) {
  CURLM* multi = handles.multi.get();
  CURL* easy = handles.easy.get();
  if (curl_multi_add_handle(multi, easy) != CURLM_OK) return fail("cannot open the request");
  // Takes the handle out again on every return. This breaks off an unfinished transfer and lets
  // the next request add the same handle.
  const std::unique_ptr<CURL, std::function<void(CURL*)>> added(
      easy, [multi](CURL* handle) { curl_multi_remove_handle(multi, handle); });
  for (;;) {
    int running = 0;
    curl_multi_perform(multi, &running);
    int queued = 0;
    if (const CURLMsg* message = curl_multi_info_read(multi, &queued); message && message->msg == CURLMSG_DONE) {
      const CURLcode code = message->data.result;
      // A receiver that wanted no more has what it needs, so the write error that follows from it
      // isn't reported.
      if (code == CURLE_OK || incoming.refused) return {};
      if (code == CURLE_COULDNT_CONNECT || code == CURLE_COULDNT_RESOLVE_HOST) {
        return fail(trf("cannot reach {}", "không kết nối được tới {}", host));
      }
      return fail(host + ": " + curl_easy_strerror(code));
    }
    if (handles.is_stopped()) return fail("stopped");
    if (Clock::now() >= deadline) return fail(host + ": " + curl_easy_strerror(CURLE_OPERATION_TIMEDOUT));
    // Returns early when a connection has something to do; otherwise the stop and the deadline are
    // looked at every 100 ms.
    curl_multi_poll(multi, nullptr, 0, 100, nullptr);
  }
}

Result<HttpAnswer> fetch(HttpSession& session, std::string address, const HttpLimits& limits, bool packed,
                         const std::function<bool(std::string_view)>& piece) {
  HttpSession::Handles& handles = session.handles();
  if (!handles.multi || !handles.easy) return fail("cannot open the request");
  replace_all(address, " ", "%20");  // file names have them, and many playlists name files as they are
  // One deadline covers all redirects together; 0 means none.
  const auto deadline = limits.whole.count() > 0 ? Clock::now() + limits.whole : Clock::time_point::max();
  WebAddress at = TRY(read_web_address(address));
  for (int redirects = 0;; ++redirects) {
    if (limits.may_ask && !limits.may_ask(address)) return fail(trf("{} may not be asked", "không được hỏi {}", at.host));
    CURL* easy = handles.easy.get();
    Incoming incoming{easy, piece};
    prepare(easy, address, limits, incoming);
    if (packed) curl_easy_setopt(easy, CURLOPT_ACCEPT_ENCODING, "");
    TRY(perform(handles, at.host, deadline, incoming));
    // Curl isn't told to follow redirects, so it names the next address here, already made
    // absolute. The string belongs to the handle and has to be copied before the next reset.
    const char* next = nullptr;
    curl_easy_getinfo(easy, CURLINFO_REDIRECT_URL, &next);
    // Without a further address this is the answer, whatever its status: a 404 comes back as an
    // answer, not as an error.
    if (!next) {
      const char* type = nullptr;
      curl_easy_getinfo(easy, CURLINFO_CONTENT_TYPE, &type);
      return HttpAnswer{int(status_of(easy)), {}, address, type ? type : ""};
    }
    // With a limit of 3, three redirects are followed and a fourth fails.
    if (redirects == limits.redirects) {
      return fail(trf("{}: too many redirects", "{}: chuyển hướng quá nhiều lần", at.host));
    }
    const std::string target = next;
    const WebAddress to = TRY(read_web_address(target));
    if (at.scheme == "https" && to.scheme != "https") {
      return fail(trf("{}: the redirect leaves https", "{}: chuyển hướng rời khỏi https", at.host));
    }
    address = target;
    at = to;
  }
}
}  // namespace

Result<HttpAnswer> http_get(HttpSession& session, const std::string& address, const HttpLimits& limits) {
  std::string body;
  // A range would count bytes of the packed form, so packing is asked for only without one.
  HttpAnswer answer = TRY(fetch(session, address, limits, limits.range.empty(), [&](std::string_view piece) {
    // The body never grows past limits.bytes, so the subtraction can't wrap. With a limit of 10,
    // two pieces of 6 bytes add 6 and then 4; the transfer stops there and counts as a success
    // with a cut body.
    body.append(piece.substr(0, limits.bytes - body.size()));
    return body.size() < limits.bytes;
  }));
  answer.body = std::move(body);
  return answer;
}

// From status 400 on the first piece is refused, so the caller gets the status but nothing of the
// error page.
Result<HttpAnswer> http_stream(HttpSession& session, const std::string& address,
                               const std::function<bool(std::string_view)>& piece, const HttpLimits& limits) {
  CURL* easy = session.handles().easy.get();
  return fetch(session, address, limits, limits.packed,
               [&](std::string_view data) { return status_of(easy) < 400 && piece(data); });
}

}  // namespace zuno
