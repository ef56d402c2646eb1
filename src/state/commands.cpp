#include "state/commands.h"

#include <fmt/format.h>

namespace zuno {

namespace {
const Json null_value;
}

const Json& CommandArgs::raw(std::string_view key) const {
  const Json* object = std::get_if<Json>(&payload_.data);
  return object ? std::as_const(*object)[key] : null_value;
}

Result<const Json*> CommandArgs::member(std::string_view key, bool optional) const {
  const Json* object = std::get_if<Json>(&payload_.data);
  if (!object) {
    return std::unexpected(invalid(
        key, fmt::format("command {} expected a value for key {} but the IPC call used a bytes payload", command_, key)));
  }
  if (const Json* found = object->find(key)) return found;
  if (optional) return &null_value;
  return std::unexpected(invalid(key, fmt::format("command {} missing required key {}", command_, key)));
}

Error CommandArgs::invalid(std::string_view key, std::string_view reason) const {
  return Error(fmt::format("invalid args `{}` for command `{}`: {}", key, command_, reason));
}

void CommandTable::add(std::string name, Route route, CommandBody body) {
  entries_.insert_or_assign(std::move(name), Entry{route, std::move(body)});
}

const CommandTable::Entry* CommandTable::find(std::string_view name) const {
  auto found = entries_.find(name);
  return found == entries_.end() ? nullptr : &found->second;
}

Result<CommandAnswer> CommandTable::run(std::string_view name, Json arguments) const {
  const Entry* entry = find(name);
  if (!entry) return fail(fmt::format("Command {} not found", name));
  return entry->body(CommandArgs(std::string(name), CommandPayload{std::move(arguments), {}}));
}

}  // namespace zuno
