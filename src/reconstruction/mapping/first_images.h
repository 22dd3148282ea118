// The image with which a model begins decides much, and the mapper's own choice can be a bad one.
// Here are better ones to try.
#pragma once

#include "base/cancel_token.h"
#include "reconstruction/mapping/mapper_command.h"

namespace torvane::reconstruction {

struct FirstImages {
  std::vector<uint32_t> image_ids;  // the best first, at most three
  uint64_t input_images = 0;        // that the mapper works on
  // Most of them match another one so well that a model could begin with the two.
  bool match_well = false;
};

// Images with many good matches that lie in different parts of the capture. The same database gives
// the same ones. Nothing when there are cameras whose parameters can't be judged afterwards.
Result<std::optional<FirstImages>> select_first_images(const MapperCommand& command,
                                                       const CancelToken& cancel);

}  // namespace torvane::reconstruction
