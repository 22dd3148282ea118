#include "reconstruction/splats/ply.h"

#include "base/numbers.h"
#include "base/text.h"

namespace torvane::reconstruction {
namespace {

constexpr std::string_view kRequired[] = {"x",      "y",       "z",       "f_dc_0",  "f_dc_1",
                                          "f_dc_2", "opacity", "scale_0", "scale_1", "scale_2",
                                          "rot_0",  "rot_1",   "rot_2",   "rot_3"};

constexpr std::string_view kFormat = "format binary_little_endian 1.0";

std::string in_ascii(std::string_view line) {
  std::string written;
  for (const char c : line) {
    const bool continues = (c & 0xC0) == 0x80;  // a sign that was replaced already
    if (!continues) written += c >= ' ' && c <= '~' ? c : c == '\t' ? ' ' : '?';
  }
  return written;
}

std::unexpected<Error> refuse(std::string_view message) {
  return fail(unsupported_ply_error(message));
}

class Parser {
 public:
  explicit Parser(std::string_view start) : start_(start) {}

  Result<GaussianPlyHeader> parse(bool allow_empty_vertices) {
    for (size_t end = 0; end < start_.size();) {
      const size_t begin = end;
      end = std::min(start_.find('\n', begin), start_.size() - 1) + 1;
      if (end > kMaximumPlyHeader) return refuse("PLY header 超过 1 MB");
      const std::string_view line = trim(start_.substr(begin, end - begin));
      if (begin == 0) {
        if (line != "ply") return refuse("缺少 ply 文件标识");
      } else if (line == "end_header") {
        header_.text = start_.substr(0, end);
        TRY(check(allow_empty_vertices));
        return std::move(header_);
      } else {
        TRY(read(line));
      }
    }
    return refuse("PLY header 未完整结束");
  }

 private:
  Result<> read(std::string_view line) {
    if (line == kFormat) {
      format_seen_ = true;
    } else if (line.starts_with("element ")) {
      return read_element(words(line));
    } else if (line.starts_with("property ") && in_vertex_) {
      return read_property(words(line));
    }
    return {};
  }

  Result<> read_element(const std::vector<std::string_view>& parts) {
    const auto count = parts.size() < 3 ? std::nullopt : parse_number<uint64_t>(parts[2]);
    if (!count) return refuse("element 数量无效");
    in_vertex_ = parts[1] == "vertex";
    if (!in_vertex_) {
      if (*count != 0) return refuse("仅支持 vertex 数据元素");
      return {};
    }
    if (vertex_seen_) return refuse("vertex 包含重复声明");
    vertex_seen_ = true;
    header_.vertex_count = *count;
    return {};
  }

  Result<> read_property(const std::vector<std::string_view>& parts) {
    if (parts.size() != 3 || (parts[1] != "float" && parts[1] != "float32"))
      return refuse("vertex 只支持标量 float32 属性");
    if (!header_.property_offsets.emplace(parts[2], header_.stride).second)
      return refuse("vertex 包含重复属性");
    header_.stride += sizeof(float);
    return {};
  }

  Result<> check(bool allow_empty_vertices) {
    const auto& properties = header_.property_offsets;
    if (!format_seen_ || !vertex_seen_ || properties.empty() ||
        (header_.vertex_count == 0 && !allow_empty_vertices))
      return refuse("格式、vertex 数量或属性布局无效");
    for (std::string_view name : kRequired)
      if (!properties.contains(name)) return refuse(fmt::format("缺少 {} 属性", name));

    size_t& count = header_.f_rest_count;
    while (properties.contains(fmt::format("f_rest_{}", count))) ++count;
    if (!sh_degree_of(count)) return refuse("f_rest 属性必须完整对应 SH degree 0–3");
    constexpr std::string_view kPrefix = "f_rest_";
    for (auto i = properties.lower_bound(kPrefix);
         i != properties.end() && i->first.starts_with(kPrefix); ++i) {
      const auto number = parse_number<uint64_t>(std::string_view(i->first).substr(kPrefix.size()));
      if (number && *number >= count) return refuse("f_rest 属性编号不连续");
    }
    return {};
  }

  const std::string_view start_;
  GaussianPlyHeader header_;
  bool format_seen_ = false, vertex_seen_ = false, in_vertex_ = false;
};

}  // namespace

std::optional<uint32_t> sh_degree_of(size_t f_rest_count) {
  constexpr size_t kCounts[] = {0, 9, 24, 45};
  const auto degree = std::ranges::find(kCounts, f_rest_count);
  if (degree == std::end(kCounts)) return std::nullopt;
  return degree - kCounts;
}

std::string GaussianPlyHeader::with_vertex_count(uint64_t count) const {
  std::string written;
  bool in_vertex = false;
  for (const std::string_view read : split(text, '\n')) {
    const std::string_view line = trim(read);
    if (line.starts_with("element ")) {
      in_vertex = words(line)[1] == "vertex";
      if (in_vertex) written += fmt::format("element vertex {}\n", count);
    } else if (line.starts_with("property ")) {
      const std::string_view name = words(line).back();
      if (in_vertex && property_offsets.contains(name))
        written += fmt::format("property float {}\n", name);
    } else if (line == "ply" || line == kFormat || line == "end_header" ||
               line.starts_with("comment") || line.starts_with("obj_info")) {
      written += in_ascii(line) + '\n';
    }
  }
  return written;
}

Result<GaussianPlyHeader> parse_gaussian_ply_header(std::string_view start,
                                                    bool allow_empty_vertices) {
  return Parser(start).parse(allow_empty_vertices);
}

Error unsupported_ply_error(std::string_view message) {
  return Error::damaged(
      fmt::format("第一阶段仅支持 Torvane/Brush binary_little_endian Gaussian PLY：{}", message));
}

}  // namespace torvane::reconstruction
