#include "pipeline/inputs/request_validation.h"

#include "base/text.h"
#include "pipeline/inputs/capture_questions.h"
#include "pipeline/inputs/input_identity.h"
#include "pipeline/inputs/input_paths.h"

namespace torvane::pipeline {
namespace {

bool is_video(const CaptureInput& capture) {
  return std::holds_alternative<VideoFile>(capture.source.value);
}

Result<> check_policies(const GenerationInputs& inputs, const InputRules& rules) {
  const auto& grouping = rules.camera_grouping_policy;
  if (grouping && *grouping != 1 && *grouping != kCameraGroupingPolicy)
    return fail(fmt::format("Unsupported camera grouping policy version: {}", *grouping));
  if (!rules.policy.frame_sampling_ratio) return {};
  const auto* captures = std::get_if<CaptureInputs>(&inputs.value);
  if (!captures || captures->items.size() != 1 || !is_video(captures->items[0]))
    return fail("Legacy frame ratio is supported only for a single video");
  return {};
}

Result<> check_answers(const CaptureInput& capture, const CaptureAnalysis& analysis) {
  TRY(media::resolve_input_projection_choice(capture.projection, analysis.projection_detection));
  for (const CaptureQuestion& question : capture_questions(analysis, false))
    if (is_open(question, capture)) return unanswered(question.key);
  return {};
}

using Size = std::array<uint32_t, 2>;  // width and height

std::string listed(const std::vector<Size>& sizes) {
  std::vector<std::string> texts;
  for (const auto& [width, height] : sizes) texts.push_back(fmt::format("{}×{}", width, height));
  return join(texts, "、");
}

// Small copies that programs have left among the photos.
std::vector<Size> sizes_of_thumbnails(std::vector<Size> sizes) {
  constexpr uint32_t kTimesSmaller = 4;
  uint32_t longest = 0;
  for (const Size& size : sizes) longest = std::max(longest, std::ranges::max(size));
  std::erase_if(sizes,
                [&](const Size& size) { return std::ranges::max(size) > longest / kTimesSmaller; });
  return sizes;
}

// Whether the policy can give the photos to cameras.
Result<> check_camera_grouping(const CaptureAnalysis& analysis, std::optional<uint32_t> policy) {
  const std::vector<Size>& sizes = analysis.dimensions;
  if (!policy || sizes.size() < 2) return {};
  const auto [width, height] = sizes[0];
  const auto fits = [&](const Size& size) {
    return size == sizes[0] || (policy == kCameraGroupingPolicy && size == Size{height, width});
  };
  if (std::ranges::all_of(sizes, fits)) return {};
  if (const std::vector<Size> thumbnails = sizes_of_thumbnails(sizes); !thumbnails.empty())
    return fail(fmt::format("图片序列分辨率不一致：{}。{} 的图片似乎是缩略图，请将它们移到别处。",
                            listed(sizes), listed(thumbnails)));
  return fail("图片序列分辨率不一致：" + listed(sizes) +
              "。请把每种尺寸的图片放入各自的文件夹，再一起选择。");
}

}  // namespace

Error about_capture(const Error& error, const CaptureInput& capture) {
  return error.about(primary_input_path({CaptureInputs{{capture}}}));
}

std::unexpected<Error> unanswered(FailureName question) {
  return fail(named(question, Error::coded("CONFIRMATION_REQUIRED")));
}

Result<CaptureAnalysis> look_at_capture(const engines::EnginePaths& engines,
                                        const CaptureInput& capture, Quality quality,
                                        const std::optional<presets::GenerationPolicy>& policy,
                                        process::RunContext& run,
                                        std::optional<uint32_t> grouping_policy) {
  const auto look = [&]() -> Result<CaptureAnalysis> {
    CaptureAnalysis found = TRY(analyze_capture(engines, capture, quality, policy, run));
    TRY(check_camera_grouping(found, grouping_policy));
    return found;
  };
  auto found = look();
  if (!found) return fail(about_capture(found.error(), capture));
  return found;
}

Result<> validate_generation_inputs(const engines::EnginePaths& engines,
                                    const GenerationInputs& inputs, const InputRules& rules,
                                    process::RunContext& run) {
  TRY(check_policies(inputs, rules));
  TRY(check_inputs_unchanged(inputs));
  const auto* captures = std::get_if<CaptureInputs>(&inputs.value);
  if (!captures) return {};
  uint64_t looked_at = 0;
  for (const CaptureInput& capture : captures->items) {
    run.report({.message = "正在分析素材",
                .current = looked_at++,
                .total = captures->items.size(),
                .unit = "captures"});
    if (capture.frame_removal_fps && !is_video(capture))
      return fail("Frame removal FPS is supported only for video inputs");
    const CaptureAnalysis analysis = TRY(look_at_capture(
        engines, capture, rules.quality, rules.policy, run, rules.camera_grouping_policy));
    if (const auto checked = check_answers(capture, analysis); !checked)
      return fail(about_capture(checked.error(), capture));
  }
  return {};
}

}  // namespace torvane::pipeline
