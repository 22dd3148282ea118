#include "media/pictures/orientation.h"

#include <gtest/gtest.h>

namespace torvane::media {
namespace {

TEST(Orientation, EveryPhotoIsTurnedAsItIsShown) {
  const Picture stored = {
      .size = {.width = 3, .height = 2}, .channels = 1, .samples = {1, 2, 3, 4, 5, 6}};
  const std::vector<uint8_t> shown[] = {{1, 2, 3, 4, 5, 6}, {3, 2, 1, 6, 5, 4}, {6, 5, 4, 3, 2, 1},
                                        {4, 5, 6, 1, 2, 3}, {1, 4, 2, 5, 3, 6}, {4, 1, 5, 2, 6, 3},
                                        {6, 3, 5, 2, 4, 1}, {3, 6, 2, 5, 1, 4}};
  for (uint8_t orientation = 1; orientation <= 8; ++orientation) {
    const Picture picture = upright(stored, orientation);
    EXPECT_EQ(picture.size, turned(stored.size, orientation)) << +orientation;
    EXPECT_EQ(picture.samples, shown[orientation - 1]) << +orientation;
  }
}

}  // namespace
}  // namespace torvane::media
