// What is known of a capture's files from the moment on when it was taken in. Later steps ask this
// in place of the files, which may have got other dates by then or be away with their memory card.
#pragma once

#include <unordered_map>

#include "media/photos/gps_fix.h"
#include "pipeline/inputs/generation_inputs.h"
#include "platform/file_digest.h"
#include "process/run_context.h"

namespace torvane::pipeline {

struct CapturedFile {
  Path path;
  uint64_t size = 0;
  __int128 modified_nanos = 0;            // since 1970; spares reading the file again
  std::string sha256;                     // empty until it was read
  std::optional<media::GpsFix> position;  // of a photo that knows where it was taken

  bool operator==(const CapturedFile&) const = default;
  static const json::Type& json();
};

struct CaptureRecord {
  std::string id;  // of the capture, as the request names it
  std::vector<CapturedFile> files;

  bool operator==(const CaptureRecord&) const = default;
  static const json::Type& json();
};

// Null where there is none: the project was begun without, or the capture never read.
const CaptureRecord* find_record(const std::vector<CaptureRecord>& records, std::string_view id);

using FilesByPath = std::unordered_map<std::string_view, const CapturedFile*>;
FilesByPath files_by_path(const CaptureRecord* record);  // none without a record
const CapturedFile* find_file(const FilesByPath& files, const Path& path);

// What the folder tells, before anything is read.
Result<CaptureRecord> list_capture(const CaptureInput& capture);

// Sees to it that the files still hold the same: copies get new dates, and those on a memory card
// move with the time zone. Only such files are read, and those that never were. The record takes
// over at once what was found out, so that a run that is stopped here has less to do the next time.
// Fails as "INPUT_CHANGED" about a file that was added or holds something else, and as not found
// about one that is missing.
Result<> confirm_capture(const CaptureInput& capture, CaptureRecord& record,
                         const platform::FileDigests& digests, process::RunContext& run);

// As far as it can be told without reading: some files are larger or smaller, or are new.
bool has_visibly_changed(const CaptureFiles& capture, const CaptureRecord& record);

}  // namespace torvane::pipeline
