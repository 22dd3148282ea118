#include "trainer/model_files.h"

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <cstring>
#include <fstream>
#include <map>

#include "base/numbers.h"
#include "base/text.h"
#include "trainer/workers.h"

namespace trainer {
namespace {

using torvane::Error;
using torvane::fail;
using torvane::shown;

constexpr float kColorBasis = 0.28209479f;

// The properties of a file and where their values stand in a splat. The file lists the higher
// harmonics by channel, we by coefficient.
struct Property {
  std::string name;
  size_t place;
};
std::vector<Property> properties(int degree) {
  constexpr size_t kMean = offsetof(Splat, mean) / 4, kRotation = offsetof(Splat, rotation) / 4,
                   kScale = offsetof(Splat, scale) / 4, kOpacity = offsetof(Splat, opacity) / 4,
                   kSh = offsetof(Splat, sh) / 4;
  std::vector<Property> list = {{"x", kMean}, {"y", kMean + 1}, {"z", kMean + 2}};
  for (size_t c = 0; c < 3; ++c) list.push_back({fmt::format("f_dc_{}", c), kSh + c});
  const size_t rest = size_t(coefficients(degree)) - 1;
  for (size_t i = 0; i < 3 * rest; ++i) {
    list.push_back({fmt::format("f_rest_{}", i), kSh + 3 * (i % rest + 1) + i / rest});
  }
  list.push_back({"opacity", kOpacity});
  for (size_t i = 0; i < 3; ++i) list.push_back({fmt::format("scale_{}", i), kScale + i});
  for (size_t i = 0; i < 4; ++i) list.push_back({fmt::format("rot_{}", i), kRotation + i});
  return list;
}

struct Header {
  uint64_t count = 0;
  std::map<std::string, size_t, std::less<>> places;
};

Result<Header> read_header(std::istream& file) {
  Header header;
  bool binary = false, in_vertex = false;
  std::string line;
  while (std::getline(file, line) && file.tellg() < 1 << 20) {
    const std::string_view text = torvane::trim(line);
    if (text == "end_header") {
      if (!binary || header.places.empty()) break;
      return header;
    }
    if (text == "format binary_little_endian 1.0") binary = true;
    const auto words = torvane::split(text, ' ');
    if (words[0] == "element" && words.size() == 3) {
      in_vertex = words[1] == "vertex";
      const auto count = torvane::parse_number<uint64_t>(words[2]);
      if (!count || (!in_vertex && *count > 0)) break;
      if (in_vertex) header.count = *count;
    } else if (words[0] == "property" && in_vertex) {
      if (words.size() != 3 || (words[1] != "float" && words[1] != "float32")) break;
      header.places.emplace(words[2], header.places.size());
    }
  }
  return fail("not a binary Gaussian PLY file");
}

int degree_of(const Header& header) {
  int degree = 0;
  while (degree < kMaxDegree &&
         header.places.contains(fmt::format("f_rest_{}", 3 * coefficients(degree + 1) - 4))) {
    ++degree;
  }
  return degree;
}

// Points in an order that is a search tree: the middle one parts the others along one axis.
class Neighbours {
 public:
  explicit Neighbours(std::span<const Point> points) : points_(points.begin(), points.end()) {
    arrange(0, points_.size(), 0);
  }
  std::span<const Point> points() const { return points_; }

  // The root mean square distance to the three nearest.
  float gap(const Point& point) const {
    std::array<float, 4> nearest;  // squares; the first is the point itself
    nearest.fill(1e30f);
    search(0, points_.size(), 0, point, nearest);
    float total = 0, count = 0;
    for (size_t i = 1; i < 4; ++i) {
      if (nearest[i] < 1e30f) total += nearest[i], ++count;
    }
    return count > 0 ? std::sqrt(total / count) : 1;
  }

 private:
  void arrange(size_t begin, size_t end, int axis) {
    if (end - begin < 2) return;
    const size_t middle = (begin + end) / 2;
    std::nth_element(
        points_.begin() + long(begin), points_.begin() + long(middle), points_.begin() + long(end),
        [=](const Point& a, const Point& b) { return a.position[axis] < b.position[axis]; });
    arrange(begin, middle, (axis + 1) % 3);
    arrange(middle + 1, end, (axis + 1) % 3);
  }
  void search(size_t begin, size_t end, int axis, const Point& point,
              std::array<float, 4>& nearest) const {
    if (begin == end) return;
    const size_t middle = (begin + end) / 2;
    const float* at = points_[middle].position;
    float square = 0;
    for (int i = 0; i < 3; ++i) square += (at[i] - point.position[i]) * (at[i] - point.position[i]);
    if (square < nearest[3]) {
      nearest[3] = square;
      std::ranges::sort(nearest);
    }
    const float side = point.position[axis] - at[axis];
    const std::pair before(begin, middle), after(middle + 1, end);
    const auto& [near, far] = side < 0 ? std::pair(before, after) : std::pair(after, before);
    search(near.first, near.second, (axis + 1) % 3, point, nearest);
    if (side * side < nearest[3]) search(far.first, far.second, (axis + 1) % 3, point, nearest);
  }

  std::vector<Point> points_;
};

}  // namespace

Result<StoredModel> read_model(const Path& path) {
  std::ifstream file(path, std::ios::binary);
  if (!file) return fail(shown(path) + ": cannot read the file");
  const auto header = read_header(file);
  if (!header) return fail(shown(path) + ": " + header.error().detail());

  StoredModel model{.trained = true};
  model.degree = degree_of(*header);
  std::vector<std::pair<size_t, size_t>> moves;  // from the record to the splat
  for (const auto& [name, place] : properties(model.degree)) {
    const auto found = header->places.find(name);
    if (found == header->places.end()) return fail(shown(path) + ": no property " + name);
    moves.emplace_back(found->second, place);
  }
  std::vector<float> record(header->places.size());
  for (uint64_t i = 0; i < header->count; ++i) {
    if (!file.read(reinterpret_cast<char*>(record.data()), long(record.size() * 4))) {
      return fail(shown(path) + ": unexpected end of file");
    }
    Splat splat{};
    for (const auto& [from, to] : moves) values(splat)[to] = record[from];
    if (is_sound(splat)) model.splats.push_back(splat);
  }
  return model;
}

Result<> write_model(const Path& path, std::span<const Splat> splats, int degree) {
  const auto list = properties(degree);
  const auto count = size_t(std::ranges::count_if(splats, is_sound));
  if (count == 0) return fail("no splats are left");
  std::string text =
      fmt::format("ply\nformat binary_little_endian 1.0\nelement vertex {}\n", count);
  for (const Property& property : list) text += "property float " + property.name + "\n";
  text += "end_header\n";

  const Path unfinished = path.native() + ".part";
  std::FILE* file = std::fopen(unfinished.c_str(), "wb");
  if (!file) return fail(Error::io(errno));
  bool good = std::fwrite(text.data(), text.size(), 1, file) == 1;
  std::vector<float> record(list.size());
  for (const Splat& splat : splats) {
    if (!good) break;
    if (!is_sound(splat)) continue;
    for (size_t i = 0; i < list.size(); ++i) record[i] = values(splat)[list[i].place];
    good = std::fwrite(record.data(), record.size() * 4, 1, file) == 1;
  }
  int error = errno;
  if (std::fclose(file) != 0 && good) good = false, error = errno;
  if (good && std::rename(unfinished.c_str(), path.c_str()) != 0) good = false, error = errno;
  if (good) return {};
  std::remove(unfinished.c_str());
  return fail(Error::io(error));
}

Model model_from_points(std::span<const Point> points) {
  const Neighbours neighbours(points);
  Model model(points.size());
  in_parallel(points.size(), [&](size_t i) {
    const Point& point = neighbours.points()[i];
    Splat& splat = model[i];
    splat = {.rotation = {1}, .opacity = 1};
    const float scale = std::log(std::max(0.5f * neighbours.gap(point), 1e-7f));
    for (int c = 0; c < 3; ++c) {
      splat.mean[c] = point.position[c];
      splat.scale[c] = scale;
      splat.sh[c] = (point.color[c] - 0.5f) / kColorBasis;
    }
  });
  return model;
}

}  // namespace trainer
