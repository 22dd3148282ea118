// The database of COLMAP 4.2, lent to 3.8 and put right again. 3.8 knows nothing of rigs and frames
// but keeps the tables; it needs columns for pose priors in the table of images.
#pragma once

#include <set>
#include <string>

#include "base/result.h"

namespace colmap {

// Makes the database if there is none. Until take_back_database() it holds the columns that 3.8
// needs; a run that was killed in between does no harm.
torvane::Result<> lend_database(const torvane::Path& database);

// Every camera is a rig of its own, every image a frame.
torvane::Result<> take_back_database(const torvane::Path& database);

// The cameras' numbers as text.
torvane::Result<std::set<std::string>> camera_ids(const torvane::Path& database);

// What the mapper reads, as a new database for 3.8. The first is not changed.
torvane::Result<> copy_for_mapper(const torvane::Path& database, const torvane::Path& copy);

}  // namespace colmap
