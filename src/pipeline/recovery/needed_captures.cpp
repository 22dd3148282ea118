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

Result<CaptureRecord> take_record(const Run& run, const CaptureInput& capture) {
  TRY(check_identity(capture));
  auto record = TRY(record_capture(capture, run.digests, run.context));
  TRY(check_identity(capture));
  return record;
}

// Kept at once: a run that is stopped has a record of all that it has read.
Result<> keep(Run& run, CaptureRecord record) {
  auto& records = run.inputs().captures;
  const auto known = std::ranges::find(records, record.id, &CaptureRecord::id);
  if (known == records.end()) {
    records.push_back(std::move(record));
  } else if (*known == record) {
    return {};
  } else {
    *known = std::move(record);
  }
  return save_pipeline_state(run.paths, run.state);
}

}  // namespace

bool is_taken_in(const project::ProjectPaths& paths, const InputCheckpoint& inputs,
                 const CaptureInput& material) {
  return std::ranges::any_of(inputs.sources, [&](const PreparedCapture& source) {
    return source.id == material.id && source.identity == material.identity &&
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
  for (const CaptureInput& capture : captures->items) {
    const CaptureRecord* known = find_record(run.inputs().captures, capture.id);
    if (is_taken_in(run.paths, run.inputs(), capture)) {
      if (known && has_visibly_changed(capture.source, *known))
        changed.push_back(source_display_name(run.inputs(), capture.id));
      continue;
    }
    auto record = known ? confirm_capture(capture, *known, run.digests, run.context)
                        : take_record(run, capture);
    TRY(keep(run, TRY(std::move(record))));
  }
  if (!changed.empty())
    run.context.report({.message = "素材在读取之后发生了变化，模型仍使用当时的画面：" +
                                   media::first_names(changed),
                        .warning = true});
  return {};
}

Result<> check_capture_unchanged(const Run& run, const CaptureInput& capture) {
  const CaptureRecord* known = find_record(run.inputs().captures, capture.id);
  if (!known) return check_identity(capture);
  TRY(confirm_capture(capture, *known, run.digests, run.context));
  return {};
}

}  // namespace torvane::pipeline
