#include "bin/merivon/reader.h"

#include "platform/interrupt.h"
#include "wording/failure.h"

namespace torvane::merivon {
namespace {

std::string translated(std::string_view text, bool in_terminal) {
  if (!in_terminal) return std::string(text);
  return wording::translated(text, wording::system_language());
}

}  // namespace

std::string for_reader(std::string_view text) {
  return translated(text, platform::errors_go_to_terminal());
}

std::string for_reader(const Error& error) {
  if (!platform::errors_go_to_terminal()) return error.text();
  return wording::explain(error, wording::system_language()).text();
}

std::string in_result(std::string_view text) {
  return translated(text, platform::results_go_to_terminal());
}

}  // namespace torvane::merivon
