#include "engines/colmap/cli_family.h"

#include "engines/engine_failure_signals.h"
#include "engines/probe.h"

namespace torvane::engines {

std::string extraction_options(ColmapCliFamily family) {
  return family == ColmapCliFamily::kModern4 ? "--FeatureExtraction" : "--SiftExtraction";
}

std::string matching_options(ColmapCliFamily family) {
  return family == ColmapCliFamily::kModern4 ? "--FeatureMatching" : "--SiftMatching";
}

std::optional<ColmapCliFamily> find_cli_family(std::string_view help,
                                               std::string (*options)(ColmapCliFamily)) {
  for (const ColmapCliFamily family : {ColmapCliFamily::kModern4, ColmapCliFamily::kLegacy39})
    if (help.contains(options(family) + ".use_gpu")) return family;
  return std::nullopt;
}

Result<ColmapCliFamily> colmap_cli_family(const Path& colmap, const CancelToken& cancel) {
  const auto output =
      TRY(probe_once({.executable = colmap, .arguments = {"feature_extractor", "-h"}}, cancel));
  const auto family = find_cli_family(output.both_streams(), extraction_options);
  if (output.success() && family) return *family;
  return fail(with_end(
      output.termination,
      Error::of(Error::Kind::kUnsupportedEngineVersion,
                output.success() ? "COLMAP feature_extractor 不支持已知的 SIFT GPU 参数"
                                 : fmt::format("COLMAP feature_extractor -h 退出码 {}",
                                               output.termination.exit_code.value_or(-1)))));
}

}  // namespace torvane::engines
