// Which of a run's messages people may read as they stand. Messages carry what engines say, so only
// closed sentences pass, put together anew from their words and numbers.
#pragma once

#include "activity/event.h"

namespace torvane::activity {

// Nothing where the message is none of them, or its numbers contradict the event's.
std::optional<std::string> safe_activity_message(const PipelineEvent& event);

}  // namespace torvane::activity
