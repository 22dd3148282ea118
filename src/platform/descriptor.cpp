#include "platform/descriptor.h"

#include <fcntl.h>
#include <unistd.h>

namespace torvane::platform {

void Descriptor::reset() {
  if (is_open()) ::close(release());
}

Result<Pipe> Pipe::make() {
  int ends[2];
  if (::pipe2(ends, O_CLOEXEC) != 0) return fail(Error::io(errno));
  // Fewer switches between those who write and read; a refusal does no harm.
  ::fcntl(ends[0], F_SETPIPE_SZ, 1 << 20);
  return Pipe{Descriptor(ends[0]), Descriptor(ends[1])};
}

void keep_standard_streams() {
  for (const int number : {STDIN_FILENO, STDOUT_FILENO, STDERR_FILENO}) {
    // The lowest free number is taken, which is this one. It is opened the wrong way round.
    if (::fcntl(number, F_GETFD) == -1)
      (void)::open("/dev/null", number == STDIN_FILENO ? O_WRONLY : O_RDONLY);
  }
}

}  // namespace torvane::platform
