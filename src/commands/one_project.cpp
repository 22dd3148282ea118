#include "commands/one_project.h"

#include "json/record.h"

namespace torvane::commands {

JSON_RECORD(OneProject, required("projectId", &OneProject::project_id));

Result<Uuid> read_project_id(const std::string& text) {
  const auto id = Uuid::parse(text);
  if (!id) return fail("项目 ID 无效");
  return *id;
}

}  // namespace torvane::commands
