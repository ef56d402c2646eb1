/*
 * Shows a web address, a page on disk or a guest call by giving the screen an address, and judges
 * its condition from outside. prepare() settles the address: at once for calls and http links,
 * after a file check for the rest. poll() takes the result of that check and refreshes what is
 * known of guest, network, Canva preview and refused file; status() and hint() only turn those
 * flags into text. So prepare() has to come first, and a changed condition reaches the operator
 * only after the next poll().
 */
#include "engine/sessions/web_page_session.h"

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <utility>

#include "base/log.h"
#include "base/strings.h"
#include "base/text.h"
#include "engine/media_file.h"
#include "model/cue_new.h"
#include "platform/file_scope.h"

namespace zuno {
namespace {

// Whether a page comes from this computer or its own network, which needs no internet.
bool is_near(std::string_view url) {
  if (url.starts_with("file:")) return true;
  // Before prepare() has run the address is empty; the cap keeps the cut within it.
  url.remove_prefix(std::min(url.find("://") + 3, url.size()));
  url = url.substr(0, url.find_first_of("/?#"));
  const std::string host = lower_ascii(url.substr(url.rfind('@') + 1));
  // IPv6 hosts are full of colons, so they must be judged before the port is cut off at the first
  // ':'.
  if (host.starts_with('[')) return host.starts_with("[::1]") || host.starts_with("[fe80:") || host.starts_with("[fd");
  const std::string_view name = std::string_view(host).substr(0, host.find(':'));
  if (!name.contains('.') || name.ends_with(".local")) return true;
  // A letter makes it a domain name, so "10.example.com" is not taken for an address that begins
  // with 10.
  if (name.find_first_not_of("0123456789.") != name.npos) return false;
  unsigned first = 0, second = 0;
  std::sscanf(host.c_str(), "%u.%u", &first, &second);
  return first == 127 || first == 10 || (first == 192 && second == 168) || (first == 169 && second == 254) ||
         (first == 172 && second >= 16 && second < 32);
}

// The order decides: a cue with a title gets the text about pictures whatever its source looks
// like, and only a source that begins with '/' is spoken of as a file.
std::string why_missing(const Cue& cue) {
  if (cue.title) return std::string(tr("The pictures of this input were not found", "Không tìm thấy ảnh của input này"));
  if (cue.source.starts_with('/')) return trf("file not found: {}", "không tìm thấy tệp {}", cue.source);
  return std::string(tr("The web address must start with https:// or http://",
                        "Địa chỉ web phải bắt đầu bằng https:// hoặc http://"));
}

}  // namespace

// `played` has been moved into the base by the time is_canva_ is set, hence cue(). The answer is
// const: a later edit of the cue does not change it.
WebPageSession::WebPageSession(CuePtr played, bool live, ContextPtr context)
    : SourceSession(std::move(played), live), context_(std::move(context)), is_canva_(is_canva_address(cue()->source)) {}

Result<> WebPageSession::prepare(uint32_t) {
  std::string source(trimmed(cue()->source));
  std::string lower = lower_ascii(source);
  const auto& call_page = context_->services->call_page;
  // Calls are asked for first, so a source that call_page knows is a call even if it looks like a
  // web address. Without a call_page no source is one.
  if (auto call = call_page ? call_page(source, cue()->display_name) : std::nullopt) {
    url_ = std::move(*call);
    is_call_ = true;
  } else if (lower.starts_with("https://") || lower.starts_with("http://")) {
    // The lower-case copy serves only the comparison; the address keeps its case, which matters in
    // paths.
    url_ = is_canva_ ? normalize_canva_link(source) : source;
  } else {
    state_ = SessionState::Loading;
    url_ = "file://" + percent_encoded(source);
    looking_.start(*context_, [source]() -> Result<bool> { return is_file(source); });
    return {};
  }
  state_ = SessionState::Ready;
  return {};
}

// The first case that fits wins, so the order is a ranking: a missing guest, then a lost network,
// then what to expect on air or in Preview. Both network texts need was_online_ to be false, and
// the first of them also that there is no fallback video.
std::optional<std::string_view> WebPageSession::hint() const {
  if (is_call_ && !is_guest_there_ && !has_guest_come_) return tr("Waiting for the guest", "Đang chờ khách");
  if (cue()->title || is_call_) return {};  // a page of our own
  if (!was_online_ && !cue()->fallback_video) {
    return tr("NETWORK LOST: Canva may stop and this cue has no fallback MP4.",
              "MẤT MẠNG: Canva có thể dừng và cue này chưa có MP4 dự phòng.");
  }
  if (!was_online_) {
    return tr("NETWORK LOST: Canva may stop. Press Ctrl+F to switch to the fallback MP4.",
              "MẤT MẠNG: Canva có thể dừng. Bấm Ctrl+F để chuyển sang MP4 dự phòng.");
  }
  if (is_live()) {
    if (!is_canva_) return {};
    return tr("Canva: the slide position cannot be read; control it with the Left/Right keys.",
              "Canva: phần mềm không đọc được vị trí slide; điều khiển bằng phím trái/phải.");
  }
  const bool is_design = is_canva_ && url_.contains("/design/");  // only these get a presentation mode
  if (!is_design) {
    return tr("Web page: live preview; CUT puts it on air instantly.",
              "Trang web: xem trước trực tiếp; CUT lên màn chiếu ngay.");
  }
  if (was_canva_ready_) {
    return tr("Canva ready in Preview (presentation mode): CUT puts it on air instantly, on this page.",
              "Canva đã sẵn sàng ở Preview (chế độ trình chiếu): CUT lên màn chiếu ngay, đúng trang này.");
  }
  return tr("Canva is opening in Preview (presentation mode, ~10 s)...",
            "Canva đang mở ở Preview (chế độ trình chiếu, ~10 giây)...");
}

SessionInfo WebPageSession::status() {
  SessionInfo info;
  info.state = state_;
  info.error = error_;
  // The state stays Ready, so output_view() goes on giving the page while the error tells of the
  // lost guest.
  if (has_guest_come_ && !is_guest_there_) {
    info.error = trf("{} is no longer connected, the picture stands still", "{} đã mất kết nối, hình đứng yên", cue()->display_name);
  }
  info.warning = hint();
  // Takes the place of any hint, since there is only one warning.
  if (!refused_file_.empty()) {
    info.warning = trf("The page may use only what lies in its own folder. It does not get {}",
                       "Trang chỉ được dùng tệp trong thư mục của nó. Trang không nhận được {}", refused_file_);
  }
  info.supports_steps = !is_call_;
  info.position_known = false;
  return info;
}

// The keys of a call would turn the pages of whatever waits in the screen's web window.
Result<> WebPageSession::step(bool forward) {
  return is_call_ ? Result<>() : context_->screen->step_web_page(is_live(), forward);
}

// The windows have obeyed already; the cue that plays must know it, or the next edit would bring the old sound back.
Result<> WebPageSession::video_op(const VideoOp& op) {
  if (auto* mute = std::get_if<VideoMute>(&op)) {
    edit_cue([&](Cue& cue) { cue.muted = mute->on; });
  } else if (auto* volume = std::get_if<VideoVolume>(&op); volume && !std::isnan(volume->v)) {
    // NaN is kept out above because clamp() would let it through and its conversion to an integer
    // is undefined. 130 becomes 100, and 72.9 becomes 72.
    edit_cue([&](Cue& cue) { cue.volume = static_cast<uint8_t>(std::clamp(volume->v, 0.0f, 100.0f)); });
  }
  return {};
}

RenderSpec WebPageSession::output_view() {
  if (state_ != SessionState::Ready) return RenderNone{};
  return RenderBrowser{url_ + page_version_mark(*cue())};
}

// Answers whether the guest has come or gone since the last look. has_guest_come_ is never taken
// back, which lets status() tell a guest who has left from one who is still awaited.
bool WebPageSession::look_for_guest() {
  const auto& is_connected = context_->services->is_guest_connected;
  const bool is_there = is_call_ && is_connected && is_connected(cue()->source);
  has_guest_come_ |= is_there;
  return std::exchange(is_guest_there_, is_there) != is_there;
}

bool WebPageSession::poll() {
  bool changed = look_for_guest();
  if (auto found = looking_.take()) {
    // A check that failed counts like a file that is not there.
    state_ = found->value_or(false) ? SessionState::Ready : SessionState::Error;
    if (state_ == SessionState::Error) {
      error_ = why_missing(*cue());
    }
    changed = true;
  }
  // The network is asked about only for pages that need the internet; calls and near pages count
  // as online.
  bool online = is_call_ || is_near(url_) || context_->services->online();
  bool canva_ready = !is_live() && context_->screen->canva_preview_ready();
  // was_online_ still holds the last round's answer here, so a loss is logged once and not at each
  // poll.
  if (is_live() && was_online_ && !online) {
    log_warn("zuno::sessions", "{}",
             tr("Network connection lost while Canva is on air", "Mất kết nối mạng khi đang chiếu Canva"));
  }
  std::string refused = refused_file(std::string(trimmed(cue()->source)));
  // The comparison must come before the three assignments below, or no change would ever be seen.
  changed |= online != was_online_ || canva_ready != was_canva_ready_ || refused != refused_file_;
  refused_file_ = std::move(refused);
  was_online_ = online;
  was_canva_ready_ = canva_ready;
  return changed;
}

}  // namespace zuno
