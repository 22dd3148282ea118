#include "platform/process_start.h"

#include <fcntl.h>
#include <spawn.h>
#include <unistd.h>

#include <csignal>

namespace torvane::platform {
namespace {

std::vector<char*> pointers(std::vector<std::string>& texts) {
  std::vector<char*> result;
  for (std::string& text : texts) result.push_back(text.data());
  result.push_back(nullptr);
  return result;
}

}  // namespace

Result<int> start_process(const ProcessStart& start) {
  std::vector<std::string> arguments = {start.program.native()};
  arguments.insert(arguments.end(), start.arguments.begin(), start.arguments.end());
  auto environment = start.environment;

  posix_spawn_file_actions_t files;
  posix_spawn_file_actions_init(&files);
  for (int stream = 0; stream < 3; ++stream) {
    const int way = stream == STDIN_FILENO ? O_RDONLY : O_WRONLY;
    if (start.streams[stream] == -1) {
      posix_spawn_file_actions_addopen(&files, stream, "/dev/null", way, 0);
    } else {
      posix_spawn_file_actions_adddup2(&files, start.streams[stream], stream);
    }
  }
  if (!start.folder.empty()) posix_spawn_file_actions_addchdir_np(&files, start.folder.c_str());

  posix_spawnattr_t attributes;
  posix_spawnattr_init(&attributes);
  posix_spawnattr_setflags(&attributes,
                           POSIX_SPAWN_SETSIGMASK | POSIX_SPAWN_SETSIGDEF |
                               (start.own_session ? POSIX_SPAWN_SETSID : POSIX_SPAWN_SETPGROUP));
  posix_spawnattr_setpgroup(&attributes, 0);
  sigset_t signals;
  sigemptyset(&signals);
  posix_spawnattr_setsigmask(&attributes, &signals);
  sigaddset(&signals, SIGPIPE);
  posix_spawnattr_setsigdefault(&attributes, &signals);

  pid_t process = 0;
  const int error = ::posix_spawn(&process, start.program.c_str(), &files, &attributes,
                                  pointers(arguments).data(),
                                  environment ? pointers(*environment).data() : environ);
  posix_spawnattr_destroy(&attributes);
  posix_spawn_file_actions_destroy(&files);
  if (error != 0) return fail(Error::io(error, start.program));
  return process;
}

}  // namespace torvane::platform
