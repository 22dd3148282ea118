#include "reconstruction/mapping/database_step.h"

#include "reconstruction/colmap/database.h"

namespace torvane::reconstruction {

Result<> run_on_colmap_database(const Path& database, const std::vector<std::string>& arguments,
                                const engines::EngineStep& step, process::RunContext& run) {
  const auto ran = engines::run_colmap_command(step, arguments, database.parent_path(), run);
  const auto complete = take_in_pending_changes(database);
  return ran ? complete : ran;
}

}  // namespace torvane::reconstruction
