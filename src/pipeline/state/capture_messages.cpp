#include "pipeline/state/capture_messages.h"

#include <fmt/format.h>

#include <algorithm>
#include <set>

#include "base/text.h"
#include "media/pictures/image_projection.h"
#include "media/pictures/picture_advice.h"
#include "media/video/video_frames.h"
#include "pipeline/inputs/input_identity.h"
#include "pipeline/inputs/input_paths.h"
#include "presets/current_config.h"
#include "reconstruction/mapping/one_place.h"

namespace torvane::pipeline {
namespace {

// Nothing where enough of the pictures are in the model, or none at all.
std::optional<std::string> few_registered(uint64_t registered, uint64_t prepared) {
  if (registered == 0 || prepared == 0) return std::nullopt;
  const double ratio = static_cast<double>(registered) / static_cast<double>(prepared);
  if (ratio >= presets::current_pipeline_config()->shared.good_registration_ratio)
    return std::nullopt;
  return fmt::format(
      "补拍画面已加入 {}/{} 张，部分新增画面未能找到与原场景的联系，效果可能受影响。", registered,
      prepared);
}

bool adds_to_project(const InputCheckpoint& checkpoint) {
  return find_base_project(checkpoint.sources) ||
         (checkpoint.execution_plan && checkpoint.execution_plan->success.require_any_new_source);
}

std::vector<std::string> supplemental_lines(const InputCheckpoint& checkpoint) {
  uint64_t registered = 0, prepared = 0;
  for (const CaptureAdoption& adoption : checkpoint.source_adoption) {
    if (!adoption.adopted) continue;
    registered += adoption.registered_frames;
    prepared += adoption.prepared_frames;
  }
  if (auto line = few_registered(registered, prepared)) return {*std::move(line)};
  std::vector<std::string> lines;
  for (const CaptureAdoption& adoption : checkpoint.source_adoption)
    if (adoption.adopted)
      if (auto line = supplemental_source_line(checkpoint, adoption))
        lines.push_back(*std::move(line));
  return lines;
}

}  // namespace

std::string source_display_name(const InputCheckpoint& checkpoint, std::string_view source_id) {
  const auto* captures = std::get_if<CaptureInputs>(&checkpoint.request.value);
  if (!captures) return std::string(source_id);
  const auto capture = std::ranges::find(captures->items, source_id, &CaptureInput::id);
  if (capture == captures->items.end()) return std::string(source_id);
  const auto path_of = [](const CaptureInput& item) {
    return tidy(primary_input_path({CaptureInputs{{item}}}));
  };
  const Path path = path_of(*capture);
  // Phones call every first video the same.
  const bool is_only = std::ranges::count(captures->items, path.filename(), [&](const auto& item) {
                         return path_of(item).filename();
                       }) == 1;
  const std::string name = shown(is_only ? path.filename() : path);
  return name.empty() ? std::string(source_id) : name;
}

std::optional<std::string> supplemental_source_line(const InputCheckpoint& checkpoint,
                                                    const CaptureAdoption& adoption) {
  const auto line = few_registered(adoption.registered_frames, adoption.prepared_frames);
  if (!line) return std::nullopt;
  return source_display_name(checkpoint, adoption.source_id) + "：" + *line;
}

std::optional<std::string> partial_capture_warning(const InputCheckpoint& checkpoint) {
  std::vector<std::string> lines, omitted;
  if (adds_to_project(checkpoint)) lines = supplemental_lines(checkpoint);
  for (const CaptureAdoption& adoption : checkpoint.source_adoption)
    if (!adoption.adopted) omitted.push_back(source_display_name(checkpoint, adoption.source_id));
  if (!omitted.empty())
    lines.insert(lines.begin(),
                 fmt::format("部分素材未能参与生成：{}。本次仅使用已连接到同一场景的素材。",
                             join(omitted, "、")));
  if (lines.empty()) return std::nullopt;
  return join(lines, "\n");
}

namespace {

// As they were taken in, else as far as they are still the same.
std::vector<Path> files_of_capture(const InputCheckpoint& checkpoint, const CaptureInput& capture,
                                   const PreparedCapture& source) {
  std::vector<Path> files;
  if (const CaptureRecord* taken = find_record(checkpoint.captures, capture.id)) {
    for (const CapturedFile& file : taken->files) files.push_back(file.path);
  } else if (compute_input_identity(capture.source) == source.identity) {
    files = list_capture_files(capture.source).value_or(files);
  }
  return files;
}

}  // namespace

std::optional<std::string> damaged_photos_warning(const InputCheckpoint& checkpoint) {
  const auto* captures = std::get_if<CaptureInputs>(&checkpoint.request.value);
  if (!captures) return std::nullopt;
  std::vector<std::string> names;
  for (const CaptureInput& capture : captures->items) {
    const auto source = std::ranges::find(checkpoint.sources, capture.id, &PreparedCapture::id);
    if (source == checkpoint.sources.end() || source->video || source->originals.empty()) continue;
    const std::set<Path> used(source->originals.begin(), source->originals.end());
    std::vector<Path> files = files_of_capture(checkpoint, capture, *source);
    const size_t all = files.size();
    std::erase_if(files, [&](const Path& file) { return used.contains(file); });
    if (files.size() + used.size() != all) continue;  // they are known by other paths
    for (const Path& file : files) names.push_back(shown(file.filename()));
  }
  if (names.empty()) return std::nullopt;
  return "已损坏的图片没有使用：" + media::first_names(names);
}

std::optional<std::string> incomplete_videos_warning(const InputCheckpoint& checkpoint) {
  std::vector<std::string> names;
  for (const PreparedCapture& source : checkpoint.sources)
    if (source.video && source.frames && source.frames->bridge_source_frames &&
        media::lacks_frames(*source.video, *source.frames->bridge_source_frames))
      names.push_back(source_display_name(checkpoint, source.id));
  if (names.empty()) return std::nullopt;
  return "不完整的视频只使用了其中已有的画面：" + media::first_names(names);
}

std::optional<std::string> other_formats_warning(const InputCheckpoint& checkpoint) {
  std::vector<std::string> pictures;
  for (const PreparedCapture& source : checkpoint.sources)
    std::ranges::copy(source.other_formats, std::back_inserter(pictures));
  if (pictures.empty()) return std::nullopt;
  return media::other_formats_warning(pictures);
}

reconstruction::SparseRegistration registration_of_joined(
    const InputCheckpoint& checkpoint, reconstruction::SparseRegistration found) {
  for (const CaptureAdoption& adoption : checkpoint.source_adoption)
    if (!adoption.adopted &&
        found.input_images - found.registered_images >= adoption.prepared_frames)
      found.input_images -= adoption.prepared_frames;
  return found;
}

std::optional<std::string> mirrored_photos_warning(const InputCheckpoint& checkpoint,
                                                   const Path& frames, const Path& model) {
  const auto registered = reconstruction::read_registered_names(model);
  if (!registered) return std::nullopt;
  const auto is_mirrored = [](const Path& photo) {
    const auto picture = media::read_image_projection_info(photo);
    return picture && media::is_mirrored(picture->exif_orientation);
  };
  std::vector<std::string> names;
  for (const PreparedCapture& source : checkpoint.sources)
    for (size_t i = 0; i < source.names.size() && !source.video; ++i)
      if (i < source.originals.size() && !registered->contains(source.names[i]) &&
          is_mirrored(frames / source.names[i]))
        names.push_back(shown(source.originals[i].filename()));
  if (names.empty()) return std::nullopt;
  return fmt::format(
      "这些图片是镜像保存的，没有加入模型：{}。请用看图程序将它们另存为新图片，然后重新生成。",
      media::first_names(names));
}

std::optional<std::string> low_registration_warning(
    const reconstruction::SparseRegistration& found) {
  if (!found.below_minimum()) return std::nullopt;
  const double minimum = presets::current_pipeline_config()->shared.minimum_registration_ratio;
  return fmt::format("注册率 {:.1f}%：低于 {:.0f}%，将继续训练，但结果质量可能受影响",
                     100 * found.ratio(), 100 * minimum);
}

std::optional<std::string> failed_bridge_warning(const InputCheckpoint& checkpoint,
                                                 const BridgeBackfillCheckpoint& bridge,
                                                 const reconstruction::SparseRegistration& found) {
  if (found.ratio() >= presets::current_pipeline_config()->shared.bridge_trigger_ratio)
    return std::nullopt;
  if (!bridge.missing_videos.empty()) {
    std::vector<std::string> names;
    for (const std::string& id : bridge.missing_videos)
      names.push_back(source_display_name(checkpoint, id));
    return fmt::format(
        "只有 {}/{} 张图片加入了模型，视频的一部分可能缺失：找不到 {}，无法补充画面。",
        found.registered_images, found.input_images, join(names, "、"));
  }
  if (found.below_minimum()) return std::nullopt;
  const auto tell = [&](fmt::format_string<const uint64_t&, const uint64_t&> sentence) {
    return fmt::format(sentence, found.registered_images, found.input_images);
  };
  switch (bridge.status) {
    case BridgeBackfillStatus::kFailedRolledBack:
      return tell("只有 {}/{} 张图片加入了模型，视频的一部分可能缺失：补充的画面没有成功加入。");
    case BridgeBackfillStatus::kNoBudget:
      return tell("只有 {}/{} 张图片加入了模型，视频的一部分可能缺失：视频没有更多画面可以补充。");
    case BridgeBackfillStatus::kCompleted:
      return tell("只有 {}/{} 张图片加入了模型，视频的一部分可能缺失：补充的画面还不够。");
    default:
      return std::nullopt;
  }
}

std::optional<std::string> one_place_warning(const Path& database) {
  if (!reconstruction::taken_from_one_place(database).value_or(false)) return std::nullopt;
  return "这些图片似乎都是在同一个位置拍摄的，模型可能不正确。请绕着场景慢慢走，不要站在原地转动。";
}

}  // namespace torvane::pipeline
