#include "pipeline/inputs/input_paths.h"

#include <set>

#include "base/failure_name.h"
#include "media/accepted_files.h"
#include "pipeline/inputs/capture_screening.h"
#include "platform/files.h"
#include "platform/random.h"
#include "reconstruction/colmap/model_files.h"
#include "reconstruction/colmap/model_reader.h"

namespace torvane::pipeline {
namespace {

constexpr size_t kLongestId = 128;

Error duplicate() { return Error::message("素材存在重复输入，请移除重复项。"); }

template <class Source>
CaptureInput capture(Source source) {
  return {.id = platform::random_uuid().text(), .source = {std::move(source)}};
}

Result<std::vector<Path>> paths_of(const ColmapInput& input) {
  std::vector<Path> paths = {input.model, input.images};
  if (const auto& database = input.database) {
    // A missing database leaves its folder to be looked at.
    const bool is_there = platform::file_status(*database) || !database->has_parent_path();
    paths.push_back(is_there ? *database : database->parent_path());
  }
  for (const auto& image : TRY(reconstruction::read_colmap_images(input.model)))
    paths.push_back(TRY(reconstruction::resolve_contained_file(input.images, image.name)));
  return paths;
}

}  // namespace

Result<ProjectInputType> classify_dropped_input(const Path& path) {
  const auto status = platform::file_status(path);
  if (!status)
    return fail(with_cause(
        status.error(), Error::message("拖入的素材不存在或无法访问：" + status.error().detail())));
  if (status->is_folder()) return ProjectInputType::kImages;
  if (status->is_regular() && media::is_supported_video_file(path)) return ProjectInputType::kVideo;
  if (status->is_regular() && media::is_supported_image_file(path))
    return fail("请拖入包含 JPG、JPEG 或 PNG 的文件夹，不支持单张图片");
  return fail(FailureName::kUnusableFile, "仅支持 MP4/MOV 视频文件或图片文件夹");
}

Result<std::vector<CaptureInput>> classify_input_paths(const std::vector<Path>& paths) {
  std::vector<CaptureInput> captures;
  ImageFiles pictures;
  for (const Path& given : paths) {
    const Path path = TRY(platform::absolute_path(given));
    if (TRY(probe_colmap_data(path))) return fail(Error::of(Error::Kind::kColmapDisabled));
    if (platform::is_folder(path)) {
      captures.push_back(capture(ImageFolder{path}));
    } else if (platform::is_file(path) && media::is_supported_image_file(path)) {
      pictures.paths.push_back(path);
    } else if (platform::is_file(path) && media::is_supported_video_file(path)) {
      captures.push_back(capture(VideoFile{path}));
    } else {
      return fail(Error::unsupported_path(path));
    }
  }
  if (!pictures.paths.empty()) {
    media::sort_by_source_name(pictures.paths);
    captures.push_back(capture(std::move(pictures)));
  }
  return captures;
}

Result<std::vector<CaptureInput>> classify_material_paths(const std::vector<Path>& paths) {
  std::vector<Path> real;
  for (const Path& path : paths) real.push_back(TRY(platform::real_path(path)));
  TRY(screen_material_paths(real));
  return classify_input_paths(real);
}

std::vector<Path> given_paths(const CaptureFiles& source) {
  if (const auto* video = std::get_if<VideoFile>(&source.value)) return {video->path};
  if (const auto* folder = std::get_if<ImageFolder>(&source.value)) return {folder->path};
  return std::get<ImageFiles>(source.value).paths;
}

Path place_of_capture(const CaptureFiles& source) {
  const std::vector<Path> paths = given_paths(source);
  if (paths.empty()) return {};
  const bool picked = std::holds_alternative<ImageFiles>(source.value);
  return tidy(picked ? paths[0].parent_path() : paths[0]);
}

bool has_vanished(const CaptureFiles& source) {
  return !std::ranges::all_of(
      given_paths(source), [](const Path& path) { return platform::real_path(path).has_value(); });
}

Result<std::vector<Path>> list_capture_files(const CaptureFiles& source) {
  if (const auto* folder = std::get_if<ImageFolder>(&source.value))
    return media::read_dir_sorted(TRY(platform::real_path(folder->path)));
  std::vector<Path> files = given_paths(source);
  media::sort_by_source_name(files);
  return files;
}

Result<> refuse_colmap_inputs(const GenerationInputs& inputs) {
  const auto* captures = std::get_if<CaptureInputs>(&inputs.value);
  if (!captures) return fail(Error::of(Error::Kind::kColmapDisabled));
  const auto has_one_picture = [](const CaptureInput& item) {
    const auto* pictures = std::get_if<ImageFiles>(&item.source.value);
    return pictures && pictures->paths.size() < 2;
  };
  if (captures->items.empty()) return fail(Error::of(Error::Kind::kUnsupportedInput));
  for (const CaptureInput& item : captures->items)
    if (has_one_picture(item))
      return fail(Error::of(Error::Kind::kUnsupportedInput)
                      .about(primary_input_path({CaptureInputs{{item}}}))
                      .with_advice(kOnePictureAdvice));
  for (const CaptureInput& item : captures->items)
    for (const Path& path : given_paths(item.source))
      if (TRY(probe_colmap_data(path))) return fail(Error::of(Error::Kind::kColmapDisabled));
  return {};
}

bool have_own_ids(const std::vector<CaptureInput>& captures) {
  std::set<std::string_view> ids;
  return std::ranges::all_of(captures, [&](const CaptureInput& item) {
    return !item.id.empty() && item.id.size() <= kLongestId && item.id != kBaseProjectId &&
           ids.insert(item.id).second;
  });
}

Result<std::vector<Path>> list_distinct_paths(const GenerationInputs& inputs) {
  if (const auto* colmap = std::get_if<ReconstructionInput>(&inputs.value))
    return paths_of(colmap->input);
  const auto& items = std::get<CaptureInputs>(inputs.value).items;
  if (items.empty()) return fail("请输入视频文件或图片文件夹");

  std::vector<Path> paths;
  if (!have_own_ids(items)) return fail(duplicate());
  std::set<Path> known;
  for (const CaptureInput& item : items) {
    if (const auto* video = std::get_if<VideoFile>(&item.source.value))
      if (!media::is_supported_video_file(video->path))
        return fail(Error::unsupported_path(video->path));
    for (const Path& path : given_paths(item.source)) {
      const Path real = TRY(platform::real_path(path));
      if (!known.insert(real).second) return fail(duplicate().about(path));
      paths.push_back(path);
    }
  }
  return paths;
}

Result<> make_input_paths_absolute(GenerationInputs& inputs) {
  std::vector<Path*> paths;
  if (auto* colmap = std::get_if<ReconstructionInput>(&inputs.value)) {
    paths = {&colmap->input.model, &colmap->input.images};
    if (colmap->input.database) paths.push_back(&*colmap->input.database);
  } else {
    for (CaptureInput& item : std::get<CaptureInputs>(inputs.value).items) {
      if (auto* video = std::get_if<VideoFile>(&item.source.value)) paths.push_back(&video->path);
      if (auto* folder = std::get_if<ImageFolder>(&item.source.value))
        paths.push_back(&folder->path);
      if (auto* images = std::get_if<ImageFiles>(&item.source.value))
        for (Path& image : images->paths) paths.push_back(&image);
    }
  }
  for (Path* path : paths) {
    if (path->empty()) return fail(Error::unsupported_path(*path));
    *path = TRY(platform::absolute_path(*path));
  }
  return {};
}

GenerationInputs single_input(const Path& path) {
  CaptureFiles source{VideoFile{path}};
  if (platform::is_folder(path)) source.value = ImageFolder{path};
  return {CaptureInputs{{CaptureInput{.id = "input", .source = std::move(source)}}}};
}

Path primary_input_path(const GenerationInputs& inputs) {
  if (const auto* colmap = std::get_if<ReconstructionInput>(&inputs.value))
    return colmap->input.model;
  const auto& items = std::get<CaptureInputs>(inputs.value).items;
  if (items.empty()) return {};
  const std::vector<Path> paths = given_paths(items.front().source);
  return paths.empty() ? Path() : paths.front();
}

}  // namespace torvane::pipeline
