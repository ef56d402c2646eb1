// Feeds changed show and settings files to the readers, under the sanitizers. Whatever reads must be written in
// a form that reads back the same. An input that reaches new code is kept and changed further. The readers of RTMP and
// SRT get the same: anybody in the network may send to them.
//
//   make fuzz            five minutes on every core
//   fuzz_readers SECONDS SEED FILE...
//   fuzz_readers --one FILE      runs one input again
#include <cstdio>
#include <cstdlib>
#include <chrono>
#include <cstring>
#include <fstream>
#include <random>
#include <string>
#include <vector>

#include "base/record.h"
#include "base/strings.h"
#include "model/atomic_file.h"
#include "model/cast_config.h"
#include "model/cue_new.h"
#include "model/render.h"
#include "model/settings_file.h"
#include "model/show_file.h"
#include "model/update_manifest.h"
#include "network/rtmp_protocol.h"
#include "network/srt_protocol.h"

namespace {

// One byte for each slot of branch addresses, kept for the whole run. The size must stay a power
// of two, because it also serves as the mask for the index.
uint8_t reached[1 << 18];
bool news = false;
std::string at_work;      // the present input, and where it goes when it ends badly
std::string finding_path;

// Takes its input from globals because the sanitizers call it without arguments.
void keep_finding() {
  std::ofstream(finding_path, std::ios::binary) << at_work;
  std::fprintf(stderr, "the input is in %s\n", finding_path.c_str());
}

}  // namespace

extern "C" void __sanitizer_set_death_callback(void (*callback)());

// The compiler puts a call to this into every branch of the code under test.
extern "C" __attribute__((no_sanitize("address", "undefined"))) void __sanitizer_cov_trace_pc() {
  // The return address lies in the branch that made the call, and so tells the branches apart.
  const auto here = reinterpret_cast<uintptr_t>(__builtin_return_address(0));
  // Folds the higher bits of the address into the lower 18: 0x40001 falls into slot 0, and 0x00001
  // into slot 1. Two branches may share a slot; the second then does not count as new.
  uint8_t& seen = reached[(here ^ here >> 18) & (sizeof reached - 1)];
  if (seen) return;
  seen = 1;
  news = true;
}

namespace {

using namespace zuno;

// For findings the sanitizers cannot see, such as a record that changes on its way through a file.
// The input is written out before abort ends the process.
[[noreturn]] void give_up(const char* why) {
  std::fprintf(stderr, "%s\n", why);
  keep_finding();
  std::abort();
}

// Compares the two texts, not the records, so a Record needs no comparison of its own. Failing to
// read one's own output is a finding, whereas refusing the original input is not.
template <class Record>
void reads_back(const Record& record) {
  const std::string text = record_to_file_text(record);
  auto again = record_from_text<Record>(text);
  if (!again) give_up(("written, but does not read: " + again.error().text).c_str());
  if (record_to_file_text(*again) != text) give_up("reads back as something else");
}

// Tries both ways into a record: from the text, and from the value already parsed. value is null
// when the input is not JSON; the text reader must cope with that too.
template <class Record>
void read_as(const std::string& text, const Json* value) {
  if (auto record = record_from_text<Record>(text)) reads_back(*record);
  if (!value) return;
  if (auto record = record_from_json<Record>(*value)) reads_back(*record);
}

// Hands over the input in pieces of up to 1000 bytes, 2500 as 1000, 1000 and 500, so messages get
// cut at places the reader has to bridge.
void read_from_network(ByteView bytes) {
  RtmpReader reader;
  while (!bytes.empty()) {  // as it may arrive
    const size_t size = std::min<size_t>(bytes.size(), 1000);
    reader.add(bytes.first(size));
    bytes = bytes.subspan(size);
    // An error and a message that is not yet complete both end this loop; the next piece is added
    // in either case.
    while (auto message = reader.next().value_or(std::nullopt)) {
      (void)answer_user_control(*message);
      Bytes again;
      for (const AmfValue& value : decode_amf0(message->payload)) encode_amf0(value, again);
    }
  }
}

// Takes the whole input as one datagram. The content of an extension goes to all three decoders
// whatever its type says, so that each sees content not meant for it.
void read_datagram(ByteView bytes) {
  if (const auto handshake = read_srt_handshake(bytes)) {
    for (const SrtExtension& extension : read_srt_extensions(handshake->extensions)) {
      (void)read_srt_abilities(extension.content);
      (void)read_srt_key_state(extension.content);
      (void)decode_srt_words(extension.content);
    }
  }
  if (const auto packet = read_srt_control(bytes)) {
    (void)read_srt_ack(packet->content);
    (void)read_srt_loss_report(packet->content);
  }
  (void)read_srt_data_header(bytes);
}

std::string text_of(const Bytes& bytes) { return {bytes.begin(), bytes.end()}; }
// Well-formed messages to start from, since random changes would hardly arrive at a valid
// handshake or command by themselves.
std::vector<std::string> network_examples() {
  SrtHandshake handshake{.extension = SrtHasHandshake | SrtHasConfig};
  append_srt_extension(SrtExtensionType::Request, build_srt_abilities({}), handshake.extensions);
  append_srt_extension(SrtExtensionType::StreamId, encode_srt_words("live/cam"), handshake.extensions);
  return {text_of(encode_rtmp_command(0, {"connect", 1, AmfObject{{"app", "live"}, {"x", AmfObject{{"y", true}}}}})),
          text_of(encode_rtmp_chunks(RtmpChunkStream::Video, 0x1000000, RtmpType::Video, 1, Bytes(300, 7))),
          text_of(build_srt_control(SrtControl::Handshake, 0, 0, 0, build_srt_handshake(handshake))),
          text_of(build_srt_control(SrtControl::LossReport, 0, 0, 0, build_srt_loss_report({{1, 5}, {9, 9}})))};
}

// Every input goes to the network, show and settings readers alike, whatever it was meant to be,
// because a change can turn one kind into another.
void try_one(const std::string& input) {
  const ByteView bytes(reinterpret_cast<const uint8_t*>(input.data()), input.size());
  read_from_network(bytes);
  read_datagram(bytes);
  if (auto show = parse_show_file(input)) reads_back(*show);
  auto value = parse_json(input);
  // Checked on the plain value first, so that a fault in writing JSON is not taken for one in a
  // record.
  if (value && *parse_json(value->dump()) != *value) give_up("a value reads back as something else");
  const Json* json = value ? &*value : nullptr;
  read_as<AppSettings>(input, json);
  read_as<ShowFile>(input, json);
  read_as<Cue>(input, json);
  read_as<UpdateManifest>(input, json);
  (void)read_update_manifest(input);
  (void)parse_version_triple(input.substr(0, 200));
  // Read only, with no check of writing it back.
  if (json) (void)record_from_json<VideoOp>(*json);
  (void)new_cue_from_path(input.substr(0, 200));
  (void)normalize_canva_link(input.substr(0, 200));
  (void)lower_case(input.substr(0, 200));
}

// Makes new inputs out of old ones. The seed fixes the row of random numbers, so a sequence of
// calls with the same arguments gives the same changes.
class Changes {
 public:
  explicit Changes(unsigned seed) : random_(seed) {}
  // Gives 0 up to limit - 1, and 0 for a limit of 0, which would otherwise divide by zero.
  size_t below(size_t limit) { return limit == 0 ? 0 : random_() % limit; }

  std::string apply(std::string text, const std::vector<std::string>& corpus) {
    // Bits of JSON, whole and broken, and values at the edge of their types: 4294967296 is one
    // more than 32 bits hold, 18446744073709551616 one more than 64, 1e999 is too large for a
    // double and 3.5e38 for a float.
    static const char* const pieces[] = {"null", "{}",   "[]",     "-1",   "1e999", "4294967296", "18446744073709551616",
                                         "\"\"", "true", "0.5",    "\\u",  "\\ud800", "\"op\"",   "\xff",
                                         "[",    "{",    "}",      "]",    ",",     ":",          "\"",
                                         "-0",   "1e-50", "\xEF\xBB\xBF", "3.5e38", "\\",   " ",  "\"id\":"};
    for (size_t times = 1 + below(5); times > 0; --times) {
      // at may be the very end, so that text can be appended. length is at most 59 and stays
      // within the text: with 10 characters and at 8 it is 0 to 2.
      const size_t at = below(text.size() + 1), length = below(std::min<size_t>(text.size() - at + 1, 60));
      switch (below(6)) {
        case 0: text.erase(at, length); break;
        case 1: text.insert(at, pieces[below(std::size(pieces))]); break;
        case 2: text.replace(at, length, pieces[below(std::size(pieces))]); break;
        // At the very end there is no character to change, and this round does nothing.
        case 3: if (at < text.size()) text[at] = static_cast<char>(below(256)); break;
        case 4: text.insert(below(text.size() + 1), text.substr(at, length)); break;
        case 5: {
          // Crosses two inputs by copying up to 299 characters of another one; insert stops by
          // itself where that one ends.
          const std::string& other = corpus[below(corpus.size())];
          const size_t from = below(other.size() + 1);
          text.insert(at, other, from, below(300));
        }
      }
    }
    // Kept inputs are changed again and again, so without a limit they could grow from one
    // generation to the next and slow down every run.
    if (text.size() > 100'000) text.resize(100'000);
    return text;
  }

 private:
  std::mt19937_64 random_;
};

}  // namespace

int main(int count, char** arguments) {
  // Comes before the check of the count, which would turn away these two arguments.
  if (count == 3 && std::strcmp(arguments[1], "--one") == 0) {
    try_one(*read_file(arguments[2]));
    return 0;
  }
  if (count < 4) return std::fprintf(stderr, "fuzz_readers SECONDS SEED FILE...\n"), 2;
  const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(std::atoi(arguments[1]));
  finding_path = std::string("fuzz-finding-") + arguments[2];
  // Set after finding_path and before the first input, so that a finding has a place to go.
  __sanitizer_set_death_callback(keep_finding);
  Changes changes(static_cast<unsigned>(std::atoi(arguments[2])));
  std::vector<std::string> corpus{"{}", "[]", R"({"version":2,"name":"","cues":[]})", R"({"op":"seek","t":1})"};
  for (std::string& example : network_examples()) corpus.push_back(std::move(example));
  for (int i = 3; i < count; ++i) corpus.push_back(*read_file(arguments[i]));
  size_t runs = 0;
  for (; std::chrono::steady_clock::now() < end; ++runs) {
    // Of two the smaller: it runs faster, and a change more often hits what matters.
    size_t pick = changes.below(corpus.size()), other = changes.below(corpus.size());
    if (corpus[other].size() < corpus[pick].size()) pick = other;
    // The first runs take the starting inputs unchanged, so what they reach is not new later on.
    // The corpus grows by at most one for each later run, so runs never falls below its size
    // again. at_work is set before the readers start, since the death callback writes it out.
    at_work = runs < corpus.size() ? corpus[runs] : changes.apply(corpus[pick], corpus);
    news = false;
    try_one(at_work);
    // A starting input is in the corpus already and is not added twice.
    if (news && runs >= corpus.size()) corpus.push_back(at_work);
  }
  std::printf("%zu inputs, %zu reached new code, no finding\n", runs, corpus.size());
}
