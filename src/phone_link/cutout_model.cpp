#include "phone_link/cutout_model.h"

#include <cstdlib>

#include "base/sha256.h"
#include "base/text.h"
#include "json/file.h"
#include "json/record.h"
#include "media/pictures/resize.h"
#include "net/download.h"
#include "platform/files.h"

namespace torvane::phone_link {

extern const std::string_view kShippedModelLock;

JSON_RECORD(ModelLock, required("name", &ModelLock::name),
            required("fileName", &ModelLock::file_name), required("sha256", &ModelLock::sha256),
            required("size", &ModelLock::size), required("inputName", &ModelLock::input_name),
            required("outputName", &ModelLock::output_name),
            required("inputSize", &ModelLock::input_size), required("urls", &ModelLock::urls));

namespace {

Result<> fetch(const ModelLock& lock, const std::string& url, const Path& temporary,
               const std::function<void(uint64_t)>& progress, const CancelToken& cancel) {
  TRY(net::download({.url = url, .file = temporary, .limit = lock.size, .progress = progress},
                    cancel));
  if (TRY(sha256_file(temporary, cancel)) == lock.sha256) return {};
  return fail("SHA-256 does not match the locked model");
}

bool is_here(const ModelLock& lock, const Path& model) {
  const auto status = platform::file_status(model);
  return status && status->is_regular() && status->size == lock.size;
}

}  // namespace

Result<ModelLock> ModelLock::in_force() {
  const char* const file = std::getenv("TORVANE_CUTOUT_MODEL");
  if (!file) return json::read<ModelLock>(kShippedModelLock);
  return json::read_file<ModelLock>(file);
}

Result<Path> get_cutout_model(const ModelLock& lock, const Path& folder,
                              const std::function<void(uint64_t)>& progress,
                              const CancelToken& cancel) {
  const Path model = folder / lock.file_name;
  if (is_here(lock, model)) return model;
  if (lock.urls.empty()) return fail("没有设置移除背景所需的模型。");

  TRY(platform::create_folders(folder));
  const Path temporary = model.native() + ".part";
  std::vector<std::string> failures;
  for (const std::string& url : lock.urls) {
    const auto fetched = fetch(lock, url, temporary, progress, cancel);
    TRY(cancel.check());
    if (fetched) {
      TRY(platform::install(temporary, model));
      return model;
    }
    failures.push_back(url + ": " + fetched.error().detail());
  }
  return fail("Could not download the background model. " + join(failures, "; "));
}

bool can_get_cutout_model(const Path& folder) {
  const auto lock = ModelLock::in_force();
  return lock && (!lock->urls.empty() || is_here(*lock, folder / lock->file_name));
}

Result<media::Picture> predict_cutout_mask(const OnnxNetwork& network, const ModelLock& lock,
                                           const media::Picture& photo) {
  // What the network was trained with, for red, green and blue.
  constexpr float kMean[] = {0.485f, 0.456f, 0.406f}, kDeviation[] = {0.229f, 0.224f, 0.225f};
  const media::PictureSize size{lock.input_size, lock.input_size};
  const size_t pixels = size_t{size.width} * size.height;
  const media::Picture small = TRY(media::resized(photo, size, {}, media::ResizeFilter::kTriangle));
  OnnxNetwork::Tensor input{.name = lock.input_name,
                            .shape = {1, 3, lock.input_size, lock.input_size},
                            .values = std::vector<float>(3 * pixels)};
  for (size_t channel = 0; channel < 3; ++channel)
    for (size_t i = 0; i < pixels; ++i)
      input.values[channel * pixels + i] =
          (small.samples[i * small.channels + channel] / 255.0f - kMean[channel]) /
          kDeviation[channel];

  const std::vector<float> found = TRY(network.run(input, lock.output_name));
  if (found.size() != pixels)
    return fail(fmt::format("Unexpected model output size {}", found.size()));
  media::Picture mask{.size = size, .channels = 1, .samples = std::vector<uint8_t>(pixels)};
  std::ranges::transform(found, mask.samples.begin(), [](float value) {
    return static_cast<uint8_t>(std::round(std::clamp(value, 0.0f, 1.0f) * 255));
  });
  return mask;
}

}  // namespace torvane::phone_link
