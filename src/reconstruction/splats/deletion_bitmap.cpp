#include "reconstruction/splats/deletion_bitmap.h"

#include <bit>

#include "platform/files.h"
#include "platform/random.h"

namespace torvane::reconstruction {
namespace {

// The start of a file, little-endian and without gaps; the bitmap follows it.
struct [[gnu::packed]] Header {
  std::array<char, 8> magic{'K', 'E', 'S', 'M', 'A', 'S', 'K', '\0'};
  uint32_t version = 1;
  uint64_t revision = 0;
  uint64_t splat_count = 0;
  uint64_t deleted_count = 0;
  uint64_t bitmap_size = 0;

  bool operator==(const Header&) const = default;
};
static_assert(sizeof(Header) == 44);

// 64-bit FNV-1a.
uint64_t check_field(std::string_view bitmap) {
  uint64_t hash = 0xcbf29ce484222325;
  for (char byte : bitmap) hash = (hash ^ static_cast<uint8_t>(byte)) * 0x100000001b3;
  return hash;
}

std::string_view bytes_of(const auto& value) {
  return {reinterpret_cast<const char*>(&value), sizeof value};
}

// The failure's text follows the given words.
Result<> read_exactly(const platform::File& file, std::span<char> bytes, std::string_view words) {
  const auto count = file.read(bytes);
  if (!count) return fail(fmt::format("{}{}", words, count.error().detail()));
  if (*count < bytes.size()) return fail(fmt::format("{}failed to fill whole buffer", words));
  return {};
}

template <class T>
Result<T> read_value(const platform::File& file, std::string_view words) {
  T value;
  TRY(read_exactly(file, {reinterpret_cast<char*>(&value), sizeof value}, words));
  return value;
}

Path edits_folder(const Path& project) { return project / "edits"; }

}  // namespace

Result<uint64_t> validate_deletion_bitmap(std::string_view bitmap, uint64_t splat_count) {
  const uint64_t expected = deletion_bitmap_size(splat_count);
  if (bitmap.size() != expected)
    return fail(fmt::format("Gaussian 删除位图长度无效：期望 {} 字节，实际 {} 字节", expected,
                            bitmap.size()));
  if (splat_count % 8 != 0 && static_cast<uint8_t>(bitmap.back()) >> (splat_count % 8) != 0)
    return fail("Gaussian 删除位图包含越界数据");
  uint64_t deleted = 0;
  for (char byte : bitmap) deleted += std::popcount(static_cast<uint8_t>(byte));
  return deleted;
}

Path deletion_bitmap_path(const Path& project, uint64_t revision) {
  return edits_folder(project) / fmt::format("deleted-{}.mask", revision);
}

Result<std::string> read_deletion_bitmap(const Path& project, const GaussianEditing& editing) {
  const uint64_t splat_count = editing.source_splat_count;
  if (editing.revision == 0) {
    if (editing.deleted_count != 0) return fail("Gaussian 编辑状态缺少删除位图修订号");
    return std::string(deletion_bitmap_size(splat_count), '\0');
  }

  const Path path = deletion_bitmap_path(project, editing.revision);
  const auto file = platform::File::open(path);
  if (!file)
    return fail(
        fmt::format("无法读取 Gaussian 编辑位图 {}：{}", shown(path), file.error().detail()));
  const Header header = TRY(read_value<Header>(*file, "Gaussian 编辑位图 header 损坏："));
  if (header.magic != Header().magic) return fail("Gaussian 编辑位图标识无效");
  const uint64_t check = TRY(read_value<uint64_t>(*file, "Gaussian 编辑位图校验字段损坏："));
  const Header expected{.revision = editing.revision,
                        .splat_count = splat_count,
                        .deleted_count = editing.deleted_count,
                        .bitmap_size = deletion_bitmap_size(splat_count)};
  if (header != expected) return fail("Gaussian 编辑位图元数据不匹配");

  // Never more than the file can hold, whatever a damaged project expects.
  std::string bitmap(std::min(expected.bitmap_size, TRY(file->status()).size), '\0');
  TRY(read_exactly(*file, bitmap, "Gaussian 编辑位图内容损坏："));
  std::array<char, 1> more;
  if (TRY(file->read(more)) != 0) return fail("Gaussian 编辑位图包含多余数据");
  if (check_field(bitmap) != check ||
      TRY(validate_deletion_bitmap(bitmap, splat_count)) != header.deleted_count)
    return fail("Gaussian 编辑位图校验失败");
  return bitmap;
}

Result<Path> write_deletion_bitmap(const Path& project, uint64_t revision, uint64_t splat_count,
                                   std::string_view bitmap) {
  const uint64_t deleted_count = TRY(validate_deletion_bitmap(bitmap, splat_count));
  const Header header{.revision = revision,
                      .splat_count = splat_count,
                      .deleted_count = deleted_count,
                      .bitmap_size = bitmap.size()};
  TRY(platform::create_folders(edits_folder(project)));
  // A link would lead to files that aren't the project's, and older bitmaps are deleted there.
  if (!TRY(platform::link_status(edits_folder(project))).is_folder())
    return fail(Error::unsupported_path(edits_folder(project)));
  const Path path = deletion_bitmap_path(project, revision);
  const Path temporary =
      edits_folder(project) / fmt::format(".deleted-{}.mask.tmp", platform::random_uuid().text());

  const auto write = [&]() -> Result<> {
    platform::File file = TRY(platform::File::create_new(temporary));
    TRY(file.write(bytes_of(header)));
    TRY(file.write(bytes_of(check_field(bitmap))));
    TRY(file.write(bitmap));
    TRY(file.close());
    return platform::install(temporary, path);
  };
  if (Result<> written = write(); !written) {
    (void)platform::remove_file(temporary);
    return fail(std::move(written).error());
  }
  return path;
}

void prune_deletion_bitmaps(const Path& project, uint64_t kept_revision) {
  const Path kept = deletion_bitmap_path(project, kept_revision);
  for (const std::string& name :
       platform::list_folder(edits_folder(project)).value_or(std::vector<std::string>())) {
    const Path path = edits_folder(project) / name;
    if (path != kept && path.extension() == ".mask") (void)platform::remove_file(path);
  }
}

Result<> remove_deletion_bitmaps(const Path& project) {
  return platform::remove_tree(edits_folder(project));
}

}  // namespace torvane::reconstruction
