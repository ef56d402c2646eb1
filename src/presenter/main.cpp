// The presenter: `zuno-presenter PROFILE [hidden]`. Zuno speaks to it over its standard input, a socket, and it ends
// with that. Each line asks for one member of one object (slides/com_value.h); calls are served one after the other.

#include <fmt/ranges.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>
#include <xcb/xcb.h>

#include <algorithm>
#include <charconv>
#include <com/sun/star/lang/DisposedException.hpp>
#include <condition_variable>
#include <deque>
#include <map>
#include <thread>

#include "base/channel.h"
#include "base/strings.h"
#include "presenter/deck.h"
#include "presenter/dialogs.h"
#include "slides/com_value.h"

namespace zuno {
namespace {

using Clock = std::chrono::steady_clock;
using DeckPtr = std::shared_ptr<Deck>;

// Serves twice: as the time a call may take before dialogs are looked for, and as the pause
// between two looks.
constexpr auto dialog_after = std::chrono::milliseconds(300);

// A call goes from read_socket through calls_ to the one thread in serve_calls, which works on it
// and writes the answer with send. The event loop waits for no call, so windows are still served
// while one hangs. decks_lock_ guards the map, not the decks: whoever needs a deck for something
// slow copies its DeckPtr and lets go of the lock first.
class Presenter {
 public:
  Presenter(const std::string& profile, bool hidden) : office_({profile, hidden}) {
    if (!hidden) windows_ = xcb_connect(nullptr, nullptr);
    // Killed, it takes no picture from the audience: Zuno destroys the windows once another show stands.
    if (windows_) xcb_set_close_down_mode(windows_, XCB_CLOSE_DOWN_RETAIN_TEMPORARY);
  }
  int run();

 private:
  // Threads: the event loop (main), the calls, the pulse.
  void serve_calls(const Receiver<PresenterCall>& calls);
  void answer_pings();
  void handle_window_event(const xcb_generic_event_t& event);
  DeckPtr deck_of_window(xcb_window_t window);
  bool read_socket();
  std::optional<Clock::time_point> tend_stages();
  void free_office();

  Called<ComValue> answer(const PresenterCall& call);
  ComValue serve(const PresenterCall& call);
  ComValue serve_presentation(int number, std::string_view part, const PresenterCall& call);
  ComValue serve_slide(Deck& deck, int slide, const PresenterCall& call);
  ComValue serve_view(Deck& deck, const PresenterCall& call);
  ComValue open(const PresenterCall& call);
  ComValue run_show(Deck& deck, const PresenterCall& call);
  void send(const PresenterAnswer& answer);
  // Sent under number 0, where an answer would carry the id of its call. An error under 0 tells of
  // the lost office, an empty value that there is news of a show.
  void tell_end() { send({0, std::unexpected(ComError{ComError::disconnected, ""})}); }

  Office office_;
  // Stays null when hidden; free_office then does nothing, and run starts no thread for pings.
  xcb_connection_t* windows_ = nullptr;
  Sender<PresenterCall> calls_;
  // max() means that no call is being served. The calls' thread writes it and the event loop reads
  // it.
  std::atomic<Clock::time_point> asked_since_{Clock::time_point::max()};  // the office works on a call
  // What has been read of a line that is not complete yet. Only the event loop touches it.
  std::string received_;
  Clock::time_point next_look_;  // for dialogs

  std::mutex sending_;
  std::mutex decks_lock_;
  // Numbers start at 1 and are not used again, so the name of a closed presentation cannot lead to
  // a later one.
  std::map<int, DeckPtr> decks_;
  int last_number_ = 0;

  std::mutex pings_lock_;
  std::condition_variable pinged_;
  std::deque<xcb_client_message_event_t> pings_;
};

[[noreturn]] void unknown(const PresenterCall& call) { throw ComError{ComError::unknown_name, call.member}; }

// A value that is no number fails the call with the converter's own text.
int whole(const ComValue& value) {
  const auto number = com_value_to_int(value);
  if (!number) throw ComError{ComError::exception, number.error().text};
  return *number;
}

// An argument that was left out counts as 0: GotoSlide with a slide alone goes there with no
// clicks done.
int whole(const PresenterCall& call, size_t argument) {
  return argument < call.args.size() ? whole(call.args[argument]) : 0;
}

std::string words(const PresenterCall& call, size_t argument) {
  if (argument >= call.args.size()) return {};
  auto text = com_value_to_string(call.args[argument]);
  if (!text) throw ComError{ComError::exception, text.error().text};
  return *text;
}

// "3,1,1,0"
std::vector<int> numbers(std::string_view text) {
  // Each turn reads one number and then steps over the sign behind it. An empty place still
  // counts, so that later slides keep their position: "3,,1" gives 3, 0, 1. An empty text gives no
  // entries.
  std::vector<int> found;
  for (const char* at = text.data(), *end = at + text.size(); at < end; ++at) {
    int number = 0;
    at = std::from_chars(at, end, number).ptr;
    found.push_back(number);
  }
  return found;
}

void Presenter::send(const PresenterAnswer& answer) {
  const std::string line = answer_line(answer) + "\n";
  // Held for the whole line: the calls' thread and the event loop both write, and a line may take
  // several sends, between which another would get mixed in.
  std::lock_guard held(sending_);
  for (size_t sent = 0; sent < line.size();) {
    // Without MSG_NOSIGNAL, writing to a Zuno that has ended would kill this process with SIGPIPE.
    // Here the rest of the line is dropped, and read_socket notices the end.
    const ssize_t count = ::send(STDIN_FILENO, line.data() + sent, line.size() - sent, MSG_NOSIGNAL);
    if (count <= 0) return;
    sent += static_cast<size_t>(count);
  }
}

// Turns whatever serve throws into an error for the caller, so that no exception ends the calls'
// thread. The order of the handlers matters: DisposedException is itself a uno::Exception and
// would otherwise be caught as one.
Called<ComValue> Presenter::answer(const PresenterCall& call) {
  const auto gone = [&] { return std::unexpected(ComError{ComError::disconnected, call.member}); };
  try {
    return serve(call);
  } catch (const ComError& error) {
    return std::unexpected(error);
  } catch (const com::sun::star::lang::DisposedException&) {
    // Told first: whoever hears of the lost show asks for the next one at once, and must not ask this office.
    if (office_.gone_within(std::chrono::seconds(1))) tell_end();
    return gone();
  } catch (const com::sun::star::uno::Exception& error) {
    // With the office gone, its message says nothing useful; the caller has to hear that the
    // connection is lost.
    if (office_.gone()) return gone();
    const rtl::OString text = rtl::OUStringToOString(error.Message, RTL_TEXTENCODING_UTF8);
    return std::unexpected(ComError{ComError::exception, call.member + ": " + text.getStr()});
  } catch (const std::exception& error) {
    return std::unexpected(ComError{ComError::exception, call.member + ": " + error.what()});
  }
}

// Objects are named by the way to them: "application", "presentation/3", "presentation/3/slide/2".
ComValue Presenter::serve(const PresenterCall& call) {
  if (office_.gone()) throw ComError{ComError::disconnected, call.member};
  const std::string& member = call.member;
  if (call.object == "application") {
    if (member == "Version" || member == "Build") {
      // connect waits until the office is up, for up to 90 seconds, so asking for the version also
      // tells when it is ready.
      if (!office_.connect().is()) throw ComError{ComError::disconnected, member};
      return member == "Version" ? std::string("LibreOffice") : std::to_string(office_.process());
    }
    unknown(call);
  }
  if (call.object == "presentations") {
    if (member == "Open") return open(call);
    unknown(call);
  }
  std::string_view way = call.object;
  constexpr std::string_view beginning = "presentation/";
  if (!way.starts_with(beginning)) unknown(call);
  way.remove_prefix(beginning.size());
  int number = 0;
  // "presentation/3/slide/2" has become "3/slide/2" here; reading stops at the slash, which leaves
  // number 3 and the part "/slide/2". Without digits the number stays 0, which no deck has.
  const char* end = std::from_chars(way.data(), way.data() + way.size(), number).ptr;
  way.remove_prefix(static_cast<size_t>(end - way.data()));
  return serve_presentation(number, way, call);
}

ComValue Presenter::serve_presentation(int number, std::string_view part, const PresenterCall& call) {
  DeckPtr deck;
  {
    std::lock_guard held(decks_lock_);
    if (const auto found = decks_.find(number); found != decks_.end()) deck = found->second;
  }
  if (!deck) throw ComError{ComError::disconnected, call.member};
  const std::string& member = call.member;
  const std::string self = fmt::format("presentation/{}", number);
  if (part.empty()) {
    if (member == "Close") {
      std::lock_guard held(decks_lock_);
      decks_.erase(number);  // `deck` still holds it: closing takes a while, and the windows are looked after meanwhile
      return {};
    }
    if (member == "Clicks") return fmt::format("{}", fmt::join(deck->count_clicks(), ","));
    if (member == "SaveCopyAs") return deck->save_as_pptx(words(call, 0)), ComValue();
  } else if (part == "/settings") {
    // The comma lets the show start first; if that throws, no window is handed out.
    if (member == "Run") return run_show(*deck, call), Dispatch{self + "/window"};
  } else if (part == "/window") {
    if (member == "View") return Dispatch{self + "/view"};
    if (member == "HWND") return static_cast<int32_t>(deck->stage()->outer());
  } else if (part == "/view") {
    return serve_view(*deck, call);
  } else if (part.starts_with("/slide/")) {
    // Text that is no number becomes 0, which serve_slide refuses.
    const int slide = std::atoi(std::string(part.substr(7)).c_str());
    return serve_slide(*deck, slide, call);
  }
  unknown(call);
}

ComValue Presenter::serve_slide(Deck& deck, int slide, const PresenterCall& call) {
  if (slide < 1 || slide > deck.slide_count()) throw ComError{ComError::exception, call.member + ": no such slide"};
  // Argument 1 is not read: address, width and height are arguments 0, 2 and 3.
  if (call.member == "Export") return deck.export_png(slide, words(call, 0), whole(call, 2), whole(call, 3)), ComValue();
  unknown(call);
}

ComValue Presenter::serve_view(Deck& deck, const PresenterCall& call) {
  const std::string& member = call.member;
  // All at once, as it is asked for often: slide, clicks done, clicks there are, state, in transition.
  if (member == "Position") {
    const Deck::Position at = deck.position();
    // "3,1,4,1,0" is slide 3 with one of four clicks done, running, and not in a transition.
    return fmt::format("{},{},{},{},{}", at.slide, at.click, at.clicks, at.state, at.moving ? 1 : 0);
  }
  if (member == "Next") return deck.next(), ComValue();
  if (member == "Previous") return deck.previous(), ComValue();
  if (member == "GotoSlide") return deck.go_to(whole(call, 0), whole(call, 1)), ComValue();
  if (member == "Exit") return deck.end_show(), ComValue();
  unknown(call);
}

ComValue Presenter::open(const PresenterCall& call) {
  const std::string address = words(call, 0);
  // Made before the lock is taken, as opening can take long and the event loop needs the map
  // meanwhile. If it throws, no number has been used up.
  auto deck = std::make_shared<Deck>(office_, windows_, address, [this] { send({0, ComValue()}); });
  if (deck->stage()) {
    deck->stage()->name(words(call, 1), static_cast<uint32_t>(office_.process()));
  }
  std::lock_guard held(decks_lock_);
  decks_.emplace(++last_number_, std::move(deck));
  return Dispatch{fmt::format("presentation/{}", last_number_)};
}

// Run(width, height, slide, click, "3,1,1,0", plain colours)
ComValue Presenter::run_show(Deck& deck, const PresenterCall& call) {
  if (!deck.stage()) throw ComError{ComError::exception, "Run: no display"};
  deck.run({{whole(call, 0), whole(call, 1)}, whole(call, 2), whole(call, 3), numbers(words(call, 4)),
            static_cast<unsigned>(whole(call, 5)), false});
  return {};
}

// Without the office there is nothing left to end.
template <class Act>
void try_to(Act act) {
  try {
    act();
  } catch (const com::sun::star::uno::Exception&) {
  } catch (const ComError&) {
  }
}

void Presenter::serve_calls(const Receiver<PresenterCall>& calls) {
  auto kept = Clock::now();
  while (true) {
    // Comes back without a call after 250 ms, so that the shows below are looked after even when
    // Zuno asks nothing.
    auto call = calls.receive_for(std::chrono::milliseconds(250));
    if (call.state == ReceiveState::Closed) return;
    if (call) {
      asked_since_ = Clock::now();
      const Called<ComValue> result = answer(*call);
      asked_since_ = Clock::time_point::max();
      send({call->id, result});
    }
    // Under steady calls the wait never runs out, so the time since the last round counts as well:
    // with a short call every 100 ms, the round comes after the third.
    if (!call || Clock::now() - kept > std::chrono::milliseconds(250)) {
      std::vector<DeckPtr> decks;
      {
        std::lock_guard held(decks_lock_);
        // Copied, so that ending or restarting a show does not hold the lock. The copies also keep
        // each deck alive for the round.
        for (const auto& [number, deck] : decks_) decks.push_back(deck);
      }
      for (const DeckPtr& deck : decks) {
        if (!deck->stage() || !deck->running()) continue;
        deck->stage()->keep_picture();
        // Escape only sets this flag on the event loop; the show is ended here because calls to a
        // deck belong to this thread. A closed show is not restarted for a new size.
        if (deck->closed) {
          try_to([&] { deck->end_show(); });
        } else if (deck->stage()->take_resized()) {
          try_to([&] { deck->restart(); });
        }
      }
      kept = Clock::now();
    }
  }
}

DeckPtr Presenter::deck_of_window(xcb_window_t window) {
  std::lock_guard held(decks_lock_);
  for (const auto& [number, deck] : decks_) {
    if (deck->stage() && deck->stage()->outer() == window) return deck;
  }
  return {};
}

// On a thread of its own: a frozen office keeps it for as long as it is frozen, and then nobody gets an answer.
void Presenter::answer_pings() {
  while (true) {
    std::unique_lock held(pings_lock_);
    pinged_.wait(held, [&] { return !pings_.empty(); });
    xcb_client_message_event_t ping = pings_.front();
    pings_.pop_front();
    // answers may block for as long as the office is frozen, and the event loop needs this lock to
    // queue the next ping.
    held.unlock();
    const DeckPtr deck = deck_of_window(static_cast<xcb_window_t>(ping.data.data32[2]));
    if (!deck || !deck->answers()) continue;
    const xcb_window_t root = xcb_setup_roots_iterator(xcb_get_setup(windows_)).data->root;
    // A ping is answered by sending the same message back to the root window, with only its window
    // field changed. Its third value names the window that was asked, which is how the deck was
    // found above.
    ping.window = root;
    xcb_send_event(windows_, 0, root, XCB_EVENT_MASK_SUBSTRUCTURE_NOTIFY | XCB_EVENT_MASK_SUBSTRUCTURE_REDIRECT,
                   reinterpret_cast<const char*>(&ping));
    xcb_flush(windows_);
  }
}

// Asks the server what the key yields in the present layout, so a key that was remapped to Escape
// counts too. Without a reply it counts as another key.
bool is_escape(xcb_connection_t* connection, xcb_keycode_t key) {
  auto* keys = xcb_get_keyboard_mapping_reply(connection, xcb_get_keyboard_mapping(connection, key, 1), nullptr);
  if (!keys) return false;
  const auto* symbols = xcb_get_keyboard_mapping_keysyms(keys);
  const bool found = std::count(symbols, symbols + keys->keysyms_per_keycode, 0xff1b) > 0;
  std::free(keys);
  return found;
}

void Presenter::handle_window_event(const xcb_generic_event_t& event) {
  // The top bit marks events that another client has sent. Client messages come that way: 161
  // arrives, and 161 & 0x7f is 33, XCB_CLIENT_MESSAGE.
  switch (event.response_type & 0x7f) {
    case XCB_CLIENT_MESSAGE: {
      std::lock_guard held(pings_lock_);
      // One answer serves all that came while the office was busy.
      if (pings_.size() < 8) pings_.push_back(reinterpret_cast<const xcb_client_message_event_t&>(event));
      pinged_.notify_all();
      return;
    }
    case XCB_REPARENT_NOTIFY: {
      const auto& moved = reinterpret_cast<const xcb_reparent_notify_event_t&>(event);
      if (const DeckPtr deck = deck_of_window(moved.window)) deck->stage()->moved_into(moved.parent);
      return;
    }
    case XCB_CONFIGURE_NOTIFY: {
      const auto& sized = reinterpret_cast<const xcb_configure_notify_event_t&>(event);
      if (const DeckPtr deck = deck_of_window(sized.window)) deck->stage()->sized({sized.width, sized.height});
      return;
    }
    case XCB_KEY_PRESS: {
      const auto& pressed = reinterpret_cast<const xcb_key_press_event_t&>(event);
      const DeckPtr deck = deck_of_window(pressed.event);
      if (deck && is_escape(windows_, pressed.detail)) {
        // The flag is picked up in the next round of serve_calls. Zuno is told at once, without
        // waiting for the office.
        deck->closed = true;
        send({0, ComValue()});
      }
      return;
    }
    default: return;
  }
}

// False when Zuno has ended, or no longer wants this presenter.
bool Presenter::read_socket() {
  char buffer[16384];
  const ssize_t count = read(STDIN_FILENO, buffer, sizeof buffer);
  // 0 means that the other end has closed. A read broken off by a signal is no end, and the loop
  // simply comes back.
  if (count <= 0) return count < 0 && errno == EINTR;
  received_.append(buffer, static_cast<size_t>(count));
  // One read may bring several lines or part of one: of "a\nb", "a" is handled and "b" kept. The
  // line is erased only after the body, since read_call looks into received_ itself. Lines it
  // cannot read are dropped without an answer.
  for (size_t end; (end = received_.find('\n')) != std::string::npos; received_.erase(0, end + 1)) {
    if (auto call = read_call(std::string_view(received_).substr(0, end))) calls_.send(std::move(*call));
  }
  return true;
}

// Gives the earliest time at which a stage wants to be tended again, or nothing if none does.
std::optional<Clock::time_point> Presenter::tend_stages() {
  std::optional<Clock::time_point> next;
  std::lock_guard held(decks_lock_);
  for (const auto& [number, deck] : decks_) {
    if (!deck->stage()) continue;
    if (const auto due = deck->stage()->tend()) next = next ? std::min(*next, *due) : *due;
  }
  return next;
}

// An office that takes long may wait for somebody to press OK.
void Presenter::free_office() {
  const auto now = Clock::now();
  // Read once, so that both comparisons see the same value. For a call that began at 1000 ms, the
  // first look comes from 1300 on and the next 300 ms after it, for as long as the call lasts.
  const Clock::time_point since = asked_since_;
  if (!windows_ || since > now || now - since < dialog_after || now < next_look_) return;
  next_look_ = now + dialog_after;
  close_dialogs(windows_, office_.process());
}

int Presenter::run() {
  // xcb_connect does not return null on failure, but a connection in an error state.
  if (windows_ && xcb_connection_has_error(windows_)) return 2;
  auto [sender, receiver] = make_channel<PresenterCall>();
  calls_ = std::move(sender);
  // Detached, because a call may hang in the office for good and could then never be joined.
  std::thread([this, calls = std::move(receiver)] { serve_calls(calls); }).detach();
  if (windows_) std::thread([this] { answer_pings(); }).detach();
  // poll passes over an entry whose descriptor is -1.
  pollfd sources[] = {{STDIN_FILENO, POLLIN, 0}, {windows_ ? xcb_get_file_descriptor(windows_) : -1, POLLIN, 0}};
  bool told = false;
  while (true) {
    const auto due = tend_stages();
    const auto left = due ? std::chrono::ceil<std::chrono::milliseconds>(*due - Clock::now()).count() : 100;
    // Rounded up, so as not to wake just before the time: 2.3 ms become 3. What is overdue waits 1
    // ms, and 100 ms is the most, because the office and its dialogs are looked at on every turn.
    poll(sources, 2, static_cast<int>(std::clamp<int64_t>(left, 1, 100)));
    free_office();
    // tend may start the office anew and has to stay on this thread: the office is killed when its
    // parent dies, and Linux counts the end of the thread that forked it as that.
    if (!office_.tend() && !std::exchange(told, true)) tell_end();
    if (sources[0].revents && !read_socket()) {
      // Zuno has ended or let go, so the windows shall go with the connection, unlike after a
      // kill. _exit would not send the request, hence the flush.
      if (windows_) xcb_set_close_down_mode(windows_, XCB_CLOSE_DOWN_DESTROY_ALL), xcb_flush(windows_);
      return 0;
    }
    // Emptied on every turn, whatever poll said: waiting for a reply, as is_escape does, can move
    // events into xcb's own queue, where the descriptor no longer shows them.
    while (windows_) {
      const std::unique_ptr<xcb_generic_event_t, decltype(&std::free)> event(xcb_poll_for_event(windows_), std::free);
      if (!event) break;
      handle_window_event(*event);
    }
    if (windows_ && xcb_connection_has_error(windows_)) return 2;
  }
}

}  // namespace
}  // namespace zuno

int main(int count, char** words) {
  if (count < 2) return 2;
  // Never deleted, since the detached threads use it until the process ends.
  auto* presenter = new zuno::Presenter(words[1], count > 2 && std::string_view(words[2]) == "hidden");
  const int code = presenter->run();
  // Calls may still hang in a frozen office: nothing is waited for, and the office ends with this process.
  _exit(code);
}
