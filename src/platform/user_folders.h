// Where the user's things lie.
#pragma once

#include "base/result.h"

namespace torvane::platform {

// Of the user's account; empty when there is none.
std::string user_name();
// As the account gives it: "Anna Keller". Often empty.
std::string user_full_name();
// $HOME, else the home of the user's account.
Result<Path> home_folder();
// What programs keep for this user: $XDG_DATA_HOME, else ~/.local/share.
Result<Path> local_data_folder();
// What these programs keep: "Merivon" in that folder.
Result<Path> application_data_folder();
// The desktop's Documents folder, else ~/Documents.
Result<Path> documents_folder();
// A folder that only the user can look into. Its parent exists; it may itself.
Result<> create_private_folder(const Path& folder);
// This program's own file.
Result<Path> program_path();

}  // namespace torvane::platform
