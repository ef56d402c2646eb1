/*
 * Turns a cue into the session that plays it, chosen first by its layers, then by its kind, and
 * for a presentation also by whether the screen may run a show. A cue made of layers becomes a
 * LayeredSession whose parts come from the same create(), so the choice repeats down to the plain
 * sources. Where a stream or a presentation lacks the service it needs, an UnavailableSession
 * carrying the reason takes its place.
 */
#include "engine/sessions/factory.h"

#include "base/text.h"
#include "engine/sessions/layered_session.h"
#include "engine/sessions/live_session.h"
#include "engine/sessions/pdf_session.h"
#include "engine/sessions/picture_session.h"
#include "engine/sessions/slide_session.h"
#include "engine/sessions/video_session.h"
#include "engine/sessions/web_page_session.h"
#include "model/layers.h"
#include "state/shared_state.h"

namespace zuno {
namespace {

class Factory : public SessionFactory {
 public:
  explicit Factory(ContextPtr context) : context_(std::move(context)) {}

  // The order of the checks counts: a cue with layers still has a kind, and the switch alone would
  // make its plain session and drop them.
  SessionPtr create(CuePtr cue, bool live) override {
    if (cue->layers && cue->kind == SourceKind::Image) return multi_view(std::move(cue), live);
    if (has_input_layers(*cue)) return with_layers_over_it(std::move(cue), live);
    switch (cue->kind) {
      case SourceKind::Image:
        if (cue->list) return std::make_unique<PhotoListSession>(std::move(cue), live, context_);
        return std::make_unique<PictureSession>(std::move(cue), live, context_);
      case SourceKind::Pdf: return std::make_unique<PdfSession>(std::move(cue), live, context_);
      case SourceKind::Video: return std::make_unique<VideoSession>(std::move(cue), live, context_);
      case SourceKind::Camera: return std::make_unique<CameraSession>(std::move(cue), live);
      case SourceKind::WebPage: return std::make_unique<WebPageSession>(std::move(cue), live, context_);
      case SourceKind::Stream:
        if (context_->services->start_live_input) return std::make_unique<StreamSession>(std::move(cue), live, context_);
        return unavailable(std::move(cue), live,
                           tr("Network inputs cannot be shown yet", "Chưa chiếu được input mạng"));
      case SourceKind::PowerPoint:
        if (context_->services->open_deck) return presentation(std::move(cue), live);
        break;
    }
    // Reached by a presentation when open_deck is empty.
    return unavailable(std::move(cue), live, tr("Presentations cannot be shown yet", "Chưa chiếu được bài trình chiếu"));
  }

  // A presentation stands still there: the only slide show that can run is for a Program.
  SessionPtr create_for_input(CuePtr cue) override {
    // Settled before the cue is moved away. Without open_deck, create() answers with the
    // unavailable session.
    const bool stands = cue->kind == SourceKind::PowerPoint && context_->services->open_deck;
    if (stands) return std::make_unique<SlideImagesSession>(std::move(cue), true, context_);
    return create(std::move(cue), true);
  }

  CuePtr find_in_show(const Uuid& id) override { return context_->shared->find_cue(id); }

 private:
  // Keeps create() from ever returning null: the caller gets a session in this case too.
  static SessionPtr unavailable(CuePtr cue, bool live, std::string_view reason) {
    return std::make_unique<UnavailableSession>(std::move(cue), live, std::string(reason));
  }

  SessionPtr presentation(CuePtr cue, bool live) {
    // The tests stop at the first that fails, so a session for Preview never asks the service for
    // the show.
    const bool runs = live && context_->screen->takes_slide_shows() &&
                      context_->services->can_run_slide_show(context_->screen->window_number());
    if (runs) return std::make_unique<SlideShowSession>(std::move(cue), context_);
    return std::make_unique<SlideImagesSession>(std::move(cue), live, context_);
  }

  SessionPtr multi_view(CuePtr cue, bool live) {
    std::vector<LayeredSession::Layer> layers;
    add_layers(layers, resolve_multi_layers(context_->shared->cues(), *cue), live);
    return std::make_unique<LayeredSession>(std::move(cue), live, context_, std::move(layers));
  }

  SessionPtr with_layers_over_it(CuePtr cue, bool live) {
    auto lowest = std::make_shared<Cue>(*cue);
    // The copy goes back through create(). With its input layers still in place it would take this
    // same branch again, without end.
    lowest->input_layers.clear();
    std::vector<LayeredSession::Layer> layers;
    // The cue's own picture goes in first, as item 0, ahead of what lies over it. `cue` itself is
    // moved only in the last line, because its layout and layers are still read until then.
    layers.push_back({create(std::move(lowest), live), cue->layout.value_or(InputLayout{})});
    add_layers(layers, resolve_input_layers(context_->shared->cues(), *cue), live);
    return std::make_unique<LayeredSession>(std::move(cue), live, context_, std::move(layers));
  }

  // Appends in the order given, after what the list already holds. `live` is handed down
  // unchanged, so the parts are made for the same bus as the whole.
  void add_layers(std::vector<LayeredSession::Layer>& layers, std::vector<ResolvedLayer> resolved, bool live) {
    for (ResolvedLayer& layer : resolved) {
      layers.push_back({create(std::move(layer.cue), live), std::move(layer.layout)});
    }
  }

  ContextPtr context_;
};

}  // namespace

std::unique_ptr<SessionFactory> make_session_factory(ContextPtr context) {
  return std::make_unique<Factory>(std::move(context));
}

}  // namespace zuno
