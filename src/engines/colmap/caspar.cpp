#include "engines/colmap/caspar.h"

#include <map>
#include <mutex>

#include "base/numbers.h"
#include "base/threads.h"
#include "engines/arguments.h"
#include "engines/colmap/version.h"
#include "engines/probe.h"
#include "platform/temporary_folder.h"

namespace torvane::engines {
namespace {

using Key = std::pair<Path, uint32_t>;

Key key_of(uint32_t gpu_index, const Path& colmap) {
  return {platform::real_path(colmap).value_or(colmap), gpu_index};
}

// What one program and card were found to do. Whoever comes while somebody tries it waits for that.
struct Cell {
  std::timed_mutex mutex;
  std::optional<BaBackendDecision> decision;
};

std::mutex registry_mutex;
std::map<Key, std::string> disabled;  // with the failure that was the reason
std::map<Key, std::shared_ptr<Cell>> cells;

BaBackendDecision on_ceres(std::string reason) { return {.reason = std::move(reason)}; }

std::expected<process::EngineProcessOutput, std::string> ask(const Path& colmap,
                                                             std::vector<std::string> arguments,
                                                             const CancelToken& cancel) {
  auto output = run_probe({.executable = colmap,
                           .arguments = std::move(arguments),
                           .environment = {{"GLOG_v", "2"}, {"GLOG_logtostderr", "1"}},
                           .time_limit = std::chrono::seconds(15)},
                          cancel);
  if (!output && output.error().kind() == Error::Kind::kEngineTimeout)
    return std::unexpected("Caspar probe timed out");
  if (!output) return std::unexpected(output.error().text());
  return *std::move(output);
}

struct Point {
  double x, y, z;
};
constexpr Point kPoints[] = {{-0.5, -0.3, 3}, {0.4, -0.2, 3.5}, {-0.2, 0.4, 4}, {0.5, 0.3, 4.5},
                             {0, -0.5, 5},    {-0.4, 0.1, 5.5}, {0.3, 0, 3.8},  {0.1, 0.5, 4.8}};

// Three cameras beside each other that see eight points. The points are stored a little beside
// their place, so that there is something to adjust.
Result<> write_probe_model(const Path& folder) {
  std::string images, points;
  for (int image = 1; image <= 3; ++image) {
    const double shift = (image - 1) * 0.25;
    images += fmt::format("{} 1 0 0 0 {} 0 0 1 probe{}.png\n", image, plain_number(shift), image);
    for (size_t i = 0; i < std::size(kPoints); ++i) {
      const auto& [x, y, z] = kPoints[i];
      images += fmt::format("{} {} {} ", plain_number((x + shift) * 500 / z + 320),
                            plain_number(y * 500 / z + 240), i + 1);
    }
    images += '\n';
  }
  for (size_t i = 0; i < std::size(kPoints); ++i) {
    const auto& [x, y, z] = kPoints[i];
    points += fmt::format("{} {} {} {} 128 128 128 0 1 {} 2 {} 3 {}\n", i + 1,
                          plain_number(x + 0.002), plain_number(y), plain_number(z), i, i, i);
  }
  TRY(platform::write_new_file(folder / "cameras.txt", "1 SIMPLE_RADIAL 640 480 500 320 240 0\n"));
  TRY(platform::write_new_file(folder / "images.txt", images));
  return platform::write_new_file(folder / "points3D.txt", points);
}

BaBackendDecision adjust_probe_model(uint32_t gpu_index, const Path& colmap,
                                     const CancelToken& cancel) {
  const platform::TemporaryFolder folder;
  const Path input = folder.path() / "input", output = folder.path() / "output";
  const auto prepared = [&]() -> Result<> {
    TRY(platform::create_folders(input));
    TRY(platform::create_folders(output));
    return write_probe_model(input);
  }();
  if (!prepared) return on_ceres(prepared.error().text());

  const std::string index = std::to_string(gpu_index);
  const auto answer = ask(colmap,
                          {"bundle_adjuster", "--input_path", input.native(), "--output_path",
                           output.native(), "--BundleAdjustment.backend", "CASPAR", "--log_level",
                           "2", "--BundleAdjustmentCaspar.gpu_index", index},
                          cancel);
  if (!answer) return on_ceres(answer.error());
  if (!answer->success() || !platform::is_file(output / "points3D.bin") ||
      !answer->both_streams().contains("Creating Caspar bundle adjuster"))
    return on_ceres("Caspar execution failed: " + process_output_tail(*answer));
  return {.reason = "BA: Caspar GPU " + index + "; execution probe passed",
          .eligibility = process::BaBackendEligibility::kCasparEligible,
          .gpu_index = gpu_index};
}

BaBackendDecision try_caspar(uint32_t gpu_index, const Path& colmap, const CancelToken& cancel) {
  const auto adjuster = ask(colmap, {"bundle_adjuster", "-h"}, cancel);
  if (!adjuster) return on_ceres(adjuster.error());
  if (!adjuster->success() ||
      !adjuster->both_streams().contains("--BundleAdjustmentCaspar.gpu_index"))
    return on_ceres("Caspar was not compiled into COLMAP");
  const auto mapper = ask(colmap, {"mapper", "-h"}, cancel);
  if (!mapper) return on_ceres(mapper.error());
  if (!mapper->success()) return on_ceres("COLMAP mapper capability query failed");
  if (auto problem = check_mapper_caspar_options(mapper->both_streams()))
    return on_ceres(*std::move(problem));

  return adjust_probe_model(gpu_index, colmap, cancel);
}

}  // namespace

BaBackendDecision check_caspar_capability(const std::optional<uint32_t>& gpu_index,
                                          const Path& colmap, const CancelToken& cancel) {
  if (!gpu_index) return on_ceres("no compatible Caspar GPU (or macOS CPU build)");
  const Key key = key_of(*gpu_index, colmap);
  std::shared_ptr<Cell> cell;
  {
    std::lock_guard lock(registry_mutex);
    if (const auto found = disabled.find(key); found != disabled.end())
      return on_ceres("Caspar disabled after mapper failure: " + found->second);
    auto& known = cells[key];
    if (!known) known = std::make_shared<Cell>();
    cell = known;
  }
  const auto lock = lock_unless_cancelled(cell->mutex, cancel);
  if (!lock) return on_ceres(lock.error().text());
  if (cell->decision) return *cell->decision;
  BaBackendDecision decision = try_caspar(*gpu_index, colmap, cancel);
  // A cancelled trial says nothing about the card.
  if (!cancel.cancelled()) cell->decision = decision;
  return decision;
}

void disable_caspar(uint32_t gpu_index, const Path& colmap, std::string failure) {
  std::lock_guard lock(registry_mutex);
  disabled.try_emplace(key_of(gpu_index, colmap), std::move(failure));
}

void append_mapper_ba_args(std::vector<std::string>& arguments, const BaBackendDecision& decision) {
  add_option(arguments, "--Mapper.ba_local_backend", "CERES");
  add_option(arguments, "--Mapper.ba_global_backend", decision.uses_gpu() ? "CASPAR" : "CERES");
  if (!decision.uses_gpu()) return;
  add_option(arguments, "--Mapper.ba_gpu_index", decision.gpu_index);
  add_option(arguments, "--log_level", 2);
}

std::optional<std::string> check_mapper_caspar_options(std::string_view help) {
  if (!check_colmap_version_banner(help))
    return "Caspar mapper constraint support is unverified for this COLMAP build";
  for (std::string_view option :
       {"--Mapper.ba_local_backend", "--Mapper.ba_global_backend", "--Mapper.ba_gpu_index"})
    if (!help.contains(option)) return "COLMAP mapper is missing Caspar backend options";
  return std::nullopt;
}

}  // namespace torvane::engines
