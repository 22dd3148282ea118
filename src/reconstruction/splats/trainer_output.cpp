#include "reconstruction/splats/trainer_output.h"

#include "base/numbers.h"
#include "base/text.h"
#include "platform/files.h"
#include "reconstruction/splats/ply.h"

namespace torvane::reconstruction {
namespace {

constexpr size_t kMaximumHeader = 256 << 10;

// What the header says of its vertex element.
struct Vertices {
  std::optional<uint64_t> count;
  std::set<std::string_view> properties;
  size_t stride = 0;  // bytes that a binary record has at least
};

size_t binary_size(std::string_view type) {
  constexpr std::pair<std::string_view, size_t> kSizes[] = {
      {"char", 1},  {"uchar", 1},   {"int8", 1},   {"uint8", 1},  {"short", 2}, {"ushort", 2},
      {"int16", 2}, {"uint16", 2},  {"int", 4},    {"uint", 4},   {"int32", 4}, {"uint32", 4},
      {"float", 4}, {"float32", 4}, {"double", 8}, {"float64", 8}};
  const auto found = std::ranges::find(kSizes, type, &std::pair<std::string_view, size_t>::first);
  return found == std::end(kSizes) ? 0 : found->second;
}

// Up to and with the line end_header.
Result<std::string> read_header(const Path& path, uint64_t file_size) {
  const platform::File file = TRY(platform::File::open(path));
  std::string start(std::min<uint64_t>(file_size, kMaximumHeader + 1), '\0');
  start.resize(TRY(file.read(start)));
  for (size_t end = 0; end < start.size();) {
    const size_t begin = end;
    end = std::min(start.find('\n', begin), start.size() - 1) + 1;
    if (end > kMaximumHeader) return damaged("PLY header 超过 256 KiB 安全限制");
    const std::string_view line(start.data() + begin, end - begin);
    if (line == "end_header\n" || line == "end_header\r\n" || line == "end_header") {
      start.resize(end);
      return start;
    }
  }
  return damaged("PLY 缺少 end_header");
}

Vertices read_vertices(const std::vector<std::string_view>& header) {
  Vertices vertices;
  bool in_vertex = false;
  for (std::string_view line : header) {
    const auto parts = words(line);
    if (parts.size() < 3) continue;
    if (parts[0] == "element") {
      const auto count = parse_number<uint64_t>(parts[2]);
      in_vertex = parts[1] == "vertex" && count && !vertices.count;
      if (in_vertex) vertices.count = count;
    } else if (parts[0] == "property") {
      if (parts.size() == 3) vertices.properties.insert(parts[2]);
      // A list has at least its own length.
      if (in_vertex) vertices.stride += binary_size(parts[1] == "list" ? parts[2] : parts[1]);
    }
  }
  return vertices;
}

std::optional<uint32_t> sh_degree(const std::set<std::string_view>& properties) {
  size_t count = 0;
  while (properties.contains(fmt::format("f_rest_{}", count))) ++count;
  if (size_t(std::ranges::count_if(
          properties, [](std::string_view name) { return name.starts_with("f_rest_"); })) != count)
    return std::nullopt;
  return sh_degree_of(count);
}

}  // namespace

Result<TrainerOutput> check_brush_output_ply(const Path& path) {
  const uint64_t file_size = TRY(platform::file_status(path)).size;
  if (file_size == 0) return damaged("Brush 输出的 PLY 为空");
  const std::string header = TRY(read_header(path, file_size));
  if (!is_utf8(header)) return damaged("PLY header 不是有效 UTF-8 文本");
  const auto header_lines = lines(header);
  if (trim(header_lines.front()) != "ply") return damaged("输出不是合法 PLY 文件");

  const Vertices vertices = read_vertices(header_lines);
  const uint64_t count = vertices.count.value_or(0);
  if (count == 0) return damaged("PLY 不包含 Gaussian 顶点");
  for (std::string_view name : {"x", "y", "z", "f_dc_0", "opacity", "scale_0", "rot_0"})
    if (!vertices.properties.contains(name))
      return damaged(fmt::format("PLY 缺少 Gaussian 属性：{}", name));

  const bool binary = std::ranges::any_of(
      header_lines, [](std::string_view line) { return line.starts_with("format binary_"); });
  const size_t least_record = binary ? std::max<size_t>(vertices.stride, 1) : 1;
  if ((file_size - header.size()) / least_record < count) return damaged("PLY 数据不完整");
  return TrainerOutput{
      .file_size = file_size, .splat_count = count, .sh_degree = sh_degree(vertices.properties)};
}

}  // namespace torvane::reconstruction
