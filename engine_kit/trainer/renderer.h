// Draws a model, and tells how each splat should change so that the picture comes nearer to
// another.
//
// The picture is cut into rows of tiles. One thread works on a row at a time: it sorts the splats
// of the row by depth and draws its tiles one after another, in render() from front to back for the
// colours, in backward() the same way again for the gradients. No two threads ever write to the
// same place, so the result doesn't depend on their timing.
#pragma once

#include <functional>
#include <span>

#include "trainer/image.h"
#include "trainer/projection.h"

namespace trainer {

// Both ends count.
struct Range {
  int16_t first, last;
};
// A splat in one of its tiles, and the rows in which it can be seen there.
struct InTile {
  uint32_t footprint;
  Range rows;  // of the picture
};

class Renderer {
 public:
  // Colours are those of the splats alone: what shines through is black.
  const Image& render(std::span<const Splat> model, const Camera& camera, int degree);

  // For the last rendered picture, of an unchanged model: given the gradient of each value in the
  // picture, calls visit once for every visible splat, from several threads, with its gradient and
  // the pull that backproject() tells. A visit may change its own splat.
  using Visit = std::function<void(uint32_t splat, const Splat& gradient, float pull)>;
  void backward(std::span<const Splat> model, const Image& gradient, const Visit& visit);

 private:
  struct Entry {
    uint32_t depth, footprint;
  };
  // A row of tiles and what is seen in it, tile after tile and from front to back.
  struct TileRow {
    std::vector<Entry> entries, sorted;
    std::vector<Range> tiles;  // of the entries
    std::vector<uint32_t> tile_ends;
    std::vector<InTile> in_tiles;
  };
  void project_all(std::span<const Splat> model);
  void fill(TileRow& row, int index) const;

  Camera camera_;
  int degree_ = 0;
  Image picture_;
  // Each chunk of the model has its place here, of which it fills the beginning.
  std::vector<Footprint> footprints_;
  std::vector<Range> row_ranges_;  // of tiles
  std::vector<uint32_t> chunk_counts_;
  std::vector<TileRow> rows_;
  std::vector<PixelSums> sums_;  // of a footprint: one for each row of tiles that it touches
};

}  // namespace trainer
