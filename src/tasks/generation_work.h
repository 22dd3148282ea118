// Tasks that are generations: what a program needs to make, start and continue them.
#pragma once

#include "engines/engine_paths.h"
#include "tasks/task_service.h"

namespace torvane::tasks {

// For a service that keeps its tasks in this folder. It shares the generation lock with all other
// programs of the user. The one whose folder is the application's own, the desktop program, also
// shows what the others generate.
//
//   TaskService tasks(TRY(generation_setup(folder, engines)));
Result<TaskServiceSetup> generation_setup(const Path& folder, const engines::EnginePaths& engines);

}  // namespace torvane::tasks
