// The graphics cards that a training may use: those that have shown once that they compute what the
// processor does.
#pragma once

#include <chrono>

#include "trainer/card/device.h"

namespace trainer::card {

// A card that is left out, or a driver that tells of none. Callers know the reasons by these words.
struct Refusal {
  std::string card, driver;  // as it calls itself; may be empty
  std::string_view reason;   // WrongResults, DriverFailed, MemoryFull, DriverCrashed or NoAnswer
};
struct Cards {
  std::vector<Card> trusted;
  std::vector<Refusal> refused;
};
// Drivers that compute on the processor count only when they are asked for, and then no others. The
// process may not have other threads yet.
Cards find_trusted_cards(bool software, std::chrono::milliseconds patience);

}  // namespace trainer::card
