#include "presenter/deck.h"

#include <algorithm>
#include <cmath>
#include <com/sun/star/animations/Event.hpp>
#include <com/sun/star/animations/EventTrigger.hpp>
#include <com/sun/star/animations/Timing.hpp>
#include <com/sun/star/animations/XAnimationNodeSupplier.hpp>
#include <com/sun/star/awt/CharSet.hpp>
#include <com/sun/star/awt/XSystemChildFactory.hpp>
#include <com/sun/star/awt/XWindow.hpp>
#include <com/sun/star/awt/XWindowPeer.hpp>
#include <com/sun/star/document/XExporter.hpp>
#include <com/sun/star/document/XFilter.hpp>
#include <com/sun/star/document/XTypeDetection.hpp>
#include <com/sun/star/document/XUndoManagerSupplier.hpp>
#include <com/sun/star/drawing/XDrawPagesSupplier.hpp>
#include <com/sun/star/drawing/framework/ResourceActivationMode.hpp>
#include <com/sun/star/drawing/framework/ResourceId.hpp>
#include <com/sun/star/drawing/framework/XControllerManager.hpp>
#include <com/sun/star/frame/Desktop.hpp>
#include <com/sun/star/frame/Frame.hpp>
#include <com/sun/star/frame/XComponentLoader.hpp>
#include <com/sun/star/frame/XLayoutManager.hpp>
#include <com/sun/star/frame/XLoadable.hpp>
#include <com/sun/star/frame/XStorable.hpp>
#include <com/sun/star/lang/SystemDependent.hpp>
#include <com/sun/star/lang/XMultiComponentFactory.hpp>
#include <com/sun/star/lang/XServiceInfo.hpp>
#include <com/sun/star/office/XAnnotationAccess.hpp>
#include <com/sun/star/presentation/XPresentation2.hpp>
#include <com/sun/star/presentation/XPresentationSupplier.hpp>
#include <com/sun/star/table/XTable.hpp>
#include <com/sun/star/task/XInteractionAbort.hpp>
#include <com/sun/star/task/XInteractionHandler2.hpp>
#include <com/sun/star/text/XTextRange.hpp>
#include <com/sun/star/util/XCloseable.hpp>
#include <thread>

#include "presenter/show_events.h"
#include "slides/com_value.h"

namespace zuno {
namespace {

using namespace std::chrono_literals;
using namespace com::sun::star;
using namespace com::sun::star::uno;
using rtl::OUString;

constexpr const char* xml_filter = "Impress MS PowerPoint 2007 XML";
constexpr auto longest_transition = 5s;
constexpr auto first_picture = 15s;
constexpr auto plain_picture = 1200ms;  // after that, a slide that may be all black or white has nothing on it
constexpr auto empty_beginning = 3s;    // after that, any slide: its content comes with a click, or by itself
constexpr auto longest_replay = 2s;
constexpr auto step_limit = 1000ms;  // a step that has had no effect by then has none
constexpr auto lost_steps = 10s;     // how long a busy office may go on losing the same one

OUString text(const std::string& utf8) {
  return {utf8.data(), static_cast<sal_Int32>(utf8.size()), RTL_TEXTENCODING_UTF8};
}

template <class T>
T named(const char* name, const Any& value) {
  T entry;
  entry.Name = OUString::createFromAscii(name);
  entry.Value = value;
  return entry;
}
template <class T>
Sequence<T> list(std::initializer_list<T> entries) {
  return {entries.begin(), static_cast<sal_Int32>(entries.size())};
}
using beans::NamedValue;
using beans::PropertyValue;

template <class T>
T property(const Reference<beans::XPropertySet>& object, const char* name, T other) {
  object->getPropertyValue(OUString::createFromAscii(name)) >>= other;
  return other;
}

// A damaged, foreign or protected file gives an error at once, and never a dialog on the desktop.
struct NeverAsk : cppu::WeakImplHelper1<task::XInteractionHandler2> {
  sal_Bool SAL_CALL handleInteractionRequest(const Reference<task::XInteractionRequest>& request) override {
    for (const auto& way : request->getContinuations()) {
      if (const Reference<task::XInteractionAbort> abort{way, UNO_QUERY}; abort.is()) {
        abort->select();
        break;
      }
    }
    return true;
  }
  void SAL_CALL handle(const Reference<task::XInteractionRequest>& request) override { handleInteractionRequest(request); }
};

[[noreturn]] void refuse(const std::string& reason) { throw ComError{ComError::exception, reason}; }

Reference<XInterface> make(const Reference<XComponentContext>& context, const char* service) {
  return context->getServiceManager()->createInstanceWithContext(OUString::createFromAscii(service), context);
}

// The text of an entry in one of the office's lists of file types and filters.
OUString entry_text(const Reference<XInterface>& list, const OUString& entry, const char* name) {
  Sequence<PropertyValue> values;
  Reference<container::XNameAccess>(list, UNO_QUERY_THROW)->getByName(entry) >>= values;
  OUString found;
  for (const PropertyValue& value : values) {
    if (value.Name.equalsAscii(name)) value.Value >>= found;
  }
  return found;
}

// PowerPoint's fonts of signs (Symbol, Wingdings) have them in this private part of Unicode.
bool has_signs(const OUString& text) {
  const sal_Unicode* end = text.getStr() + text.getLength();
  return std::any_of(text.getStr(), end, [](sal_Unicode sign) { return sign >= 0xf020 && sign <= 0xf0ff; });
}

// Calls `visit` for each entry of something that may have some: the paragraphs of a text, the pieces of one.
template <class Visit>
void visit_entries(const Reference<XInterface>& object, const Visit& visit) {
  const Reference<container::XEnumerationAccess> entries(object, UNO_QUERY);
  if (!entries.is()) return;
  for (const auto left = entries->createEnumeration(); left.is() && left->hasMoreElements();) {
    visit(Reference<XInterface>(left->nextElement(), UNO_QUERY));
  }
}

// The office knows where such a sign lies in the font that it has for them, but looks for it there only in a text that is marked
// as one of signs. Newer files don't mark theirs, and a Greek letter would be shown as a sign of the zodiac.
void mark_signs(const Reference<XInterface>& shape) {
  if (const Reference<text::XTextRange> all{shape, UNO_QUERY}; all.is()) {
    if (!has_signs(all->getString())) return;
    visit_entries(shape, [](const auto& paragraph) {
      visit_entries(paragraph, [](const auto& piece) {
        const Reference<text::XTextRange> range(piece, UNO_QUERY_THROW);
        const Reference<beans::XPropertySet> look(piece, UNO_QUERY_THROW);
        const OUString font = property(look, "CharFontName", OUString());
        const bool is_of_signs = font == "Symbol" || font.startsWith("Wingdings") || font == "Webdings";
        if (is_of_signs && has_signs(range->getString())) look->setPropertyValue("CharFontCharSet", Any(awt::CharSet::SYMBOL));
      });
    });
  } else if (const Reference<container::XIndexAccess> group{shape, UNO_QUERY}; group.is()) {
    for (sal_Int32 i = 0; i < group->getCount(); ++i) mark_signs(Reference<XInterface>(group->getByIndex(i), UNO_QUERY));
  } else if (Reference<lang::XServiceInfo>(shape, UNO_QUERY_THROW)->supportsService("com.sun.star.drawing.TableShape")) {
    const auto table = property(Reference<beans::XPropertySet>(shape, UNO_QUERY_THROW), "Model", Reference<table::XTable>());
    for (sal_Int32 row = 0; table.is() && row < table->getRowCount(); ++row) {
      for (sal_Int32 column = 0; column < table->getColumnCount(); ++column) mark_signs(table->getCellByPosition(column, row));
    }
  }
}

// Opens the file without a window. Once it has one, its comments can't be removed any more: what draws their marks never
// comes to rest, and ends the office by chance.
Reference<lang::XComponent> load(const Reference<XComponentContext>& context, const std::string& address) {
  std::vector<PropertyValue> how{
      named<PropertyValue>("URL", Any(text(address))), named<PropertyValue>("ReadOnly", Any(true)),
      named<PropertyValue>("MacroExecutionMode", Any(sal_Int16(0))), named<PropertyValue>("UpdateDocMode", Any(sal_Int16(0))),
      named<PropertyValue>("InteractionHandler", Any(Reference<task::XInteractionHandler>(new NeverAsk)))};
  const auto arguments = [&] { return Sequence<PropertyValue>(how.data(), static_cast<sal_Int32>(how.size())); };
  const Reference<document::XTypeDetection> types(make(context, "com.sun.star.document.TypeDetection"), UNO_QUERY_THROW);
  Sequence<PropertyValue> seen = arguments();
  const OUString type = types->queryTypeByDescriptor(seen, true);
  OUString filter = type.isEmpty() ? OUString() : entry_text(types, type, "PreferredFilter");
  // Files that are meant to be shown at once would begin by themselves, and end the office.
  filter = filter.replaceFirst(" AutoPlay", "");
  constexpr const char* service = "com.sun.star.presentation.PresentationDocument";
  const Reference<XInterface> filters = make(context, "com.sun.star.document.FilterFactory");
  if (filter.isEmpty() || !entry_text(filters, filter, "DocumentService").equalsAscii(service)) {
    refuse("the file is damaged, protected or no presentation");
  }
  how.push_back(named<PropertyValue>("FilterName", Any(filter)));
  const Reference<lang::XComponent> document(make(context, service), UNO_QUERY_THROW);
  Reference<frame::XLoadable>(document, UNO_QUERY_THROW)->load(arguments());
  // Older files have theirs read into common Unicode.
  if (filter.startsWith(OUString::createFromAscii(xml_filter))) {
    try {
      mark_signs(Reference<drawing::XDrawPagesSupplier>(document, UNO_QUERY_THROW)->getDrawPages());
    } catch (const Exception&) {
      // Better on air with a wrong sign than not at all.
    }
  }
  return document;
}

void remove_comments(const Reference<lang::XComponent>& document, const Reference<container::XIndexAccess>& pages) {
  for (sal_Int32 page = 0; page < pages->getCount(); ++page) {
    const Reference<office::XAnnotationAccess> comments(pages->getByIndex(page), UNO_QUERY_THROW);
    for (auto left = comments->createAnnotationEnumeration(); left.is() && left->hasMoreElements();) {
      comments->removeAnnotation(left->nextElement());
    }
  }
  // What could be undone would be watched for ever.
  Reference<document::XUndoManagerSupplier>(document, UNO_QUERY_THROW)->getUndoManager()->clear();
}

// Calls `visit` for each part of an animation, the outermost first.
template <class Visit>
void visit_all(const Reference<animations::XAnimationNode>& node, const Visit& visit) {
  visit(node);
  visit_entries(node, [&](const auto& part) { visit_all(Reference<animations::XAnimationNode>(part, UNO_QUERY_THROW), visit); });
}

// A show starts only once the office has arranged its panes anew, and for a second show of the same document it has
// nothing to arrange: it would wait for a minute. So, as long as this lives, it is asked for a tool bar that does not
// exist, and no longer asked for it. One that does exist would take its room from the slide.
class PaneNudge {
 public:
  explicit PaneNudge(const Reference<frame::XFrame>& frame, const Reference<XComponentContext>& context)
      : thread_([this, frame, context] {
          // Each change takes a busy office a while, and too many of them would hold up what they are to speed up.
          auto rest = 20ms;
          for (bool wanted = true; !done_ || !wanted; wanted = !wanted) {
            std::this_thread::sleep_for(rest);
            rest = std::min(rest * 2, 640ms);
            try {
              ask_for_nothing(frame, context, wanted);
            } catch (const Exception&) {
              // It arranges them itself at this moment; or it has gone, and the start fails by itself.
              if (done_) return;
            }
          }
        }) {}
  ~PaneNudge() {
    done_ = true;
    thread_.join();
  }

 private:
  static void ask_for_nothing(const Reference<frame::XFrame>& frame, const Reference<XComponentContext>& context,
                              bool wanted) {
    const Reference<drawing::framework::XControllerManager> manager(frame->getController(), UNO_QUERY_THROW);
    const auto panes = manager->getConfigurationController();
    const auto center = drawing::framework::ResourceId::create(context, "private:resource/pane/CenterPane");
    const auto nothing = drawing::framework::ResourceId::createWithAnchor(context, "private:resource/toolbar/Nothing", center);
    if (wanted) {
      panes->requestResourceActivation(nothing, drawing::framework::ResourceActivationMode_ADD);
    } else {
      panes->requestResourceDeactivation(nothing);
    }
  }

  std::atomic<bool> done_{false};
  std::thread thread_;
};

// No menus, rulers or status bar: they take their room from the slide. The menu bar has to go altogether: a hidden one
// comes back in the last window when the others close.
void remove_controls(const Reference<frame::XFrame>& frame) {
  Reference<frame::XLayoutManager> layout;
  Reference<beans::XPropertySet>(frame, UNO_QUERY_THROW)->getPropertyValue("LayoutManager") >>= layout;
  if (!layout.is()) return;
  layout->setVisible(false);
  layout->destroyElement("private:resource/menubar/menubar");
}

bool has_size(const Reference<frame::XFrame>& frame, Size size) {
  const auto has_it = [&](const Reference<awt::XWindow>& window) {
    const awt::Rectangle now = window->getPosSize();
    return now.Width == size.w && now.Height == size.h;
  };
  return has_it(frame->getContainerWindow()) && has_it(frame->getComponentWindow());
}

// The office takes up a new size a moment later, and a show that begins before that lies in the wrong place.
void wait_for_size(const Reference<frame::XFrame>& frame, Size size) {
  for (auto limit = std::chrono::steady_clock::now() + 1s; std::chrono::steady_clock::now() < limit;) {
    if (has_size(frame, size)) return;
    std::this_thread::sleep_for(5ms);
  }
}

Reference<frame::XFrame> make_frame(const Reference<XComponentContext>& context, Stage& stage) {
  const Reference<awt::XSystemChildFactory> kit(
      context->getServiceManager()->createInstanceWithContext("com.sun.star.awt.Toolkit", context), UNO_QUERY_THROW);
  // Embedded by the book: otherwise the office takes the keyboard from the console at every start.
  const Sequence<NamedValue> parent = list<NamedValue>(
      {named<NamedValue>("WINDOW", Any(static_cast<sal_Int64>(stage.for_office()))), named<NamedValue>("XEMBED", Any(true))});
  const Reference<awt::XWindow> window(
      kit->createSystemChild(Any(parent), Sequence<sal_Int8>(), lang::SystemDependent::SYSTEM_XWINDOW), UNO_QUERY_THROW);
  window->setVisible(true);
  stage.adopt();
  const auto frame = frame::Frame::create(context);
  frame->initialize(window);
  const Reference<frame::XFrame> plain(frame, UNO_QUERY_THROW);
  frame::Desktop::create(context)->getFrames()->append(plain);
  return plain;
}

}  // namespace

Pulse::Pulse(Stage& stage)
    : thread_([this, &stage] {
        while (!done_) {
          stage.wake_office();
          std::this_thread::sleep_for(2ms);
        }
      }) {}

Pulse::~Pulse() {
  done_ = true;
  thread_.join();
}

Deck::Deck(Office& office, xcb_connection_t* windows, const std::string& address, News news)
    : office_(office), news_(std::move(news)) {
  const auto context = office.connect();
  if (!context.is()) throw ComError{ComError::disconnected, "LibreOffice"};
  document_ = load(context, address);
  pages_.set(Reference<drawing::XDrawPagesSupplier>(document_, UNO_QUERY_THROW)->getDrawPages(), UNO_QUERY_THROW);
  remove_comments(document_, pages_);
  slide_count_ = pages_->getCount();
  if (slide_count_ > 0) {
    width_ = property<sal_Int32>(page(1), "Width", 0);
    height_ = property<sal_Int32>(page(1), "Height", 0);
  }
  if (!windows) return;
  // No output's size: the first show must change it, so that the office lays out its windows anew without its menu bar.
  stage_ = std::make_unique<Stage>(windows, Size{960, 540});
  const Pulse pulse(*stage_);
  frame_ = make_frame(context, *stage_);
  Reference<frame::XComponentLoader>(frame_, UNO_QUERY_THROW)
      ->loadComponentFromURL("private:object", "_self", 0, list<PropertyValue>({named<PropertyValue>("Model", Any(document_))}));
  remove_controls(frame_);
  if (height_ > 0) stage_->set_aspect(width_ / height_);
}

Deck::~Deck() {
  if (office_.gone()) return;
  try {
    end_show();
    if (stage_) stage_->hide_office();
    if (const Reference<util::XCloseable> closeable{document_, UNO_QUERY}; closeable.is()) closeable->close(true);
    // The window of a document that was refused has a frame all the same.
    if (const Reference<util::XCloseable> frame{frame_, UNO_QUERY}; frame.is()) frame->close(true);
  } catch (const Exception&) {
    // It has gone by itself.
  }
}

Deck::Page Deck::page(int slide) const { return Page(pages_->getByIndex(slide - 1), UNO_QUERY_THROW); }

void Deck::export_png(int slide, const std::string& address, int width, int height) {
  const auto context = office_.connect();
  if (!context.is()) throw ComError{ComError::disconnected, "Export"};
  const Reference<document::XExporter> filter(
      context->getServiceManager()->createInstanceWithContext("com.sun.star.drawing.GraphicExportFilter", context),
      UNO_QUERY_THROW);
  filter->setSourceDocument(Reference<lang::XComponent>(pages_->getByIndex(slide - 1), UNO_QUERY_THROW));
  const auto size = list<PropertyValue>({named<PropertyValue>("PixelWidth", Any(sal_Int32(width))),
                                         named<PropertyValue>("PixelHeight", Any(sal_Int32(height)))});
  const bool done = Reference<document::XFilter>(filter, UNO_QUERY_THROW)
                        ->filter(list<PropertyValue>({named<PropertyValue>("MediaType", Any(OUString("image/png"))),
                                                      named<PropertyValue>("URL", Any(text(address))),
                                                      named<PropertyValue>("FilterData", Any(size))}));
  if (!done) refuse("the slide could not be drawn");
}

std::vector<int> Deck::count_clicks() const {
  std::vector<int> clicks;
  for (int slide = 1; slide <= slide_count_; ++slide) {
    int count = 0;
    bool steps_back = true;
    visit_all(Reference<animations::XAnimationNodeSupplier>(page(slide), UNO_QUERY_THROW)->getAnimationNode(), [&](const auto& node) {
      animations::Event begin;
      if (!(node->getBegin() >>= begin) || begin.Trigger != animations::EventTrigger::ON_NEXT) return;
      ++count;
      animations::Timing lasts{};
      if ((node->getDuration() >>= lasts) && lasts == animations::Timing_INDEFINITE) steps_back = false;
    });
    clicks.push_back(steps_back ? count : -1);
  }
  return clicks;
}

void Deck::save_as_pptx(const std::string& address) {
  Reference<frame::XStorable>(document_, UNO_QUERY_THROW)
      ->storeToURL(text(address),
                   list<PropertyValue>({named<PropertyValue>("FilterName", Any(OUString::createFromAscii(xml_filter)))}));
}

Reference<presentation::XSlideShowController> Deck::control() const {
  std::lock_guard held(control_lock_);
  if (!control_.is() || closed) throw ComError{ComError::show_ended, "View"};
  return control_;
}

bool Deck::answers() {
  Reference<presentation::XSlideShowController> show;
  {
    std::lock_guard held(control_lock_);
    show = control_;
  }
  try {
    if (show.is()) show->isRunning();
    return !office_.gone();
  } catch (const Exception&) {
    return false;
  }
}

void Deck::run(Start start) {
  end_show();
  stage_->resize(start.size);
  begin(std::move(start));
}

// Its own time would lead past it, to a black screen.
void Deck::stay_on_last_slide() {
  const Reference<beans::XPropertySet> show(
      Reference<presentation::XPresentationSupplier>(document_, UNO_QUERY_THROW)->getPresentation(), UNO_QUERY_THROW);
  if (property(show, "IsEndless", false)) return;
  for (int slide = std::max(neighbour(slide_count_ + 1, -1), 1); slide <= slide_count_; ++slide) {
    page(slide)->setPropertyValue("Change", Any(sal_Int32(0)));
  }
}

void Deck::wait_for_picture(unsigned plain) {
  const auto begun = std::chrono::steady_clock::now();
  // The office may draw white once more after its first picture.
  for (int steady = 0; steady < 4; std::this_thread::sleep_for(10ms)) {
    const auto passed = std::chrono::steady_clock::now() - begun;
    if (passed > first_picture) refuse("the slide show did not begin");
    const Stage::Look look = stage_->look();
    const bool may_be_plain =
        passed > empty_beginning || (passed > plain_picture && (static_cast<unsigned>(look) & plain));
    // Whatever it looks like, a slide that has not come yet is none.
    const bool is_plain = may_be_plain && !events_->state().moving;
    steady = look == Stage::Look::Picture || is_plain ? steady + 1 : 0;
  }
}

void Deck::begin(Start start) {
  closed = false;
  pulse_.emplace(*stage_);
  clicks_ = std::move(start.clicks);
  stay_on_last_slide();
  remove_controls(frame_);
  wait_for_size(frame_, stage_->office_size());
  const Reference<presentation::XPresentation2> show(
      Reference<presentation::XPresentationSupplier>(document_, UNO_QUERY_THROW)->getPresentation(), UNO_QUERY_THROW);
  // The file may name a shorter show of its own, which would end in black. Only a change drops it.
  const Reference<beans::XPropertySet> settings(show, UNO_QUERY_THROW);
  for (const bool all : {false, true}) settings->setPropertyValue("IsShowAll", Any(all));
  // Never full-screen: that covers a monitor of its own.
  {
    const PaneNudge nudge(frame_, office_.connect());
    show->startWithArguments(list<PropertyValue>(
        {named<PropertyValue>("IsFullScreen", Any(false)), named<PropertyValue>("IsMouseVisible", Any(false))}));
  }
  Reference<presentation::XSlideShowController> control;
  for (auto limit = std::chrono::steady_clock::now() + 10s; !control.is(); std::this_thread::sleep_for(2ms)) {
    control = show->getController();
    if (std::chrono::steady_clock::now() > limit) refuse("the slide show did not start");
  }
  events_ = new ShowEvents(news_);
  control->addSlideShowListener(events_.get());
  {
    std::lock_guard held(control_lock_);
    control_ = control;
  }
  jump_without_transition(std::clamp(start.slide, 1, std::max(slide_count_, 1)));
  replay(start.click);
  stage_->show_office();
  wait_for_picture(start.plain);
  // A busy office may bring its controls back only now, and they took their room from the slide.
  if (!start.again && !has_size(frame_, stage_->office_size())) {
    end_show();
    return begin({start.size, start.slide, start.click, clicks_, start.plain, true});
  }
  stage_->keep_picture();
  stage_->cover_for_move();
}

void Deck::restart() {
  const Position at = position();
  end_show();
  begin({stage_->size(), at.slide, at.click, clicks_});
  stage_->uncover();
}

void Deck::end_show() {
  Reference<presentation::XSlideShowController> control;
  {
    std::lock_guard held(control_lock_);
    std::swap(control, control_);
  }
  if (!control.is()) return pulse_.reset();
  // Otherwise the editor would be seen.
  stage_->keep_picture();
  stage_->hide_office();
  control->removeSlideShowListener(events_.get());
  Reference<presentation::XPresentationSupplier>(document_, UNO_QUERY_THROW)->getPresentation()->end();
  pulse_.reset();
}

int Deck::clicks_of(int slide) const {
  return slide >= 1 && slide <= static_cast<int>(clicks_.size()) ? clicks_[static_cast<size_t>(slide) - 1] : 0;
}

// The slide that a step from this one leads to; 0 when there is none. Hidden slides are passed over.
int Deck::neighbour(int slide, int step) const {
  for (slide += step; slide >= 1 && slide <= slide_count_; slide += step) {
    if (!is_hidden(slide)) return slide;
  }
  return 0;
}

bool Deck::is_hidden(int slide) const { return !property(page(slide), "Visible", true); }

void Deck::jump_without_transition(int slide) {
  const Page properties = page(slide);
  const OUString name("TransitionType");
  const Any transition = properties->getPropertyValue(name);
  const bool has_one = property<sal_Int16>(properties, "TransitionType", 0) != 0;
  if (has_one) properties->setPropertyValue(name, Any(sal_Int16(0)));
  const int before = events_->state().slides;
  control()->gotoSlide(Reference<drawing::XDrawPage>(properties, UNO_QUERY_THROW));
  events_->wait(longest_transition, [&](const auto& state) { return state.slides > before && !state.moving; });
  if (has_one) properties->setPropertyValue(name, transition);
}

// Brings the slide to where it stood. Going one step too far and back leaves every effect finished.
void Deck::replay(int clicks) {
  const int all = clicks_of(position().slide);
  clicks = std::min(clicks, all);
  if (clicks <= 0) return;
  const int there = std::min(clicks + 1, all);
  std::this_thread::sleep_for(100ms);  // a step right after the start would be lost
  for (int click = 0; click < there; ++click) {
    if (!advance()) return;  // better at another step than not on air
  }
  if (there > clicks) return previous();
  if (!events_->state().still) control()->gotoNextEffect();  // only finishes the last effect
}

Deck::Position Deck::position() {
  const auto show = control();
  // The office's index counts other slides when the first one is hidden. Past the end there is none.
  if (const Page shown{show->getCurrentSlide(), UNO_QUERY}; shown.is()) slide_ = property<sal_Int16>(shown, "Number", 1);
  Position position;
  position.slide = slide_;
  const auto state = events_->state();
  position.clicks = clicks_of(position.slide);
  position.click = std::min(state.clicks, position.clicks);
  position.moving = state.moving;
  position.state = state.ended ? 5 : 1;
  return position;
}

void Deck::next() {
  if (!advance()) throw ComError{ComError::exception, "Next: the slide show did not move"};
}

// False when the office did not take the step.
bool Deck::advance() {
  const auto show = control();
  events_->wait(longest_transition, [](const auto& state) { return !state.moving; });  // it would be lost
  const Position from = position();
  if (from.state == 5) return true;
  if (from.click >= from.clicks) {
    const int slide = neighbour(from.slide, 1);
    if (!slide) return true;
    if (is_hidden(from.slide)) return go_to(slide), true;  // the office would show the next hidden one, too
  }
  const auto before = events_->state();
  const auto has_moved = [&](const auto& state) {
    return state.slides != before.slides || state.clicks != before.clicks || state.ended;
  };
  show->gotoNextEffect();
  // While the slide's last effect runs, this only finishes it.
  events_->wait(step_limit, [&](const auto& state) { return has_moved(state) || (!before.still && state.still); });
  // A busy office also loses steps right after a slide has come, for as long as it is busy.
  for (const auto limit = std::chrono::steady_clock::now() + lost_steps; !has_moved(events_->state());) {
    if (std::chrono::steady_clock::now() > limit) return false;
    show->gotoNextEffect();
    events_->wait(step_limit, has_moved);
  }
  return true;
}

void Deck::previous() {
  const auto show = control();
  events_->wait(longest_transition, [](const auto& state) { return !state.moving; });
  const Position from = position();
  if (from.state == 5) return go_to(from.slide, clicks_of(from.slide));
  const int slide = from.click > 0 ? from.slide : neighbour(from.slide, -1);
  if (!slide) return;
  const int click = from.click > 0 ? from.click - 1 : clicks_of(slide);
  if (from.click == 0 && is_hidden(from.slide)) return go_to(slide, click);
  const int before = events_->state().slides;
  const auto has_moved = [&](const auto& state) { return state.slides != before; };
  show->gotoPreviousEffect();
  // The steps up to there are played anew, by a busy office after a while.
  if (!events_->wait(longest_transition, has_moved)) {
    show->gotoPreviousEffect();
    if (!events_->wait(step_limit, has_moved)) return;
  }
  events_->wait(longest_replay, [&](const auto& state) { return !state.moving && state.clicks >= click; });
  events_->set_clicks(click);
}

void Deck::go_to(int slide, int click) {
  const auto show = control();
  events_->wait(longest_transition, [](const auto& state) { return !state.moving; });
  slide = std::clamp(slide, 1, slide_count_);
  if (click > 0) {
    // The steps up to there are not for the audience.
    stage_->cover();
    jump_without_transition(slide);
    replay(click);
    return stage_->uncover();
  }
  const int before = events_->state().slides;
  show->gotoSlide(Reference<drawing::XDrawPage>(page(slide), UNO_QUERY_THROW));
  events_->wait(step_limit, [&](const auto& state) { return state.slides != before; });
}

}  // namespace zuno
