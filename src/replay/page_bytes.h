#pragma once

#include "base/uuid.h"
#include "state/commands.h"

namespace zuno {

// What the console's page sends of one of its cameras: bytes, with the input's id in the header "x-id".
struct PageBytes {
  Uuid input;
  const Bytes& bytes;  // of the call
};
Result<PageBytes> read_page_bytes(const CommandArgs& args);

// Empty when the header is missing.
std::string_view page_header(const CommandArgs& args, std::string_view name);

}  // namespace zuno
