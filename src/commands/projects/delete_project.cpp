#include "commands/projects/delete_project.h"

#include "commands/models/preview.h"

namespace torvane::commands {

Result<> delete_project(Services& services, const OneProject& request) {
  const Uuid id = TRY(read_project_id(request.project_id));
  const auto no_import =
      services.imports.check_none_runs("已有 Gaussian 导入正在进行，请等待完成后再删除项目");
  if (!no_import) return fail(no_import.error().message);
  std::lock_guard operation(services.models.operation);
  const auto release = [&]() -> ServiceResult<> {
    services.agent_exports.make_room(id);
    if (services.models.exports(id)) return fail("TASK_BUSY", "请先完成或取消导出再删除项目");
    TRY(close_preview(services, id));
    return {};
  };
  const auto deleted = services.tasks.delete_project(id, release);
  if (!deleted)  // what it was made from names the file
    return fail(deleted.error().cause.value_or(Error::message(deleted.error().message)));
  return {};
}

}  // namespace torvane::commands
