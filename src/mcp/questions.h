// What only the user can know of the captures, asked in the words of the program's own pages and in
// both languages, so that an agent can pass it on.
#pragma once

#include "mcp/inspection.h"

namespace torvane::mcp {

// Those that the answers leave open.
ServiceResult<json::Array> open_questions(const Inspection& inspection,
                                          const tasks::MaterialAnswers& answers);

}  // namespace torvane::mcp
