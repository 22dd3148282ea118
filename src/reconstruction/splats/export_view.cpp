#include "reconstruction/splats/export_view.h"

#include "reconstruction/splats/block_stream.h"
#include "reconstruction/splats/deletion_bitmap.h"

namespace torvane::reconstruction {

Result<ExportView> ExportView::open(const Path& source, const ModelEdits& edits,
                                    const CancelToken& cancel, const SplatProgress& progress) {
  TRY(cancel.check());
  TRY(validate_gaussian_transform(edits.transform));
  if (edits.crop) TRY(validate_gaussian_crop(*edits.crop));
  ExportView view(TRY(SplatFile::open(source)));
  const GaussianPlyHeader& header = view.source_.header();
  if (edits.deleted && edits.deleted->size() != deletion_bitmap_size(header.vertex_count))
    return fail(unsupported_ply_error("Gaussian 删除位图与源 PLY 数量不一致"));

  view.plan_ = prepare_gaussian_transform(header, to_file_frame_transform(edits.transform));
  view.trailing_size_ = view.source_.size() - view.source_.records_end();
  view.kept_ =
      TRY(KeptSplats::find(view.source_, view.plan_, edits.crop, edits.deleted, cancel, progress));
  view.splat_count_ = view.kept_->count();
  if (view.splat_count_ == 0) return fail("当前裁切和删除状态没有保留任何 Gaussian，无法导出");
  if (view.splat_count_ == header.vertex_count) view.kept_.reset();
  view.header_ = header.with_vertex_count(view.splat_count_);
  TRY(view.source_.check_unchanged());
  return view;
}

Result<std::string> ExportView::read(uint64_t offset, uint64_t length,
                                     const CancelToken& cancel) const {
  TRY(cancel.check());
  TRY(source_.check_unchanged());
  if (length > kMaximumRead || offset > size()) return fail(unsupported_ply_error("导出读取越界"));
  std::string bytes;
  const uint64_t end = offset + std::min(length, size() - offset);
  while (offset + bytes.size() < end)
    bytes += TRY(read_piece(offset + bytes.size(), end - offset - bytes.size()));
  return bytes;
}

// What is asked for, up to the end of the part of the file that it begins in.
Result<std::string> ExportView::read_piece(uint64_t offset, uint64_t length) const {
  if (offset < header_.size()) return header_.substr(offset, length);
  if (offset >= records_end()) {
    std::string trailing(length, '\0');
    TRY(source_.read_at(source_.records_end() + (offset - records_end()), trailing));
    return trailing;
  }
  const uint64_t begin = offset - header_.size();
  const uint64_t end = std::min(offset + length, records_end()) - header_.size();
  const uint64_t first = begin / plan_.stride;
  std::string records(((end + plan_.stride - 1) / plan_.stride - first) * plan_.stride, '\0');
  TRY(read_records(first, records));
  return records.substr(begin - first * plan_.stride, end - begin);
}

Result<> ExportView::read_records(uint64_t first, std::span<char> records) const {
  if (!kept_) {
    TRY(source_.read_records(first, records));
  } else {
    const uint64_t count = records.size() / plan_.stride;
    for (uint64_t done = 0; done < count;) {
      const KeptSplats::Run run = kept_->run_from(first + done, count - done);
      TRY(source_.read_records(run.first,
                               records.subspan(done * plan_.stride, run.count * plan_.stride)));
      done += run.count;
    }
  }
  return apply_gaussian_transform(plan_, records);
}

Result<> ExportView::write_new(const Path& path, const CancelToken& cancel,
                               const SplatProgress& progress) const {
  platform::File file = TRY(platform::File::create_new(path));
  Result<> written = write_to(file, cancel, progress);
  if (written) written = source_.check_unchanged();
  if (written) written = file.close();
  if (!written) (void)platform::remove_file(path);
  return written;
}

Result<> ExportView::write_to(const platform::File& file, const CancelToken& cancel,
                              const SplatProgress& progress) const {
  uint64_t written = 0;
  const auto write = [&](std::string_view bytes) -> Result<> {
    TRY(file.write(bytes));
    written += bytes.size();
    if (progress) progress(written, size());
    return {};
  };

  TRY(write(header_));
  const uint64_t per_block = std::max<uint64_t>(1, kBlockBytes / plan_.stride);
  TRY(stream_blocks((splat_count_ + per_block - 1) / per_block, cancel,
                    [&](uint64_t index, std::string& block) {
                      const uint64_t first = index * per_block;
                      block.resize(std::min(per_block, splat_count_ - first) * plan_.stride);
                      return read_records(first, block);
                    },
                    [&](uint64_t, std::string& block) { return write(block); }));
  while (written < size()) {
    TRY(cancel.check());
    TRY(write(TRY(read_piece(written, std::min<uint64_t>(size() - written, kBlockBytes)))));
  }
  return {};
}

}  // namespace torvane::reconstruction
