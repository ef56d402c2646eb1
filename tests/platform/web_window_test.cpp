/*
 * Drives web windows from a test body and checks calls, events, file access, input and recovery.
 * The method run forks a child that keeps the desktop on its first thread and the body on a
 * detached one; the outcome travels back as the exit status, the one thing the parent sees. In the
 * child, open makes a window, wait_for polls a script until it is true, and ask builds on wait_for
 * to run asynchronous code and fetch its answer as text. Where a body needs a handler or an
 * allowed file, it sets that before it opens the window.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include <fstream>
#include <thread>

#include "base/json.h"
#include "base/strings.h"
#include "base/thread.h"
#include "base/uuid.h"
#include "platform/desktop.h"
#include "platform/file_scope.h"
#include "platform/page_bridge.h"
#include "platform/web_window.h"
#include "support/media_probe.h"
#include "support/own_display.h"
#include "temporary_folder.h"

namespace zuno {
namespace {

using namespace std::chrono_literals;

// A process has one desktop in its life, on its first thread: each test runs in a child of its own, its body beside
// the UI thread as the rest of the program does.
class WebWindow : public testing::Test {
 protected:
  // Makes the folders in the name as needed. A page may also be written while a window is already
  // asking for it.
  void write(const std::string& name, const std::string& text) {
    std::filesystem::create_directories((pages / name).parent_path());
    std::ofstream(pages / name) << text;
  }

  // The pages are written before the fork, and the display and the temporary folder stay the
  // parent's: the child leaves by _exit, so no destructor there removes them while the parent
  // still needs them.
  void run(const std::function<void()>& body) {
    OwnDisplay display;
    ASSERT_TRUE(display.ready());
    write("page.html", "<!doctype html><script src='/shared/bridge.js'></script><body style='margin:0'>");
    std::filesystem::create_directories(pages / "shared");
    std::filesystem::copy(ZUNO_SOURCE_DIR "/ui/shared/bridge.js", pages / "shared/bridge.js");
    const pid_t child = fork();
    if (child == 0) {
      setenv("ZUNO_UI_DIR", pages.c_str(), 1);
      setenv("QTWEBENGINE_DISABLE_SANDBOX", "1", 1);
      setenv("DBUS_SESSION_BUS_ADDRESS", "disabled:", 1);  // else a bus is looked for by forking, with threads running
      auto code = run_desktop({.browser_data = folder / "browser", .software_drawing = true}, [&]() -> Result<> {
        // The body waits for scripts and events, which would block the desktop if it ran on the UI
        // thread. So it gets a thread of its own, and this callback returns at once.
        start_detached("test", [&] {
          body();
          // Failed checks are recorded in the child's copy of the test framework, where the parent
          // cannot see them. The number given here becomes the exit status: 0 when all held, 1
          // when one failed, while 2 stands for a desktop that ended in an error.
          end_desktop(HasFailure() ? 1 : 0);
        });
        return {};
      });
      if (!code) fprintf(stderr, "%s\n", code.error().full().c_str());
      // _exit does not flush, so the texts of failed checks could be lost without this.
      fflush(nullptr);
      _exit(code.value_or(2));
    }
    int status = 0;
    waitpid(child, &status, 0);
    EXPECT_EQ(status, 0) << "see the failures above";
  }

  // A failed assertion leaves only this function; the test body goes on. The rectangle is compared
  // again where windows are looked up by label.
  static void open(const std::string& label, const std::string& page = "page.html") {
    WebWindowOptions options;
    options.label = label;
    options.page = page;
    options.rect = Rect{40, 30, 640, 360};
    options.frame = false;
    ASSERT_TRUE(create_web_window(options));
  }

  // Tries a script until it gives something true.
  static bool wait_for(const std::string& label, const std::string& script, std::chrono::milliseconds limit = 60s) {
    const auto end = std::chrono::steady_clock::now() + limit;
    // The double negation turns whatever the script gives into true or false. No result, as from a
    // window that does not exist, differs from true as well and is simply tried again until the
    // limit.
    while (evaluate_script(label, "!!(" + script + ")") != Json(true)) {
      if (std::chrono::steady_clock::now() > end) return false;
      std::this_thread::sleep_for(5ms);
    }
    return true;
  }

  // Runs the body of an asynchronous function in the loaded page. What it returns as text, or "!" and why it failed.
  static std::string ask(const std::string& label, const std::string& body) {
    // A fresh name for each question keeps an earlier answer from being taken for this one. The
    // leading word makes it a valid identifier even when the random part starts with a digit.
    const std::string name = "answer" + new_uuid()->text().substr(0, 8);
    // A new window may first show about:blank, which is complete too. What a script leaves there
    // is lost when the real page loads.
    if (!wait_for(label, "document.readyState === 'complete' && location.href !== 'about:blank'")) return "no page";
    // The answer is wrapped in an object because wait_for looks for something true: an empty text
    // kept as {v: ''} counts, while a bare '' would look like no answer until the time runs out.
    run_script(label, "(async () => {" + body + "})().then((v) => { window." + name +
                          " = {v: String(v)}; }, (e) => { window." + name + " = {v: '!' + (e.message || e)}; });");
    if (!wait_for(label, "window." + name)) return "no answer";
    return evaluate_script(label, name + ".v", 60s).value_or(Json()).text_or("no text");
  }

  TemporaryFolder folder;
  // Built from folder, so it has to be declared after it.
  std::filesystem::path pages = folder / "ui";
};

// The path is appended in encoded form, since a raw # or ? in a file name would end the path of
// the address.
std::string file_address(std::string_view path) { return "zuno://file" + percent_encoded(path); }

TEST_F(WebWindow, AnswersEachCallOnceWithJsonBytesOrAnError) {
  run([] {
    set_page_call_handler([](PageCall call) {
      if (call.command == "whoami") call.reply.json(Json(call.window).dump());
      if (call.command == "fail") call.reply.error("Không được");
      if (call.command == "echo") {
        // JSON arrives as text and a typed array as bytes, and each goes back the way it came.
        if (auto* text = std::get_if<std::string>(&call.payload)) return call.reply.json(*text);
        call.reply.bytes(std::get<std::vector<uint8_t>>(call.payload));
        // The call was answered above, so this must change nothing in the page.
        call.reply.json("\"a second answer\"");
      }
      // Header names arrive in lower case: the page sends X-Id.
      if (call.command == "head") call.reply.json(Json(call.headers["x-id"]).dump());
    });
    open("one");
    EXPECT_EQ(ask("one", "return invoke('whoami')"), "one");
    // U+2028 may stand unescaped in JSON but ended a line in older JavaScript strings, so it would
    // show an answer that was pasted into a script.
    EXPECT_EQ(ask("one", "return (await invoke('echo', {a: 'Tiếng Việt \\u2028', n: null})).a"), "Tiếng Việt \u2028");
    EXPECT_EQ(ask("one", "return invoke('fail')"), "!Không được");
    // No branch of the handler answers this one. The call is dropped at the handler's end, and the
    // page must get an error instead of waiting forever.
    EXPECT_EQ(ask("one", "return invoke('dropped')"), "!Command dropped failed");
    // A plain HTTP header cannot carry a line break, so the value must be encoded on its way.
    EXPECT_EQ(ask("one", "return invoke('head', new Uint8Array(1), {headers: {'X-Id': 'ü\\n'}})"), "ü\n");
    EXPECT_EQ(ask("one", R"(
        const sent = new Uint8Array(3000000).map((_, i) => i * 7 + (i >> 8));
        const back = new Uint8Array(await invoke('echo', sent));
        return back.length === sent.length && back.every((byte, i) => byte === sent[i]);)"),
              "true");
  });
}

TEST_F(WebWindow, EventsReachTheirWindowInOrder) {
  run([] {
    std::atomic<int> ready{0};
    set_page_call_handler([&](PageCall call) {
      ++ready;
      call.reply.json("null");
    });
    open("one");
    open("two");
    // The listeners are in place before the call, and ask returns only after its answer, so no
    // event is sent to a page that does not listen yet.
    const std::string count =
        "window.got = []; listen('tick', (n) => got.push(n)); listen('all', (n) => { window.last = n; }); await "
        "invoke('ready');";
    ask("one", count);
    ask("two", count);
    for (int n = 0; n < 10000; ++n) send_page_event("one", "tick", std::to_string(n));
    send_page_event("nobody", "tick", "1");
    // Split at the line break it would pass for one more tick, and the count below would be 10001.
    send_page_event("one", "all 7\nevent tick", "1");  // no event has such a name
    // An empty label addresses every window.
    send_page_event("", "all", "7");
    // The 7 was sent after the ticks. As events keep their order, a page that has seen it has also
    // seen every tick meant for it.
    const std::string end = "while (window.last !== 7) await new Promise((go) => setTimeout(go, 5));";
    EXPECT_EQ(ask("one", end + "return got.length + ' ' + got.every((n, i) => n === i)"), "10000 true");
    EXPECT_EQ(ask("two", end + "return got.length"), "0");
    EXPECT_EQ(ask("two", "emitTo('one', 'all', {from: windowLabel}); return 1"), "1");
    EXPECT_EQ(ask("one", "while (!last.from) await new Promise((go) => setTimeout(go, 5)); return last.from"), "two");
  });
}

TEST_F(WebWindow, ABusyUiThreadHoldsUpNoCall) {
  run([] {
    std::atomic<int> calls = 0;
    std::atomic<bool> held_up = false;
    set_page_call_handler([&](PageCall call) {
      if (call.command == "quick") ++calls;
      if (call.command == "block") {
        // Holds the UI thread until 100 quick calls have come in, at most 4000 times 5 ms, which
        // is 20 seconds. The page makes them only after this call is answered, so run_on_ui must
        // return without waiting for the block to end.
        run_on_ui([&] {
          for (int i = 0; i < 4000 && calls < 100; ++i) std::this_thread::sleep_for(5ms);
          held_up = calls < 100;
        });
      }
      call.reply.json("null");
    });
    open("one");
    EXPECT_EQ(ask("one", "await invoke('block'); for (let n = 0; n < 100; ++n) await invoke('quick'); return 'done'"), "done");
    EXPECT_FALSE(held_up);
  });
}

TEST_F(WebWindow, OnlyOurOwnPagesReachTheProgram) {
  const std::string foreign = (folder / "foreign.html").string();
  // Even with the server's address in hand a page from elsewhere gets no connection.
  std::ofstream(foreign) << R"(<script src="zuno://app/shared/bridge.js"></script><script>
      onmessage = ({data}) => {
        const socket = new WebSocket(data);
        socket.onclose = () => parent.postMessage(typeof invoke + ' closed ' + typeof window.zunoPage, '*');
        socket.onopen = () => parent.postMessage('open', '*');
      };
      parent.postMessage('ready', '*');</script>)";
  run([&] {
    std::atomic<int> calls{0};
    set_page_call_handler([&](PageCall) { ++calls; });
    // The file itself may be read, so what is refused below is refused because of where the page
    // comes from.
    allow_file(foreign);
    open("one");
    // The foreign page reports three things: it has no invoke because the bridge script did not
    // load, its socket was closed without opening, and it has no zunoPage. Each said is set up
    // before the step that causes the message, else the message could be missed.
    EXPECT_EQ(ask("one",
                  "const frame = document.createElement('iframe');"
                  "const said = (n) => new Promise((go) => { let left = n; onmessage = (m) => { if (--left === 0) "
                  "go(m.data); }; });"
                  "const ready = said(1); frame.src = '" +
                      file_address(foreign) +
                      "'; document.body.append(frame); await ready;"
                      "const answer = said(1); frame.contentWindow.postMessage(zunoPage.server, '*'); return answer"),
              "undefined closed undefined");
    // A srcdoc frame takes its origin from our page and can load the bridge, yet its calls are
    // turned away before they reach the handler.
    EXPECT_EQ(ask("one",
                  "const frame = document.createElement('iframe'); frame.srcdoc = '<script "
                  "src=\"zuno://app/shared/bridge.js\"></script>';"
                  "await new Promise((go) => { frame.onload = go; document.body.append(frame); });"
                  "return frame.contentWindow.invoke('get_state')"),
              "!Command get_state not allowed by ACL");
    EXPECT_EQ(calls, 0);
  });
}

TEST_F(WebWindow, ServesFilesOfTheShowToOurPagesOnly) {
  // A raw # would start a fragment and %(1 is no valid escape, so this name arrives only if it is
  // encoded and decoded exactly once.
  const std::string allowed = (folder / "a b'ü#%(1).txt").string(), other = (folder / "other.txt").string();
  std::ofstream(allowed) << "content";
  std::ofstream(other) << "secret";
  run([&] {
    allow_file(allowed);
    set_page_content_source([](std::string_view key) -> std::optional<PageContent> {
      if (key != "k/1") return {};
      return PageContent{"text/plain", std::make_shared<std::vector<uint8_t>>(std::vector<uint8_t>{'m', 'e', 'm'})};
    });
    open("one");
    const std::string get =
        "const get = (address) => new Promise((go) => { const r = new XMLHttpRequest(); r.onload = () => "
        "go(r.responseText);"
        "r.onerror = () => go('refused'); r.open('GET', address); r.send(); });";
    EXPECT_EQ(ask("one", "return fileAddress(" + Json(allowed).dump() + ")"), file_address(allowed));
    EXPECT_EQ(ask("one", get + "return get('" + file_address(allowed) + "?t=1')"), "content");
    EXPECT_EQ(ask("one", get + "return get('" + file_address(other) + "')"), "refused");
    // Decoded, %2e%2e is "..", and the path leads to other.txt, which was never allowed.
    EXPECT_EQ(ask("one", get + "return get('zuno://file" + folder.path().string() + "/x/%2e%2e/other.txt')"),
              "refused");
    // The source is asked for the part behind "zupage:", here k/1.
    EXPECT_EQ(ask("one", get + "return get(fileAddress('zupage:k/1'))"), "mem");
    EXPECT_EQ(ask("one", get + "return get('/../../etc/passwd')"), "refused");
    // A page without an origin of its own counts as one from elsewhere.
    load_html("one", "<body>" + file_address(allowed));
    while (page_address("one").starts_with("zuno:")) std::this_thread::sleep_for(5ms);
    EXPECT_EQ(ask("one", get + "return get('" + file_address(allowed) + "')"), "refused");
  });
}

TEST_F(WebWindow, KeysAndClicksArriveInAWindowThatWasNeverInFront) {
  run([] {
    open("below");
    // Opened second in the same rectangle, it covers the first window completely.
    open("above");
    ask("below",
        "window.seen = []; for (const kind of ['keydown', 'keyup', 'mousedown', 'mouseup', 'click']) "
        "addEventListener(kind, (e) => seen.push([kind, e.isTrusted, e.key || e.clientX + ',' + e.clientY].join(' "
        "')));");
    press_key("below", "ArrowRight");
    press_key("below", "a");
    send_mouse("below", MouseEvent::Press, 20, 30, true);
    send_mouse("below", MouseEvent::Release, 20, 30, false);
    // The click is the last event expected, so once it is there the list is complete. isTrusted is
    // true only for input that the browser itself delivers, not for events made by a script.
    EXPECT_EQ(ask("below",
                  "while (!seen.join().includes('click')) await new Promise((go) => setTimeout(go, 5)); return "
                  "seen.join('; ')"),
              "keydown true ArrowRight; keyup true ArrowRight; keydown true a; keyup true a; "
              "mousedown true 20,30; mouseup true 20,30; click true 20,30");
    // What pages need a gesture for works from scripts too.
    EXPECT_EQ(ask("below", "await document.documentElement.requestFullscreen(); return !!document.fullscreenElement"),
              "true");
  });
}

TEST_F(WebWindow, AnOwnPageThatFailsIsTriedAgain) {
  run([this] {
    std::atomic<int> failures{0};
    WebWindowEvents events;
    // Counts navigations that really failed; cancelled ones are left out.
    events.navigation_ended = [&](const NavigationEnd& end) { failures += !end.ok && !end.cancelled; };
    set_web_window_events(std::move(events));
    open("one", "late.html");
    while (failures == 0) std::this_thread::sleep_for(5ms);
    // The page appears only after the first failure, and nothing here asks for it again: the
    // window has to retry by itself.
    write("late.html", "<!doctype html><script src='/shared/bridge.js'></script>");
    EXPECT_TRUE(wait_for("one", "location.pathname === '/late.html' && window.invoke"));
  });
}

TEST_F(WebWindow, APageWhoseProcessDiesComesBack) {
  run([] {
    open("one");
    // The mark lives in the page's memory, so its absence later proves a newly loaded page.
    ask("one", "window.before = true");
    // Pages run in processes that the engine's starter process made.
    const std::string starters = run_and_read("pgrep -d, -P " + std::to_string(getpid()));
    // The children of this process's children, with the parents given as a list joined by commas.
    std::istringstream pages(run_and_read("pgrep -P " + starters));
    for (int page; pages >> page;) kill(page, SIGKILL);
    EXPECT_TRUE(wait_for("one", "window.invoke && !window.before"));
  });
}

TEST_F(WebWindow, WindowsAreFoundByLabelAndCloseOnlyWhenAllowed) {
  run([] {
    open("one");
    WebWindowOptions again;
    again.label = "one";
    EXPECT_FALSE(create_web_window(again));
    EXPECT_EQ(web_window_rect("one"), (Rect{40, 30, 640, 360}));
    // No window gives no value at all, which differs from a script that gives null.
    EXPECT_EQ(evaluate_script("none", "1"), std::nullopt);
    ASSERT_TRUE(wait_for("one", "document.readyState === 'complete' && location.href !== 'about:blank'"));
    EXPECT_EQ(evaluate_script("one", "({a: [1, 1.5, 'x', null]})", 60s).value_or(Json()).dump(), R"({"a":[1,1.5,"x",null]})");
    EXPECT_FALSE(run_script("none", "1"));
    // The window goes some time later, so its label has to be free before it is used again below.
    destroy_web_window("one");
    while (has_web_window("one")) std::this_thread::sleep_for(5ms);
    EXPECT_EQ(native_window("one"), 0u);
    open("one");
  });
}

}  // namespace
}  // namespace zuno
