#include "platform/detached_process.h"

#include <sys/wait.h>

#include <cstdlib>
#include <thread>

#include "base/text.h"
#include "platform/files.h"
#include "platform/process_start.h"

namespace torvane::platform {

Result<> start_detached(const Path& program, std::vector<std::string> arguments) {
  const int child = TRY(
      start_process({.program = program, .arguments = std::move(arguments), .own_session = true}));
  try {
    std::thread([child] { waitpid(child, nullptr, 0); }).detach();
  } catch (const std::system_error&) {
    // The system gives no more threads. Once it has ended, it stays as a zombie.
  }
  return {};
}

std::optional<Path> find_program(const std::string& name) {
  const char* folders = std::getenv("PATH");
  for (const std::string_view folder : split(folders ? folders : "", ':')) {
    const Path program = Path(folder) / name;
    if (!folder.empty() && is_file(program)) return program;
  }
  return std::nullopt;
}

}  // namespace torvane::platform
