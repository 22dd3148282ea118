// Copies of COLMAP's database inside one project: for attempts that may fail, and back again when
// one has succeeded.
#pragma once

#include "base/cancel_token.h"
#include "base/result.h"

namespace torvane::pipeline {

// SQLite is going to write to this database, which may be missing. It and the files beside it must
// be this project's own: below `root` with no link on the way, under no other name, and no part of
// the unchangeable copy of another project. Says whether it exists.
Result<bool> check_database_copy_target(const Path& root, const Path& database);

// Puts all that the source holds in the place of what the target holds, and proves that both then
// hold the same. No engine may be at work on either. What a failure leaves of a new target is the
// caller's to remove.
Result<> backup_colmap_database(const Path& root, const Path& source, const Path& target,
                                const CancelToken& cancel);

}  // namespace torvane::pipeline
