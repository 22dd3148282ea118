#include "pipeline/older_versions/saved_dataset.h"

#include <cmath>

#include "base/sha256.h"
#include "json/file.h"
#include "media/pictures/cube_faces.h"
#include "pipeline/artifacts/training_dataset.h"
#include "pipeline/reshoot/frozen_frame.h"
#include "pipeline/state/state_file.h"
#include "reconstruction/colmap/model_files.h"
#include "reconstruction/colmap/panorama_manifest.h"
#include "reconstruction/colmap/validated_model.h"
#include "reconstruction/colmap/validation_error.h"
#include "reconstruction/rotation.h"

namespace torvane::pipeline {
namespace {

using reconstruction::ColmapImage;
using reconstruction::ColmapSparseModel;
using reconstruction::PanoramaFace;
using reconstruction::Point;
using reconstruction::Quaternion;
using reconstruction::rotate_by_quaternion;
using reconstruction::to_matrix;

Quaternion rotation_of(const ColmapImage& image) {
  const auto& [w, x, y, z] = image.rotation;
  return {x, y, z, w};
}

// For numbers above 1 the tolerance is a share of them.
bool is_close(const Point& point, const Point& expected, double tolerance) {
  for (size_t i = 0; i < point.size(); ++i)
    if (!(std::abs(point[i] - expected[i]) <= (std::abs(expected[i]) + 1) * tolerance))
      return false;
  return true;
}

bool is_face_of(const ColmapImage& image, const ColmapImage& panorama, std::string_view name) {
  const auto face = std::ranges::find(media::kCubeFaces, name, &media::CubeFace::name);
  if (face == media::kCubeFaces.end()) return false;
  const auto& [w, x, y, z] = face->rotation;
  const Quaternion turn = {x, y, z, w};
  const auto expected = to_matrix(reconstruction::multiply(turn, rotation_of(panorama)));
  const auto found = to_matrix(rotation_of(image));
  for (size_t row = 0; row < 3; ++row)
    for (size_t column = 0; column < 3; ++column)
      if (!(std::abs(found[row][column] - expected[row][column]) <= 1e-7)) return false;
  return is_close(image.translation, rotate_by_quaternion(turn, panorama.translation), 1e-7);
}

class Comparison {
 public:
  Comparison(const ColmapSparseModel& source, const std::vector<PanoramaFace>& faces) {
    for (const ColmapImage& image : source.images) images_.emplace(image.name, &image);
    for (const auto& point : source.points) points_.emplace(point.point3d_id, &point.position);
    for (const PanoramaFace& face : faces) faces_.emplace(face.image_name, &face);
  }

  // No picture may come twice.
  bool has_its_place(const ColmapImage& image) {
    if (!seen_.insert(image.name).second) return false;
    if (const ColmapImage* source = find(images_, image.name))
      return has_same_pose(*source, image, 1e-8, 1e-7);
    const PanoramaFace* face = find(faces_, image.name);
    const ColmapImage* panorama = face ? find(images_, face->erp_name) : nullptr;
    return panorama && is_face_of(image, *panorama, face->face);
  }
  bool all_pictures_are_there() const {
    std::set<std::string_view> covered(seen_.begin(), seen_.end());
    for (const auto& [name, face] : faces_) covered.insert(face->erp_name);
    return std::ranges::all_of(images_,
                               [&](const auto& image) { return covered.contains(image.first); });
  }
  bool knows(const reconstruction::ColmapPoint3D& point) const {
    const Point* position = find(points_, point.point3d_id);
    return position && is_close(point.position, *position, 1e-8);
  }

 private:
  template <class Key, class Value>
  static const Value* find(const std::map<Key, const Value*>& all, const Key& key) {
    const auto found = all.find(key);
    return found == all.end() ? nullptr : found->second;
  }

  std::map<std::string, const ColmapImage*> images_;
  std::map<uint64_t, const Point*> points_;
  std::map<std::string, const PanoramaFace*> faces_;
  std::set<std::string> seen_;
};

bool has_panoramas(const ColmapSparseModel& model) {
  return std::ranges::any_of(model.cameras,
                             [](const auto& camera) { return camera.is_equirectangular(); });
}

}  // namespace

Result<std::string> identify_saved_dataset(const Path& dataset, const Path& sparse_model,
                                           const CancelToken& cancel) {
  const auto model = TRY(load_dataset_model(dataset, cancel));
  const auto source = TRY(reconstruction::load_validated_sparse_model(sparse_model));
  reconstruction::PanoramaManifest manifest;
  if (has_panoramas(source))
    manifest = TRY(json::read_file<reconstruction::PanoramaManifest>(dataset / "manifest.json"));

  Sha256 identity;
  identity.add("saved-legacy-training-pixels-v1");
  for (const Path& folder : {sparse_model, dataset / "sparse/0"})
    for (const Path& file : TRY(reconstruction::locate_colmap_model_files(folder)))
      identity.add(TRY(sha256_file(file, cancel)));

  Comparison comparison(source, manifest.faces);
  for (const ColmapImage& image : model.images) {
    if (!comparison.has_its_place(image)) return reconstruction::artifact_unavailable_error();
    identity.add(image.name);
    identity.add(TRY(sha256_file(
        TRY(reconstruction::resolve_contained_file(dataset / "images", image.name)), cancel)));
  }
  const auto is_known = [&](const auto& point) { return comparison.knows(point); };
  if (model.images.empty() || !comparison.all_pictures_are_there() ||
      !std::ranges::all_of(model.points, is_known))
    return reconstruction::artifact_unavailable_error();
  return identity.hex();
}

}  // namespace torvane::pipeline
