// Where the user's things lie.
#pragma once

#include "base/result.h"

namespace torvane::platform {

// Of the user's account; empty when there is none.
std::string user_name();
// $HOME, else the home of the user's account.
Result<Path> home_folder();
// What the programs keep for this user: "Merivon" in $XDG_DATA_HOME, else in ~/.local/share.
Result<Path> application_data_folder();
// The desktop's Documents folder, else ~/Documents.
Result<Path> documents_folder();
// This program's own file.
Result<Path> program_path();

}  // namespace torvane::platform
