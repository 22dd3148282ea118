// An agent names files on the user's computer, but may make the system read only what lies in the
// folders that the user has opened to it: the roots, kept without links. The user's own runs have
// no roots and read everything.
#pragma once

#include "base/service_error.h"
#include "pipeline/inputs/generation_inputs.h"
#include "process/run_context.h"

namespace torvane::pipeline {

using AuthorizedRoots = std::vector<Path>;

// The path without links, which is the one to go on with. A root that has become a link since
// authorizes nothing.
ServiceResult<Path> authorize_material_path(const Path& path, const AuthorizedRoots& roots);

// The folder and everything directly in it, so that no link there leads outside.
ServiceResult<> list_authorized_directory(const Path& folder, const AuthorizedRoots& roots);

// Everything that the inputs use.
ServiceResult<> authorize_request_paths(const GenerationInputs& inputs,
                                        const AuthorizedRoots& roots);

// Authorizes what a run takes in; the failure begins with the refusal's code.
Result<> authorize_run_inputs(const GenerationInputs& inputs, const process::RunContext& run);

}  // namespace torvane::pipeline
