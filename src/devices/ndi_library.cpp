/*
 * Loads the NDI library once and keeps the outcome for the whole process. The loading thread
 * builds a list of places, has one library chosen and started, and fills three function tables
 * from it, each of which holds either its functions or a reason. The public functions read that
 * stored record and turn a reason into text only when asked, so that it comes in the language in
 * use then. Until the record is there they answer that NDI is still being loaded, or nothing at
 * all.
 */
#include "devices/ndi_library.h"

#include <cstdlib>
#include <filesystem>

#include "base/strings.h"
#include "base/text.h"
#include "devices/function_table.h"
#include "devices/library_search.h"
#include "devices/loaded_once.h"
#include "platform/process.h"

namespace zuno {

// These records are passed to the library by pointer, so their layout must match its own to the
// byte. NdiPicture, with 8-byte pointers: seven 4-byte fields make 28, padded to 32; time code and
// data reach 48, stride with padding 56, metadata and time 72.
static_assert(sizeof(NdiSenderSettings) == 24 && sizeof(NdiPicture) == 72 && sizeof(NdiSound) == 56);
static_assert(sizeof(NdiFinderSettings) == 24 && sizeof(NdiReceiverSettings) == 40);

namespace {

// Why a table can't be used, in the language of whoever asks.
using Reason = std::function<std::string()>;
template <class Table>
using Loaded = std::expected<Table, Reason>;

// Each table stands for itself: a library without the PTZ functions can still send and receive.
// `info` is there only when the library has been started.
struct NdiLibrary {
  std::optional<std::string> info;
  Loaded<NdiSendApi> send;
  Loaded<NdiRecvApi> receive;
  Loaded<NdiPtzApi> ptz;
};

LoadedOnce<NdiLibrary>& ndi = *new LoadedOnce<NdiLibrary>;  // threads may wait for it until the process ends

// The order is the precedence: the user's own file, the program's folder, the runtime folders,
// then bare names for the system's loader, with version 6 before 5 each time. With nothing chosen
// and one runtime variable set, that makes 2 + 2 + 2 = 6 places. A chosen file that doesn't exist
// ends this with an error before any place is listed.
Result<std::vector<LibraryPlace>> library_places() {
  constexpr const char* versions[] = {"libndi.so.6", "libndi.so.5"};
  std::vector<LibraryPlace> places;
  const std::string chosen = TRY(chosen_library("ZUNO_NDI_DLL"));
  if (!chosen.empty()) places.push_back({"ZUNO_NDI_DLL", {chosen}});
  const auto add_folder = [&](const char* label, const std::filesystem::path& folder) {
    for (const char* file : versions) places.push_back({label, {folder / file}});
  };
  add_folder("Zuno", std::filesystem::path(program_path()).parent_path());
  for (const char* variable : {"NDI_RUNTIME_DIR_V6", "NDI_RUNTIME_DIR_V5", "NDI_RUNTIME_DIR_V4"}) {
    const char* folder = getenv(variable);
    if (folder && *folder) add_folder("NDI Runtime", folder);
  }
  for (const char* file : versions) places.push_back({"NDI Runtime", {file}});
  return places;
}

std::string not_available(const std::string& reasons) {
  const std::string folder = std::filesystem::path(program_path()).parent_path();
  return trf("NDI is not available on this computer{} - install the NDI library from its maker's site or put its "
             "libndi.so.6 into {}, then restart Zuno",
             "Máy này chưa có NDI{} - hãy cài thư viện NDI từ trang của nhà sản xuất hoặc chép libndi.so.6 vào {}, rồi mở lại Zuno",
             reasons.empty() ? "" : " (" + reasons + ")", folder);
}

// The reason keeps only the pointer to the missing name. The names are string literals, so it
// stays valid long after the filler is gone.
template <class Table>
Loaded<Table> checked(const Table& table, const TableFiller& filler) {
  if (!filler.missing) return table;
  return std::unexpected<Reason>([missing = filler.missing] {
    return trf("NDI Runtime is too old (missing {})", "NDI Runtime quá cũ (thiếu {})", missing);
  });
}

Loaded<NdiSendApi> send_table(const LoadedLibrary& library) {
  NdiSendApi api{};
  TableFiller from(library);
  from.take(api.create, "NDIlib_send_create");
  from.take(api.destroy, "NDIlib_send_destroy");
  from.take(api.send_picture, "NDIlib_send_send_video_v2");
  from.take(api.send_sound, "NDIlib_send_send_audio_v2");
  from.take(api.connections, "NDIlib_send_get_no_connections");
  return checked(api, from);
}

Loaded<NdiRecvApi> receive_table(const LoadedLibrary& library) {
  NdiRecvApi api{};
  TableFiller from(library);
  from.take(api.create_finder, "NDIlib_find_create_v2");
  from.take(api.destroy_finder, "NDIlib_find_destroy");
  from.take(api.wait_for_sources, "NDIlib_find_wait_for_sources");
  from.take(api.sources, "NDIlib_find_get_current_sources");
  from.take(api.create, "NDIlib_recv_create_v3");
  from.take(api.destroy, "NDIlib_recv_destroy");
  from.take(api.capture, "NDIlib_recv_capture_v2");
  from.take(api.free_picture, "NDIlib_recv_free_video_v2");
  from.take(api.free_sound, "NDIlib_recv_free_audio_v2");
  return checked(api, from);
}

Loaded<NdiPtzApi> ptz_table(const LoadedLibrary& library) {
  NdiPtzApi api{};
  TableFiller from(library);
  from.take(api.is_supported, "NDIlib_recv_ptz_is_supported");
  from.take(api.zoom_speed, "NDIlib_recv_ptz_zoom_speed");
  from.take(api.pan_tilt_speed, "NDIlib_recv_ptz_pan_tilt_speed");
  from.take(api.pan_tilt, "NDIlib_recv_ptz_pan_tilt");
  from.take(api.store_preset, "NDIlib_recv_ptz_store_preset");
  from.take(api.recall_preset, "NDIlib_recv_ptz_recall_preset");
  from.take(api.auto_focus, "NDIlib_recv_ptz_auto_focus");
  from.take(api.connections, "NDIlib_recv_get_no_connections");
  from.take(api.free_metadata, "NDIlib_recv_free_metadata");
  return checked(api, from);
}

// Runs on the loading thread and returns a record in every case, never null: waiting threads take
// a null for "not known yet". `unusable` puts the same reason into all three tables, so that
// whoever asks for one gets the same explanation.
std::unique_ptr<const NdiLibrary> load() {
  const auto unusable = [](const Reason& reason) {
    const std::unexpected<Reason> none(reason);
    return std::make_unique<const NdiLibrary>(NdiLibrary{{}, none, none, none});
  };
  constexpr const char* initialize = "NDIlib_initialize";
  const auto places = library_places();
  if (!places) return unusable([text = places.error().text] { return text; });
  const auto found = find_library("NDI", *places, initialize);
  if (!found) return unusable([reasons = found.error().text] { return not_available(reasons); });

  const LoadedLibrary& library = found->library;
  const auto begin = library.function<bool()>(initialize);
  if (!begin) {
    // Setting `missing` by hand gives the usual "too old" text. The 0 merely stands in for a
    // table, and only the error is taken.
    TableFiller filler(library);
    filler.missing = initialize;
    return unusable(checked(0, filler).error());
  }
  // The library must have started before its version is asked for or its tables are given out.
  if (!begin()) {
    return unusable([] {
      return std::string(tr("NDI could not start on this computer (CPU not supported?)",
                            "NDI không khởi động được trên máy này (CPU không được hỗ trợ?)"));
    });
  }
  // The version is only for display, so a library without this function is still used; its `info`
  // is then the label and a dash with nothing behind.
  const auto version = library.function<const char*()>("NDIlib_version");
  const char* text = version ? version() : nullptr;
  return std::make_unique<const NdiLibrary>(
      NdiLibrary{found->label + " - " + valid_utf8(trimmed(text ? text : "")), send_table(library), receive_table(library),
                 ptz_table(library)});
}

// `member` picks the table, so that the three public functions share these checks. The pointer
// returned leads into the stored record, which isn't replaced or freed once it's there, so callers
// may keep it without a lock.
template <class Table>
Result<const Table*> table(Loaded<Table> NdiLibrary::* member) {
  const NdiLibrary* library = ndi.get();
  if (!library) return fail(tr("NDI is still being loaded", "NDI đang được nạp"));
  const Loaded<Table>& loaded = library->*member;
  // The first pair of brackets gets the stored function, the second calls it to make the text.
  if (!loaded) return fail(loaded.error()());
  return &*loaded;
}

}  // namespace

void load_ndi_runtime(std::function<void()> done) { ndi.start("zuno-ndi-load", load, std::move(done)); }

// True means that loading has ended, not that it went well: a failure is stored as a record too.
// Callers still have to ask for the table they need.
bool wait_for_ndi(std::chrono::milliseconds limit) { return ndi.wait_for(limit) != nullptr; }

Result<const NdiSendApi*> ndi_send_api() { return table(&NdiLibrary::send); }
Result<const NdiRecvApi*> ndi_recv_api() { return table(&NdiLibrary::receive); }
Result<const NdiPtzApi*> ndi_ptz_api() { return table(&NdiLibrary::ptz); }

// Looks at the table for sending only; a library that lacks just receiving or PTZ functions gives
// no reason here.
std::optional<std::string> check_ndi_runtime() {
  const NdiLibrary* library = ndi.get();
  if (!library || library->send) return {};
  return library->send.error()();
}

std::optional<std::string> get_ndi_info() {
  const NdiLibrary* library = ndi.get();
  return library ? library->info : std::nullopt;
}

}  // namespace zuno
