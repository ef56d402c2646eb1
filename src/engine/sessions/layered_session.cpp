#include "engine/sessions/layered_session.h"

#include <algorithm>
#include <span>

#include "base/text.h"
#include "model/layers.h"
#include "state/shared_state.h"

namespace zuno {
namespace {

bool can_be_drawn(const RenderSpec& view) {
  return std::holds_alternative<RenderImage>(view) || std::holds_alternative<RenderVideo>(view) ||
         std::holds_alternative<RenderCamera>(view) || std::holds_alternative<RenderStream>(view);
}

}  // namespace

LayeredSession::LayeredSession(CuePtr played, bool live, ContextPtr context, std::vector<Layer> layers)
    : SourceSession(std::move(played), live),
      context_(std::move(context)),
      is_overlay_(!cue()->layers),
      layers_(std::move(layers)) {}

SourceSession* LayeredSession::base() {
  return is_overlay_ && !layers_.empty() ? layers_.front().session.get() : nullptr;
}

Result<> LayeredSession::prepare(uint32_t start_index) {
  state_ = SessionState::Loading;
  for (size_t i = 0; i < layers_.size(); ++i) {
    SourceSession& session = *layers_[i].session;
    uint32_t item = std::max(session.cue()->start_index, 1u);
    if (i < start_items_.size()) item = start_items_[i];
    if (&session == base()) item = start_index;
    (void)session.prepare(item);  // a layer that fails says so in its status
    if (i < start_positions_.size() && start_positions_[i] > 0) session.start_at(start_positions_[i]);
  }
  look_for_small_copies();
  conclude();
  if (state_ == SessionState::Error) return fail(*error_);
  return {};
}

void LayeredSession::look_for_small_copies() {
  std::vector<std::string> sources(layers_.size());
  for (size_t i = 0; i < layers_.size(); ++i) {
    const Cue& shown = *layers_[i].session->cue();
    float zoom = layers_[i].layout.zoom;
    const bool is_film = shown.kind == SourceKind::Video && !shown.list;  // the source of a list is only its first one
    if (!cue()->opts.no_proxy && is_film && zoom > 0 && zoom <= 0.5f) sources[i] = shown.source;
  }
  if (std::ranges::all_of(sources, &std::string::empty)) return;
  looking_.start(*context_, [sources = std::move(sources), services = context_->services]() -> Result<SmallCopies> {
    SmallCopies copies;
    for (const std::string& source : sources) {
      copies.push_back(source.empty() ? std::nullopt : services->small_video_copy(source));
    }
    return copies;
  });
}

// Once every layer has opened or failed: what the picture as a whole is.
void LayeredSession::conclude() {
  if (state_ != SessionState::Loading || looking_.running()) return;
  size_t failed = 0;
  for (Layer& layer : layers_) {
    const SessionState state = layer.session->status().state;
    if (state == SessionState::Loading) return;
    failed += state == SessionState::Error;
  }
  if (failed == layers_.size()) {
    state_ = SessionState::Error;
    error_ = tr("no layer can be shown", "không lớp nào hiển thị được");
    return;
  }
  size_t configured = is_overlay_ ? opened()->input_layers.size() + 1 : opened()->layers->size();
  if (configured > layers_.size()) {
    warning_ = trf("{} layers refer to inputs that no longer exist", "{} lớp trỏ tới input không còn",
                   configured - layers_.size());
  }
  state_ = SessionState::Ready;
}

bool LayeredSession::poll() {
  bool changed = false;
  for (Layer& layer : layers_) changed |= layer.session->poll();
  if (auto copies = looking_.take()) {
    for (size_t i = 0; *copies && i < layers_.size(); ++i) {
      if (auto& copy = (**copies)[i]) layers_[i].session->play_copy(std::move(*copy));
    }
    changed = true;
  }
  conclude();
  return changed;
}

// The lowest film counts as the picture's own.
std::optional<FilmEnd> LayeredSession::take_end() {
  std::optional<FilmEnd> lowest;
  bool found = false;
  for (Layer& layer : layers_) {
    const auto end = layer.session->take_end();
    if (!found && layer.session->cue()->kind == SourceKind::Video) lowest = end, found = true;
  }
  return lowest;
}

SessionInfo LayeredSession::status() {
  SessionInfo info;
  // A cue with others over it is still that cue: its pages and its place in them, its sound and its loop.
  if (base()) {
    SessionInfo own = base()->status();
    info.item_index = own.item_index;
    info.item_count = own.item_count;
    info.position_known = own.position_known;
    info.thumbnails = std::move(own.thumbnails);
    info.video = own.video;
  }
  info.state = state_;
  info.error = error_;
  std::vector<std::string> silent, missing;  // what the audience sees standing still, and what it doesn't see
  bool any_plays = false;
  for (Layer& layer : layers_) {
    SessionInfo own = layer.session->status();
    any_plays |= own.playing;
    info.supports_play |= own.supports_play;
    info.playing |= own.supports_play && own.playing;
    if (state_ != SessionState::Ready || !own.error) continue;
    if (own.state == SessionState::Ready) silent.push_back(*own.error);
    else missing.push_back(fmt::format("{}: {}", layer.session->cue()->display_name, *own.error));
  }
  if (warning_) missing.push_back(*warning_);
  if (!silent.empty()) info.error = fmt::format("{}", fmt::join(silent, "; "));
  if (!missing.empty()) info.warning = fmt::format("{}", fmt::join(missing, "; "));
  // A camera always plays. Beside a video it must not make a pause look like playing, or nobody could end the pause.
  if (!info.supports_play) info.playing = any_plays;
  return info;
}

RenderSpec LayeredSession::output_view() {
  if (state_ != SessionState::Ready) return RenderNone{};
  RenderMulti view;
  bool any = false;
  for (Layer& layer : layers_) {
    RenderSpec drawn = layer.session->output_view();
    any |= can_be_drawn(drawn);
    // A network input that opens late comes into its own place: the films beside it would begin anew in another picture.
    const bool may_come = layer.session->cue()->kind == SourceKind::Stream;
    if (can_be_drawn(drawn) || may_come) view.items.push_back({std::move(drawn), layer.layout});
  }
  if (!any) return RenderNone{};
  return view;
}

Result<> LayeredSession::to_all(Result<> (SourceSession::*operation)()) {
  for (Layer& layer : layers_) (void)(layer.session.get()->*operation)();
  return {};
}

Result<> LayeredSession::to_paged(Result<> (SourceSession::*operation)()) {
  const auto has_items = [](const Layer& layer) { return layer.session->status().item_count > 1; };
  if (std::ranges::none_of(layers_, has_items)) return to_all(operation);
  for (Layer& layer : layers_) {
    if (has_items(layer)) (void)(layer.session.get()->*operation)();
  }
  return {};
}

std::vector<uint32_t> LayeredSession::inner_place() {
  std::vector<uint32_t> items;
  for (Layer& layer : layers_) items.push_back(layer.session->status().item_index);
  return items;
}

void LayeredSession::set_inner_place(const std::vector<uint32_t>& items) {
  if (state_ == SessionState::Idle) {
    start_items_ = items;
    return;
  }
  for (size_t i = 0; i < std::min(items.size(), layers_.size()); ++i) {
    SourceSession& session = *layers_[i].session;
    if (&session != base() && session.status().item_index != items[i]) (void)session.goto_item(items[i]);
  }
}

std::vector<double> LayeredSession::layer_positions() {
  std::vector<double> positions;
  for (Layer& layer : layers_) {
    positions.push_back(layer.session.get() == base() ? 0 : layer.session->position().value_or(0));
  }
  return positions;
}

// A multi view has one item. Taken again, it plays once more what has come to its end.
Result<> LayeredSession::goto_item(uint32_t item) {
  if (base()) return base()->goto_item(item);
  for (Layer& layer : layers_) {
    if (layer.session->status().video.value_or(VideoFlags{}).ended) (void)layer.session->next_step();
  }
  return {};
}

// While anything plays, all that plays stops; else all that can play starts.
Result<> LayeredSession::toggle_play() {
  bool playing = status().playing;
  for (Layer& layer : layers_) {
    SessionInfo info = layer.session->status();
    if (info.supports_play && info.playing == playing) (void)layer.session->toggle_play();
  }
  return {};
}

Result<> LayeredSession::video_op(const VideoOp& op) {
  if (!base()) return SourceSession::video_op(op);
  TRY(base()->video_op(op));
  // The cue takes along to another bus what the operator has set.
  edit_cue([&own = *base()->cue()](Cue& cue) {
    cue.loop_video = own.loop_video;
    cue.muted = own.muted;
    cue.volume = own.volume;
    cue.speed = own.speed;
  });
  return {};
}

std::vector<SourceSession*> LayeredSession::players(const Uuid& input) {
  if (cue()->id == input) return {this};
  std::vector<SourceSession*> found;
  for (Layer& layer : layers_) {
    if (layer.session->cue()->id == input) found.push_back(layer.session.get());
  }
  return found;
}

std::optional<double> LayeredSession::position() { return base() ? base()->position() : std::nullopt; }

void LayeredSession::start_at(double seconds) {
  if (base()) base()->start_at(seconds);
}

void LayeredSession::start_over() {
  if (base()) return base()->start_over();
  for (Layer& layer : layers_) layer.session->start_over();
}

// Loaded or taken again, it tries again what could not be shown, and shows the camera that an input has by now.
bool LayeredSession::outdated() {
  return std::ranges::any_of(layers_, [this](const Layer& layer) {
    const bool failed = state_ == SessionState::Ready && layer.session->status().state == SessionState::Error;
    if (failed || layer.session->outdated()) return true;
    const Cue& opened = *layer.session->opened();
    const CuePtr now = layer.session.get() == base() ? nullptr : context_->shared->find_cue(opened.id);
    return now && !same_source(opened, *now);
  });
}

void LayeredSession::on_air() {
  for (Layer& layer : layers_) layer.session->on_air();
}

// New layouts are taken over at once. Another set of layers needs a new session.
void LayeredSession::cue_updated(const Cue&) {
  const Cue& edited = *cue();
  size_t first = 0;
  if (SourceSession* lowest = base()) {
    auto own = std::make_shared<Cue>(edited);
    own->input_layers.clear();
    lowest->update_cue(std::move(own));
    layers_.front().layout = edited.layout.value_or(InputLayout{});
    first = 1;
  } else if (!edited.layers) {
    return;
  }
  const std::vector<LayerCfg>& wanted = is_overlay_ ? edited.input_layers : *edited.layers;
  auto shown = std::span(layers_).subspan(first);
  bool same = std::ranges::equal(wanted, shown, {}, &LayerCfg::cue,
                                 [](const Layer& layer) { return layer.session->cue()->id; });
  if (!same) return;
  for (size_t i = 0; i < shown.size(); ++i) shown[i].layout = wanted[i].layout;
}

}  // namespace zuno
