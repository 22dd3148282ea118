// A photo as compare.comp reads it: a word for each pixel with red, green, blue and weight, from
// the lowest byte up; then, where the photo is transparent, a word for four alphas.
#pragma once

#include <span>

#include "trainer/picture.h"

namespace trainer::card {

size_t packed_words(const Picture& photo);
void pack(const Picture& photo, std::span<uint32_t> to);

}  // namespace trainer::card
