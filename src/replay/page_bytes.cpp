/*
 * Reads a call of the page that carries raw bytes and names its input in a header; the answer
 * refers to the call's own bytes, so it must not outlive the call.
 */
#include "replay/page_bytes.h"

namespace zuno {

std::string_view page_header(const CommandArgs& args, std::string_view name) {
  const auto& headers = args.payload().headers;
  const auto found = headers.find(name);
  return found == headers.end() ? std::string_view() : std::string_view(found->second);
}

Result<PageBytes> read_page_bytes(const CommandArgs& args) {
  const auto* bytes = std::get_if<Bytes>(&args.payload().data);
  if (!bytes) return fail("raw body expected");
  const Result<Uuid> input = parse_uuid(page_header(args, "x-id"));
  if (!input) return fail("x-id");
  return PageBytes{*input, *bytes};
}

}  // namespace zuno
