// Is a sparse model usable, and how many of its pictures have found a place in it? Everybody who
// goes on from a reconstruction asks here.
#pragma once

#include <cstdint>
#include <set>
#include <string>

#include "base/paths.h"
#include "base/result.h"

namespace torvane::reconstruction {

struct SparseRegistration {
  Path model;  // its folder
  uint64_t input_images = 0;
  uint64_t registered_images = 0;
  uint64_t points = 0;

  double ratio() const { return static_cast<double>(registered_images) / input_images; }
  // Less than the configuration in force wants; the result carries a warning then.
  bool below_minimum() const;
};

// Reads all of a binary model. Fails when a file is missing or cut short, when nothing is in the
// model or more than there was to begin with, and as load_validated_sparse_model() does.
Result<SparseRegistration> check_sparse_registration(const Path& model, uint64_t input_images);
// How many of the pictures in a folder have a place in the model, checked as above.
Result<SparseRegistration> check_sparse_registration(const Path& model, const Path& images);

// There is no model, or nothing is in it.
std::unexpected<Error> no_usable_sparse_model_error();

// The names of the images that have a place in the model.
Result<std::set<std::string>> read_registered_names(const Path& model);

}  // namespace torvane::reconstruction
