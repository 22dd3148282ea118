// graphics-cards.txt in the programs' data folder: the id under which each graphics card was listed
// first. What goes into an id beside the trainer's own words, NVIDIA's tool may fail to tell the
// next time; settings and tasks that name the card must find it then too.
#pragma once

#include <string>

namespace torvane::engines {

// The id that a card has had since it was first seen; `id` when that is now. `card` tells it from
// all others by what the trainer says of it. Neither holds white space. A file that can't be read
// or written is no failure.
std::string lasting_card_id(const std::string& card, std::string id);

}  // namespace torvane::engines
