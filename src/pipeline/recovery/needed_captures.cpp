#include "pipeline/recovery/needed_captures.h"

#include "media/pictures/picture_advice.h"
#include "pipeline/inputs/input_identity.h"
#include "pipeline/inputs/input_paths.h"
#include "pipeline/state/capture_messages.h"
#include "pipeline/state/run_documents.h"
#include "platform/files.h"

namespace torvane::pipeline {
namespace {

bool is_prepared(const project::ProjectPaths& paths, const PreparedCapture& source) {
  return !source.names.empty() && std::ranges::all_of(source.names, [&](const std::string& name) {
    return platform::is_file(paths.frames_dir / name) &&
           platform::is_file(paths.colmap_frames_dir / name);
  });
}

// Without a record only the dates can tell, as they were when the user saw the capture.
Result<> check_identity(const CaptureInput& capture) {
  if (capture.identity && TRY(compute_input_identity(capture.source)) == *capture.identity)
    return {};
  return input_changed_error(capture.source);
}

// From here on other dates don't matter.
Result<> begin_record(Run& run, const CaptureInput& capture) {
  if (find_record(run.inputs().captures, capture.id)) return {};
  CaptureRecord listed = TRY(list_capture(capture));
  TRY(check_identity(capture));
  run.inputs().captures.push_back(std::move(listed));
  return save_pipeline_state(run.paths, run.state);
}

// Whoever stops a run that reads many GB goes on there.
Result<> complete_record(Run& run, const CaptureInput& capture) {
  CaptureRecord& record = *std::ranges::find(run.inputs().captures, capture.id, &CaptureRecord::id);
  const CaptureRecord before = record;
  const auto confirmed = confirm_capture(capture, record, run.digests, run.context);
  if (record == before) return confirmed;
  const auto saved = save_pipeline_state(run.paths, run.state);
  return confirmed ? saved : confirmed;
}

}  // namespace

bool is_taken_in(const project::ProjectPaths& paths, const InputCheckpoint& inputs,
                 const CaptureInput& capture) {
  return std::ranges::any_of(inputs.sources, [&](const PreparedCapture& source) {
    return source.id == capture.id && source.identity == capture.identity &&
           is_prepared(paths, source);
  });
}

std::optional<GenerationInputs> needed_captures(const project::ProjectPaths& paths,
                                                const InputCheckpoint& inputs) {
  const auto* captures = std::get_if<CaptureInputs>(&inputs.request.value);
  if (!captures) return inputs.request;
  CaptureInputs needed;
  for (const CaptureInput& capture : captures->items)
    if (!has_vanished(capture.source) || !is_taken_in(paths, inputs, capture))
      needed.items.push_back(capture);
  if (needed.items.empty()) return std::nullopt;
  return GenerationInputs{std::move(needed)};
}

Result<> record_captures(Run& run) {
  const auto needed = needed_captures(run.paths, run.inputs());
  const auto* captures = needed ? std::get_if<CaptureInputs>(&needed->value) : nullptr;
  if (!captures) return {};
  TRY(list_distinct_paths(*needed));
  std::vector<std::string> changed;
  std::vector<const CaptureInput*> to_read;
  for (const CaptureInput& capture : captures->items) {
    const CaptureRecord* known = find_record(run.inputs().captures, capture.id);
    if (is_taken_in(run.paths, run.inputs(), capture)) {
      if (known && has_visibly_changed(capture.source, *known))
        changed.push_back(source_display_name(run.inputs(), capture.id));
      continue;
    }
    TRY(begin_record(run, capture));
    to_read.push_back(&capture);
  }
  for (const CaptureInput* capture : to_read) TRY(complete_record(run, *capture));
  if (!changed.empty())
    run.context.report({.message = "素材在读取之后发生了变化，模型仍使用当时的画面：" +
                                   media::first_names(changed),
                        .warning = true});
  return {};
}

Result<> check_capture_unchanged(const Run& run, const CaptureInput& capture) {
  const CaptureRecord* known = find_record(run.inputs().captures, capture.id);
  if (!known) return check_identity(capture);
  CaptureRecord record = *known;
  return confirm_capture(capture, record, run.digests, run.context);
}

}  // namespace torvane::pipeline
