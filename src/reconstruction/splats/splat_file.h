// A splat model that is open for reading. Records are read where they are needed, on any thread;
// the model is never held whole.
#pragma once

#include <functional>
#include <span>

#include "base/cancel_token.h"
#include "platform/files.h"
#include "reconstruction/splats/ply.h"

namespace torvane::reconstruction {

class SplatFile {
 public:
  // Holds at least one splat and all that the header promises; more bytes may follow.
  static Result<SplatFile> open(const Path& path);
  // Is exactly as long as the header says, and may be empty.
  static Result<SplatFile> open_exact(const Path& path);

  const GaussianPlyHeader& header() const { return header_; }
  uint64_t size() const { return status_.size; }
  uint64_t records_end() const { return records_end_; }

  // Fills the buffer with whole records.
  Result<> read_records(uint64_t first, std::span<char> records) const;
  Result<> read_at(uint64_t offset, std::span<char> bytes) const;

  // Reads all records, in blocks that begin at multiples of 64. `use` gets them on several threads
  // at once, `then` afterwards in their order, one after the other.
  using RecordStep = std::function<Result<>(uint64_t first, std::string_view records)>;
  Result<> stream_records(const CancelToken& cancel, const RecordStep& use,
                          const RecordStep& then = {}) const;

  // Fails when the path no longer leads to the file as it was opened.
  Result<> check_unchanged() const;

 private:
  SplatFile(Path path, platform::File file) : path_(std::move(path)), file_(std::move(file)) {}
  static Result<SplatFile> open(const Path& path, bool allow_empty);

  Path path_;
  platform::File file_;
  platform::FileStatus status_;
  GaussianPlyHeader header_;
  uint64_t records_end_ = 0;
};

}  // namespace torvane::reconstruction
