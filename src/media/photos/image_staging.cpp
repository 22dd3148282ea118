#include "media/photos/image_staging.h"

#include "base/text.h"
#include "base/threads.h"
#include "media/pictures/colour_profile.h"
#include "media/pictures/picture_codec.h"
#include "media/pictures/picture_error.h"
#include "media/pictures/png_camera_metadata.h"
#include "media/pictures/transparency.h"
#include "media/unfinished_images.h"
#include "media/working_files.h"
#include "platform/files.h"

namespace torvane::media {
namespace {

using Phase = StagingProgress::Phase;

class Staging {
 public:
  Staging(const ImageSequence& sequence, const WorkingImages& target,
          const StagingObserver& observer, const CancelToken& cancel)
      : images_(sequence.images), target_(target), observer_(observer), cancel_(cancel) {
    for (size_t i = 0; i < images_.size(); ++i)
      (images_[i].has_alpha ? with_alpha_ : opaque_).push_back(i);
  }

  Result<VerifiedImages> run() {
    TRY(platform::create_folders(target_.frames));
    TRY(platform::create_folders(target_.colmap_images));
    if (!with_alpha_.empty()) TRY(platform::create_folders(target_.masks));

    TRY(link_photos());
    const bool has_transparency = TRY(mask_photos_with_alpha());
    if (has_transparency || (target_.preparation_policy && !with_alpha_.empty())) {
      TRY(mask_opaque_photos());
    } else {
      for (const size_t i : with_alpha_) TRY(platform::remove_file(mask(i)));
    }

    TRY(cancel_.check());
    report(0, images_.size(), 0.95, Phase::kVerifying);
    const VerifiedImages verified =
        TRY(check_working_images(target_, images_.size(), has_transparency, cancel_));
    report(images_.size(), images_.size(), 1, Phase::kVerifying);
    return verified;
  }

 private:
  Path mask(size_t i) const { return mask_path(target_.masks, names_[i]); }

  Result<> link_photos() {
    const double share = with_alpha_.empty() ? 0.9 : 0.35;
    for (size_t i = 0; i < images_.size(); ++i) {
      TRY(cancel_.check());
      const ImageProjectionInfo& image = images_[i];
      names_.push_back(TRY(prepared_frame_name(target_, i, image.path)));
      const Path frame = target_.frames / names_[i];
      // Neither COLMAP nor the trainer knows the inks of printers.
      if (auto placed = image.has_inks ? write_in_srgb(image.path, {}, frame) : place(image, frame);
          !placed)
        return fail(placed.error().about(image.path));
      // What COLMAP sees of a transparent photo is written with its mask.
      if (!image.has_alpha || !target_.preparation_policy)
        TRY(place_file(frame, target_.colmap_images / names_[i], cancel_));
      report(i + 1, images_.size(), (i + 1) * share / images_.size(), Phase::kLinking);
    }
    return {};
  }

  Result<> place(const ImageProjectionInfo& image, const Path& frame) const {
    return (target_.for_user ? copy_file : place_file)(image.path, frame, cancel_);
  }

  // Whether there is something transparent in any of them.
  Result<bool> mask_photos_with_alpha() {
    std::atomic<bool> found = false;
    std::atomic<uint64_t> done = 0;
    const auto mask_photo = [&](size_t k) -> Result<> {
      const size_t i = with_alpha_[k];
      const Picture picture = TRY(decode(images_[i].path));
      if (has_transparency(picture)) found = true;
      if (target_.preparation_policy) TRY(write_flattened(i, picture));
      TRY(write_mask(i, TRY(encode_png(alpha_mask(picture)))));
      const uint64_t finished = ++done;
      const double share = 0.5 * finished / with_alpha_.size();
      report(finished, with_alpha_.size(), 0.35 + share, Phase::kAlphaMasks);
      return {};
    };
    TRY(parallel_for(with_alpha_.size(), cancel_, mask_photo, kDecodingThreads));
    return found;
  }

  Result<> mask_opaque_photos() {
    // Neighbours of one size have one mask.
    std::string encoded;
    PictureSize size;
    for (size_t k = 0; k < opaque_.size(); ++k) {
      TRY(cancel_.check());
      const size_t i = opaque_[k];
      if (images_[i].stored_size != size) {
        size = images_[i].stored_size;
        encoded = TRY(encode_png(opaque_mask(size)));
      }
      TRY(write_mask(i, encoded));
      const double share = 0.1 * (k + 1) / opaque_.size();
      report(k + 1, opaque_.size(), std::min(0.85 + share, 0.95), Phase::kOpaqueMasks);
    }
    return {};
  }

  static std::unexpected<Error> undecodable(std::string_view what, const Path& path,
                                            const Error& error) {
    return fail(picture_error(FailureName::kDamagedPicture, what, path, error));
  }

  static Result<Picture> decode(const Path& path) {
    const auto bytes = platform::read_file(path, kPictureMemoryLimit);
    if (!bytes) return undecodable("无法读取图片", path, bytes.error());
    auto picture = decode_png(*bytes);
    if (!picture) return undecodable("图片解码失败", path, picture.error());
    return picture;
  }

  Result<> write_flattened(size_t i, const Picture& picture) {
    const std::vector<PngChunk> metadata =
        TRY(read_png_camera_metadata(images_[i].path, picture.size, cancel_));
    const Picture flat = TRY(flattened_over_black(picture, cancel_));
    return write_working_file(target_.colmap_images / names_[i], TRY(encode_png(flat, metadata)));
  }

  Result<> write_mask(size_t i, std::string_view encoded) {
    const Path path = mask(i);
    if (auto written = write_working_file(path, encoded); !written)
      return fail(
          fmt::format("无法写入 COLMAP Mask {}：{}", shown(path), written.error().detail()));
    return {};
  }

  void report(uint64_t done, uint64_t total, double fraction, Phase phase) {
    const std::lock_guard lock(reporting_);
    const int percent = static_cast<int>(fraction * 100);
    // Less than before comes from a thread that was overtaken.
    if (phase == last_phase_ && percent <= last_percent_ && done < total) return;
    last_phase_ = phase;
    last_percent_ = percent;
    if (observer_)
      observer_(
          {.done = done, .total = total, .fraction = static_cast<float>(fraction), .phase = phase});
  }

  const std::vector<ImageProjectionInfo>& images_;
  const WorkingImages& target_;
  const StagingObserver& observer_;
  const CancelToken& cancel_;
  std::vector<size_t> with_alpha_, opaque_;  // positions in images_
  std::vector<std::string> names_;           // of the prepared frames, as images_
  std::mutex reporting_;
  std::optional<Phase> last_phase_;
  int last_percent_ = 0;
};

std::string describe(const StagingProgress& step, bool added) {
  const auto counted = [&](std::string_view what) {
    return fmt::format("{} {}/{} 张", what, step.done, step.total);
  };
  switch (step.phase) {
    case Phase::kLinking:
      return counted(added ? "正在建立补拍画面链接或复制" : "正在建立画面链接或复制");
    case Phase::kAlphaMasks:
      return counted(added ? "正在检测补拍 Alpha 并生成 Mask" : "正在检测 Alpha 并生成 Mask");
    case Phase::kOpaqueMasks:
      return counted(added ? "正在补全补拍不透明 Mask" : "正在补全不透明 Mask");
    case Phase::kVerifying:
      if (step.done < step.total) return added ? "正在校验补拍图片与 Mask" : "正在校验图片与 Mask";
      return added ? "补拍图片与 Mask 完整性校验完成" : "图片与 Mask 完整性校验完成";
  }
  return "";
}

}  // namespace

Result<> leave_out_damaged_photos(ImageSequence& photos, const process::RunContext& run) {
  std::vector<ImageProjectionInfo>& images = photos.images;
  std::vector<Result<>> readable(images.size());
  std::mutex reporting;
  size_t done = 0;
  const auto check = [&](size_t i) -> Result<> {
    readable[i] = check_picture(images[i].path);
    const std::lock_guard lock(reporting);
    ++done;
    if (done * 100 / images.size() != (done - 1) * 100 / images.size())
      run.report({.stage = PipelineStage::kExtractingFrames,
                  .message = fmt::format("正在检查图片 {}/{} 张", done, images.size()),
                  .current = done,
                  .total = images.size(),
                  .unit = "images"});
    return {};
  };
  run.report({.stage = PipelineStage::kExtractingFrames, .message = "正在检查图片"});
  TRY(parallel_for(images.size(), run.cancel, check, kDecodingThreads));

  std::vector<std::string> damaged;
  std::vector<ImageProjectionInfo> whole;
  for (size_t i = 0; i < images.size(); ++i) {
    if (readable[i]) {
      whole.push_back(images[i]);
    } else {
      damaged.push_back(shown(images[i].path));
    }
  }
  if (damaged.empty()) return {};
  if (!can_be_left_out(damaged.size(), images.size()))
    return *std::ranges::find(readable, false, &Result<>::has_value);
  images = std::move(whole);
  photos.info.image_count = images.size();
  run.report({.stage = PipelineStage::kExtractingFrames,
              .message = "这些图片已损坏，将不使用它们：" + join(damaged, " "),
              .warning = true});
  return {};
}

Result<VerifiedImages> stage_image_sequence(const ImageSequence& sequence,
                                            const WorkingImages& target,
                                            const StagingObserver& observer,
                                            const CancelToken& cancel) {
  TRY(check_preparation_policy(target.preparation_policy));
  return Staging(sequence, target, observer, cancel).run();
}

Result<VerifiedImages> prepare_photos(const ImageSequence& sequence, const WorkingImages& target,
                                      const process::RunContext& run, bool added) {
  const UnfinishedImages work = TRY(UnfinishedImages::make(target));
  const auto report = [&](const StagingProgress& step) {
    run.report({.fraction = step.fraction,
                .message = describe(step, added),
                .current = step.done,
                .total = step.total,
                .unit = "images"});
  };
  const VerifiedImages prepared =
      TRY(stage_image_sequence(sequence, work.images(), report, run.cancel));
  TRY(work.install());
  return prepared;
}

}  // namespace torvane::media
