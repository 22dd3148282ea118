#include "trainer/dataset.h"

#include <algorithm>
#include <cmath>
#include <map>

#include "byte_reader.h"

namespace trainer {
namespace {

using Reader = kit::ByteReader;
using torvane::fail;
using torvane::shown;

// The renderer counts pixels in 16 bits.
constexpr uint32_t kMostEdge = 16384;

// Where the parameters of a COLMAP camera model go.
Result<Lens> take_lens(Reader& reader) {
  const auto model = reader.take<int32_t>();
  Lens lens;
  lens.width = int(std::min<uint64_t>(reader.take<uint64_t>(), 1 << 20));
  lens.height = int(std::min<uint64_t>(reader.take<uint64_t>(), 1 << 20));
  const bool one_focal_length = model == 0 || model == 2 || model == 3;
  lens.fx = reader.take<double>();
  lens.fy = one_focal_length ? lens.fx : reader.take<double>();
  lens.cx = reader.take<double>();
  lens.cy = reader.take<double>();
  auto& [k1, k2, k3, k4, k5, k6] = lens.radial;
  const auto take_into = [&](std::initializer_list<double*> values) {
    for (double* value : values) *value = reader.take<double>();
  };
  switch (model) {
    case 0:
    case 1:
      break;
    case 2:
      take_into({&k1});
      break;
    case 3:
      take_into({&k1, &k2});
      break;
    case 4:
      take_into({&k1, &k2, &lens.tangential[0], &lens.tangential[1]});
      break;
    case 6:
      take_into({&k1, &k2, &lens.tangential[0], &lens.tangential[1], &k3, &k4, &k5, &k6});
      break;
    default:
      return fail(fmt::format("camera model {} is not supported", model));
  }
  const bool plausible = lens.width > 0 && lens.height > 0 && lens.fx > 0 && lens.fy > 0 &&
                         std::isfinite(lens.fx + lens.fy + lens.cx + lens.cy);
  if (!plausible) return fail("a camera has no size or no focal length");
  return lens;
}

Result<std::map<uint32_t, Lens>> read_lenses(const Path& path) {
  Reader reader = TRY(Reader::open(path));
  std::map<uint32_t, Lens> lenses;
  for (uint64_t left = reader.take_count(48); left > 0; --left) {
    const auto id = reader.take<uint32_t>();
    lenses[id] = TRY(take_lens(reader));
  }
  if (!reader.good()) return fail(shown(path) + ": unexpected end of file");
  return lenses;
}

Result<> set_pose(Camera& camera, std::array<double, 4> q, const std::array<double, 3>& t) {
  const double length = std::hypot(std::hypot(q[0], q[1]), std::hypot(q[2], q[3]));
  if (!(length > 1e-6) || !std::isfinite(length + t[0] + t[1] + t[2])) {
    return fail("an image has no valid pose");
  }
  for (double& value : q) value /= length;
  const auto [w, x, y, z] = q;
  const double r[9] = {1 - 2 * (y * y + z * z), 2 * (x * y - w * z),     2 * (x * z + w * y),
                       2 * (x * y + w * z),     1 - 2 * (x * x + z * z), 2 * (y * z - w * x),
                       2 * (x * z - w * y),     2 * (y * z + w * x),     1 - 2 * (x * x + y * y)};
  std::ranges::copy(r, camera.rotation.begin());
  for (size_t i = 0; i < 3; ++i) {
    camera.translation[i] = float(t[i]);
    camera.position[i] = float(-(r[i] * t[0] + r[3 + i] * t[1] + r[6 + i] * t[2]));
  }
  return {};
}

// masks/a/b.jpg.png or masks/a/b.png for images/a/b.jpg.
Path find_mask(const Path& folder, const std::string& name) {
  for (Path mask :
       {folder / "masks" / (name + ".png"), (folder / "masks" / name).replace_extension(".png")}) {
    std::error_code error;
    if (std::filesystem::is_regular_file(mask, error)) return mask;
  }
  return {};
}

Result<std::vector<View>> read_views(const Path& folder, const Path& model) {
  const auto lenses = TRY(read_lenses(model / "cameras.bin"));
  Reader reader = TRY(Reader::open(model / "images.bin"));
  std::vector<View> views;
  for (uint64_t left = reader.take_count(73); left > 0; --left) {
    View view;
    reader.take<uint32_t>();  // id
    const auto rotation = reader.take<std::array<double, 4>>();
    const auto translation = reader.take<std::array<double, 3>>();
    const auto lens = lenses.find(reader.take<uint32_t>());
    view.name = reader.take_text();
    reader.skip(reader.take_count(24) * 24);  // its features
    if (!reader.good()) return fail(shown(model / "images.bin") + ": unexpected end of file");
    if (lens == lenses.end()) return fail(view.name + ": its camera is missing");
    if (!torvane::is_plain_relative(view.name)) return fail(view.name + ": not a file name");
    view.lens = lens->second;
    view.camera = {view.lens.width,     view.lens.height,    float(view.lens.fx),
                   float(view.lens.fy), float(view.lens.cx), float(view.lens.cy)};
    TRY(set_pose(view.camera, rotation, translation));
    view.photo = folder / "images" / view.name;
    view.mask = find_mask(folder, view.name);
    std::error_code error;
    if (!std::filesystem::is_regular_file(view.photo, error)) {
      return fail(shown(view.photo) + ": no such file");
    }
    views.push_back(std::move(view));
  }
  if (!reader.good()) return fail(shown(model / "images.bin") + ": unexpected end of file");
  std::ranges::sort(views, {}, &View::name);
  return views;
}

Result<std::vector<Point>> read_points(const Path& path) {
  Reader reader = TRY(Reader::open(path));
  std::vector<Point> points;
  for (uint64_t left = reader.take_count(51); left > 0; --left) {
    reader.take<uint64_t>();  // id
    const auto position = reader.take<std::array<double, 3>>();
    const auto color = reader.take<std::array<uint8_t, 3>>();
    reader.take<double>();                  // error
    reader.skip(reader.take_count(8) * 8);  // track
    Point point;
    for (size_t i = 0; i < 3; ++i) {
      point.position[i] = float(position[i]);
      point.color[i] = float(color[i]) / 255;
    }
    if (std::isfinite(point.position[0] + point.position[1] + point.position[2])) {
      points.push_back(point);
    }
  }
  if (!reader.good()) return fail(shown(path) + ": unexpected end of file");
  return points;
}

}  // namespace

Result<Dataset> read_dataset(const Path& folder) {
  const Path model = folder / "sparse" / "0";
  Dataset dataset;
  dataset.views = TRY(read_views(folder, model));
  if (dataset.views.empty()) return fail("the model holds no images");
  dataset.points = TRY(read_points(model / "points3D.bin"));
  std::error_code error;
  if (std::filesystem::exists(folder / "init.ply", error)) {
    dataset.initial_model = folder / "init.ply";
  }
  return dataset;
}

Camera training_camera(const View& view, uint32_t max_edge) {
  const auto& [width, height] = std::pair(view.camera.width, view.camera.height);
  const double edge = std::min(max_edge, kMostEdge);
  const double scale = std::min(1.0, edge / std::max(width, height));
  return view.camera.resized(std::max(1, int(std::lround(width * scale))),
                             std::max(1, int(std::lround(height * scale))));
}

Result<Picture> read_picture(const View& view, const Camera& camera, Alpha alpha_of_photos) {
  const auto read = [&](const Path& path) -> Result<Pixels> {
    auto pixels = kit::read_pixels(path, {camera.width, camera.height});
    if (!pixels) return fail(shown(path) + ": " + pixels.error().detail());
    return pixels;
  };
  Pixels photo = TRY(read(view.photo));
  std::optional<Pixels> mask;
  if (!view.mask.empty()) mask = TRY(read(view.mask));
  return straighten(std::move(photo), mask ? &*mask : nullptr, view.lens, camera, alpha_of_photos);
}

}  // namespace trainer
