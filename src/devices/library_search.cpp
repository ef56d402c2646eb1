/*
 * Finds the first usable library in a list of places. Each place is checked for its files, then
 * tried in a helper process, and only an "ok" from there lets its files be loaded into this one.
 * Reasons for failed places are gathered and joined into one error, while a place that just lacks
 * the library adds none.
 */
#include "devices/library_search.h"

#include <fmt/ranges.h>

#include <algorithm>
#include <cstdlib>
#include <filesystem>

#include "base/channel.h"
#include "base/log.h"
#include "base/strings.h"
#include "base/text.h"
#include "platform/process.h"

namespace zuno {
namespace {

bool is_path(const std::string& file) { return file.find('/') != file.npos; }

bool exists(const std::string& path) {
  std::error_code ignored;
  return std::filesystem::exists(path, ignored);
}

Result<> try_apart(const LibraryPlace& place, const std::string& first_function) {
  const std::string program = helper_path("zuno-library-trial");
  std::vector<std::string> arguments{first_function};
  arguments.insert(arguments.end(), place.files.begin(), place.files.end());
  auto lines = make_channel<std::string>();
  // An empty `line` closes the channel, so that `receive` below returns without an answer instead
  // of waiting on. `trial` has a name to keep the helper's handle until the function ends.
  const auto trial = TRY(Companion::start(program, arguments, [sender = std::move(lines.sender)](const auto& line) mutable {
    line ? static_cast<void>(sender.send(*line)) : sender.close();
  }));
  const auto answer = lines.receiver.receive();
  if (!answer) return fail(tr("it crashed or hung when it was tried", "thư viện bị lỗi hoặc treo khi chạy thử"));
  if (*answer.item != "ok") return fail(*answer.item);
  return {};
}

// The first file that fails ends the loop with its error; otherwise the handle of the last one,
// the library itself, is returned.
Result<LoadedLibrary> load(const LibraryPlace& place, const std::string& first_function) {
  TRY(try_apart(place, first_function));
  for (const std::string& file : place.files) {
    auto loaded = load_library({file});
    if (!loaded || &file == &place.files.back()) return loaded;
  }
  return fail("no file");
}

}  // namespace

Result<std::string> chosen_library(const char* variable) {
  const char* file = getenv(variable);
  if (!file || !*file) return "";
  if (exists(file)) return file;
  return fail(trf("{}: {} not found", "{}: không tìm thấy {}", variable, file));
}

Result<FoundLibrary> find_library(const std::string& maker, const std::vector<LibraryPlace>& places,
                                  const std::string& first_function) {
  const std::string target = "zuno_cast::" + lower_ascii(maker);
  std::vector<std::string> reasons;
  for (const LibraryPlace& place : places) {
    // Every place must name at least one file, since `back()` needs one.
    const std::string& file = place.files.back();
    if (is_path(file) && !exists(file)) continue;
    // The library is there by now, so a missing companion is worth telling: with {"/a/dep.so",
    // "/a/lib.so"} and only lib.so present, dep.so is named.
    const auto missing = std::ranges::find_if(place.files, [](const auto& part) { return is_path(part) && !exists(part); });
    if (missing != place.files.end()) {
      reasons.push_back(trf("{} is missing", "thiếu {}", *missing));
      log_message(LogLevel::Warn, target, trf("{}: {} is missing - skipped", "{}: thiếu {} - bỏ qua", maker, *missing));
      continue;
    }
    auto library = load(place, first_function);
    if (library) {
      log_message(LogLevel::Info, target, trf("{}: using {} ({})", "{}: dùng {} ({})", maker, place.label, file));
      return FoundLibrary{place.label, std::move(*library)};
    }
    const std::string reason = library.error().full();
    // This relies on the wording of the loader's message; were it changed, each bare name that
    // isn't installed would turn up in the error.
    if (!is_path(file) && reason.starts_with("not found: ")) continue;  // nowhere that the system's loader looks
    reasons.push_back(reason);
    log_message(LogLevel::Warn, target, trf("{}: cannot load {} ({})", "{}: không nạp được {} ({})", maker, file, reason));
  }
  return fail(fmt::format("{}", fmt::join(reasons, "; ")));
}

}  // namespace zuno
