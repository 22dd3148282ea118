// The network that tells the subject of a photo from its background: which file it is, where that
// comes from, and what it says about a photo.
#pragma once

#include <functional>

#include "base/cancel_token.h"
#include "json/type.h"
#include "media/pictures/picture.h"
#include "phone_link/onnx_network.h"

namespace torvane::phone_link {

struct ModelLock {
  std::string name;
  std::string file_name;
  std::string sha256;
  uint64_t size = 0;
  std::string input_name;
  std::string output_name;
  uint32_t input_size = 0;  // of each side, in pixels
  std::vector<std::string> urls;
  static const json::Type& json();

  // The one that the program was shipped with, or that TORVANE_CUTOUT_MODEL names.
  static Result<ModelLock> in_force();
};

// The network's file in this folder, downloaded when it isn't there yet. `progress` is told the
// bytes that have come.
Result<Path> get_cutout_model(const ModelLock& lock, const Path& folder,
                              const std::function<void(uint64_t)>& progress,
                              const CancelToken& cancel);

// Whether the file is in this folder, or there is an address to download it from.
bool can_get_cutout_model(const Path& folder);

// How much of each pixel belongs to the subject, from 0 to 255: a grey picture of the network's own
// size. The photo is RGBA with 8 bits.
Result<media::Picture> predict_cutout_mask(const OnnxNetwork& network, const ModelLock& lock,
                                           const media::Picture& photo);

}  // namespace torvane::phone_link
