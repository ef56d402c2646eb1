#pragma once

#include <stdlib.h>

#include <filesystem>
#include <fstream>
#include <string>

#include "platform/process.h"
#include "temporary_folder.h"

namespace zuno {

// The stand-ins for the makers' libraries (standin/standin.cpp) as the build leaves them.
inline std::string standin_file(const char* name) {
  return std::filesystem::path(program_path()).parent_path() / "standin" / name;
}
inline std::string standin_ndi() { return standin_file("libndi.so.6"); }
inline std::string standin_old_ndi() { return standin_file("libndi.so.5"); }  // lacks a function for cameras
inline std::string standin_omt() { return standin_file("libomt.so"); }
inline std::string standin_vmx() { return standin_file("libvmx.so"); }

// A folder of their own, in which they find each other and what they should do wrong.
class StandIn {
 public:
  StandIn() { setenv("ZUNO_STANDIN_DIR", std::string(folder_ / "").c_str(), 1); }
  std::string file(const std::string& name) const { return folder_ / name; }
  void make_fault(const std::string& name) const { std::ofstream{file(name)}; }

 private:
  const TemporaryFolder folder_;
};

}  // namespace zuno
