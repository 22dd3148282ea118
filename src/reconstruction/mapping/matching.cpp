#include "reconstruction/mapping/matching.h"

#include "engines/arguments.h"
#include "engines/colmap/vocabulary_tree.h"

namespace torvane::reconstruction {
namespace {

using engines::add_option;

// What all matchers are told.
Result<std::vector<std::string>> matcher_args(const std::string& subcommand,
                                              const Matching& matching,
                                              const engines::EngineStep& step,
                                              const process::RunContext& run) {
  const std::string group =
      TRY(engines::matching_option_group(step.engines, subcommand, run.cancel));
  std::vector<std::string> arguments = {subcommand};
  add_option(arguments, "--database_path", matching.database);
  add_option(arguments, group + ".use_gpu", matching.gpu.has_value());
  add_option(arguments, group + ".gpu_index", matching.gpu);
  return arguments;
}

Result<> match(const std::vector<std::string>& arguments, const Matching& matching,
               const engines::EngineStep& step, process::RunContext& run) {
  return engines::run_colmap_command(step, arguments, matching.database.parent_path(), run);
}

}  // namespace

Result<> run_colmap_exhaustive_matcher(const Matching& matching, const engines::EngineStep& step,
                                       process::RunContext& run) {
  return match(TRY(matcher_args("exhaustive_matcher", matching, step, run)), matching, step, run);
}

Result<> run_colmap_sequential_matcher(const Matching& matching, bool loop_detection,
                                       const engines::EngineStep& step, process::RunContext& run) {
  std::optional<Path> tree;
  if (loop_detection) tree = TRY(engines::verify_vocabulary_tree(step.engines, run.cancel));
  std::vector<std::string> arguments = TRY(matcher_args("sequential_matcher", matching, step, run));
  add_option(arguments, "--SequentialMatching.overlap", 10);
  add_option(arguments, "--SequentialMatching.loop_detection", loop_detection);
  if (tree) {
    add_option(arguments, "--SequentialMatching.loop_detection_period", 10);
    add_option(arguments, "--SequentialMatching.loop_detection_num_images", 50);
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
  std::vector<std::string> arguments = TRY(matcher_args("vocab_tree_matcher", matching, step, run));
  add_option(arguments, "--VocabTreeMatching.vocab_tree_path", tree);
  add_option(arguments, "--VocabTreeMatching.match_list_path", image_list);
  add_option(arguments, "--VocabTreeMatching.num_images", similar_images);
  return match(arguments, matching, step, run);
}

}  // namespace torvane::reconstruction
