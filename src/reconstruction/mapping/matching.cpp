#include "reconstruction/mapping/matching.h"

#include "base/failure_name.h"
#include "base/log.h"
#include "base/text.h"
#include "engines/arguments.h"
#include "engines/colmap/cli_family.h"
#include "engines/colmap/log_line.h"
#include "engines/colmap/vocabulary_tree.h"
#include "platform/files.h"
#include "process/engine_process.h"
#include "reconstruction/mapping/database_step.h"
#include "reconstruction/mapping/feature_database.h"

namespace torvane::reconstruction {
namespace {

using engines::add_option;

constexpr uint32_t kLoopImages = 50;  // with which a picture is compared to find a loop

// What all matchers are told.
Result<std::vector<std::string>> matcher_args(const std::string& subcommand,
                                              const Matching& matching,
                                              const engines::EngineStep& step,
                                              const process::RunContext& run) {
  const std::string group =
      engines::matching_options(TRY(engines::colmap_cli_family(step.engines.colmap, run.cancel)));
  std::vector<std::string> arguments = {subcommand};
  add_option(arguments, "--database_path", matching.database);
  add_option(arguments, group + ".use_gpu", matching.gpu.has_value());
  add_option(arguments, group + ".gpu_index", matching.gpu);
  if (matching.guided) add_option(arguments, group + ".guided_matching", true);
  return arguments;
}

Result<> match(const std::vector<std::string>& arguments, const Matching& matching,
               const engines::EngineStep& step, process::RunContext& run) {
  return run_on_colmap_database(matching.database, arguments, step, run);
}

// Loop detection is a help, not a condition: without the tree the run goes on, and says so.
Result<std::optional<Path>> find_vocabulary_tree(const engines::EngineStep& step,
                                                 const process::RunContext& run) {
  const auto tree = engines::verify_vocabulary_tree(step.engines, run.cancel);
  if (tree) return *tree;
  if (tree.error().is_cancelled()) return fail(tree.error());
  log::warning("reconstruction::matching", "Loop detection left out: {}", tree.error().detail());
  engines::append_colmap_explanation(step, "Loop detection left out: " + tree.error().detail());
  run.report({.message = "引擎缺少词汇树，已跳过闭环检测"});
  return std::nullopt;
}

Result<> match_with_tree(const Path& tree, const Matching& matching, const Path& image_list,
                         uint32_t similar_images, const engines::EngineStep& step,
                         process::RunContext& run) {
  std::vector<std::string> arguments = TRY(matcher_args("vocab_tree_matcher", matching, step, run));
  add_option(arguments, "--VocabTreeMatching.vocab_tree_path", tree);
  add_option(arguments, "--VocabTreeMatching.match_list_path", image_list);
  add_option(arguments, "--VocabTreeMatching.num_images", similar_images);
  return match(arguments, matching, step, run);
}

// What the last COLMAP run of a log says of its trouble.
std::string last_reported_error(const Path& log) {
  const std::string text = without_colours(platform::read_file(log).value_or(""));
  const size_t run = text.rfind(process::kSectionStart);
  for (std::string_view line : lines(std::string_view(text).substr(run == text.npos ? 0 : run))) {
    const auto logged = engines::parse_log_line(line);
    if (logged && logged->severity == 'E') return std::string(logged->message);
    if (line.starts_with("ERROR: ")) return std::string(line);
  }
  return "";
}

}  // namespace

Result<> run_colmap_exhaustive_matcher(const Matching& matching, const engines::EngineStep& step,
                                       process::RunContext& run) {
  std::vector<std::string> arguments = TRY(matcher_args("exhaustive_matcher", matching, step, run));
  // COLMAP tells only of whole blocks how far it is, and at the end of each most cores are idle.
  // These take a few seconds.
  add_option(arguments, "--ExhaustiveMatching.block_size", matching.gpu ? 50 : 20);
  return match(arguments, matching, step, run);
}

Result<> run_colmap_sequential_matcher(const Matching& matching, bool loop_detection,
                                       const engines::EngineStep& step, process::RunContext& run) {
  std::optional<Path> tree;
  if (loop_detection) tree = TRY(find_vocabulary_tree(step, run));
  std::vector<std::string> arguments = TRY(matcher_args("sequential_matcher", matching, step, run));
  add_option(arguments, "--SequentialMatching.overlap", kFollowingFrames);
  add_option(arguments, "--SequentialMatching.loop_detection", tree.has_value());
  if (tree) {
    add_option(arguments, "--SequentialMatching.loop_detection_period", 10);
    add_option(arguments, "--SequentialMatching.loop_detection_num_images", kLoopImages);
    add_option(arguments, "--SequentialMatching.vocab_tree_path", *tree);
  }
  return match(arguments, matching, step, run);
}

Result<> run_colmap_matches_importer(const Matching& matching, const Path& pairs,
                                     const engines::EngineStep& step, process::RunContext& run) {
  std::vector<std::string> arguments = TRY(matcher_args("matches_importer", matching, step, run));
  add_option(arguments, "--match_list_path", pairs);
  add_option(arguments, "--match_type", std::string("pairs"));
  return match(arguments, matching, step, run);
}

Result<> run_colmap_vocab_tree_matcher(const Matching& matching, const Path& image_list,
                                       uint32_t similar_images, const engines::EngineStep& step,
                                       process::RunContext& run) {
  const Path tree = TRY(engines::verify_vocabulary_tree(step.engines, run.cancel));
  return match_with_tree(tree, matching, image_list, similar_images, step, run);
}

Result<> run_colmap_loop_matcher(const Matching& matching, const Path& image_list,
                                 const engines::EngineStep& step, process::RunContext& run) {
  const auto tree = TRY(find_vocabulary_tree(step, run));
  if (!tree) return {};
  return match_with_tree(*tree, matching, image_list, kLoopImages, step, run);
}

Result<> check_verified_matches(const Path& database, const engines::EngineStep& step) {
  const DatabaseTotals totals = TRY(read_database_totals(database));
  if (totals.verified_matches != 0) return {};
  if (const std::string reason = last_reported_error(step.log); !reason.empty())
    return fail("图片匹配没有得到结果，COLMAP 报告：" + reason);
  constexpr uint64_t kFewKeypoints = 100;  // in a picture; a plain wall has as many
  const bool few_details = totals.keypoints < totals.images * kFewKeypoints;
  // Noise counts as detail, too: a wall filmed in poor light has as much as any scene.
  return fail(
      FailureName::kUnusableCaptures,
      few_details
          ? "图片中可识别的细节太少，无法相互匹配。请拍摄纹理更丰富的场景，并避免模糊或过暗的画面。"
          : "图片之间没有足够的重叠，或只拍到了没有纹理的墙面，无法相互匹配。请重新拍摄，让相邻图片"
            "至少有一半内容相同，并拍入纹理更丰富的物体。");
}

}  // namespace torvane::reconstruction
