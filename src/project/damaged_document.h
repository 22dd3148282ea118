// A document of the application that doesn't read any more, be it by a dying disk or by hand.
#pragma once

#include <functional>

#include "base/result.h"

namespace torvane::project {

// The program writes each part of a document on lines of its own.
struct DocumentForm {
  std::string_view begin, end;  // around all parts: "[" and "]"
  size_t indentation = 2;       // of the line with which a part begins
};

// The document again, of those of its parts that can still be read: `reads` is asked for each as if
// it were the only one.
std::string readable_document(std::string_view text, const DocumentForm& form,
                              const std::function<bool(const std::string&)>& reads);

// Keeps the document beside its place ("settings.json.damaged"), and puts this there. Without a
// text there is none from then on.
Result<> replace_damaged_document(const Path& document, const std::optional<std::string>& text);

}  // namespace torvane::project
