// The trainer's folder of a project of an earlier version, which kept no description of it: does it
// still belong to the sparse model that it was made from?
#pragma once

#include "base/cancel_token.h"
#include "base/result.h"

namespace torvane::pipeline {

// The dataset's identity by the content of both models and of all pictures. Fails unless every
// picture stands where the sparse model has it, all of that model's pictures are there, each as
// itself or as the faces of a panorama, and no point is another's.
Result<std::string> identify_saved_dataset(const Path& dataset, const Path& sparse_model,
                                           const CancelToken& cancel);

}  // namespace torvane::pipeline
