// What the commands work with. The desktop program makes it once; a test fills in what it needs.
// Whatever is here guards itself: commands come from many threads.
#pragma once

#include "commands/desktop/desktop.h"
#include "commands/events.h"
#include "tasks/task_service.h"

namespace torvane::commands {

struct Services {
  tasks::TaskService& tasks;
  EventSender events;
  Desktop desktop;
  // The project whose model is shown.
  std::function<std::optional<Uuid>()> preview_project = [] { return std::nullopt; };
};

}  // namespace torvane::commands
