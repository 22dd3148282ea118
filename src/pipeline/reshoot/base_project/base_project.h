// The finished project that new captures are added to. Nothing here ever writes to it.
#pragma once

#include "base/cancel_token.h"
#include "pipeline/reshoot/validated_source.h"

namespace torvane::pipeline {

// Looks at everything that a run takes from the project: the published model, the pictures, the
// sparse model and the database behind it. What is said to the user is the failure's text.
Result<ValidatedBaseProject> validate_base_project(const Uuid& project_id,
                                                   const CancelToken& cancel);

// Another one as soon as anything has changed that a run takes from the project. The user agrees to
// one state of it; the run uses no other.
Result<std::string> compute_base_project_identity(const ValidatedBaseProject& source);
// What is said when it is another one than the user has agreed to.
std::unexpected<Error> base_project_changed_error();
// And when it is there no more. Where it was may be unknown.
std::unexpected<Error> base_project_gone_error(const Path& project);
Result<> check_base_project_exists(const Uuid& project_id, const Path& project = {});

}  // namespace torvane::pipeline
