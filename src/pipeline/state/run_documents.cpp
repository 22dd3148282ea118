#include "pipeline/state/run_documents.h"

#include "project/document.h"

namespace torvane::pipeline {

Result<PipelineStateFile> load_pipeline_state(const project::ProjectPaths& paths) {
  constexpr uint64_t kLargestState = 256 << 20;  // a hundred thousand pictures need half of it
  return json::read_file<PipelineStateFile>(paths.state_file, kLargestState);
}

Result<> save_pipeline_state(const project::ProjectPaths& paths, const PipelineStateFile& state) {
  return project::save_json_document(paths.state_file, state);
}

Result<> save_training_state(const project::ProjectPaths& paths, const PipelineStateFile& state) {
  const auto saved = save_pipeline_state(paths, state);
  if (saved) return saved;
  return fail(saved.error().with_io_context(
      "training_preparation_operation=save_training_state\npath_role=project_state"));
}

Error attach_terminal_failure(const Error& primary, TerminalStep step, const Error& secondary) {
  const bool unparsable = secondary.kind() == Error::Kind::kUnparsableOutput;
  const IoKind kind =
      unparsable ? IoKind::kInvalidData : secondary.io_kind().value_or(IoKind::kOther);
  const auto number = secondary.os_error();
  std::string lines = fmt::format(
      "Terminal record persistence failed\n"
      "terminal_save_operation={}\n"
      "path_role={}\n"
      "secondary_error_kind={}\n"
      "secondary_os_error={}",
      name_of(step), step == TerminalStep::kWriteMetadata ? "project_metadata" : "project_state",
      name_of(kind), number ? std::to_string(*number) : "none");
  if (unparsable)
    lines += fmt::format("\njson_line={}\njson_column={}", secondary.line(), secondary.column());
  return primary.with_context(lines);
}

}  // namespace torvane::pipeline
