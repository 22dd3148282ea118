// The work on splat models as one command each, to be timed from outside and beside other tools:
//
//   splats_bench make MODEL SPLATS       a model of random splats, 236 bytes each
//   splats_bench sha256 MODEL            what an identity can't be faster than
//   splats_bench identity MODEL
//   splats_bench transform MODEL TARGET
//   splats_bench crop MODEL TARGET       keeps about half
//   splats_bench edit MODEL TARGET       both
//   splats_bench cleanup MODEL
//
// The usual tool does the same with (npm: @playcanvas/splat-transform)
//
//   splat-transform -w MODEL -s 2 -r 10,20,30 -t 1,2,3 TARGET
//   splat-transform -w MODEL -S 0,0,0,1.54 TARGET
#include <fmt/format.h>

#include <random>

#include "base/numbers.h"
#include "base/sha256.h"
#include "reconstruction/splats/cleanup.h"
#include "reconstruction/splats/edited_file.h"
#include "reconstruction/splats/identity.h"

namespace torvane::reconstruction {
namespace {

Result<> make_model(const Path& path, uint64_t count) {
  std::string header = "ply\nformat binary_little_endian 1.0\n";
  header += fmt::format("element vertex {}\n", count);
  std::vector<std::string> names = {"x",      "y",       "z",       "f_dc_0",  "f_dc_1",
                                    "f_dc_2", "opacity", "scale_0", "scale_1", "scale_2",
                                    "rot_0",  "rot_1",   "rot_2",   "rot_3"};
  for (int i = 0; i < 45; ++i) names.push_back(fmt::format("f_rest_{}", i));
  for (const std::string& name : names) header += "property float " + name + "\n";

  const platform::File file = TRY(platform::File::create_new(path));
  TRY(file.write(header + "end_header\n"));
  std::minstd_rand random;
  std::normal_distribution<float> around;
  std::vector<float> block;
  for (uint64_t splat = 0; splat < count; ++splat) {
    for (size_t i = 0; i < 14; ++i) block.push_back(around(random));
    for (size_t i = 14; i < names.size(); ++i) block.push_back(block[block.size() - 14] * 0.5f);
    if (block.size() < 1 << 20 && splat + 1 < count) continue;
    TRY(file.write({reinterpret_cast<const char*>(block.data()), block.size() * sizeof(float)}));
    block.clear();
  }
  return {};
}

Result<std::string> run(const std::vector<std::string>& arguments) {
  const auto& [action, model] = std::tie(arguments.at(0), arguments.at(1));
  if (action == "make") {
    TRY(make_model(model, parse_number<uint64_t>(arguments.at(2)).value()));
    return model;
  }
  if (action == "sha256") return sha256_file(model);
  if (action == "identity") return TRY(compute_gaussian_identity(model)).identity.sha256;
  if (action == "cleanup") {
    const CleanupMask mask = TRY(run_background_cleanup(model, CleanupStrength::kStrong));
    return fmt::format("{} of {} splats", mask.deleted_count, mask.splat_count);
  }
  ModelEdits edits;
  if (action != "crop")
    edits.transform = {.position = {1, 2, 3}, .rotation = {10, 20, 30}, .scale = 2};
  if (action != "transform") edits.crop = {SphereCrop{.radius = action == "crop" ? 1.54 : 4}};
  return fmt::format("{} splats",
                     TRY(write_edited_model(model, arguments.at(2), edits)).splat_count);
}

}  // namespace
}  // namespace torvane::reconstruction

int main(int count, char** arguments) {
  const auto result = torvane::reconstruction::run({arguments + 1, arguments + count});
  fmt::print("{}\n", result ? *result : result.error().text());
  return result ? 0 : 1;
}
