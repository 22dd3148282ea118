// A refusal as pages and agents get it: {code, reason, message, task_id, run_id, details}. The
// reason and the details are left out where there are none.
#pragma once

#include "base/service_error.h"
#include "json/value.h"

namespace torvane::json {

Value refusal_to_value(const ServiceError& error);

}  // namespace torvane::json
