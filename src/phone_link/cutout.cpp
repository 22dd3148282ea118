#include "phone_link/cutout.h"

#include "media/accepted_files.h"
#include "media/pictures/colour_profile.h"
#include "media/pictures/orientation.h"
#include "media/pictures/picture_codec.h"
#include "media/pictures/picture_error.h"
#include "media/pictures/png_codec.h"
#include "media/pictures/resize.h"
#include "phone_link/capture_view.h"
#include "platform/files.h"
#include "project/document.h"

namespace torvane::phone_link {
namespace {

constexpr uint32_t kGrowth = 4;  // pixels, so that no edge of the subject is lost

struct Progress {
  const CutoutSetup& setup;
  const CaptureSession& session;

  void tell(std::string phase, uint64_t done, uint64_t total,
            std::optional<std::string> message = {}) const {
    setup.progress({session.session_id, std::move(phase), done, total, std::move(message)});
  }
};

Result<media::Picture> read_upright(const Path& file) {
  const auto info = TRY(media::read_image_projection_info(file));
  auto photo =
      TRY(media::decode_rgba_picture(TRY(platform::read_file(file, media::kPictureMemoryLimit))));
  if (const auto profile = media::ColourProfile::of(file)) profile->convert_to_srgb(photo);
  return media::upright(std::move(photo), info.exif_orientation);
}

Result<> cut_out(const OnnxNetwork& network, const ModelLock& lock, media::Picture photo,
                 const Path& output) {
  const media::Picture found = TRY(predict_cutout_mask(network, lock, photo));
  const media::Picture mask = dilate_mask(
      TRY(media::resized(found, photo.size, {}, media::ResizeFilter::kTriangle)), kGrowth);
  for (size_t i = 0; i < mask.samples.size(); ++i) photo.samples[4 * i + 3] = mask.samples[i];
  return project::write_project_json_atomically(output, TRY(media::encode_png(photo)));
}

// "a.png" of "a.jpg". Where "a.png" is another photo, both keep their endings, as all had them in
// earlier versions.
Path output_of(const std::string& photo, const std::vector<std::string>& photos,
               const Path& folder) {
  const Path stem = Path(photo).stem();
  const Path longer = folder / (photo + ".png");
  const auto has_stem = [&](const std::string& name) { return Path(name).stem() == stem; };
  const bool is_shared = std::ranges::count_if(photos, has_stem) > 1;
  return is_shared || platform::path_exists(longer) ? longer : folder / (stem.native() + ".png");
}

Result<> cut_out_photos(const OnnxNetwork& network, const ModelLock& lock, const Progress& progress,
                        const CancelToken& cancel) {
  const CaptureSession& session = progress.session;
  std::vector<std::string> photos;
  for (const SessionFile& file : session.files)
    if (is_photo_to_cut_out(session, file)) photos.push_back(file.name);
  if (photos.empty()) return fail("This capture has no JPG or PNG photos.");
  TRY(platform::create_folders(cutout_folder(session)));
  // Of the first damaged photo: the others don't wait until it has been removed.
  std::optional<Error> damage;
  for (size_t i = 0; i < photos.size(); ++i) {
    TRY(cancel.check());
    const Path output = output_of(photos[i], photos, cutout_folder(session));
    if (!platform::path_exists(output)) {
      const Path file = session.folder / photos[i];
      if (auto photo = read_upright(file)) {
        TRY(cut_out(network, lock, *std::move(photo), output));
      } else if (!damage) {
        damage =
            media::picture_error(FailureName::kDamagedPicture, "图片解码失败", file, photo.error());
      }
    }
    progress.tell("photos", i + 1, photos.size());
  }
  if (damage) return std::unexpected(*std::move(damage));
  return {};
}

Result<> work(const Progress& progress, const CancelToken& cancel) {
  const ModelLock lock = TRY(progress.setup.lock());
  const Path model = TRY(get_cutout_model(
      lock, progress.setup.models,
      [&](uint64_t received) { progress.tell("download", received, lock.size); }, cancel));
  const OnnxNetwork network = TRY(OnnxNetwork::load(progress.setup.library, model));
  return cut_out_photos(network, lock, progress, cancel);
}

void take_larger(const uint8_t* from, uint8_t* to, size_t count) {
  for (size_t i = 0; i < count; ++i) to[i] = std::max(to[i], from[i]);
}

// Each sample becomes the largest of those up to `radius` steps before and behind it.
void grow(const uint8_t* from, uint8_t* to, size_t count, size_t step, size_t radius) {
  for (size_t shift = step; shift <= radius * step && shift < count; shift += step) {
    take_larger(from + shift, to, count - shift);
    take_larger(from, to + shift, count - shift);
  }
}

}  // namespace

media::Picture dilate_mask(const media::Picture& mask, uint32_t radius) {
  const size_t width = mask.size.width;
  media::Picture rows = mask;
  for (size_t row = 0; row < mask.samples.size(); row += width)
    grow(&mask.samples[row], &rows.samples[row], width, 1, radius);
  media::Picture grown = rows;
  grow(rows.samples.data(), grown.samples.data(), rows.samples.size(), width, radius);
  return grown;
}

Result<> Cutouts::run_cutout_jobs(const CutoutSetup& setup, const CaptureSession& session) {
  const CancelToken cancel;
  {
    std::lock_guard lock(mutex_);
    if (job_) return fail("Background removal is already running.");
    job_ = cancel;
  }
  const auto end = [](Cutouts* cutouts) {
    std::lock_guard lock(cutouts->mutex_);
    cutouts->job_.reset();
  };
  std::unique_ptr<Cutouts, decltype(end)> running(this, end);
  const Progress progress{setup, session};
  const Result<> result = work(progress, cancel);
  running.reset();  // whoever hears of the end may begin the next
  if (result) {
    progress.tell("done", 1, 1);
  } else if (result.error().is_cancelled()) {
    progress.tell("cancelled", 0, 0);
    return {};
  } else {
    progress.tell("failed", 0, 0, result.error().detail());
  }
  return result;
}

void Cutouts::cancel() {
  std::lock_guard lock(mutex_);
  if (job_) job_->cancel();
}

}  // namespace torvane::phone_link
