// The database of COLMAP 4.2, lent to 3.8 and put right again. 3.8 knows nothing of rigs and frames
// but keeps the tables; it needs columns for pose priors in the table of images.
//
// All functions throw std::runtime_error with SQLite's words.
#pragma once

#include <filesystem>

namespace colmap {

// Makes the database if there is none. Until take_back() it holds the columns that 3.8 needs; a run
// that was killed in between does no harm.
void lend_database(const std::filesystem::path& database);

// Every camera is a rig of its own, every image a frame.
void take_back_database(const std::filesystem::path& database);

// What the mapper reads, as a new database for 3.8. The first is not changed.
void copy_for_mapper(const std::filesystem::path& database, const std::filesystem::path& copy);

}  // namespace colmap
