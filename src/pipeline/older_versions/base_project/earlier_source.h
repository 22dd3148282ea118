// Finished projects that don't have the records of today: those of earlier versions, and imported
// models whose COLMAP reconstruction lies where the user keeps it. They are described as today's
// are, and then take the same captures by the same checks.
#pragma once

#include "base/cancel_token.h"
#include "pipeline/reshoot/validated_source.h"

namespace torvane::pipeline {

// Says in the source's state what today's would say, and where its pictures, its database and its
// sparse model lie.
Result<> describe_earlier_source(ValidatedBaseProject& source, const CancelToken& cancel);

// What only they have to prove, once the rest is known to be in order.
Result<> prove_earlier_source(ValidatedBaseProject& source, const CancelToken& cancel);

}  // namespace torvane::pipeline
