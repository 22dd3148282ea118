#include "pipeline/reshoot/connection_proof.h"

#include "base/failure_name.h"
#include "base/sha256.h"
#include "json/json.h"
#include "reconstruction/colmap/model_files.h"
#include "reconstruction/colmap/model_reader.h"
#include "reconstruction/colmap/registration.h"

namespace torvane::pipeline {
namespace {

// Adds the names, which must be plain and new.
bool add_names(const std::vector<std::string>& names, std::set<std::string>& all,
               std::set<std::string>& target) {
  return std::ranges::all_of(names, [&](const std::string& name) {
    return reconstruction::is_safe_image_name(name) && all.insert(name).second &&
           target.insert(name).second;
  });
}

bool add_checkpoint_names(const InputCheckpoint& inputs, std::set<std::string>& all,
                          ReshootHistory& history) {
  const PreparedCapture* own = find_base_project(inputs.sources);
  if (!own) return false;
  return std::ranges::all_of(inputs.sources, [&](const PreparedCapture& source) {
    const bool is_own = &source == own;
    return (source.id == kBaseProjectId && !is_own) ||
           add_names(source.names, all, is_own ? history.source_names : history.new_names);
  });
}

template <class T>
Result<std::string> text_or_null(const T* record) {
  if (!record) return std::string("null");
  return json::compact_text(*record);
}

Result<std::string> history_text(const PipelineStateFile& state, const ReshootHistory& history) {
  const auto* reshoot = state.reshoot ? &*state.reshoot : nullptr;
  const auto* inputs = state.inputs ? &*state.inputs : nullptr;
  const auto* plan = inputs && inputs->execution_plan ? &*inputs->execution_plan : nullptr;
  const ReshootRecipe* recipe = reshoot_recipe(state);
  const auto* snapshot =
      reshoot && reshoot->snapshot_v3_identity ? &*reshoot->snapshot_v3_identity : nullptr;
  std::string recipe_text = "null";
  if (recipe) {
    recipe_text = fmt::format("[{},{},{},{}]", TRY(json::compact_text(recipe->actual)),
                              TRY(json::compact_text(recipe->options.source_identity)),
                              TRY(json::compact_text(recipe->options.input_identity)),
                              TRY(json::compact_text(recipe->batch_id)));
  }
  const auto list = [](const std::set<std::string>& names) {
    return json::compact_text(std::vector<std::string>(names.begin(), names.end()));
  };
  return fmt::format(R"(["reshoot-connection-v1",{},{},{},{},{},{}])",
                     TRY(list(history.source_names)), TRY(list(history.new_names)),
                     TRY(text_or_null(snapshot)), TRY(text_or_null(plan)),
                     TRY(text_or_null(inputs ? &inputs->request : nullptr)), recipe_text);
}

Result<std::string> model_identity(const Path& model, const CancelToken& cancel) {
  Sha256 identity;
  for (const Path& file : TRY(reconstruction::locate_colmap_model_files(model))) {
    identity.add(file.filename().native());
    identity.add(TRY(sha256_file(file, cancel)));
  }
  return identity.hex();
}

uint64_t count_common(const std::set<std::string>& names, const std::set<std::string>& model) {
  return std::ranges::count_if(names, [&](const auto& name) { return model.contains(name); });
}

std::unexpected<Error> unconnected(std::string_view message) {
  return fail(FailureName::kUnconnectedCaptures, std::string(message));
}

}  // namespace

std::unexpected<Error> captures_not_joined_error() {
  return unconnected("补拍画面没有成功加入原项目。请确保新旧素材有足够重叠。");
}

Result<ReshootHistory> check_reshoot_history(const PipelineStateFile& state) {
  ReshootHistory history;
  std::set<std::string> all;
  const ReshootRecipe* recipe = reshoot_recipe(state);
  const bool complete =
      state.inputs ? add_checkpoint_names(*state.inputs, all, history)
                   : recipe && add_names(recipe->source_names, all, history.source_names) &&
                         add_names(recipe->new_names, all, history.new_names);
  if (!complete || history.source_names.empty() || history.new_names.empty())
    return incomplete_history_error();
  history.identity = sha256_text(TRY(history_text(state, history)));
  return history;
}

Result<std::optional<ConnectionProof>> verify_reshoot_connection(const PipelineStateFile& state,
                                                                 const Path& model,
                                                                 const CancelToken& cancel) {
  TRY(cancel.check());
  const bool must_add = state.inputs && state.inputs->execution_plan &&
                        state.inputs->execution_plan->success.require_any_new_source;
  if (!state.reshoot && !must_add) return std::nullopt;
  const ReshootHistory history = TRY(check_reshoot_history(state));
  std::set<std::string> registered;
  for (const auto& image : TRY(reconstruction::read_colmap_images(model)))
    if (!registered.insert(image.name).second) return incomplete_history_error();

  ConnectionProof proof{.source_identity = history.identity,
                        .old_registered = count_common(history.source_names, registered),
                        .new_registered = count_common(history.new_names, registered)};
  if (proof.new_registered == 0) return captures_not_joined_error();
  if (proof.old_registered == 0) return unconnected("补拍素材未能与原场景建立联系，已停止生成。");
  proof.reconstruction_identity = TRY(model_identity(model, cancel));
  return proof;
}

}  // namespace torvane::pipeline
