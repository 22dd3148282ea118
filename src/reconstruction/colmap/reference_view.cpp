#include "reconstruction/colmap/reference_view.h"

#include <numbers>
#include <unordered_map>

#include "base/log.h"
#include "json/file.h"
#include "json/record.h"
#include "media/pictures/image_projection.h"
#include "platform/files.h"
#include "reconstruction/colmap/camera_centres.h"
#include "reconstruction/colmap/lens.h"
#include "reconstruction/colmap/model_files.h"
#include "reconstruction/colmap/model_reader.h"
#include "reconstruction/colmap/panorama_manifest.h"

namespace torvane::reconstruction {

JSON_RECORD(ReferenceView, required("imageName", &ReferenceView::image_name),
            required("position", &ReferenceView::position),
            required("forward", &ReferenceView::forward), required("up", &ReferenceView::up),
            required("fov", &ReferenceView::fov),
            required("projectionOffset", &ReferenceView::projection_offset),
            required("projectionScaleX", &ReferenceView::projection_scale_x));

namespace {

std::unexpected<Error> invalid_camera_data() {
  return damaged("Invalid training reference camera data");
}

// The angle, in radians, that this many pixels span through the lens. None where the distortion
// can't be undone. What a lens does beside the radial one is too little to matter here.
std::optional<double> angle_of_view(double focal, double pixels, const Lens& lens) {
  const double distorted = pixels / (2 * focal);
  double r = distorted;
  for (int i = 0; i < 30; ++i) {
    const double factor = lens.radial_distortion(r), next = distorted / factor;
    if (!std::isfinite(factor) || std::abs(factor) < 1e-12 || !(next > 0) || !std::isfinite(next))
      return std::nullopt;
    const double change = std::abs(next - r);
    r = next;
    if (change < 1e-12) break;
  }
  if (!(std::abs(r * lens.radial_distortion(r) - distorted) <= std::max(distorted, 1.0) * 1e-6))
    return std::nullopt;
  return 2 * std::atan(r);
}

}  // namespace

std::array<double, 2> way_down(uint8_t orientation) {
  switch (orientation) {
    case 3:
    case 4:
      return {0, -1};
    case 5:
    case 6:
      return {1, 0};
    case 7:
    case 8:
      return {-1, 0};
    default:
      return {0, 1};
  }
}

std::optional<ReferenceView> view_from(const ColmapImage& image, const ColmapCameraRecord& camera,
                                       uint8_t orientation) {
  const CameraModelLayout& layout = camera.layout();
  if (!layout.perspective) return std::nullopt;
  const double fx = camera.params[0], fy = camera.params[layout.focal_count - 1];
  const double cx = camera.params[layout.focal_count], cy = camera.params[layout.focal_count + 1];
  const double width = camera.width, height = camera.height;
  const auto& [w, x, y, z] = image.rotation;
  const double length = std::hypot(std::hypot(w, x), std::hypot(y, z));
  if (!(fx > 0 && fy > 0 && length >= 1e-8 && std::isfinite(length))) return std::nullopt;

  const auto lens = Lens::of(camera);
  if (!lens) return std::nullopt;
  const auto horizontal = angle_of_view(fx, width, *lens);
  const auto vertical = angle_of_view(fy, height, *lens);
  if (!horizontal || !vertical) return std::nullopt;

  const Matrix3 to_camera = to_matrix(normalized({x, y, z, w}));
  const auto [down_x, down_y] = way_down(orientation);
  const bool lies = down_x != 0;  // the stored picture, on its side
  const double shown_height = lies ? width : height;
  const double off_x = (cx - width / 2) / shown_height, off_y = (cy - height / 2) / shown_height;
  const double scale_x = width / std::tan(*horizontal / 2) / (height / std::tan(*vertical / 2));
  ReferenceView view = {
      .image_name = image.name,
      .position = camera_centre(image),
      .forward = to_camera[2],
      .fov = (lies ? *horizontal : *vertical) * 180 / std::numbers::pi,
      .projection_offset = {down_y * off_x - down_x * off_y, down_x * off_x + down_y * off_y},
      .projection_scale_x = lies ? 1 / scale_x : scale_x};
  for (size_t axis = 0; axis < 3; ++axis)
    view.up[axis] -= down_x * to_camera[0][axis] + down_y * to_camera[1][axis];

  const auto sane = [](double value) { return std::abs(value) < 1e15; };
  if (!std::ranges::all_of(view.position, sane) ||
      !std::ranges::all_of(view.projection_offset, sane) || !(view.fov > 0 && view.fov < 180) ||
      !(view.projection_scale_x > 0) || !std::isfinite(view.projection_scale_x))
    return std::nullopt;
  return view;
}

namespace {

// `wanted` is the name of the photo; empty for the first that has a view.
Result<ReferenceView> read_reference_camera(const Path& dataset, std::string_view wanted) {
  const Path model = dataset / "sparse/0";
  std::unordered_map<uint32_t, ColmapCameraRecord> cameras;
  for (ColmapCameraRecord& camera : TRY(read_colmap_cameras(model)))
    cameras.emplace(camera.camera_id, std::move(camera));

  std::optional<ReferenceView> best;
  TRY(for_each_colmap_image(model, Observations::kSkip, [&](ColmapImage& image) -> Result<> {
    const auto camera = cameras.find(image.camera_id);
    if ((!wanted.empty() && image.name != wanted) || (best && image.name >= best->image_name) ||
        camera == cameras.end())
      return {};
    const auto file = resolve_contained_file(dataset / "images", image.name);
    if (!file) return {};
    const auto picture = media::read_image_projection_info(*file);
    const uint8_t orientation = picture ? picture->exif_orientation : 1;
    if (auto view = view_from(image, camera->second, orientation)) best = std::move(view);
    return {};
  }));
  if (!best) return invalid_camera_data();
  return *std::move(best);
}

Result<ReferenceView> read_panorama_reference(const Path& dataset) {
  const auto manifest = TRY(json::read_file<PanoramaManifest>(dataset / "manifest.json", 32 << 20));
  const PanoramaFace* face = reference_face(manifest);
  if (!face) return invalid_camera_data();
  return read_reference_camera(dataset, face->image_name);
}

Result<ReferenceView> read_project_reference(const Path& project) {
  const Path dataset = project / "work/brush/dataset", state_file = project / "state.json";
  if (!platform::is_file(state_file)) return read_reference_camera(dataset, "");
  const auto state = TRY(json::read_file<json::Value>(state_file, 16 << 20));
  const auto text_at = [&](std::string_view pointer) {
    const json::Value* value = state.at(pointer);
    return value ? value->string() : nullptr;
  };
  if (const std::string* name = text_at("/inputs/referenceImage"))
    return read_reference_camera(dataset, *name);
  const std::string* projection = text_at("/videoProjection");
  if (projection && *projection == "equirectangular")
    return read_panorama_reference(project / "work/panorama-training");
  return read_reference_camera(dataset, "");
}

}  // namespace

std::expected<ReferenceView, std::string_view> compute_reference_view(const Path& project,
                                                                      bool imported) {
  if (imported) return std::unexpected("imported");
  auto view = read_project_reference(project);
  if (view) return *std::move(view);
  log::debug("reconstruction::reference_view", "No reference view for {}: {}", shown(project),
             view.error().text());
  return std::unexpected("unavailable");
}

}  // namespace torvane::reconstruction
