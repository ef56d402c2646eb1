#include "presenter/office.h"

#include <linux/filter.h>
#include <linux/seccomp.h>
#include <signal.h>
#include <sys/prctl.h>
#include <sys/socket.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include <com/sun/star/bridge/UnoUrlResolver.hpp>
#include <com/sun/star/connection/NoConnectException.hpp>
#include <cppuhelper/bootstrap.hxx>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <rtl/bootstrap.hxx>
#include <thread>
#include <vector>

#include "base/strings.h"

namespace zuno {
namespace {

using namespace std::chrono_literals;
using com::sun::star::uno::Reference;
using com::sun::star::uno::UNO_QUERY;
using com::sun::star::uno::XComponentContext;
using rtl::OUString;

constexpr const char* program = "/usr/lib/libreoffice/program/soffice.bin";
constexpr int wants_restart = 81;  // always with a new profile

OUString ascii(const std::string& text) { return OUString::createFromAscii(text.c_str()); }

// What a profile must say before its first start: nothing that asks, waits for graphics tests or runs macros.
void write_profile(const std::string& profile) {
  const std::filesystem::path file = std::filesystem::path(profile) / "user/registrymodifications.xcu";
  std::error_code ignored;
  if (std::filesystem::exists(file, ignored)) return;
  std::filesystem::create_directories(file.parent_path(), ignored);
  std::ofstream out(file);
  out << R"(<?xml version="1.0" encoding="UTF-8"?>
<oor:items xmlns:oor="http://openoffice.org/2001/registry" xmlns:xs="http://www.w3.org/2001/XMLSchema" xmlns:xsi="http://www.w3.org/2001/XMLSchema-instance">
)";
  auto item = [&](const char* path, const char* name, const char* value) {
    out << "<item oor:path=\"" << path << "\"><prop oor:name=\"" << name << "\" oor:op=\"fuse\"><value>" << value
        << "</value></prop></item>\n";
  };
  item("/org.openoffice.Setup/Product", "ooSetupLastVersion", "7.4");
  item("/org.openoffice.Office.Impress/Misc/Start", "EnablePresenterScreen", "false");
  item("/org.openoffice.Office.Impress/Misc/Start", "EnableSdremote", "false");
  item("/org.openoffice.Office.Common/Security/Scripting", "DisableMacrosExecution", "true");
  item("/org.openoffice.Office.UI.Infobar/Enabled", "Readonly", "false");
  out << "</oor:items>\n";
}

// Stand-ins where the office would take a font with much wider letters (the headings of PowerPoint's own design), or one without
// the signs.
std::string write_font_rules(const std::string& profile) {
  constexpr std::pair<const char*, const char*> stand_ins[] = {
      {"Calibri Light", "Carlito"}, {"Symbol", "OpenSymbol"}, {"Wingdings", "OpenSymbol"}};
  const std::string file = profile + "/fonts.conf";
  std::ofstream out(file);
  out << "<?xml version=\"1.0\"?>\n<fontconfig><include>/etc/fonts/fonts.conf</include>\n";
  for (const auto& [name, other] : stand_ins) {
    out << "<alias binding=\"same\"><family>" << name << "</family><accept><family>" << other << "</family></accept></alias>\n";
  }
  out << "</fontconfig>\n";
  return file;
}

// Presentations link to pictures and films at any address. One may be a button of Zuno's own remote control; another one's
// server never answers, and the office stands still for as long. From here on this process has no network, and neither has
// what it starts.
void leave_network() {
  const auto load = [](size_t at) { return sock_filter BPF_STMT(BPF_LD | BPF_W | BPF_ABS, static_cast<uint32_t>(at)); };
  const auto answer = [](uint32_t value) { return sock_filter BPF_STMT(BPF_RET | BPF_K, value); };
  // Goes on after so many of the following steps.
  const auto skip = [](uint32_t value, uint8_t when_equal, uint8_t otherwise) {
    return sock_filter BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, value, when_equal, otherwise);
  };
  sock_filter steps[] = {load(offsetof(seccomp_data, nr)),
                         skip(SYS_socket, 0, 4),
                         load(offsetof(seccomp_data, args)),
                         skip(AF_INET, 1, 0),
                         skip(AF_INET6, 0, 1),
                         answer(SECCOMP_RET_ERRNO | EAFNOSUPPORT),
                         answer(SECCOMP_RET_ALLOW)};
  const sock_fprog filter{std::size(steps), steps};
  prctl(PR_SET_NO_NEW_PRIVS, 1, 0, 0, 0);
  prctl(PR_SET_SECCOMP, SECCOMP_MODE_FILTER, &filter);
}

std::string profile_argument(const std::string& profile) {
  return "-env:UserInstallation=file://" + percent_encoded(profile);
}

}  // namespace

Office::Office(Options options)
    : options_(std::move(options)), pipe_("zuno" + std::to_string(getpid())) {
  write_profile(options_.profile);
  gone_ = !start();
}

Office::~Office() {
  if (process_ > 0) kill(process_, SIGKILL);
}

bool Office::start() {
  ++starts_;
  std::vector<std::string> words{program, "--norestore", "--nologo", "--nodefault", "--nofirststartwizard",
                                 "--nolockcheck", "--accept=pipe,name=" + pipe_ + ";urp;",
                                 profile_argument(options_.profile)};
  if (options_.hidden) words.emplace_back("--headless");
  std::vector<char*> arguments;
  for (std::string& word : words) arguments.push_back(word.data());
  arguments.push_back(nullptr);
  // Through software OpenGL a fade would run at ten pictures a second. The first of two equal names counts.
  std::string draws = "SAL_USE_VCLPLUGIN=gen", without_gl = "SAL_DISABLEGL=1";
  // Where X has no video overlay, a film would try the bare screen next, for ten seconds in which the office answers
  // nothing.
  std::string no_bare_screen = "GST_PLUGIN_FEATURE_RANK=kmssink:NONE,fbdevsink:NONE";
  // Desktops remember how loud a program played. Decks that wait are silent, and an office that is opened by hand after the
  // show must not be.
  std::string own_volume = "PULSE_PROP_OVERRIDE_media.role=zuno-slides";
  std::string font_rules = "FONTCONFIG_FILE=" + write_font_rules(options_.profile);
  // Some warnings need no window that has to be closed again.
  std::string no_warning = "OOX_NO_SMARTART_WARNING=1";
  // Without a network, names would still be looked up, by services of this machine that may take long.
  std::string no_names[] = {"http_proxy=http://127.0.0.1:9", "https_proxy=http://127.0.0.1:9", "no_proxy=", "GIO_USE_VFS=local"};
  std::vector<char*> environment{without_gl.data(), no_bare_screen.data(), own_volume.data(), no_warning.data()};
  for (std::string& entry : no_names) environment.push_back(entry.data());
  if (!std::getenv("FONTCONFIG_FILE")) environment.push_back(font_rules.data());
  if (!options_.hidden) environment.push_back(draws.data());
  for (char** entry = environ; *entry; ++entry) environment.push_back(*entry);
  environment.push_back(nullptr);

  const pid_t presenter = getpid();
  const pid_t child = fork();
  if (child < 0) return false;
  if (child == 0) {
    prctl(PR_SET_PDEATHSIG, SIGKILL);
    if (getppid() != presenter) _exit(0);
    if (options_.hidden && nice(10) < 0) {}  // pictures can wait, the show cannot
    leave_network();
    execve(program, arguments.data(), environment.data());
    _exit(127);
  }
  process_ = child;
  return true;
}

// An office that outlived its presenter keeps the profile to itself: every other one ends at once.
void Office::end_leftover() const {
  const std::string mark = profile_argument(options_.profile);
  std::error_code ignored;
  for (const auto& entry : std::filesystem::directory_iterator("/proc", ignored)) {
    const int process = std::atoi(entry.path().filename().c_str());
    if (process <= 0 || process == process_) continue;
    std::ifstream file(entry.path() / "cmdline", std::ios::binary);
    const std::string line{std::istreambuf_iterator<char>(file), {}};
    if (line.starts_with(program) && line.find(mark) != std::string::npos) kill(process, SIGKILL);
  }
}

bool Office::tend() {
  if (gone_) return false;
  int status = 0;
  if (waitpid(process_, &status, WNOHANG) != process_) return true;
  const bool at_once = WIFEXITED(status) && WEXITSTATUS(status) == 0;
  const bool again = starts_ < 4 && ((WIFEXITED(status) && WEXITSTATUS(status) == wants_restart) || at_once);
  if (again && at_once) {
    end_leftover();
    std::this_thread::sleep_for(100ms);
  }
  process_ = 0;
  gone_ = !again || !start();
  return !gone_;
}

bool Office::gone_within(std::chrono::milliseconds limit) const {
  for (const auto end = std::chrono::steady_clock::now() + limit; !gone_ && std::chrono::steady_clock::now() < end;) {
    std::this_thread::sleep_for(5ms);
  }
  return gone_;
}

Reference<XComponentContext> Office::connect() {
  std::lock_guard held(connecting_);
  if (context_.is()) return context_;
  // Without this the local part does not know the office's types, and crashes by chance.
  rtl::Bootstrap::set("URE_MORE_TYPES", "file:///usr/lib/libreoffice/program/types/offapi.rdb");
  static const auto local = cppu::defaultBootstrap_InitialComponentContext();
  const auto resolver = com::sun::star::bridge::UnoUrlResolver::create(local);
  const OUString address = ascii("uno:pipe,name=" + pipe_ + ";urp;StarOffice.ComponentContext");
  for (auto limit = std::chrono::steady_clock::now() + 90s; !gone_ && std::chrono::steady_clock::now() < limit;) {
    try {
      context_.set(resolver->resolve(address), UNO_QUERY);
      if (context_.is()) return context_;
    } catch (const com::sun::star::uno::Exception&) {
      // not up yet
    }
    std::this_thread::sleep_for(10ms);
  }
  return {};
}

}  // namespace zuno
