/*
 * Runs a WebSocket server on the local machine, through which the pages in the program's windows
 * make calls and receive events. start_bridge creates the server on a thread of its own and waits
 * for its address, which page_link then hands to each page together with its label, so it has to
 * run first. Incoming messages are split into head and content and then answered directly, passed
 * on as events or given to the call handler. Replies and events from other threads are queued to
 * the bridge's thread, so the table of pages needs no lock.
 */
#include <fmt/format.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/socket.h>
#include <unistd.h>

#include <QCoreApplication>
#include <QEventLoop>
#include <QPointer>
#include <QWebSocket>
#include <QWebSocketCorsAuthenticator>
#include <QWebSocketServer>
#include <algorithm>
#include <atomic>
#include <map>

#include "base/channel.h"
#include "base/guarded.h"
#include "base/json.h"
#include "base/log.h"
#include "base/thread.h"
#include "base/uuid.h"
#include "base/worker_pool.h"
#include "platform/linux/web_internal.h"
#include "platform/page_bridge.h"
#include "platform/web_window.h"

namespace zuno {

namespace {

// A page that takes nothing for so long that this much waits for it gets no further events until it does.
constexpr qint64 unsent_limit = 64 << 20;

Guarded<std::function<void(PageCall)>> call_handler;
Guarded<std::function<void(const std::string&)>> end_handler;

// One message: a head line of words and, after a line feed, the content. The words are percent-encoded.
struct Message {
  std::vector<std::string> head;
  QByteArray content;
};

Message read_message(const QByteArray& data) {
  Message message;
  qsizetype end = data.indexOf('\n');
  if (end < 0) end = data.size();
  // Split first and decoded after, so an encoded space stays inside its word: "call 7 open%20file"
  // gives "call", "7" and "open file". Without a line feed everything is head and the content is
  // empty.
  for (const QByteArray& word : data.left(end).split(' ')) {
    message.head.push_back(QByteArray::fromPercentEncoding(word).toStdString());
  }
  message.content = data.mid(end + 1);
  return message;
}

std::string place_text(Rect rect) {
  return fmt::format(R"({{"x":{},"y":{},"w":{},"h":{}}})", rect.x, rect.y, rect.w, rect.h);
}

// Letters and digits of any alphabet, and a few marks.
bool is_event_name(std::string_view name) {
  // The name goes into the head line as it is, so a space or line feed in it would break the
  // message. Bytes from 0x80 on are parts of UTF-8 letters.
  return !name.empty() && std::ranges::all_of(name, [](unsigned char c) {
    return std::isalnum(c) || c >= 0x80 || c == '-' || c == '_' || c == '/' || c == ':';
  });
}

// Lives on the thread zuno-bridge, which alone touches its members.
class Bridge : public QObject {
 public:
  Bridge() : server_("zuno", QWebSocketServer::NonSecureMode) {
    connect(&server_, &QWebSocketServer::originAuthenticationRequired, this, [](QWebSocketCorsAuthenticator* request) {
      request->setAllowed(web::is_own_page(QUrl(request->origin())));
    });
    // One signal may stand for several waiting connections, so all are taken.
    connect(&server_, &QWebSocketServer::newConnection, this, [this] {
      while (QWebSocket* socket = server_.nextPendingConnection()) welcome(socket);
    });
  }

  // The address that pages connect to, followed by their window's label; empty when no port could be had.
  QString listen() {
    const Result<Uuid> secret = new_uuid();
    // Without a port given, the system picks a free one. The random part of the path is needed
    // because any program on this computer can reach that port.
    if (!secret || !server_.listen(QHostAddress::LocalHost)) return {};
    // Else an answer that follows an event waits 40 ms for the page's system to confirm the event. Sockets inherit it.
    const int at_once = 1;
    setsockopt(int(server_.socketDescriptor()), IPPROTO_TCP, TCP_NODELAY, &at_once, sizeof at_once);
    secret_ = "/" + QString::fromStdString(secret->text()) + "/";
    return QString("ws://127.0.0.1:%1%2").arg(server_.serverPort()).arg(secret_);
  }

  // An empty window means all pages. A page with more than 64 MiB unsent misses the event, which
  // is not kept for later.
  void send_event(const std::string& window, const std::string& event, const std::string& json) {
    if (pages_.empty() || !is_event_name(event)) return;
    QString message;
    auto [from, to] = window.empty() ? std::pair(pages_.begin(), pages_.end()) : pages_.equal_range(window);
    for (; from != to; ++from) {
      QWebSocket* page = from->second;
      if (page->bytesToWrite() > unsent_limit) continue;
      // Built for the first page that takes it and shared by the rest, so an event without takers
      // costs no conversion.
      if (message.isNull()) message = web::to_qt("event " + event + "\n") + web::to_qt(json);
      page->sendTextMessage(message);
    }
  }

 private:
  void welcome(QWebSocket* socket) {
    const QString path = socket->requestUrl().path();
    if (!path.startsWith(secret_)) {
      socket->close();
      socket->deleteLater();
      return;
    }
    const std::string label = path.mid(secret_.size()).toStdString();
    // Several sockets may have the same label. The iterator stays valid while others come and go,
    // so the disconnect removes exactly this one.
    auto place = pages_.emplace(label, socket);
    connect(socket, &QWebSocket::disconnected, this, [this, place, socket, label] {
      pages_.erase(place);
      // The socket is still sending its signal here, so it may be deleted only after control is
      // back in the event loop.
      socket->deleteLater();
      if (const auto tell = end_handler.copy()) guarded("end of a page", [&] { tell(label); });
    });
    connect(socket, &QWebSocket::textMessageReceived, this, [this, label, socket](const QString& text) {
      guarded("page message", [&] { take(label, socket, text.toUtf8(), false); });
    });
    connect(socket, &QWebSocket::binaryMessageReceived, this, [this, label, socket](const QByteArray& data) {
      guarded("page message", [&] { take(label, socket, data, true); });
    });
  }

  void take(const std::string& label, QWebSocket* socket, const QByteArray& data, bool binary) {
    Message message = read_message(data);
    if (message.head.size() != 3) return;
    // Here the second word is a window's label, empty for all, and the third the event's name.
    // There is no answer.
    if (message.head[0] == "emit") return send_event(message.head[1], message.head[2], message.content.toStdString());

    // In the other messages the second word is a number that the answer repeats, so that the page
    // can match the two.
    PageReply reply(message.head[2], answer_to(socket, message.head[1]));
    if (message.head[0] == "place") return reply.json(place_text(web_window_rect(label).value_or(Rect())));
    if (message.head[0] == "pick") {
      // Handed over so that the choice of files does not hold up the messages of other pages.
      return run_blocking([reply, kind = message.head[2], wish = message.content.toStdString()] {
        web::ask_for_files(kind, wish, reply);
      });
    }

    PageCall call{label, message.head[2], std::string(), {}, reply};
    if (binary) {
      // Binary content starts with a line of JSON for the headers, and the bytes after it are the
      // payload. If the line is no JSON object, the call goes on without headers. Names are put in
      // lower case so that handlers can look them up in one spelling.
      const qsizetype end = message.content.indexOf('\n');
      auto headers = parse_json(message.content.left(end).toStdString());
      if (headers && headers->as_object()) {
        for (const auto& [name, value] : *headers->as_object()) {
          call.headers[QString::fromStdString(name).toLower().toStdString()] = value.text_or("");
        }
      }
      call.payload = std::vector<uint8_t>(message.content.begin() + end + 1, message.content.end());
    } else {
      call.payload = message.content.toStdString();
    }
    if (auto handler = call_handler.copy()) handler(std::move(call));
  }

  // Brings an answer from any thread back to the page, if it is still there.
  PageReply::Send answer_to(QWebSocket* socket, const std::string& number) {
    return [this, page = QPointer<QWebSocket>(socket), number](bool ok, std::string text, std::vector<uint8_t> bytes,
                                                             bool is_bytes) {
      const std::string head = (ok ? "ok " : "error ") + number + "\n";
      // Sockets may be used only on their own thread. The page is checked there too, because it
      // can go away while the answer waits in the queue.
      QMetaObject::invokeMethod(this, [=, text = std::move(text), bytes = std::move(bytes)] {
        if (!page) return;
        if (!is_bytes) {
          page->sendTextMessage(web::to_qt(head) + web::to_qt(text));
        } else {
          QByteArray message = QByteArray::fromStdString(head);
          message.append(reinterpret_cast<const char*>(bytes.data()), qsizetype(bytes.size()));
          page->sendBinaryMessage(message);
        }
      }, Qt::QueuedConnection);
    };
  }

  QWebSocketServer server_;
  QString secret_;
  // By label. The sockets are not owned here but deleted when they disconnect.
  std::multimap<std::string, QWebSocket*, std::less<>> pages_;
};

std::atomic<Bridge*> bridge = nullptr;  // set once, before any page exists; lives until the process ends
QString address;

}  // namespace

namespace web {

void send_window_place(const std::string& label, Rect rect) {
  send_page_event(label, "window-moved", place_text(rect));
}

bool start_bridge() {
  auto [sender, receiver] = make_channel<QString>();
  const bool runs = start_detached("zuno-bridge", [sender = std::move(sender)]() mutable {
    QEventLoop loop;  // first of all: sockets need it
    auto* made = new Bridge;
    bridge = made;  // before any page can know of it
    sender.send(made->listen());
    sender.close();
    loop.exec();
  });
  if (!runs) return false;
  auto answer = receiver.receive();
  // No answer at all and an empty address both mean that there is no server.
  if (!answer || answer->isEmpty()) return false;
  address = *answer;
  return true;
}

// Queues a task that never returns, so the thread handles no connection or message after it.
// Whatever was queued earlier still runs first, and the caller waits at most 2 seconds for the
// halt. Needs a bridge that has started.
void halt_bridge() {
  auto [sender, halted] = make_channel<bool>();
  QMetaObject::invokeMethod(bridge.load(), [sender = std::move(sender)] {
    sender.send(true);
    for (;;) pause();
  }, Qt::QueuedConnection);
  halted.receive_for(std::chrono::seconds(2));
}

QByteArray page_link(std::string_view label) {
  // The label is percent-encoded as it becomes the end of the URL's path, where welcome reads it
  // back: "side panel" travels as "side%20panel".
  const Json link(
      Json::Object{{"label", std::string(label)},
                   {"server", address.toStdString() + QUrl::toPercentEncoding(to_qt(label)).toStdString()}});
  // All three values go into one arg call, which replaces in a single pass. In chained calls, a
  // "%20" from the address could be taken for a placeholder.
  return QString("if (location.protocol === '%1:' && location.host === '%2') window.zunoPage = Object.freeze(%3);")
      .arg(page_scheme, page_host, to_qt(link.dump()))
      .toUtf8();
}

}  // namespace web

void set_page_call_handler(std::function<void(PageCall)> handler) {
  *call_handler.lock() = std::move(handler);
}

void set_page_end_handler(std::function<void(const std::string&)> handler) { *end_handler.lock() = std::move(handler); }

// May be called from any thread. Events sent before the bridge exists are dropped, and those from
// one thread arrive in their order.
void send_page_event(std::string window, std::string event, std::string json) {
  Bridge* target = bridge;
  if (!target) return;
  QMetaObject::invokeMethod(
      target,
      [target, window = std::move(window), event = std::move(event), json = std::move(json)] {
        target->send_event(window, event, json);
      },
      Qt::QueuedConnection);
}

}  // namespace zuno
