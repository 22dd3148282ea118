#include "reconstruction/mapping/matching.h"

#include "base/log.h"
#include "base/text.h"
#include "engines/colmap/vocabulary_tree.h"
#include "media/working_files.h"
#include "pipeline/reshoot/snapshot/source_base.h"
#include "pipeline/stages/pair_list.h"
#include "pipeline/stages/stages.h"
#include "presets/reconstruction_settings.h"
#include "process/adjusted_progress.h"
#include "reconstruction/colmap/registration.h"
#include "reconstruction/mapping/feature_database.h"
#include "reconstruction/mapping/retrieval.h"

namespace torvane::pipeline {
namespace {

using Names = std::vector<std::string>;

using presets::kMostPairsBetweenCaptures;
// Up to so many pictures are all compared with each other when a finished project is built anew.
constexpr size_t kMostExhaustive = 200;

// Of the stage's progress: finding out which pictures look alike ends here at the latest, and loops
// begin there. Most of the time goes by in between, while pairs are compared.
constexpr float kSelection = 0.2F, kLoopsStart = 0.75F;

class SourceMatching {
 public:
  explicit SourceMatching(Run& run)
      : run_(run),
        expanded_(run.inputs().expanded_matching),
        matching_{.database = run.database(), .gpu = run.colmap_gpu()} {}

  Result<> match_single_capture(const PreparedCapture& source) {
    if (expanded_) {
      TRY(reconstruction::forget_verified_matches(matching_.database));
      matching_.guided = true;
    }
    const auto how = order_of(source);
    if (how.sequential)
      return reconstruction::run_colmap_sequential_matcher(matching_, how.loop_detection,
                                                           run_.colmap_step(), run_.context);
    return reconstruction::run_colmap_exhaustive_matcher(matching_, run_.colmap_step(),
                                                         run_.context);
  }

  // All that there is, whatever has been matched before. False where that would take too long and
  // the engine can't tell which pictures look alike.
  Result<bool> match_afresh(const std::vector<PreparedCapture>& sources) {
    const Names names = picture_names(sources);
    if (names.size() <= kMostExhaustive) {
      TRY(reconstruction::run_colmap_exhaustive_matcher(matching_, run_.colmap_step(),
                                                        run_.context));
      return true;
    }
    const auto tree = engines::verify_vocabulary_tree(run_.engines, run_.cancel());
    TRY(run_.cancel().check());
    if (!tree) return false;
    const Path list = run_.paths.colmap_dir / "all-images.txt";
    TRY(media::write_working_file(list, join(names, "\n") + "\n"));
    TRY(reconstruction::run_colmap_vocab_tree_matcher(matching_, list, 60, run_.colmap_step(),
                                                      run_.context));
    return true;
  }

  // Each source in itself, and with all before it.
  Result<> match_captures(const std::vector<PreparedCapture>& sources) {
    const Path file = run_.paths.colmap_dir / "input-pairs.txt";
    PairList pairs = TRY(PairList::create(file));
    Names before, in_loops;
    const process::AdjustedProgress progress(run_.context, [this](process::StepProgress& step) {
      process::place_in_whole(step, part_.start, part_.end);
    });
    for (const PreparedCapture& source : sources) {
      TRY(add_pairs_between(before, source.names, pairs));
      const auto how = order_of(source);
      // The finished project that others are added to has been matched.
      if (source.id != kBaseProjectId) TRY(add_pairs_within(source.names, how.sequential, pairs));
      if (how.loop_detection) std::ranges::copy(source.names, std::back_inserter(in_loops));
      std::ranges::copy(source.names, std::back_inserter(before));
    }
    TRY(pairs.close());
    part_ = {part_.end, in_loops.empty() ? 1 : kLoopsStart};
    if (pairs.size() > 0)
      TRY(reconstruction::run_colmap_matches_importer(matching_, file, run_.colmap_step(),
                                                      run_.context));
    if (in_loops.empty()) return {};
    part_ = {kLoopsStart, 1};
    const Path list = run_.paths.colmap_dir / "loop-images.txt";
    TRY(media::write_working_file(list, join(in_loops, "\n") + "\n"));
    return reconstruction::run_colmap_loop_matcher(matching_, list, run_.colmap_step(),
                                                   run_.context);
  }

 private:
  presets::ImageMatching order_of(const PreparedCapture& source) const {
    const CaptureInput* capture = find_capture(run_.inputs().request, source.id);
    return presets::choose_image_matching(
        run_.state.preset, run_.state.planner_enabled,
        source.video ? ProjectInputType::kVideo : ProjectInputType::kImages, source.names.size(),
        capture ? capture->image_matching_strategy : ImageMatchingStrategy::kExhaustive);
  }

  Result<> add_pairs_between(const Names& before, const Names& names, PairList& pairs) {
    if (before.size() * names.size() <= kMostPairsBetweenCaptures)
      return add_every_nth(1, before, names, pairs);
    const auto tree = engines::verify_vocabulary_tree(run_.engines, run_.cancel());
    TRY(run_.cancel().check());
    if (!tree) {
      log::warning("pipeline::matching", "Captures are compared by samples: {}",
                   tree.error().detail());
      run_.context.report({.message = "引擎缺少词汇树，正在抽样比较不同素材的图片"});
      const size_t most = kMostPairsBetweenCaptures * (expanded_ ? 2 : 1);
      return add_every_nth((before.size() * names.size() + most - 1) / most, before, names, pairs);
    }
    part_ = {part_.end, part_.end + kSelection / run_.inputs().sources.size()};
    const Names placed = TRY(without_lost_pictures(before));
    const auto similar = TRY(reconstruction::retrieve_colmap_source_candidates(
        {.database = run_.database(),
         .source_images = placed,
         .query_images = names,
         .candidates_each = expanded_ ? 60u : 30u},
        run_.colmap_step(), run_.context));
    for (const auto& pair : similar) TRY(pairs.add(pair.query_image, pair.source_image));
    return {};
  }

  // Pictures of the finished project that have no place in its model would only take that of
  // others.
  Result<Names> without_lost_pictures(Names names) const {
    if (!run_.state.reshoot) return names;
    const auto placed = TRY(reconstruction::read_registered_names(base_model(run_.paths)));
    const Names& project = run_.inputs().sources.front().names;
    const std::set<std::string_view> of_project(project.begin(), project.end());
    std::erase_if(names, [&](const std::string& name) {
      return of_project.contains(name) && !placed.contains(name);
    });
    return names;
  }

  // Spread evenly, so that all pictures have their share.
  static Result<> add_every_nth(size_t n, const Names& before, const Names& names,
                                PairList& pairs) {
    for (size_t i = 0; i < before.size(); ++i)
      for (size_t j = i % n; j < names.size(); j += n) TRY(pairs.add(before[i], names[j]));
    return {};
  }

  Result<> add_pairs_within(const Names& names, bool sequential, PairList& pairs) {
    size_t reach = sequential ? reconstruction::kFollowingFrames : names.size();
    if (expanded_)
      reach = std::max(reach, kMostPairsBetweenCaptures / std::max<size_t>(names.size(), 1));
    for (size_t i = 0; i < names.size(); ++i) {
      TRY(run_.cancel().check());
      for (size_t j = i + 1; j < names.size() && j - i <= reach; ++j)
        TRY(pairs.add(names[i], names[j]));
    }
    return {};
  }

  Run& run_;
  const bool expanded_;
  reconstruction::Matching matching_;
  // Of the stage's progress: what COLMAP does now.
  struct {
    float start = 0, end = 0;
  } part_;
};

// The finished project that captures are added to has a model that nothing can be added to.
bool builds_project_anew(const Run& run) {
  const auto& plan = run.inputs().execution_plan;
  return run.state.reshoot && plan &&
         std::holds_alternative<FullReconstruction>(plan->reconstruction.value);
}

}  // namespace

Result<> match_pictures(Run& run) {
  run.report(PipelineStage::kMatching,
             run.state.reshoot ? "正在补充新旧画面之间的联系" : "正在匹配图像", 0);
  const std::vector<PreparedCapture>& sources = run.inputs().sources;
  SourceMatching matching(run);
  const bool is_single = sources.size() == 1 && sources[0].id != kBaseProjectId;
  const bool is_done = !run.inputs().expanded_matching && builds_project_anew(run) &&
                       TRY(matching.match_afresh(sources));
  if (!is_done)
    TRY(is_single ? matching.match_single_capture(sources[0]) : matching.match_captures(sources));
  return reconstruction::check_verified_matches(run.database(), run.engine_step("colmap.log"));
}

}  // namespace torvane::pipeline
