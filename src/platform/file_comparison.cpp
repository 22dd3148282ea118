#include "platform/file_comparison.h"

#include <cstring>

#include "platform/files.h"

namespace torvane::platform {

Result<bool> files_have_identical_content(const Path& a, const Path& b, const CancelToken& cancel) {
  const auto status_a = TRY(file_status(a)), status_b = TRY(file_status(b));
  if (status_a.same_file(status_b)) return true;
  if (status_a.size != status_b.size) return false;
  const File file_a = TRY(File::open(a)), file_b = TRY(File::open(b));
  std::vector<char> bytes_a(1 << 16), bytes_b(1 << 16);
  while (true) {
    TRY(cancel.check());
    const size_t count_a = TRY(file_a.read(bytes_a)), count_b = TRY(file_b.read(bytes_b));
    if (count_a != count_b || std::memcmp(bytes_a.data(), bytes_b.data(), count_a) != 0)
      return false;
    if (count_a < bytes_a.size()) return true;
  }
}

}  // namespace torvane::platform
