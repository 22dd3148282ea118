#include "reconstruction/mapping/mapper.h"

#include "base/failure_name.h"
#include "base/log.h"
#include "base/text.h"
#include "platform/random.h"
#include "presets/current_config.h"
#include "reconstruction/mapping/bundle_adjustment.h"
#include "reconstruction/mapping/feature_database.h"
#include "reconstruction/mapping/features.h"
#include "reconstruction/mapping/first_images.h"
#include "reconstruction/mapping/mapper_attempts.h"
#include "reconstruction/mapping/mapper_output.h"
#include "reconstruction/mapping/model_selection.h"
#include "reconstruction/mapping/name_list.h"
#include "reconstruction/mapping/one_place.h"

namespace torvane::reconstruction {
namespace {

// COLMAP said plainly that no model came out, and nothing else went wrong.
const EngineFailure* no_model_failure(const Error& error) {
  const EngineFailure* failure = error.engine_failure();
  return failure && failure->no_usable_sparse_model ? failure : nullptr;
}

// Begins the model again with other images.
class OtherFirstImages {
 public:
  OtherFirstImages(const MapperCommand& command, FirstImages images, bool began_with_bad_cameras,
                   MapperAttempts& attempts, const engines::EngineStep& step,
                   const CancelToken& cancel)
      : command_(command),
        images_(std::move(images)),
        attempts_(attempts),
        step_(step),
        cancel_(cancel),
        has_bad_cameras_(began_with_bad_cameras) {}

  // Until one gives a model of all images.
  Result<> run() {
    for (size_t i = 0; i < images_.image_ids.size() && !is_complete(); ++i) {
      TRY(cancel_.check());
      TRY(try_image(i));
    }
    if (best_) return select_mapper_model(*best_, command_.output, cancel_);
    const Error failed = failure();
    return fail(is_lens_unknown() ? named(FailureName::kUnknownLens, failed) : failed);
  }

 private:
  Error failure() {
    if (auto last = attempts_.take_last_failure()) return Error::engine_failed(*std::move(last));
    return named(FailureName::kNoUsableModel,
                 Error::message("COLMAP initialization produced invalid camera parameters; bounded "
                                "alternative initializations did not produce a better valid "
                                "reconstruction"));
  }
  // The images fit together, but no lens that can exist fits them. Who stays in one place tells as
  // little of it.
  bool is_lens_unknown() const {
    return has_bad_cameras_ && images_.match_well &&
           !taken_from_one_place(command_.database).value_or(false);
  }
  bool is_complete() const { return best_ && best_->registered_images >= images_.input_images; }

  template <class... Args>
  void explain(fmt::format_string<Args...> format, Args&&... args) const {
    append_colmap_explanation(step_, fmt::format(format, std::forward<Args>(args)...));
  }

  Result<> try_image(size_t i) {
    MapperCommand command = command_;
    command.first_image = images_.image_ids[i];
    command.output = command_.output.parent_path() /
                     ("initialization-attempt-" + platform::random_uuid().text());
    const std::string check =
        fmt::format("Initialization check {}/{}", i + 1, images_.image_ids.size());
    explain(
        "{}: first image ID {}. BA remains parallel; no fixed second image or relaxed "
        "geometric threshold.",
        check, *command.first_image);

    if (const auto ran = attempts_.run_mapper(command); !ran) {
      const EngineFailure* failure = no_model_failure(ran.error());
      if (!failure) return ran;
      explain("{} rejected geometrically; {} and checking the remaining frozen seeds.\n{}", check,
              best_ ? "retaining the previous verified candidate"
                    : "no verified candidate is available",
              ran.error().text());
      attempts_.remember(*failure);
      return {};
    }
    auto model = TRY(find_mapper_model(command.output, cancel_));
    if (!model) return {};
    if (!model->is_valid()) {
      has_bad_cameras_ = true;
      explain("Initialization check {}: initialization_rejection=invalid_intrinsics\n{}", i + 1,
              join(model->camera_problems, "\n"));
    } else if (!best_ || model->registered_images > best_->registered_images) {
      explain(
          "Valid initialization adopted: {}/{} registered images. Previous model outputs are "
          "preserved.",
          model->registered_images, images_.input_images);
      best_ = std::move(model);
    }
    return {};
  }

  const MapperCommand& command_;
  const FirstImages images_;
  MapperAttempts& attempts_;
  const engines::EngineStep& step_;
  const CancelToken& cancel_;
  std::optional<MapperModel> best_;
  bool has_bad_cameras_;  // in some attempt
};

// The images to begin again with, when the first result can't stay. The log is told why.
Result<std::optional<FirstImages>> plan_other_beginning(const MapperCommand& command,
                                                        bool ended_without_model,
                                                        const engines::EngineStep& step,
                                                        const CancelToken& cancel) {
  const auto model = TRY(find_mapper_model(command.output, cancel));
  if (ended_without_model ? model.has_value() : !model || model->is_valid()) return std::nullopt;
  const auto images = TRY(select_first_images(command, cancel));
  if (!images) return std::nullopt;
  if (!model) {
    append_colmap_explanation(
        step, fmt::format("The first unconstrained Mapper attempt ended with an explicit geometric "
                          "no-model result; checking at most {} deterministic first-image "
                          "initializations. Original images, masks, matches, camera parameters and "
                          "geometric thresholds are unchanged.\n"
                          "[Torvane] initialization_rejection=no_sparse_model",
                          images->image_ids.size()));
    return images;
  }
  // When most images have found their place, the cameras can't be far off.
  const double ratio = static_cast<double>(model->registered_images) / images->input_images;
  if (ratio >= presets::current_pipeline_config()->shared.good_registration_ratio)
    return std::nullopt;
  append_colmap_explanation(
      step, fmt::format("Invalid cold Mapper intrinsics with {}/{} registered images; checking at "
                        "most {} deterministic first-image initializations. Original images, "
                        "masks, matches and geometric thresholds are unchanged.\n"
                        "[Torvane] initialization_rejection=invalid_intrinsics\n{}",
                        model->registered_images, images->input_images, images->image_ids.size(),
                        join(model->camera_problems, "\n")));
  return images;
}

// 0 when that can't be said.
uint64_t count_images(const MapperCommand& command) {
  if (command.image_list) {
    const auto names = read_name_list(*command.image_list, "Mapper");
    return names ? names->size() : 0;
  }
  return read_database_totals(command.database).value_or(DatabaseTotals()).images;
}

}  // namespace

Result<> run_colmap_mapper(MapperCommand command, const engines::EngineStep& step,
                           process::RunContext& run) {
  command.panorama |= TRY(read_panorama_camera(command.database)).has_value();
  const auto decision = TRY(choose_mapper_ba_backend(command, step.engines.colmap, run.cancel));
  append_colmap_explanation(step, decision.reason);
  log::info("engines::colmap", "{}", decision.reason);

  MapperAttempts attempts(step, decision, count_images(command), run);
  const auto first = attempts.run_mapper(command);
  const EngineFailure* no_model = first ? nullptr : no_model_failure(first.error());
  if ((!first && !no_model) || !command.begins_anew()) return first;
  auto images = plan_other_beginning(command, no_model != nullptr, step, run.cancel);
  if (images && !*images) return first;

  if (no_model) attempts.remember(*no_model);
  const Result<> ended =
      images ? OtherFirstImages(command, **std::move(images), !no_model, attempts, step, run.cancel)
                   .run()
             : fail(images.error());
  if (!ended) return fail(attempts.with_history(ended.error()));
  return {};
}

}  // namespace torvane::reconstruction
