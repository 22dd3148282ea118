// The graphics card that new projects train on, as the settings remember it.
#pragma once

#include "project/app_settings.h"

namespace torvane::project {

// Brings the settings in line with the cards that are there: one that is gone is forgotten, and the
// user is asked again. While any card is refused the remembered one may be that, and come back.
// True when they have changed, as update_app_settings() wants to know.
bool reconcile_default_gpu(HardwareSettings& settings, const process::GpuDeviceList& cards);

// The card that trains unless the user says otherwise: the remembered one, else the best.
const process::TrainerGpuDevice& default_card(const HardwareSettings& settings,
                                              const process::GpuDeviceList& cards);

// The default card where nobody has to be asked. Null where there are several and the user wants to
// choose each time; the processor is no card.
const process::TrainerGpuDevice* settled_card(const HardwareSettings& settings,
                                              const process::GpuDeviceList& cards);

}  // namespace torvane::project
