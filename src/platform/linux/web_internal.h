#pragma once

#include <QByteArray>
#include <QString>
#include <QUrl>
#include <string>
#include <string_view>

#include "base/geometry.h"

class QWebEngineProfile;

namespace zuno {
class PageReply;
}

// What the files behind the web windows share. Everything here belongs to the UI thread unless a line says
// otherwise.
namespace zuno::web {

inline QString to_qt(std::string_view text) { return QString::fromUtf8(text.data(), qsizetype(text.size())); }

// Our pages are "zuno://app/program.html"; files that pages may load are "zuno://file/path", and content that
// exists only in memory is "zuno://memory/key". Three hosts, so three origins: a file is never one of our pages.
constexpr const char* page_scheme = "zuno";
constexpr const char* page_host = "app";
constexpr const char* file_host = "file";
constexpr const char* memory_host = "memory";
constexpr const char* script_host = "script";  // the page in which a script of the show runs, in a process of its own
bool is_own_page(const QUrl& address);  // any thread

// A page file in a frame of ours, unless the program has written it, may be a stranger's. It stands on a host that its
// folder gives ("file-" and a number): so it is known who asks, and it gets what lies in that folder or below, and
// nothing else. An origin alone would not do: the browser engine lets pages read pictures of any host of our scheme. Any
// thread.
QString host_of_page_file(const QUrl& address);
bool is_page_file_host(const QString& host);
std::string folder_of_page_files(const QString& host, const QUrl& address);  // empty: the address lies elsewhere

// The same for a page file that fills a window. Links are followed, which takes half a second when the drive does not answer.
bool may_use_file(const QUrl& page, const QUrl& file);

void register_page_scheme();  // before the application object exists
void install_page_scheme(QWebEngineProfile& profile);
void limit_pages(QWebEngineProfile& profile);  // in what they may ask for
QUrl page_url(std::string_view page);  // of one of our pages, or of an address with a scheme

QWebEngineProfile& profile();
// How much larger than 96 dots per inch the operator has set texts; output windows ignore it.
double text_scale();

// The bridge's server. `page_link` is the script that gives a page its window's label and the server's address.
bool start_bridge();
void halt_bridge();  // it answers nobody from here on; its thread stands still until the process ends
QByteArray page_link(std::string_view label);
void send_window_place(const std::string& label, Rect rect);  // event "window-moved"

// Asks the operator for "files", a "folder" or where to "save", as a page wishes (ui/shared/bridge.js), and answers the
// page. The dialog is a program of its own: one that looks into a folder whose drive has gone away holds up nothing else,
// and the next takes its place. Any thread; starting a program may take a moment.
void ask_for_files(const std::string& kind, const std::string& options, const PageReply& reply);

}  // namespace zuno::web
