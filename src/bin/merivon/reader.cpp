#include "bin/merivon/reader.h"

#include "platform/interrupt.h"
#include "wording/failure.h"

namespace torvane::merivon {
namespace {

std::optional<wording::Language> language() {
  return platform::errors_go_to_terminal() ? wording::system_language() : std::nullopt;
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
