#include "pipeline/inputs/capture_record.h"

#include <set>

#include "base/threads.h"
#include "json/record.h"
#include "pipeline/inputs/input_identity.h"
#include "pipeline/inputs/input_paths.h"
#include "process/reading_progress.h"

namespace torvane::pipeline {

JSON_RECORD(CapturedFile, required("path", &CapturedFile::path),
            required("size", &CapturedFile::size),
            required("modifiedNanos", &CapturedFile::modified_nanos),
            required("sha256", &CapturedFile::sha256),
            optional("position", &CapturedFile::position));

JSON_RECORD(CaptureRecord, required("id", &CaptureRecord::id),
            required("files", &CaptureRecord::files));

namespace {

struct FileNow {
  Path path;
  platform::FileStatus status;

  __int128 modified_nanos() const { return status.modified.time_since_epoch().count(); }
};

Result<std::vector<FileNow>> list_files(const CaptureFiles& source) {
  std::vector<FileNow> found;
  for (const Path& path : TRY(list_capture_files(source))) {
    const auto status = TRY(platform::file_status(path));
    if (!status.is_regular()) return fail(Error::unsupported_path(path));
    found.push_back({path, status});
  }
  return found;
}

// One that is missing only has to be put back.
Result<> check_all_are_there(const CaptureRecord& record, const std::vector<FileNow>& now) {
  std::set<std::string_view> here;
  for (const FileNow& file : now) here.insert(file.path.native());
  for (const CapturedFile& file : record.files) {
    if (here.contains(file.path.native())) continue;
    TRY(platform::file_status(file.path));
    return input_changed_error(file.path);
  }
  return {};
}

struct UnsureFile {
  const FileNow* now;
  CapturedFile* known;
};

// A file that is being written to while it is read holds neither the one nor the other.
Result<> read_file(const UnsureFile& file, bool is_video, const platform::FileDigests& digests,
                   const CancelToken& cancel, const std::function<void(size_t)>& was_read) {
  const auto& [now, known] = file;
  std::string sha256 = TRY(digests.of(now->path, cancel, was_read));
  const auto after = TRY(platform::file_status(now->path));
  if (!after.is_unchanged_since(now->status)) return input_changed_error(now->path);
  if (known->sha256.empty()) {
    if (!is_video) known->position = media::read_gps_metadata(now->path);
    known->sha256 = std::move(sha256);
  } else if (known->sha256 != sha256) {
    return input_changed_error(now->path);
  }
  known->modified_nanos = now->modified_nanos();
  return {};
}

Result<> read_files(const std::vector<UnsureFile>& files, bool is_video,
                    const platform::FileDigests& digests, process::RunContext& run) {
  uint64_t bytes = 0;
  for (const UnsureFile& file : files) bytes += file.now->status.size;
  process::ReadingProgress was_read(run, "正在读取素材文件", bytes);
  return parallel_for(files.size(), run.cancel, [&](size_t i) {
    return read_file(files[i], is_video, digests, run.cancel, std::ref(was_read));
  });
}

}  // namespace

const CaptureRecord* find_record(const std::vector<CaptureRecord>& records, std::string_view id) {
  const auto found = std::ranges::find(records, id, &CaptureRecord::id);
  return found == records.end() ? nullptr : &*found;
}

FilesByPath files_by_path(const CaptureRecord* record) {
  FilesByPath files;
  if (!record) return files;
  for (const CapturedFile& file : record->files) files[file.path.native()] = &file;
  return files;
}

const CapturedFile* find_file(const FilesByPath& files, const Path& path) {
  const auto found = files.find(path.native());
  return found == files.end() ? nullptr : found->second;
}

Result<CaptureRecord> list_capture(const CaptureInput& capture) {
  CaptureRecord record{.id = capture.id};
  for (const FileNow& file : TRY(list_files(capture.source)))
    record.files.push_back(
        {.path = file.path, .size = file.status.size, .modified_nanos = file.modified_nanos()});
  return record;
}

Result<> confirm_capture(const CaptureInput& capture, CaptureRecord& record,
                         const platform::FileDigests& digests, process::RunContext& run) {
  const std::vector<FileNow> files = TRY(list_files(capture.source));
  TRY(check_all_are_there(record, files));
  std::unordered_map<std::string_view, CapturedFile*> known;
  for (CapturedFile& file : record.files) known[file.path.native()] = &file;
  std::vector<UnsureFile> unsure;
  for (const FileNow& now : files) {
    const auto then = known.find(now.path.native());
    if (then == known.end() || then->second->size != now.status.size)
      return input_changed_error(now.path);
    const CapturedFile& file = *then->second;
    if (!file.sha256.empty() && file.modified_nanos == now.modified_nanos()) {
      digests.remember(now.status, file.sha256);
    } else {
      unsure.push_back({&now, then->second});
    }
  }
  return read_files(unsure, std::holds_alternative<VideoFile>(capture.source.value), digests, run);
}

bool has_visibly_changed(const CaptureFiles& capture, const CaptureRecord& record) {
  const auto now = list_files(capture);
  if (!now) return false;
  const FilesByPath known = files_by_path(&record);
  return std::ranges::any_of(*now, [&](const FileNow& file) {
    const CapturedFile* then = find_file(known, file.path);
    return !then || then->size != file.status.size;
  });
}

}  // namespace torvane::pipeline
