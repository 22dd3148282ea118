#include "tasks/requests/seen_capture.h"

#include "media/files_identity.h"
#include "pipeline/inputs/input_identity.h"
#include "pipeline/inputs/input_paths.h"

namespace torvane::tasks {

ServiceResult<> check_seen_capture(const Path& capture, std::string_view identity) {
  const auto inputs = std::get<pipeline::CaptureInputs>(pipeline::single_input(capture).value);
  const auto found = pipeline::compute_input_identity(inputs.items[0].source);
  if (!found) return fail("INPUT_CHANGED", found.error().text());
  if (*found != identity) return fail("INPUT_CHANGED", media::material_changed_error().detail());
  return {};
}

}  // namespace torvane::tasks
