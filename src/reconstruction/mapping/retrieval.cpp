#include "reconstruction/mapping/retrieval.h"

#include "base/failure_name.h"
#include "base/text.h"
#include "engines/arguments.h"
#include "engines/colmap/vocabulary_tree.h"
#include "media/working_files.h"

namespace torvane::reconstruction {
namespace {

using engines::add_option;

// Reads COLMAP's answers from its lines: a query image, then its candidates.
class Answers {
 public:
  explicit Answers(const Retrieval& retrieval)
      : sources_(retrieval.source_images.begin(), retrieval.source_images.end()),
        queries_(retrieval.query_images.begin(), retrieval.query_images.end()),
        candidates_each_(retrieval.candidates_each) {}

  void read(std::string_view line) {
    if (line.contains("Querying for image ")) {
      const auto query = between(line, "Querying for image ", " [");
      const auto known = query ? queries_.find(*query) : queries_.end();
      query_ = known == queries_.end() ? std::string_view() : *known;
      candidates_ = 0;
    } else if (const auto source = between(line, "image_name=", ", score=");
               source && !query_.empty() && sources_.contains(*source) &&
               candidates_ < candidates_each_) {
      pairs_.push_back({std::string(query_), std::string(*source)});
      ++candidates_;
    }
  }
  std::vector<CandidatePair> take() { return std::move(pairs_); }

 private:
  static std::optional<std::string_view> between(std::string_view line, std::string_view start,
                                                 std::string_view end) {
    const auto rest = text_after(line, start);
    if (!rest || !rest->contains(end)) return std::nullopt;
    return rest->substr(0, rest->rfind(end));
  }

  const std::set<std::string_view> sources_, queries_;
  const uint32_t candidates_each_;
  std::string_view query_;  // empty while COLMAP speaks of an image that nobody asked for
  uint32_t candidates_ = 0;
  std::vector<CandidatePair> pairs_;
};

}  // namespace

Result<std::vector<CandidatePair>> retrieve_colmap_source_candidates(
    const Retrieval& retrieval, const engines::EngineStep& step, process::RunContext& run) {
  if (retrieval.source_images.empty() || retrieval.query_images.empty())
    return std::vector<CandidatePair>();
  const Path tree = TRY(engines::verify_vocabulary_tree(step.engines, run.cancel));
  const Path folder = retrieval.database.parent_path();
  const Path sources = folder / "retrieval-source.txt", queries = folder / "retrieval-query.txt";
  TRY(media::write_working_file(sources, join(retrieval.source_images, "\n")));
  TRY(media::write_working_file(queries, join(retrieval.query_images, "\n")));

  std::vector<std::string> arguments = {"vocab_tree_retriever"};
  add_option(arguments, "--database_path", retrieval.database);
  add_option(arguments, "--vocab_tree_path", tree);
  add_option(arguments, "--database_image_list_path", sources);
  add_option(arguments, "--query_image_list_path", queries);
  add_option(arguments, "--num_images", retrieval.candidates_each);

  Answers answers(retrieval);
  engines::EngineStep listening = step;
  listening.observer = [&](const process::ProcessEvent& event) {
    if (const auto* output = std::get_if<process::OutputLine>(&event)) answers.read(output->line);
    if (step.observer) step.observer(event);
  };
  TRY(engines::run_colmap_command(listening, arguments, folder, run));
  auto pairs = answers.take();
  if (pairs.empty())
    return fail(FailureName::kUnusableCaptures,
                "COLMAP retrieval returned no verifiable source candidates");
  return pairs;
}

}  // namespace torvane::reconstruction
