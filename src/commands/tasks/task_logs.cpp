#include "commands/tasks/task_logs.h"

#include "json/record.h"

namespace torvane::commands {

JSON_RECORD(ReadSharedTaskLogs, required("request", &ReadSharedTaskLogs::request),
            optional("language", &ReadSharedTaskLogs::language));

ServiceResult<tasks::LogPage> read_shared_task_logs(Services& services,
                                                    const ReadSharedTaskLogs& arguments) {
  const tasks::TaskRecord task = TRY(services.tasks.find(arguments.request.task_id));
  tasks::LogPage page = TRY(tasks::read_run_logs(task, arguments.request));
  // The program writes between the engines' lines, always in Chinese.
  if (arguments.language == wording::Language::kEnglish)
    for (tasks::LogEntry& entry : page.entries)
      entry.text = wording::translated(entry.text, wording::Language::kEnglish);
  return page;
}

}  // namespace torvane::commands
