#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "engines/engine_manifest.h"
#include "engines/engine_paths.h"
#include "platform/temporary_folder.h"

namespace torvane::engines {
namespace {

using testing::StartsWith;

class EngineFolder : public testing::Test {
 protected:
  void write_manifest(std::string_view text) {
    ASSERT_TRUE(platform::remove_file(folder / "manifest.json"));
    ASSERT_TRUE(platform::write_new_file(folder / "manifest.json", text));
  }
  platform::TemporaryFolder temporary;
  const Path folder = temporary.path();
};

TEST_F(EngineFolder, TheProgramsOwnComesBeforeTheWorkingFolders) {
  const Path program = folder / "app/bin/x/merivon", working = folder / "download";
  const auto found = [&](std::optional<Path> resources = {}) {
    return find_engine_folder(resources, program, working).lexically_normal();
  };
  EXPECT_EQ(found(), working / "engines") << "although it doesn't exist";
  for (const Path& better : {folder / "engines", folder / "app/engines", folder / "app/bin/engines",
                             folder / "app/bin/x/engines"}) {
    ASSERT_TRUE(platform::create_folders(working / "engines"));
    ASSERT_TRUE(platform::create_folders(better));
    EXPECT_EQ(found(), better);
  }
  ASSERT_TRUE(platform::create_folders(folder / "resources/engines"));
  EXPECT_EQ(found(folder / "resources"), folder / "resources/engines");
}

TEST_F(EngineFolder, TheEnvironmentNamesItWhetherItExistsOrNot) {
  const char* before = std::getenv("KESTRANO_ENGINE_DIR");
  const std::string kept = before ? before : "";
  setenv("KESTRANO_ENGINE_DIR", "some/../engines", 1);
  const EnginePaths paths = resolve_engine_dir();
  EXPECT_TRUE(paths.colmap.is_absolute());
  EXPECT_TRUE(paths.colmap.native().ends_with("engines/colmap/bin/colmap"));
  before ? setenv("KESTRANO_ENGINE_DIR", kept.c_str(), 1) : unsetenv("KESTRANO_ENGINE_DIR");
}

TEST(VersionPair, ReadsTheFirstTwoNumbers) {
  EXPECT_EQ(parse_version_pair("580.88.1"), (VersionPair{580, 88}));
  EXPECT_EQ(parse_version_pair(" 12.1 "), (VersionPair{12, 1}));
  EXPECT_EQ(parse_version_pair("580"), (VersionPair{580, 0}));
  for (const char* bad : {"", ".5", "7.", "+", "-1", "4294967296.0", "7.5a"})
    EXPECT_FALSE(parse_version_pair(bad)) << bad;
}

TEST_F(EngineFolder, WhatColmapNeedsOfACard) {
  const auto requirements = [&](std::string_view manifest) {
    write_manifest(manifest);
    const auto read = read_colmap_cuda_requirements(folder);
    return read ? read->minimum_driver_version + "/" + read->minimum_compute_capability
                : read.error().detail();
  };
  EXPECT_THAT(read_colmap_cuda_requirements(folder).error().detail(), StartsWith("无法读取 "));
  EXPECT_EQ(requirements(R"({"engines":[{"name":"FFmpeg"},{"name":"Colmap","version":"4",
                "cudaCompatibility":{"minimumWindowsDriver":"580.00",
                                     "minimumComputeCapability":"7.5"}}]})"),
            "580.00/7.5");
  EXPECT_EQ(requirements(R"({"engines":[{"name":"COLMAP","cudaCompatibility":
                {"minimumDriver":"580.00","minimumComputeCapability":"seven"}}]})"),
            "引擎清单中的最低 Compute Capability 无效");
  EXPECT_EQ(requirements(R"({"engines":[{"name":"COLMAP","cudaCompatibility":null}]})"),
            "引擎清单缺少 COLMAP cudaCompatibility");
  EXPECT_EQ(requirements("{}"), "引擎清单缺少 COLMAP cudaCompatibility");
  for (const char* bad :
       {"{", R"({"engines":[{"name":"COLMAP","cudaCompatibility":{"minimumDriver":"580.00",
                "minimumWindowsDriver":"580.00","minimumComputeCapability":"7.5"}}]})"})
    EXPECT_THAT(requirements(bad), StartsWith("无法解析 "));
}

TEST_F(EngineFolder, WhatColmapFindsLoopsWith) {
  write_manifest(R"({"engines":[{"name":"COLMAP","offlineVocabulary":
                 {"path":"lib/tree.bin","sha256":"ab12","bytes":904421}}]})");
  const auto vocabulary = read_vocabulary_identity(folder);
  ASSERT_TRUE(vocabulary) << vocabulary.error().text();
  EXPECT_EQ(vocabulary->path, "lib/tree.bin");
  EXPECT_EQ(vocabulary->sha256, "ab12");
  EXPECT_EQ(vocabulary->bytes, 904421);

  write_manifest(R"({"engines":[{"name":"COLMAP"}]})");
  EXPECT_FALSE(read_vocabulary_identity(folder));
  write_manifest(R"({"engines":[{"name":"COLMAP","offlineVocabulary":
                 {"path":"../../tree.bin","sha256":"ab12","bytes":1}}]})");
  EXPECT_FALSE(read_vocabulary_identity(folder));
}

TEST_F(EngineFolder, CameraModelsOfTheTrainer) {
  const std::string digest(64, 'A');
  const auto models = [&](std::string_view digest, std::string_view ids) {
    write_manifest(fmt::format(R"({{"engines":[{{"name":"brush"}},{{"name":"Brush",
        "runtimeBinarySha256":"{}","nativeColmapModelIds":{}}}]}})",
                               digest, ids));
    const auto capability = native_colmap_capability(folder);
    return capability ? capability->native_colmap_model_ids : std::vector<uint32_t>();
  };
  EXPECT_FALSE(native_colmap_capability(folder));
  EXPECT_EQ(models(digest, "[0,1,2,3,4,6]"), (std::vector<uint32_t>{0, 1, 2, 3, 4, 6}));
  EXPECT_TRUE(models(digest, "[0,1,1,2]").empty());
  EXPECT_TRUE(models(digest, "[2,1]").empty());
  EXPECT_TRUE(models(digest, "[]").empty());
  EXPECT_TRUE(models(digest.substr(1), "[0]").empty());
}

}  // namespace
}  // namespace torvane::engines
