// What the user changes in a finished model: its file stays as it is. Every change is a revision of
// its own; one that was made on an older revision is refused.
#pragma once

#include "commands/one_project.h"
#include "commands/services.h"
#include "reconstruction/splats/editing.h"
#include "reconstruction/splats/transform.h"

namespace torvane::commands {

struct BeginEditSave {
  std::string project_id;
  reconstruction::GaussianEditDraft edit_state;
  static const json::Type& json();
};
struct BegunEditSave {
  Uuid edit_id;
  uint64_t expected_mask_bytes = 0;
  static const json::Type& json();
};
Result<BegunEditSave> begin_gaussian_edit_save(Services& services, const BeginEditSave& request);

struct CommitEditSave {
  std::optional<Uuid> edit_id;
  static const json::Type& json();
};
// With the deletion bitmap of the whole model.
Result<reconstruction::GaussianEditing> commit_gaussian_edit_save(Services& services,
                                                                  const CommitEditSave& request,
                                                                  std::string_view bitmap);

Result<reconstruction::GaussianEditing> reset_gaussian_edits(Services& services,
                                                             const OneProject& request);

struct ApplyCleanup {
  std::string project_id;
  std::optional<CleanupStrength> strength;  // nothing takes an earlier one back
  static const json::Type& json();
};
struct AppliedCleanup {
  reconstruction::GaussianEditing editing;
  std::vector<uint8_t> mask;
  static const json::Type& json();
};
// In place of the user's crop and deletions.
Result<AppliedCleanup> apply_gaussian_cleanup(Services& services, const ApplyCleanup& request);

struct SaveTransform {
  std::string project_id;
  reconstruction::GaussianTransform transform;
  static const json::Type& json();
};
Result<reconstruction::GaussianTransform> save_gaussian_transform(Services& services,
                                                                  const SaveTransform& request);

}  // namespace torvane::commands
