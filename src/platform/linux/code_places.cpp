/*
 * Turns code addresses into readable places, with libdwfl reading the ELF and DWARF data of what a
 * process has loaded. modules_of opens the session in which place_of looks up module, function and
 * source line; symbolise does both for this process, and describe makes the text. take_frame
 * gathers the addresses of a walk up a stack. What cannot be found out is left unset, so a place
 * may hold no more than its address.
 */
#include "platform/linux/code_places.h"

#include <cxxabi.h>
#include <dwarf.h>
#include <elfutils/libdw.h>
#include <fmt/format.h>
#include <unistd.h>

#include <cstdlib>

namespace zuno {

namespace {

// None: where the system knows a server for them, they would be downloaded in the middle of a show.
int find_no_debug_file(Dwfl_Module*, void**, const char*, Dwarf_Addr, const char*, const char*, GElf_Word, char**) {
  return -1;
}

std::string file_name(const char* path) {
  const std::string_view text = path ? path : "";
  // Without a slash rfind gives npos, and npos + 1 wraps round to 0, so "main.cpp" stays whole.
  return std::string(text.substr(text.rfind('/') + 1));
}

// What stands in the source; what was compiled into it from a header of the system stands where that was called.
void find_source(Dwfl_Module* module, uintptr_t address, CodePlace& place) {
  const auto is_ours = [](const char* path) { return path && !std::string_view(path).starts_with("/usr/"); };
  Dwfl_Line* line = dwfl_module_getsrc(module, address);
  if (!line) return;
  const char* path = dwfl_lineinfo(line, nullptr, &place.line, nullptr, nullptr, nullptr);
  place.source = file_name(path);
  if (is_ours(path)) return;

  Dwarf_Addr bias = 0;
  Dwarf_Die* unit = dwfl_module_addrdie(module, address, &bias);
  Dwarf_Die* scopes = nullptr;
  // The debug data counts addresses as the file has them, hence the bias. The array of scopes is
  // ours to free.
  const int count = unit ? dwarf_getscopes(unit, address - bias, &scopes) : 0;
  Dwarf_Files* files = nullptr;
  if (count > 0) dwarf_getsrcfiles(unit, &files, nullptr);
  for (int i = 0; i < count && files; ++i) {
    Dwarf_Attribute attribute;
    Dwarf_Word file = 0, called = 0;
    if (dwarf_tag(&scopes[i]) != DW_TAG_inlined_subroutine ||
        dwarf_formudata(dwarf_attr(&scopes[i], DW_AT_call_file, &attribute), &file) != 0 ||
        dwarf_formudata(dwarf_attr(&scopes[i], DW_AT_call_line, &attribute), &called) != 0) {
      continue;
    }
    const char* caller = dwarf_filesrc(files, file, nullptr, nullptr);
    if (!is_ours(caller)) continue;
    place.source = file_name(caller);
    place.line = int(called);
    break;
  }
  free(scopes);
}

}  // namespace

Result<Modules> modules_of(int process) {
  static char* no_path = nullptr;
  // Static, since libdwfl keeps the pointer for as long as the session lives.
  static const Dwfl_Callbacks callbacks{dwfl_linux_proc_find_elf, find_no_debug_file, nullptr, &no_path};
  Modules modules(dwfl_begin(&callbacks));
  if (!modules) return fail(dwfl_errmsg(-1));
  if (const int problem = dwfl_linux_proc_report(modules.get(), process); problem != 0) {
    // A positive number is an errno value, a negative one an error of the library itself.
    return problem > 0 ? std::unexpected(system_error(problem)) : fail(dwfl_errmsg(-1));
  }
  if (dwfl_report_end(modules.get(), nullptr, nullptr) != 0) return fail(dwfl_errmsg(-1));
  return modules;
}

CodePlace place_of(Dwfl* modules, uintptr_t address) {
  CodePlace place;
  place.address = address;
  Dwfl_Module* module = dwfl_addrmodule(modules, address);
  if (!module) return place;
  Dwarf_Addr begin = 0;
  place.module = file_name(dwfl_module_info(module, nullptr, &begin, nullptr, nullptr, nullptr, nullptr, nullptr));
  place.module_offset = address - begin;
  GElf_Off offset = 0;
  GElf_Sym symbol;
  const char* name = dwfl_module_addrinfo(module, address, &offset, &symbol, nullptr, nullptr, nullptr);
  // Else it is only the nearest name before it.
  if (name && (symbol.st_size == 0 || offset < symbol.st_size)) {
    int status = 0;
    // Null for a name that is not mangled, such as that of a C function; the name is then used as
    // it is.
    char* readable = abi::__cxa_demangle(name, nullptr, nullptr, &status);
    place.function = readable ? readable : name;
    place.function_offset = offset;
    free(readable);
  }
  find_source(module, address, place);
  return place;
}

int take_frame(Dwfl_Frame* frame, void* frames) {
  auto& list = *static_cast<FrameList*>(frames);
  Dwarf_Addr address = 0;
  bool exact = false;
  if (!dwfl_frame_pc(frame, &address, &exact) || address == 0) return DWARF_CB_ABORT;
  list.addresses.push_back(exact ? address : address - 1);  // the call, not what follows it
  // Counted after adding, so `most` must be at least 1 to be a limit.
  return list.addresses.size() == list.most ? DWARF_CB_ABORT : DWARF_CB_OK;
}

std::vector<CodePlace> symbolise(const std::vector<uintptr_t>& addresses) {
  std::vector<CodePlace> places;
  const auto modules = modules_of(getpid());
  for (const uintptr_t address : addresses) {
    // Without modules each address still gets its place, so the result matches the input index by
    // index.
    places.push_back(modules ? place_of(modules->get(), address) : CodePlace{.address = address});
  }
  return places;
}

std::string describe(const CodePlace& place) {
  if (place.module.empty()) return fmt::format("0x{:x} (no module)", place.address);
  // With all known: "libshow.so!run+0x1c (show.cpp:40)"; without a function the offset counts from
  // the start of the module.
  std::string text = place.function.empty()
                         ? fmt::format("{}+0x{:x}", place.module, place.module_offset)
                         : fmt::format("{}!{}+0x{:x}", place.module, place.function, place.function_offset);
  if (!place.source.empty()) text += fmt::format(" ({}:{})", place.source, place.line);
  return text;
}

}  // namespace zuno
