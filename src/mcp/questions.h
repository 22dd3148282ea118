// What only the user can know of the captures, asked in the words of the program's own pages, so
// that an agent can pass it on.
#pragma once

#include "mcp/inspection.h"

namespace torvane::mcp {

// Those that the answers leave open.
ServiceResult<json::Array> open_questions(const Inspection& inspection,
                                          const tasks::AllAnswers& answers);

// The capture as it is after what was found in it and what the user has said. Its projection stays
// kAuto while only the user can know it.
pipeline::CaptureInput with_answers(pipeline::CaptureInput capture,
                                    const pipeline::CaptureAnalysis& analysis,
                                    const tasks::CaptureAnswers& answers);

}  // namespace torvane::mcp
