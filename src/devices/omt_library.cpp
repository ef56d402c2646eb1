/*
 * Finds and loads the OMT library, takes its functions into a table and gives that to the callers,
 * or a reason why there is none. Loading runs on its own thread and leaves one result behind,
 * which the query functions only read. Until it's there they either report that loading goes on or
 * answer with nothing.
 */
#include "devices/omt_library.h"

#include <cstdlib>
#include <filesystem>

#include "base/text.h"
#include "devices/function_table.h"
#include "devices/library_search.h"
#include "devices/loaded_once.h"
#include "platform/process.h"
#include "state/data_dir.h"

namespace zuno {

// The library reads this structure from memory, so its layout is fixed. Padding counts too: with
// 64-bit pointers `time` begins at byte 8 and `data` at 64.
static_assert(sizeof(OmtFrame) == 112);

namespace {

// What loading came to. The table may be used only while `unusable` is empty.
struct OmtLibrary {
  std::string info;
  OmtApi api{};
  std::function<std::string()> unusable;  // why it is; in the language of whoever asks
};

LoadedOnce<OmtLibrary>& omt = *new LoadedOnce<OmtLibrary>;  // threads may wait for it until the process ends

std::filesystem::path own_folder() { return data_subdir("lib/omt"); }

// The codec library is looked for under its bare name by the other one, which finds it when it's loaded already.
LibraryPlace in_folder(const char* label, const std::filesystem::path& folder) {
  return {label, {folder / "libvmx.so", folder / "libomt.so"}};
}

// A function that isn't found is noted in the filler, which `load` checks afterwards.
OmtApi take_functions(TableFiller& from) {
  OmtApi api{};
  from.take(api.create_sender, "omt_send_create");
  from.take(api.destroy_sender, "omt_send_destroy");
  from.take(api.send, "omt_send");
  from.take(api.connections, "omt_send_connections");
  from.take(api.address, "omt_send_getaddress");
  from.take(api.create_receiver, "omt_receive_create");
  from.take(api.destroy_receiver, "omt_receive_destroy");
  from.take(api.receive, "omt_receive");
  from.take(api.discover, "omt_discovery_getaddresses");
  return api;
}

// Gives an object in case of failure too, with `unusable` set: null is left to mean that loading
// isn't over.
std::unique_ptr<const OmtLibrary> load() {
  OmtLibrary made;
  // Moves `made` away, so it may be called only as the last step.
  const auto answer = [&] { return std::make_unique<const OmtLibrary>(std::move(made)); };
  const auto chosen = chosen_library("ZUNO_OMT_DLL");
  if (!chosen) {
    // This text is fixed here, while the reasons below are put together anew for whoever asks.
    made.unusable = [text = chosen.error().text] { return text; };
    return answer();
  }
  // From the particular to the general: the chosen file, the program's data folder, the folders
  // beside the program, and last the bare names, which are left to the system's search.
  std::vector<LibraryPlace> places;
  if (!chosen->empty()) {
    // The companion is expected in the same folder as the chosen file.
    places.push_back({"ZUNO_OMT_DLL", {std::filesystem::path(*chosen).parent_path() / "libvmx.so", *chosen}});
  }
  const std::filesystem::path beside = std::filesystem::path(program_path()).parent_path();
  for (const auto& folder : {own_folder(), beside, beside / "omt"}) places.push_back(in_folder("Zuno", folder));
  places.push_back({"OMT", {"libvmx.so", "libomt.so"}});

  const auto found = find_library("OMT", places);
  if (!found) {
    // Keeps a copy of the text, as `found` is gone by the time somebody asks.
    made.unusable = [reasons = found.error().text] {
      return trf("OMT is not available{} - libomt.so and libvmx.so must be in {} or next to Zuno, then restart Zuno",
                 "Chưa có OMT{} - libomt.so và libvmx.so phải nằm trong {} hoặc cạnh Zuno, rồi mở lại Zuno",
                 reasons.empty() ? "" : " (" + reasons + ")", own_folder().string());
    };
    return answer();
  }
  made.info = found->label + " - " + found->library.name();
  const char* log = getenv("ZUNO_OMT_LOG");
  // Not part of the table: a library without this function can still be used, just without the
  // log.
  const auto log_into = found->library.function<void(const char*)>("omt_setloggingfilename");
  if (log && log_into) log_into(log);
  TableFiller filler(found->library);
  made.api = take_functions(filler);
  // The table has gaps then, but `omt_api` doesn't give it out once `unusable` is set.
  if (filler.missing) {
    made.unusable = [missing = filler.missing] {
      return trf("libomt.so is too old (missing {})", "libomt.so quá cũ (thiếu {})", missing);
    };
  }
  return answer();
}

}  // namespace

void load_omt_library(std::function<void()> done) { omt.start("zuno-omt-load", load, std::move(done)); }

bool wait_for_omt(std::chrono::milliseconds limit) { return omt.wait_for(limit) != nullptr; }

Result<const OmtApi*> omt_api() {
  const OmtLibrary* library = omt.get();
  if (!library) return fail(tr("OMT is still being loaded", "OMT đang được nạp"));
  if (library->unusable) return fail(library->unusable());
  // Points into the loaded object itself, which isn't freed before the process ends.
  return &library->api;
}

std::optional<std::string> check_omt_runtime() {
  const OmtLibrary* library = omt.get();
  // "Still loading" and "usable" give the same answer here; `omt_api` tells them apart.
  if (!library || !library->unusable) return {};
  return library->unusable();
}

std::optional<std::string> get_omt_info() {
  const OmtLibrary* library = omt.get();
  if (!library || library->unusable) return {};
  return library->info;
}

}  // namespace zuno
