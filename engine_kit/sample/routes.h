// Ways through the scene.
#pragma once

#include "capture.h"

namespace sample {

// Around the table, once for each whole number, looking at it.
Route around_table(double from, double to, Size size);
// The same way as a full panorama, looking ahead.
Route around_table_in_panorama(double from, double to, Size size);
// Along one half of the room, and with a quick turn along the other; nothing is seen from both. The
// turn takes this share of the time.
Route along_both_walls(double turn, Size size);

}  // namespace sample
