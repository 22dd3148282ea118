#include "imports/model_files.h"

#include "base/sha256.h"
#include "base/text.h"
#include "json/file.h"
#include "platform/files.h"

namespace torvane::imports {
namespace {

// A model's has some thousand numbers. Other programs keep whole data sets under the same name.
constexpr uint64_t kLargestDocument = 4 << 20;

// Members in the order of their keys, so that the first unusable name is always the same.
void collect_references(const json::Value& value, std::vector<std::string>& references) {
  if (const std::string* text = value.string())
    if (lower_ascii(*text).ends_with(".webp")) references.push_back(*text);
  if (const json::Array* items = value.array())
    for (const json::Value& item : *items) collect_references(item, references);
  if (const json::Object* members = value.object()) {
    std::map<std::string_view, const json::Value*> sorted;
    for (const auto& [key, member] : *members) sorted[key] = &member;
    for (const auto& [key, member] : sorted) collect_references(*member, references);
  }
}

Result<Path> resolve_reference(const Path& root, const std::string& reference) {
  const Path path = reference;
  if (path.is_absolute() || std::ranges::find(path, Path("..")) != path.end())
    return fail("SOG 引用了导入目录外的文件：" + reference);
  const auto link = platform::link_status(root / path);
  if (link && link->kind == platform::FileKind::kLink)
    return fail("SOG 不允许通过符号链接读取关联文件：" + reference);
  const auto real = platform::real_path(root / path);
  if (!real) return fail("SOG 缺少关联文件：" + reference);
  if (!is_inside(*real, root) || !platform::is_file(*real))
    return fail("SOG 关联文件路径无效：" + reference);
  return *real;
}

std::optional<uint64_t> milliseconds(Time time) {
  const auto passed =
      std::chrono::floor<std::chrono::milliseconds>(time.time_since_epoch()).count();
  return passed < 0 ? std::nullopt : std::optional<uint64_t>(passed);
}

}  // namespace

Result<std::vector<Path>> collect_sog_files(const Path& main) {
  if (!equal_ignoring_case(main.extension().native(), ".json")) return std::vector{main};
  const Path document = TRY(platform::real_path(main));
  const Path root = document.parent_path();
  std::vector<std::string> references;
  collect_references(TRY(json::read_file<json::Value>(document, kLargestDocument)), references);
  std::vector<Path> files = {document};
  for (const std::string& reference : references) {
    Path file = TRY(resolve_reference(root, reference));
    if (std::ranges::find(files, file) == files.end()) files.push_back(std::move(file));
  }
  return files;
}

Result<reconstruction::SplatFile> open_plain_ply(const Path& file) {
  auto splats = TRY(reconstruction::SplatFile::open(file));
  if (splats.size() != splats.records_end())
    return fail(reconstruction::unsupported_ply_error("PLY data length mismatch"));
  return splats;
}

Result<project::ExternalFileFingerprint> fingerprint_model_files(std::vector<Path> files,
                                                                 const CancelToken& cancel) {
  std::ranges::sort(files);
  project::ExternalFileFingerprint fingerprint;
  Sha256 digest;
  for (const Path& file : files) {
    const auto status = TRY(platform::file_status(file));
    fingerprint.file_size += status.size;
    fingerprint.modified_ms = std::max(fingerprint.modified_ms, milliseconds(status.modified));
    if (files.size() > 1) digest.add(file.filename().native());
    TRY(digest.add_file(file, cancel));
  }
  fingerprint.sha256 = digest.hex();
  return fingerprint;
}

}  // namespace torvane::imports
