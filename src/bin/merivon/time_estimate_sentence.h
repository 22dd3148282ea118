// How long a generation will take, for whoever is about to wait for it.
#pragma once

#include "bin/merivon/captures.h"

namespace torvane::merivon {

// `project_pictures` are those of the finished project that the captures are added to.
// The selected card is among `cards`.
std::string time_estimate_sentence(const Captures& captures, uint64_t project_pictures,
                                   const process::GpuSelection& selection,
                                   const process::GpuDeviceList& cards);

}  // namespace torvane::merivon
