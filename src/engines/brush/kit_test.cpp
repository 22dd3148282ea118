// The driver with the trainer of the engine kit, which ./test builds first.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "base/numbers.h"
#include "engines/brush/run.h"
#include "platform/files.h"
#include "platform/temporary_folder.h"

namespace torvane::engines {
namespace {

using testing::HasSubstr;

// A PNG file of 32 x 24 pixels, red on the left and blue on the right.
constexpr std::string_view kPhoto =
    "89504e470d0a1a0a0000000d494844520000002000000018080200000014316863000000294944415478da6338"
    "61a34112d2a83841126218b560d482510b462d18b560d482510b462d181a160000086ade2eaf63c6cd00000000"
    "49454e44ae426082";

std::string from_hex(std::string_view digits) {
  std::string bytes;
  for (size_t i = 0; i < digits.size(); i += 2)
    bytes += static_cast<char>(hex_digit(digits[i]) * 16 + hex_digit(digits[i + 1]));
  return bytes;
}

template <class... Values>
std::string bytes(const Values&... values) {
  std::string all;
  (all.append(reinterpret_cast<const char*>(&values), sizeof values), ...);
  return all;
}

// Five cameras side by side, all of which see the same photo, and a wall of points before them.
void make_dataset(const Path& folder) {
  const Path model = folder / "sparse/0";
  ASSERT_TRUE(platform::create_folders(model));
  ASSERT_TRUE(platform::create_folders(folder / "images"));
  const auto write = [](const Path& path, const std::string& content) {
    ASSERT_TRUE(platform::write_new_file(path, content));
  };
  constexpr uint64_t kWidth = 32, kHeight = 24, kCameras = 5, kPoints = 48;
  constexpr int32_t kPinhole = 1;
  write(model / "cameras.bin",
        bytes(uint64_t{1}, uint32_t{1}, kPinhole, kWidth, kHeight, 32.0, 32.0, 16.0, 12.0));
  std::string images = bytes(kCameras), points = bytes(kPoints);
  for (uint32_t i = 0; i < kCameras; ++i) {
    const std::string name = fmt::format("{}.png", i);
    const double x = 0.02 * i;
    images += bytes(i + 1, 1.0, 0.0, 0.0, 0.0, x, 0.0, 3.0, uint32_t{1}) + name + '\0' +
              bytes(uint64_t{0});
    write(folder / "images" / name, from_hex(kPhoto));
  }
  for (uint64_t i = 0; i < kPoints; ++i) {
    const double x = static_cast<double>(i % 8) / 3 - 1.2, y = static_cast<double>(i / 8) / 3 - 0.8;
    points += bytes(i + 1, x, y, 0.0) + "rgb" + bytes(0.5, uint64_t{0});
  }
  write(model / "images.bin", images);
  write(model / "points3D.bin", points);
}

TEST(BrushKit, ADatasetBecomesAModel) {
  const platform::TemporaryFolder temporary;
  const Path folder = temporary.path();
  make_dataset(folder / "dataset");
  const EnginePaths engines = resolve_engine_dir();
  const auto cards = detect_gpu_adapters(engines, true, {});
  ASSERT_TRUE(cards) << cards.error().text();
  const process::TrainerGpuDevice& processor = cards->devices.back();
  process::RunContext run;
  float fraction = 0;
  std::vector<std::string> messages;
  run.progress = [&](const process::StepProgress& step) {
    if (step.fraction) {
      EXPECT_GT(*step.fraction, fraction);
      fraction = *step.fraction;
    }
    if (!step.message.empty()) messages.push_back(step.message);
  };

  const auto model = run_trainer(
      {.engines = engines, .log = folder / "logs/brush.log"},
      {.dataset = folder / "dataset",
       .export_folder = folder / "export",
       .preset = {.total_steps = 60, .max_resolution = 32, .refine_every = 20, .max_splats = 60},
       .gpu = {.brush_device = fmt::format("IntegratedGpu({})", processor.adapter_index),
               .name = processor.name}},
      run);

  ASSERT_TRUE(model) << model.error().text();
  EXPECT_EQ(fraction, 1);
  EXPECT_THAT(messages, testing::IsSupersetOf({"Loading dataset", "Done training!"}));
  const std::string ply = *platform::read_file(*model);
  EXPECT_THAT(ply, testing::StartsWith("ply\nformat binary_little_endian 1.0\n"));
  EXPECT_THAT(ply, HasSubstr("\nproperty float rot_3\n"));
  const std::string log = *platform::read_file(folder / "logs/brush.log");
  for (const char* line : {"--total-train-iters\n", "\nRefine iter 40, ", "\nexit_code: Some(0)"})
    EXPECT_THAT(log, HasSubstr(line));
}

}  // namespace
}  // namespace torvane::engines
