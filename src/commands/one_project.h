// What many commands about one project are given.
#pragma once

#include "base/result.h"
#include "json/type.h"

namespace torvane::commands {

struct OneProject {
  std::string project_id;
  static const json::Type& json();
};

// The page's text as an id: one that is none is refused in the user's words.
Result<Uuid> read_project_id(const std::string& text);

}  // namespace torvane::commands
