// Draws a model on the card, as renderer.h does on the processor, and leaves there what the way
// back needs.
#pragma once

#include "trainer/card/kernel_list.h"
#include "trainer/card/layout.h"
#include "trainer/card/splat_blocks.h"

namespace trainer::card {

class Drawing {
 public:
  explicit Drawing(KernelList& list) : list_(list) {}

  // For so many splats, pairs of splats and tiles, and pixels. Waits for the card where it has to
  // get more memory.
  Result<> make_room(size_t splats, size_t pairs, size_t width, size_t height);

  // Colours are those of the splats alone: what shines through is black. Where there are more pairs
  // than there is room for, the picture stays black; `needed` tells.
  void draw(const SplatBlocks& model, size_t splats, const Camera& camera, int degree);

  // What layout.glsl describes.
  Buffer view;
  Buffer footprints, tiles;  // by splat
  Buffer pairs;              // by tile, then front to back
  Buffer pair_count;         // a Size
  Buffer needed;             // the number of pairs that there would be
  Buffer begins, ends;       // by tile: its pairs, and where nothing behind is seen any more
  Buffer picture;            // red, green, blue, light that shines through

 private:
  void project(const SplatBlocks& model);
  void sort_by_depth(size_t splats);
  void spread_to_tiles();
  void sort_by_tile(uint32_t tiles);
  void draw_tiles(uint32_t tiles);
  // A stable sort by eight bits of the key.
  void sort(const Buffer& size, Buffer& entries, Buffer& spare, uint32_t shift);

  KernelList& list_;
  size_t pair_room_ = 0;
  Buffer all_, visible_;  // Sizes: how many splats there are, and can be seen
  Buffer by_depth_, spare_by_depth_, firsts_, counts_;
  Buffer spare_pairs_;
  Buffer digit_counts_, digit_totals_;
};

}  // namespace trainer::card
