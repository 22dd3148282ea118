#include "temporary_folder.h"

#include <fcntl.h>
#include <unistd.h>

#include <cerrno>
#include <cstdlib>

namespace colmap {
namespace {

// Waits until the other end of the pipe is closed. 3.8 may still be writing then, so that one
// attempt may not be enough.
[[noreturn]] void remove_at_the_end(const torvane::Path& folder, int pipe) {
  setsid();  // who ends us by our process group must not end this process too
  for (int stream = 0; stream <= 2; ++stream) dup2(pipe, stream);  // nobody waits for its output
  char nothing;
  while (read(pipe, &nothing, 1) < 0 && errno == EINTR) {
  }
  std::error_code error;
  for (int i = 0; i < 10 && exists(folder, error); ++i) {
    std::filesystem::remove_all(folder, error);
    usleep(50'000);
  }
  _exit(0);
}

}  // namespace

torvane::Result<torvane::Path> make_temporary_folder() {
  std::string folder = std::filesystem::temp_directory_path() / "torvane-colmap-XXXXXX";
  int ends[2];
  if (!mkdtemp(folder.data()) || pipe2(ends, O_CLOEXEC) != 0)
    return torvane::fail("cannot create a folder like " + folder);
  const pid_t process = fork();
  if (process == 0) {
    close(ends[1]);
    remove_at_the_end(folder, ends[0]);
  }
  close(ends[0]);
  if (process < 0) return torvane::fail("cannot start a process");
  return folder;
}

}  // namespace colmap
