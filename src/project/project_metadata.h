// A project's own document, project.json: what the lists show and what the user has made of the
// finished model. It lies in the project's folder and goes wherever that is taken.
#pragma once

#include "base/enumerations.h"
#include "base/error.h"
#include "json/record.h"
#include "reconstruction/splats/editing.h"
#include "reconstruction/splats/transform.h"

namespace torvane::project {

// The folders made by this application carry it.
inline constexpr std::string_view kAppId = "studio.kestrano";

// Facts of the published model.
struct ProjectOutput {
  Path final_ply;
  uint64_t file_size = 0;
  uint64_t splat_count = 0;
  uint64_t input_images = 0;
  uint64_t registered_images = 0;
  double registered_ratio = 0;  // 0 for no input images
  uint64_t points3d = 0;
  static const json::Type& json();
};

// A file that lies where the user keeps it.
struct ExternalFileFingerprint {
  std::string sha256;
  uint64_t file_size = 0;
  std::optional<uint64_t> modified_ms;
  static const json::Type& json();
};

struct ImportedColmapProvenance {
  Path root_path;
  Path sparse_model_path;
  std::optional<Path> database_path;
  std::optional<Path> images_path;
  uint64_t registered_images = 0;
  uint64_t points3d = 0;
  uint64_t camera_count = 0;
  bool reshoot_eligible = false;
  std::optional<std::string> reshoot_reason;
  static const json::Type& json();
};

struct ImportedProjectProvenance {
  Path source_model_path;
  GaussianFileFormat source_format = GaussianFileFormat::kPly;
  ExternalFileFingerprint source_fingerprint;
  // Inside the project's folder. Absent: the model is used where the user keeps it.
  std::optional<Path> canonical_model_path;
  std::optional<ImportedColmapProvenance> colmap;
  static const json::Type& json();
};

struct ReshootProvenance {
  Uuid base_project_id;
  Path base_project_path;
  Path source_final_ply;
  Path reshoot_source_path;
  uint32_t camera_id = 0;
  std::string camera_model;
  uint64_t width = 0, height = 0;
  bool has_alpha = false;
  uint64_t mask_count = 0;
  uint64_t source_image_count = 0;
  uint64_t reshoot_frame_count = 0;
  uint64_t registered_reshoot_count = 0;
  static const json::Type& json();
};

struct ProjectMetadata {
  static constexpr uint32_t kCurrentSchema = 9;

  uint32_t schema_version = kCurrentSchema;
  std::string app_id;
  Uuid id;
  std::optional<Uuid> workspace_task_id;
  std::string name;
  Time created_at;
  std::optional<Time> started_at;  // the latest run
  std::optional<Time> completed_at;
  std::optional<uint64_t> duration_ms;  // all runs together
  ProjectSummaryStatus status = ProjectSummaryStatus::kRunning;
  std::optional<Path> source_path;
  ProjectInputType input_type = ProjectInputType::kVideo;
  Quality quality = Quality::kFast;
  Path project_path;  // at creation; the catalog knows where the folder is now
  std::optional<Path> output_path;
  std::optional<ProjectOutput> output;
  std::optional<std::string> failure_message;
  std::optional<FailureFacts> failure_facts;
  std::string model = "final.ply";
  reconstruction::GaussianTransform transform;
  reconstruction::GaussianEditing editing;
  std::optional<ReshootProvenance> reshoot;
  std::optional<ImportedProjectProvenance> imported;

  static const json::Type& json();
};

}  // namespace torvane::project
