#include "bin/merivon/reader.h"

#include "platform/interrupt.h"
#include "wording/failure.h"

namespace torvane::merivon {
namespace {

std::optional<wording::Language> language() {
  if (!platform::errors_go_to_terminal()) return std::nullopt;
  return wording::system_language();
}

}  // namespace

std::string for_reader(std::string_view text) {
  const auto wanted = language();
  return wanted ? wording::translated(text, *wanted) : std::string(text);
}

std::string for_reader(const Error& error) {
  const auto wanted = language();
  return wanted ? wording::explain(error, *wanted).text() : error.text();
}

}  // namespace torvane::merivon
