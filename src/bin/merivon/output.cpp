#include "bin/merivon/output.h"

#include <cerrno>
#include <cstdio>

namespace torvane::merivon {

Result<> print_line(std::string_view text) {
  const bool written = std::fwrite(text.data(), 1, text.size(), stdout) == text.size() &&
                       std::fputc('\n', stdout) != EOF && std::fflush(stdout) == 0;
  if (!written) return fail(Error::io(errno));
  return {};
}

}  // namespace torvane::merivon
