#pragma once

#include <array>
#include <cstdio>
#include <filesystem>
#include <map>
#include <sstream>
#include <string>
#include <vector>

namespace zuno {

// What ffprobe says about a file, as "section.key" -> value; a reader that shares no code with our writers.
inline std::string run_and_read(const std::string& command) {
  std::string text;
  if (FILE* pipe = popen(command.c_str(), "r")) {
    std::array<char, 4096> buffer;
    while (size_t size = fread(buffer.data(), 1, buffer.size(), pipe)) text.append(buffer.data(), size);
    pclose(pipe);
  }
  return text;
}

struct ProbedStream {
  std::map<std::string, std::string> values;
  const std::string& operator[](const std::string& key) const {
    static const std::string none;
    auto found = values.find(key);
    return found == values.end() ? none : found->second;
  }
  double number(const std::string& key) const { return std::atof((*this)[key].c_str()); }
};

// One entry for each stream, then one for the container. Packets are counted by reading the whole file.
inline std::vector<ProbedStream> probe_media(const std::filesystem::path& file) {
  std::istringstream lines(run_and_read("ffprobe -v error -count_packets -show_streams -show_format '" + file.string() + "' 2>&1"));
  std::vector<ProbedStream> streams;
  for (std::string line; std::getline(lines, line);) {
    if (line == "[STREAM]" || line == "[FORMAT]") streams.emplace_back();
    size_t equals = line.find('=');
    if (equals == std::string::npos || streams.empty()) continue;
    streams.back().values.emplace(line.substr(0, equals), line.substr(equals + 1));
  }
  return streams;
}

// Decodes everything; empty when there is nothing to complain about.
inline std::string decoding_errors(const std::filesystem::path& file) {
  return run_and_read("ffmpeg -v warning -xerror -i '" + file.string() + "' -f null - 2>&1");
}

}  // namespace zuno
