// What the page of one project shows: how far it is, what it was made from, what its run has told.
#pragma once

#include "activity/event.h"
#include "commands/one_project.h"
#include "commands/projects/log_tail.h"
#include "commands/services.h"
#include "pipeline/project_list/project_summary.h"
#include "pipeline/state/state_file.h"

namespace torvane::commands {

struct ImportedProjectStatus {
  Path source_model_path;
  GaussianFileFormat format = GaussianFileFormat::kPly;
  bool source_available = false;
  std::optional<Path> colmap_root;
  std::optional<Path> sparse_model_path;
  bool database_available = false;
  bool images_available = false;
  bool reshoot_eligible = false;
  std::optional<std::string> reshoot_reason;
  static const json::Type& json();
};

struct ProjectTaskDetail {
  std::optional<pipeline::InputCheckpoint> inputs;
  std::optional<presets::GenerationPolicy> generation_policy;
  bool automatically_retried = false;
  std::optional<pipeline::ReshootRecipe> reshoot_recipe;
  pipeline::ProjectSummary project;
  std::optional<ProjectInputType> input_type;
  std::optional<VideoProjection> video_projection;
  std::optional<VideoProjection> input_projection;
  Path source_path;
  Path projects_root;
  std::optional<bool> planner_enabled;
  std::optional<uint64_t> estimated_frames;
  std::optional<PipelineStage> stage;
  std::optional<double> progress;
  std::optional<uint64_t> input_images;
  std::optional<uint64_t> registered_images;
  std::optional<engines::VideoInfo> video;
  std::optional<media::ImageSequenceInfo> image_sequence;
  std::optional<Uuid> base_project_id;
  std::vector<TaskLogLine> logs;
  std::optional<std::vector<activity::PipelineEvent>> activity_events;
  std::optional<bool> activity_journal_persisted;
  std::optional<bool> logs_unavailable;  // only ever true
  std::optional<ImportedProjectStatus> imported;
  static const json::Type& json();
};

Result<ProjectTaskDetail> get_project_task_detail(Services& services, const OneProject& request);

}  // namespace torvane::commands
