// A model as it is with the user's edits: cropped, without the deleted splats, and placed. It is a
// file that nobody has written yet: it has a size, and its bytes can be read in any order or
// written out whole.
#pragma once

#include <optional>
#include <string>

#include "reconstruction/splats/kept_splats.h"
#include "reconstruction/splats/model_edits.h"

namespace torvane::reconstruction {

class ExportView {
 public:
  // More can't be read at once.
  static constexpr uint64_t kMaximumRead = 1'024'000;

  static Result<ExportView> open(const Path& source, const ModelEdits& edits,
                                 const CancelToken& cancel = {},
                                 const SplatProgress& progress = {});

  uint64_t size() const { return records_end() + trailing_size_; }
  uint64_t splat_count() const { return splat_count_; }

  // Fewer bytes than asked for at the end. Refuses once the source has changed.
  Result<std::string> read(uint64_t offset, uint64_t length, const CancelToken& cancel = {}) const;

  // Into a new file, until it is safely on the disk; on failure none is left. The progress counts
  // bytes.
  Result<> write_new(const Path& path, const CancelToken& cancel = {},
                     const SplatProgress& progress = {}) const;

 private:
  explicit ExportView(SplatFile source) : source_(std::move(source)) {}
  uint64_t records_end() const { return header_.size() + splat_count_ * plan_.stride; }
  Result<> read_records(uint64_t first, std::span<char> records) const;
  Result<std::string> read_piece(uint64_t offset, uint64_t length) const;
  Result<> write_to(const platform::File& file, const CancelToken& cancel,
                    const SplatProgress& progress) const;

  SplatFile source_;
  GaussianTransformPlan plan_;
  std::optional<KeptSplats> kept_;  // absent when all are
  std::string header_;
  uint64_t splat_count_ = 0;
  uint64_t trailing_size_ = 0;  // what follows the records in the source, and here
};

}  // namespace torvane::reconstruction
