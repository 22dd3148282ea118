// Standard output belongs to results: one JSON document or one line of text for each command.
#pragma once

#include <string_view>

#include "base/result.h"
#include "json/json.h"

namespace torvane::merivon {

// The text and a line break. Fails when they can't be written, on a full disk for one.
Result<> print_line(std::string_view text);

template <class T>
Result<> print_document(const T& value) {
  return print_line(TRY(json::pretty_text(value)));
}

}  // namespace torvane::merivon
