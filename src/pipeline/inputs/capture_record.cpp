#include "pipeline/inputs/capture_record.h"

#include "base/threads.h"
#include "json/record.h"
#include "pipeline/inputs/input_identity.h"
#include "pipeline/inputs/input_paths.h"

namespace torvane::pipeline {

JSON_RECORD(CapturedFile, required("path", &CapturedFile::path),
            required("size", &CapturedFile::size),
            required("modifiedNanos", &CapturedFile::modified_nanos),
            required("sha256", &CapturedFile::sha256),
            optional("position", &CapturedFile::position));

JSON_RECORD(CaptureRecord, required("id", &CaptureRecord::id),
            required("files", &CaptureRecord::files));

namespace {

// As the folder tells them.
Result<CaptureRecord> list_files(const CaptureFiles& source) {
  CaptureRecord found;
  for (const Path& path : TRY(list_capture_files(source))) {
    const auto status = TRY_CONTEXT(platform::file_status(path), "path=" + shown(path));
    if (!status.is_regular()) return fail(Error::unsupported_path(path));
    found.files.push_back({.path = path,
                           .size = status.size,
                           .modified_nanos = status.modified.time_since_epoch().count()});
  }
  return found;
}

// One that is missing only has to be put back.
Result<> check_all_are_there(const CaptureRecord& record, const CaptureRecord& now) {
  const FilesByPath here = files_by_path(&now);
  for (const CapturedFile& file : record.files) {
    if (find_file(here, file.path)) continue;
    TRY_CONTEXT(platform::file_status(file.path), "path=" + shown(file.path));
    return input_changed_error(file.path);
  }
  return {};
}

Result<> read_files(const std::vector<CapturedFile*>& files, const platform::FileDigests& digests,
                    process::RunContext& run) {
  uint64_t total = 0, read = 0, told = 0;
  for (const CapturedFile* file : files) total += file->size;
  std::mutex reporting;
  const auto report = [&](size_t bytes) {
    const std::lock_guard lock(reporting);
    read += bytes;
    const uint64_t percent = std::min<uint64_t>(100 * read / std::max<uint64_t>(total, 1), 100);
    if (std::exchange(told, percent) == percent) return;
    run.report({.stage = PipelineStage::kCreated,
                .fraction = static_cast<float>(percent) / 100,
                .message = "正在读取素材文件"});
  };
  return parallel_for(files.size(), run.cancel, [&](size_t i) -> Result<> {
    files[i]->sha256 = TRY(digests.of(files[i]->path, run.cancel, report));
    return {};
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

Result<CaptureRecord> record_capture(const CaptureInput& capture,
                                     const platform::FileDigests& digests,
                                     process::RunContext& run) {
  CaptureRecord record = TRY(list_files(capture.source));
  record.id = capture.id;
  std::vector<CapturedFile*> files;
  for (CapturedFile& file : record.files) files.push_back(&file);
  TRY(read_files(files, digests, run));
  if (std::holds_alternative<VideoFile>(capture.source.value)) return record;
  for (CapturedFile& file : record.files) file.position = media::read_gps_metadata(file.path);
  return record;
}

Result<CaptureRecord> confirm_capture(const CaptureInput& capture, const CaptureRecord& record,
                                      const platform::FileDigests& digests,
                                      process::RunContext& run) {
  CaptureRecord now = TRY(list_files(capture.source));
  now.id = record.id;
  TRY(check_all_are_there(record, now));
  const FilesByPath known = files_by_path(&record);
  std::vector<CapturedFile*> unsure;
  for (CapturedFile& file : now.files) {
    const CapturedFile* then = find_file(known, file.path);
    if (!then || then->size != file.size) return input_changed_error(file.path);
    if (then->modified_nanos == file.modified_nanos) {
      digests.remember(TRY(platform::file_status(file.path)), then->sha256);
      file.sha256 = then->sha256;
    } else {
      unsure.push_back(&file);
    }
    file.position = then->position;
  }
  TRY(read_files(unsure, digests, run));
  for (const CapturedFile* file : unsure)
    if (file->sha256 != find_file(known, file->path)->sha256)
      return input_changed_error(file->path);
  return now;
}

bool has_visibly_changed(const CaptureFiles& capture, const CaptureRecord& record) {
  const auto now = list_files(capture);
  if (!now) return false;
  const FilesByPath known = files_by_path(&record);
  return std::ranges::any_of(now->files, [&](const CapturedFile& file) {
    const CapturedFile* then = find_file(known, file.path);
    return !then || then->size != file.size;
  });
}

}  // namespace torvane::pipeline
