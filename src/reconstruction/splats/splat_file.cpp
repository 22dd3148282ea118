#include "reconstruction/splats/splat_file.h"

#include "reconstruction/splats/block_stream.h"

namespace torvane::reconstruction {

Result<SplatFile> SplatFile::open(const Path& path) {
  SplatFile file = TRY(open(path, false));
  if (file.size() < file.records_end()) return fail(unsupported_ply_error("PLY 数据不完整"));
  return file;
}

Result<SplatFile> SplatFile::open_exact(const Path& path) {
  SplatFile file = TRY(open(path, true));
  if (file.size() != file.records_end())
    return fail(unsupported_ply_error("PLY data length mismatch"));
  return file;
}

Result<SplatFile> SplatFile::open(const Path& path, bool allow_empty) {
  SplatFile file(path, TRY(platform::File::open(path)));
  file.status_ = TRY(file.file_.status());
  if (!file.status_.is_regular())
    return fail(Error::io(IoKind::kInvalidInput, "not a regular file"));

  std::string start(std::min<uint64_t>(file.size(), kMaximumPlyHeader + 1), '\0');
  TRY(file.read_at(0, start));
  file.header_ = TRY(parse_gaussian_ply_header(start, allow_empty));
  const GaussianPlyHeader& header = file.header_;
  if (__builtin_mul_overflow(header.vertex_count, header.stride, &file.records_end_) ||
      __builtin_add_overflow(file.records_end_, header.text.size(), &file.records_end_))
    return fail(unsupported_ply_error("PLY size overflow"));
  return file;
}

Result<> SplatFile::read_records(uint64_t first, std::span<char> records) const {
  return read_at(header_.text.size() + first * header_.stride, records);
}

Result<> SplatFile::read_at(uint64_t offset, std::span<char> bytes) const {
  if (TRY(file_.read_at(offset, bytes)) < bytes.size())
    return fail(Error::io(IoKind::kUnexpectedEof, "failed to fill whole buffer"));
  return {};
}

Result<> SplatFile::stream_records(const CancelToken& cancel, const RecordStep& use,
                                   const RecordStep& then) const {
  const uint64_t per_block = std::max<uint64_t>(1, kBlockBytes / header_.stride / 64) * 64;
  const auto first_in = [&](uint64_t index) {
    return std::min(index * per_block, header_.vertex_count);
  };
  return stream_blocks((header_.vertex_count + per_block - 1) / per_block, cancel,
                       [&](uint64_t index, std::string& block) -> Result<> {
                         block.resize((first_in(index + 1) - first_in(index)) * header_.stride);
                         TRY(read_records(first_in(index), block));
                         return use(first_in(index), block);
                       },
                       [&](uint64_t index, std::string& block) -> Result<> {
                         if (then) return then(first_in(index), block);
                         return {};
                       });
}

Result<> SplatFile::check_unchanged() const {
  const auto now = platform::file_status(path_);
  if (!now || !now->is_unchanged_since(status_))
    return fail("模型源文件已发生变化，请重新打开预览");
  return {};
}

}  // namespace torvane::reconstruction
