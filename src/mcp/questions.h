// What only the user can know of the captures, asked in the words of the program's own pages, so
// that an agent can pass it on.
#pragma once

#include "mcp/inspection.h"

namespace torvane::mcp {

// Those that the answers leave open.
ServiceResult<json::Array> open_questions(const Inspection& inspection,
                                          const tasks::MaterialAnswers& answers);

// The capture as it is after what was found in it and what the user has said. Its projection stays
// kAuto while only the user can know it.
pipeline::MaterialInput with_answers(pipeline::MaterialInput capture,
                                     const pipeline::MaterialAnalysis& analysis,
                                     const tasks::SourceAnswers& answers);

}  // namespace torvane::mcp
