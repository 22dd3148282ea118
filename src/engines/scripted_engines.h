// For tests: an engine folder and an nvidia-smi made of shell scripts that note how they are
// called.
#pragma once

#include <gtest/gtest.h>

#include <ranges>

#include "base/text.h"
#include "engines/colmap/version.h"
#include "engines/engine_paths.h"
#include "platform/temporary_folder.h"

namespace torvane::engines {

class ScriptedEngines : public testing::Test {
 protected:
  static constexpr std::string_view kBanner =
      "COLMAP 4.2.1 (Commit bd1fcf6 on 2026-10-18 with CUDA)";
  static constexpr std::string_view kOptions =
      "--database_path --image_path --image_list_path --input_path --output_path --match_list_path "
      "--match_type --ImageReader.camera_model --ImageReader.mask_path "
      "--ImageReader.existing_camera_id --SequentialMatching.overlap --Mapper.image_list_path "
      "--Mapper.fix_existing_frames --FeatureExtraction.use_gpu --FeatureMatching.use_gpu "
      "--Mapper.ba_local_backend --Mapper.ba_global_backend --Mapper.ba_gpu_index "
      "--BundleAdjustmentCaspar.gpu_index";
  // Adjusts nothing, but leaves what the check looks for.
  static constexpr std::string_view kCaspar =
      "[ \"$2\" = -h ] || { echo Creating Caspar bundle adjuster >&2; touch \"$5/points3D.bin\"; }";
  static constexpr std::string_view kTrainerHelp =
      "--total-train-iters --max-resolution --refine-every --max-splats --growth-grad-threshold "
      "--growth-select-fraction --growth-stop-iter --growth-start-iter --sh-degree --export-every "
      "--export-path --export-name";

  ScriptedEngines() {
    set("XDG_DATA_HOME", folder / "data");
    set("PATH", (folder / "path").native() + ":" + std::getenv("PATH"));
    for (const char* name : {"path", "ffmpeg", "colmap/bin", "brush"})
      std::filesystem::create_directories(folder / name);
  }
  ~ScriptedEngines() override {
    for (const auto& [name, value] : std::views::reverse(before_))
      value ? setenv(name.c_str(), value->c_str(), 1) : unsetenv(name.c_str());
  }

  // A program that notes its name and arguments in a line of the file "calls".
  void script(const Path& program, std::string_view text) {
    std::filesystem::remove(program);
    ASSERT_TRUE(platform::write_new_file(
        program, fmt::format("#!/bin/sh\necho \"$(basename $0) $*\" >> {}\n{}\n",
                             (folder / "calls").native(), text)));
    std::filesystem::permissions(program, std::filesystem::perms::owner_all);
  }
  // The package of COLMAP says that it is the known build.
  void describe_known_colmap() {
    write_colmap_file("BUILD-INFO.json", build_info());
    write_colmap_file("BUNDLED-COMPONENTS.json",
                      fmt::format(R"({{"components":[{{"name":"openimageio","version":"3.1.14.0"}},
                        {{"name":"COLMAP","version":"{}","source":"{}"}}]}})",
                                  kColmapVersion, kColmapCommit));
  }
  // So does the program, which does nothing else.
  void known_colmap() {
    describe_known_colmap();
    script(engines.colmap, fmt::format("echo 'COLMAP {} (Commit {} on 2026-01-01)'", kColmapVersion,
                                       kColmapCommit.substr(0, 7)));
  }
  static std::string build_info() {
    return fmt::format(R"({{"sourceCommit":"{}","colmapVersion":"{}","runtimeRevision":1,
                            "dependencyVersions":[{{"name":"openimageio","version":"3.1.14.0"}}]}})",
                       kColmapCommit, kColmapVersion);
  }
  void write_colmap_file(const char* name, std::string_view text) {
    std::filesystem::remove(folder / "colmap" / name);
    ASSERT_TRUE(platform::write_new_file(folder / "colmap" / name, text));
  }
  void nvidia_smi(std::string_view text) { script(folder / "path/nvidia-smi", text); }
  // One that lists these cards: "0, Card A, 581.15, 8.9, 24564".
  void nvidia_cards(std::string_view cards) {
    nvidia_smi(fmt::format("cat <<END\n{}\nEND", cards));
  }

  // All that a check of this machine asks for, with one graphics card.
  void ready_engines() {
    script(engines.ffmpeg, "echo ffmpeg version n8.1.3");
    script(engines.ffprobe, "echo; echo ' ffprobe version n8.1.3 '");
    colmap(kBanner, kOptions, kCaspar);
    trainer("brush-cli 1.0.0", kTrainerHelp);
    nvidia_cards("0, Card A, 581.15, 8.9, 24564");
    EXPECT_TRUE(platform::write_new_file(folder / "manifest.json",
                                         R"({"engines":[{"name":"COLMAP","cudaCompatibility":
            {"minimumDriver":"580.00","minimumComputeCapability":"7.5"}}]})"));
  }
  void colmap(std::string_view banner, std::string_view options, std::string_view rest = "") {
    script(engines.colmap, fmt::format("echo '{}'\necho '{}'\n{}", banner, options, rest));
  }
  void trainer(
      std::string_view version, std::string_view help,
      std::string_view adapters = "AdapterInfo { name: \"Card A\", device_type: DiscreteGpu }") {
    script(engines.brush, fmt::format("case $1 in --version) echo {};; torvane-gpu-*) echo "
                                      "'adapters [{}]' >&2; exit 101;; *) echo '{}';; esac",
                                      version, adapters, help));
  }

  // Of the environment, until the test is over.
  void set(const char* name, const Path& value) {
    const char* old = std::getenv(name);
    before_.emplace_back(name, old ? std::optional<std::string>(old) : std::nullopt);
    setenv(name, value.c_str(), 1);
  }

  // The calls since the last question that begin so.
  size_t calls(std::string_view start) {
    const std::string text = platform::read_file(folder / "calls").value_or("");
    (void)platform::remove_file(folder / "calls");
    return static_cast<size_t>(std::ranges::count_if(
        lines(text), [&](std::string_view line) { return line.starts_with(start); }));
  }

  platform::TemporaryFolder temporary;
  const Path folder = temporary.path();
  const EnginePaths engines = EnginePaths::below(folder);

 private:
  std::vector<std::pair<std::string, std::optional<std::string>>> before_;
};

}  // namespace torvane::engines
