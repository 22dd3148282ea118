#include "reconstruction/colmap/validated_model.h"

#include <unordered_map>

#include "base/log.h"
#include "base/numbers.h"
#include "platform/files.h"
#include "reconstruction/colmap/model_files.h"
#include "reconstruction/colmap/model_reader.h"
#include "reconstruction/colmap/validation_error.h"

namespace torvane::reconstruction {
namespace {

template <class Record, class Id>
using ById = std::unordered_map<Id, const Record*>;

// Empty when two records have the same id.
template <class Record, class Id>
ById<Record, Id> by_id(const std::vector<Record>& records, Id Record::*id) {
  ById<Record, Id> result;
  result.reserve(records.size());
  for (const Record& record : records)
    if (!result.emplace(record.*id, &record).second) return {};
  return result;
}

template <class Id, class Record>
const Record* find(const std::unordered_map<Id, const Record*>& records, Id id) {
  const auto found = records.find(id);
  return found == records.end() ? nullptr : found->second;
}

// ---- Is the model consistent?

std::string_view problem_of_images(const ColmapSparseModel& model) {
  const auto cameras = by_id(model.cameras, &ColmapCameraRecord::camera_id);
  std::set<std::string_view> names;
  for (const ColmapImage& image : model.images) {
    if (!is_safe_image_name(image.name)) return "unsafe image name";
    if (!names.insert(image.name).second) return "repeated image name";
    if (!cameras.contains(image.camera_id)) return "image without camera";
    if (!all_finite(image.rotation) || !all_finite(image.translation)) return "non-finite pose";
  }
  return "";
}

// Every observation that shows a point is named by that point, once, and the other way round.
std::string_view problem_of_tracks(const ColmapSparseModel& model) {
  const auto images = by_id(model.images, &ColmapImage::image_id);
  if (images.size() != model.images.size()) return "repeated image id";
  if (by_id(model.points, &ColmapPoint3D::point3d_id).size() != model.points.size())
    return "repeated point id";

  std::vector<std::vector<bool>> unnamed;  // observations, in the order of the images
  uint64_t left = 0;
  for (const ColmapImage& image : model.images) {
    auto& marks = unnamed.emplace_back(image.observations.size());
    for (size_t i = 0; i < marks.size(); ++i) marks[i] = image.observations[i].has_point();
    left += std::ranges::count(marks, true);
  }
  for (const ColmapPoint3D& point : model.points) {
    if (!all_finite(point.position) || !std::isfinite(point.error)) return "non-finite point";
    for (const auto& [image_id, index] : point.track) {
      const ColmapImage* image = find(images, image_id);
      if (!image || index >= image->observations.size() ||
          image->observations[index].point3d_id != point.point3d_id)
        return "track that no observation confirms";
      auto mark = unnamed[image - model.images.data()][index];
      if (!mark) return "track that names an observation twice";
      mark = false;
      --left;
    }
  }
  return left == 0 ? "" : "observation that no track confirms";
}

Result<ColmapSparseModel> load(const Path& folder, ModelForm form) {
  ColmapSparseModel model = TRY(read_colmap_sparse_model(folder, form));
  for (std::string_view problem : {problem_of_images(model), problem_of_tracks(model)})
    if (!problem.empty()) return imported_colmap_validation_error(problem);
  return model;
}

// ---- Do two models say the same?

bool close(const auto& a, const auto& b) {
  return std::ranges::equal(a, b, is_approximately_equal);
}

bool equivalent(const ColmapCameraRecord& a, const ColmapCameraRecord& b) {
  return a.model_id == b.model_id && a.width == b.width && a.height == b.height &&
         close(a.params, b.params);
}

bool equivalent(const ColmapImage& a, const ColmapImage& b) {
  return a.name == b.name && a.camera_id == b.camera_id && close(a.rotation, b.rotation) &&
         close(a.translation, b.translation) &&
         std::ranges::equal(a.observations, b.observations, [](const auto& a, const auto& b) {
           return a.point3d_id == b.point3d_id && is_approximately_equal(a.x, b.x) &&
                  is_approximately_equal(a.y, b.y);
         });
}

bool equivalent(const ColmapPoint3D& a, const ColmapPoint3D& b) {
  const auto sorted = [](std::vector<ColmapTrackElement> track) {
    std::ranges::sort(track);
    return track;
  };
  return a.color == b.color && is_approximately_equal(a.error, b.error) &&
         close(a.position, b.position) && sorted(a.track) == sorted(b.track);
}

template <class Record, class Id>
bool equivalent(const std::vector<Record>& a, const std::vector<Record>& b, Id Record::*id) {
  const auto others = by_id(b, id);
  return a.size() == b.size() && std::ranges::all_of(a, [&](const Record& record) {
           const Record* other = find(others, record.*id);
           return other && equivalent(record, *other);
         });
}

}  // namespace

Result<ColmapSparseModel> load_validated_sparse_model(const Path& folder) {
  const auto is_complete = [&](const char* extension) -> Result<bool> {
    bool complete = true;
    for (const char* name : {"cameras", "images", "points3D"}) {
      const auto status = platform::link_status(folder / (std::string(name) + extension));
      if (!status && !status.error().is_not_found()) return fail(status.error());
      if (status && !status->is_regular())
        return imported_colmap_validation_error("model file is a folder or a link");
      complete = complete && status;
    }
    return complete;
  };
  const bool binary = TRY(is_complete(".bin")), text = TRY(is_complete(".txt"));
  if (!binary && !text) return imported_colmap_validation_error("model file missing");

  ColmapSparseModel model = TRY(load(folder, binary ? ModelForm::kBinary : ModelForm::kText));
  if (binary && text && !sparse_models_equivalent(model, TRY(load(folder, ModelForm::kText))))
    return imported_colmap_validation_error("binary and text model differ");
  return model;
}

Result<> check_linked_observations_finite(const ColmapSparseModel& undistorted) {
  for (const ColmapImage& image : undistorted.images)
    for (size_t i = 0; i < image.observations.size(); ++i) {
      const ColmapObservation& observation = image.observations[i];
      if (!observation.has_point() ||
          (std::isfinite(observation.x) && std::isfinite(observation.y)))
        continue;
      log::warning("reconstruction", "Linked COLMAP undistorter observation is non-finite");
      return fail(colmap_data_mismatch_error().error().with_context(
          fmt::format("training_preparation_operation=validate_undistorted_training_model\n"
                      "image_id={}\nobservation_index={}\nlinked_to_point=true\n"
                      "reason=non_finite_observation",
                      image.image_id, i)));
    }
  return {};
}

bool sparse_models_equivalent(const ColmapSparseModel& a, const ColmapSparseModel& b) {
  return equivalent(a.cameras, b.cameras, &ColmapCameraRecord::camera_id) &&
         equivalent(a.images, b.images, &ColmapImage::image_id) &&
         equivalent(a.points, b.points, &ColmapPoint3D::point3d_id);
}

bool is_approximately_equal(double a, double b) {
  return std::abs(b - a) <= (std::max(std::abs(a), std::abs(b)) + 1) * 1e-9;
}

}  // namespace torvane::reconstruction
