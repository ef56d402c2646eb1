/*
 * Gathers the questions that features enter and joins their answers in the order of entry. The
 * questions run on a copy of the list, so a slow one does not hold its lock.
 */
#include "state/running.h"

#include "base/guarded.h"

namespace zuno {

namespace {
using Question = std::function<std::vector<std::string>()>;

Guarded<std::vector<Question>>& questions() {
  // Never deleted, so it can still be asked while other static objects are being destroyed.
  static auto* all = new Guarded<std::vector<Question>>;
  return *all;
}
}  // namespace

void add_running(Question names) { questions().lock()->push_back(std::move(names)); }

std::vector<std::string> what_runs() {
  std::vector<std::string> running;
  for (const Question& names : questions().copy()) {
    for (std::string& name : names()) running.push_back(std::move(name));
  }
  return running;
}

}  // namespace zuno
