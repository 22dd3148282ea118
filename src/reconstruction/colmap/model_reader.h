// Reads the files of a COLMAP sparse model, binary or text. Every file may be damaged: what a file
// can't hold by its size is refused before memory is taken for it.
//
// Only the form is checked here. Whether ids, names and links between images and points agree is
// for load_validated_sparse_model().
#pragma once

#include <functional>

#include "base/paths.h"
#include "reconstruction/colmap/sparse_model.h"

namespace torvane::reconstruction {

// The bytes of an image in "images.bin" that has no name and sees nothing.
inline constexpr uint64_t kLeastImageSize = 73;

// Which files are read: "cameras.bin" or "cameras.txt", and so on. `kEither` takes, for each, the
// text file where there is no binary one.
enum class ModelForm { kEither, kBinary, kText };

// One to 100,000 valid cameras.
Result<std::vector<ColmapCameraRecord>> read_colmap_cameras(const Path& model,
                                                            ModelForm form = ModelForm::kEither);
// The only camera; a model with several fails.
Result<ColmapCameraRecord> require_single_shared_camera(const Path& model);

// The images without their observations.
Result<std::vector<ColmapImage>> read_colmap_images(const Path& model);
// The images for those who place cameras: at most a million, ordered by name, each with a
// plain file name and a rotation of length 1.
Result<std::vector<ColmapImage>> read_colmap_image_poses(const Path& model);

Result<ColmapSparseModel> read_colmap_sparse_model(const Path& model, ModelForm form);

// For models that are not to be held in memory. The step may keep what it is given, by moving it;
// its failure ends the reading.
enum class Observations { kSkip, kRead };
Result<> for_each_colmap_image(const Path& model, Observations observations,
                               const std::function<Result<>(ColmapImage&)>& step,
                               ModelForm form = ModelForm::kEither);
Result<> for_each_colmap_point(const Path& model,
                               const std::function<Result<>(ColmapPoint3D&)>& step,
                               ModelForm form = ModelForm::kEither);

// How many records a binary file says that it has. Nothing but this number is read.
Result<uint64_t> read_colmap_count_header(const Path& file);

}  // namespace torvane::reconstruction
