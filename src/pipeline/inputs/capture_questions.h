// What only the user can know of a capture. The window asks it on the capture's card, agents pass
// it on, and a generation is refused while it is open.
#pragma once

#include "base/failure_name.h"
#include "pipeline/inputs/capture_analysis.h"

namespace torvane::pipeline {

// The user agrees to fewer photos, and says how more of them were taken.
inline constexpr uint64_t kFewImages = 30, kManyImages = 100;

// The members of a CaptureInput that an answer sets.
struct CaptureAnswer {
  std::optional<VideoProjection> projection;
  std::optional<CameraRelation> camera_relation;
  std::optional<ImageMatchingStrategy> image_matching_strategy;
  std::optional<bool> confirmed_small_images;
  std::optional<bool> confirmed_image_order;

  static const json::Type& json();
};

struct CaptureOption {
  std::string label;
  CaptureAnswer answer;

  static const json::Type& json();
};

// Its texts are keys of wording::localized_text().
struct CaptureQuestion {
  FailureName key = FailureName::kInputProjection;  // of the refusal while it is open
  std::string title, description;
  uint64_t count = 0;  // of photos, for the texts
  std::vector<CaptureOption> options;
  // It is asked only of a capture that counts as such.
  std::optional<VideoProjection> only_with;

  static const json::Type& json();
};

// All that this capture raises, whatever was answered already. Captures that are added to a
// finished project raise others than those of a new one.
std::vector<CaptureQuestion> capture_questions(const CaptureAnalysis& capture, bool is_added);

// Whether the user still has to answer.
bool is_open(const CaptureQuestion& question, const CaptureInput& capture);

}  // namespace torvane::pipeline
