#include "reconstruction/splats/file_range.h"

namespace torvane::reconstruction {

Result<std::string> read_file_range(const Path& path, uint64_t offset, size_t length,
                                    const std::optional<platform::FileStamp>& expected) {
  const platform::File file = TRY(platform::File::open(path));
  const platform::FileStatus status = TRY(file.status());
  if (expected && !status.matches(*expected))
    return fail("外部 Gaussian 文件在预览加载期间发生变化，请重新打开项目");
  const uint64_t rest = status.size - std::min(status.size, offset);
  std::string bytes(std::min<uint64_t>(length, rest), '\0');
  bytes.resize(TRY(file.read_at(offset, bytes)));
  return bytes;
}

Result<> write_file_bytes(const Path& path, std::string_view bytes, uint64_t offset) {
  platform::File file = TRY(platform::File::open_to_write(path));
  TRY(file.write_at(offset, bytes));
  return file.close();
}

}  // namespace torvane::reconstruction
