#include "reconstruction/mapping/mapper_attempts.h"

#include <mutex>
#include <set>

#include "base/log.h"
#include "base/text.h"
#include "engines/arguments.h"
#include "platform/files.h"
#include "reconstruction/mapping/mapper_output.h"

namespace torvane::reconstruction {
namespace {

using engines::append_colmap_explanation;

// An attempt after those that it has behind it, each without a history of its own.
void flatten(const EngineFailure& failure, std::vector<EngineFailure>& flat) {
  for (const EngineFailure& earlier : failure.previous_attempts) flatten(earlier, flat);
  flat.push_back(failure);
  flat.back().previous_attempts.clear();
}

// The same again on the processor can help, unless files were the trouble.
bool may_work_on_processor(const Error& error) {
  const EngineFailure* failure = error.engine_failure();
  return failure && failure->failure_class != FailureClass::kMapperStorage;
}

// Debian's build of COLMAP 4.2.1 frees memory twice whenever it places an image by its matches
// alone. Which programs have crashed so is remembered until this one ends.
std::mutex crashing_mutex;
std::set<Path> crashing;

bool places_by_matches(const Path& colmap) {
  std::lock_guard lock(crashing_mutex);
  return !crashing.contains(colmap);
}

bool crashed_placing_by_matches(const Error& error) {
  const EngineFailure* failure = error.engine_failure();
  return failure && failure->termination.crashed() &&
         failure->detail.contains("structure-less fallback");
}

}  // namespace

Error with_previous_attempts(const Error& error, const std::vector<EngineFailure>& failures) {
  if (failures.empty() || error.is_cancelled()) return error;
  std::vector<EngineFailure> flat;
  for (const EngineFailure& failure : failures) flatten(failure, flat);
  const EngineFailure* own = error.engine_failure();
  if (own)
    for (const EngineFailure& failure : own->previous_attempts) flatten(failure, flat);
  constexpr size_t kMostAttempts = 8;
  if (flat.size() > kMostAttempts) flat.erase(flat.begin(), flat.end() - kMostAttempts);

  if (own) {
    EngineFailure failure = *own;
    failure.previous_attempts = std::move(flat);
    return error.with_engine_failure(std::move(failure));
  }
  std::vector<std::string> lines;
  for (const EngineFailure& failure : flat)
    lines.push_back(fmt::format("Previous Mapper geometry attempt {}: {}\n{}", lines.size() + 1,
                                failure.termination.text(),
                                first_characters(failure.detail, 1024)));
  return error.with_context(join(lines, "\n"));
}

std::optional<EngineFailure> MapperAttempts::take_last_failure() {
  if (failures_.empty()) return std::nullopt;
  EngineFailure last = std::move(failures_.back());
  failures_.pop_back();
  return last;
}

Error MapperAttempts::with_history(const Error& error) const {
  return with_previous_attempts(error, failures_);
}

Result<> MapperAttempts::run_once(const MapperCommand& command) {
  TRY(platform::create_folders(command.output));
  std::vector<std::string> arguments = mapper_args(command);
  append_mapper_ba_args(arguments, decision_);
  if (!places_by_matches(step_.engines.colmap))
    engines::add_option(arguments, "--Mapper.structure_less_registration_fallback", false);
  TRY(engines::run_colmap_command(step_, arguments, command.database.parent_path(), run_,
                                  &progress_));
  const auto written = check_written_models(command.output);
  if (written) return {};
  return fail(Error::engine_failed(
      {.engine = PipelineEngine::kColmap,
       .step = arguments[0],
       .detail = "The mapper reported success, but has not written its model completely: " +
                 written.error().text(),
       .termination = ProcessTermination::exited(0),
       .failure_class = FailureClass::kMapperStorage,
       .heuristic = true}));
}

Result<> MapperAttempts::run_again(const MapperCommand& command, const Error& failure) {
  const auto second = [&]() -> Result<> {
    TRY(check_mapper_output(command));  // links may have changed while the first run went on
    TRY(platform::remove_tree(command.output));
    return run_past_crash(command);
  }();
  if (!second) return fail(with_previous_attempts(second.error(), {*failure.engine_failure()}));
  return {};
}

Result<> MapperAttempts::run_past_crash(const MapperCommand& command) {
  const bool may_crash = places_by_matches(step_.engines.colmap);
  const auto first = run_once(command);
  if (first || !may_crash || !crashed_placing_by_matches(first.error())) return first;
  append_colmap_explanation(step_,
                            "This COLMAP crashes when it places an image by its matches alone; "
                            "resetting mapper output and leaving such images out.");
  {
    std::lock_guard lock(crashing_mutex);
    crashing.insert(step_.engines.colmap);
  }
  return run_again(command, first.error());
}

Result<> MapperAttempts::run_mapper(const MapperCommand& command) {
  TRY(check_mapper_output(command));
  const auto first = run_past_crash(command);
  if (first || !decision_.uses_gpu() || !may_work_on_processor(first.error())) return first;

  const Error& failure = first.error();
  log::warning("engines::colmap",
               "Global Caspar mapper failed on GPU {}; retrying once with Ceres: {}",
               decision_.gpu_index, failure.text());
  append_colmap_explanation(
      step_,
      "Global Caspar mapper failed; resetting mapper output and retrying once with "
      "local/global Ceres: " +
          failure.text());
  engines::disable_caspar(decision_.gpu_index, step_.engines.colmap,
                          "Caspar mapper process failed; Ceres fallback activated");
  decision_ = adjust_on_processor("Ceres retained after Caspar compatibility fallback");

  TRY(run_again(command, failure));
  append_colmap_explanation(step_,
                            "Ceres fallback completed successfully; Caspar is disabled for this "
                            "engine/GPU for the remainder of the application process.");
  return {};
}

}  // namespace torvane::reconstruction
