// The failures that somebody has to recognise: wording/failure.cpp explains them to people, pages
// offer what helps, and callers go on in another way. They get their name where they arise:
//
//   return fail(FailureName::kUnknownProject, "项目索引中不存在该项目");
//
// The sentence is for callers, logs and records, and nothing compares it. The name stays beside it
// wherever it goes. What is known by its IoKind, FailureClass or code needs none.
#pragma once

#include "base/result.h"
#include "base/service_error.h"

namespace torvane {

enum class FailureName {
  kCancelled,

  // Only the user can know
  kSmallImages,
  kImageOrder,
  kInputProjection,
  kCameraRelation,
  kModelCondition,
  kSourceProject,
  kSeveralCards,

  // Captures
  kNoCapture,
  kUnusableFile,
  kUnreadableName,
  kUnreadableList,  // of captures
  kTooFewPictures,
  kIncompletePicture,
  kUnreadablePicture,
  kDamagedPicture,
  kUnreadableVideo,
  kSoundOnly,       // a video without pictures
  kPanorama,        // that was to be an ordinary capture
  kPanoramaFormat,  // a video of one that is no MP4
  kChangedCaptures,
  kMissingVideo,         // that is to give more pictures
  kUnusableCaptures,     // they are read well, but no model can come of them
  kUnconnectedCaptures,  // with the project that they were to join

  // Projects
  kUnknownProject,
  kUnfinishedSource,
  kIncompleteSource,
  kChangedSourceProject,
  kNoSourceProject,
  kDamagedCopy,  // of the project that captures join
  kIncompleteHistory,
  kOtherVersion,    // of this program has begun the project
  kForeignModel,    // somebody has put another one in the place of final.ply
  kNoUsableModel,   // COLMAP has placed no pictures, or has written only a part
  kOtherDatabase,   // than the model's
  kOtherKeypoints,  // than the model has seen
  kUnknownLens,     // the pictures fit together, but no lens can have taken them
  kGenerationRuns,
  kDamagedEdits,
  kLostImport,  // the file of a model that is used where it lies
  kExportRuns,

  // Files
  kDamagedRecords,   // the program's own
  kDamagedDocument,  // of a project
  kDamagedDatabase,
  kDatabaseInUse,
  kNoFolder,
  kEarlierPictures,  // where new ones were to be written
  kNoFileManager,

  // Engines
  kMissingEngine,
  kBrokenEngine,  // it can't be started
  kNoCard,        // that can train
  kKilledEngine,
  kModelNotSaved,
  kEngineFailed,  // and has said nothing that is known
};
ENUM_NAMES(FailureName, "cancelled", "small_images", "image_order", "input_projection",
           "camera_relation", "model_condition", "source_project", "several_cards", "no_capture",
           "unusable_file", "unreadable_name", "unreadable_list", "too_few_pictures",
           "incomplete_picture", "unreadable_picture", "damaged_picture", "unreadable_video",
           "sound_only", "panorama", "panorama_format", "changed_captures", "missing_video",
           "unusable_captures", "unconnected_captures", "unknown_project", "unfinished_source",
           "incomplete_source", "changed_source_project", "no_source_project", "damaged_copy",
           "incomplete_history", "other_version", "foreign_model", "no_usable_model",
           "other_database", "other_keypoints", "unknown_lens", "generation_runs", "damaged_edits",
           "lost_import", "export_runs", "damaged_records", "damaged_document", "damaged_database",
           "database_in_use", "no_folder", "earlier_pictures", "no_file_manager", "missing_engine",
           "broken_engine", "no_card", "killed_engine", "model_not_saved", "engine_failed");

inline Error named(FailureName name, const Error& error) { return error.known_as(name_of(name)); }
inline std::unexpected<Error> fail(FailureName name, std::string message) {
  return std::unexpected(named(name, Error::message(std::move(message))));
}

// For callers that look for a code, and whoever explains it to them.
std::unexpected<ServiceError> fail(std::string code, const Error& cause);

bool is_named(const Error& error, FailureName name);

// What the system says of a file counts for more than what was to be done with it: a photo that
// can't be read because of its permissions isn't damaged.
Error with_cause(const Error& cause, const Error& error);

}  // namespace torvane
