#include "commands/commands.h"

#include "base/log.h"
#include "commands/desktop/files_dropped.h"
#include "commands/desktop/paths.h"
#include "commands/failures/explain.h"
#include "commands/projects/detail.h"
#include "commands/projects/open_location.h"
#include "commands/projects/overview.h"
#include "commands/projects/runtime_status.h"
#include "commands/tasks/shared_tasks.h"
#include "commands/tasks/task_logs.h"
#include "commands/tasks/task_update.h"

namespace torvane::commands {
namespace {

#define COMMAND(function) command<function>(#function)

const Command kCommands[] = {
    // desktop/
    COMMAND(choose_paths),
    COMMAND(reveal_file),
    // failures/
    COMMAND(explain_failure),
    // projects/
    COMMAND(get_app_runtime_status),
    COMMAND(get_project_overview),
    COMMAND(get_project_task_detail),
    COMMAND(open_project_location),
    // tasks/
    COMMAND(get_shared_task),
    COMMAND(get_shared_tasks),
    COMMAND(read_shared_task_logs),
};

const EventDescription kEvents[] = {
    kFilesDropped,
    kTaskUpdate,
};

}  // namespace

std::span<const Command> all_commands() { return kCommands; }
std::span<const EventDescription> all_events() { return kEvents; }

Answer answer_call(Services& services, const Call& call) {
  const auto command = std::ranges::find(kCommands, call.name, &Command::name);
  if (command == std::end(kCommands)) return refuse(fmt::format("Command {} not found", call.name));
  try {
    return command->run(*command, services, call);
  } catch (const std::exception& exception) {  // no memory, for one
    log::error("commands", "{}: {}", call.name, exception.what());
    return refuse(refusal(Error::message(exception.what())));
  }
}

}  // namespace torvane::commands
