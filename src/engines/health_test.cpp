#include "engines/health.h"

#include <gmock/gmock.h>

#include "engines/colmap/caspar.h"
#include "engines/colmap/health.h"
#include "engines/colmap/panorama_support.h"
#include "engines/colmap/png_focal_image.h"
#include "engines/colmap/version.h"
#include "engines/graphics_cards/gpu_selection.h"
#include "engines/health_log.h"
#include "engines/probe.h"
#include "engines/scripted_engines.h"
#include "json/json.h"
#include "platform/test_processes.h"

namespace torvane::engines {
namespace {

using namespace std::chrono_literals;
using process::ColmapBackend;
using testing::EndsWith;
using testing::HasSubstr;
using testing::StartsWith;
using Mode = GpuDetectionMode;
using Reason = process::AccelerationReasonCode;

class Health : public ScriptedEngines {
 protected:
  Health() { ready_engines(); }
  EngineCheck colmap_check() { return check_colmap_health(engines, Mode::kForceFresh, {}); }
};

TEST_F(Health, AllIsWell) {
  const auto checks = check_all_engines(engines, Mode::kForceFresh, {});
  ASSERT_EQ(checks.size(), 4u);
  for (const EngineCheck& check : checks) EXPECT_TRUE(check.can_start) << check.detail;
  EXPECT_EQ(checks[1].version, "ffprobe version n8.1.3");
  EXPECT_EQ(*json::compact_text(checks[0]),
            fmt::format(R"({{"kind":"ffmpeg","path":"{}","exists":true,"canStart":true,)"
                        R"("version":"ffmpeg version n8.1.3","cpuOnly":null,"acceleration":null,)"
                        R"("detail":"引擎可启动"}})",
                        engines.ffmpeg.native()));
  const EngineCheck& colmap = checks[2];
  EXPECT_EQ(colmap.colmap_cli_family, ColmapCliFamily::kModern4);
  EXPECT_EQ(colmap.cpu_only, false);
  EXPECT_EQ(colmap.acceleration->backend, ColmapBackend::kGpu);
  EXPECT_EQ(colmap.detail,
            "COLMAP 4.x CLI；已启用 Card A（驱动 581.15，Compute Capability "
            "8.9）；BA: Caspar GPU 0; execution probe passed");
  EXPECT_EQ(checks[3].detail,
            "KestranoBrush kestrano-v1.0.0 无界面 CLI 可启动；GPU 训练将在任务中验证");
}

TEST_F(Health, WhatIsMissingIsNamed) {
  std::filesystem::create_directories(folder / "no/ffmpeg");
  std::filesystem::create_symlink("nowhere", folder / "no/ffmpeg/ffmpeg");
  const auto checks = check_all_engines(EnginePaths::below(folder / "no"), Mode::kForceFresh, {});
  for (const EngineCheck& check : checks) {
    EXPECT_FALSE(check.exists);
    EXPECT_FALSE(check.can_start);
    EXPECT_EQ(check.detail, "未找到 " + check.path.native());
  }
  EXPECT_EQ(checks[2].acceleration->reason, "未找到 COLMAP：" + checks[2].path.native());
  EXPECT_EQ(checks[2].acceleration->requirements.minimum_driver_version, "580.00");
}

TEST_F(Health, FfmpegMustStart) {
  const auto detail = [&](std::string_view text) {
    script(engines.ffmpeg, text);
    const auto check = probe_engine_version(EngineKind::kFfmpeg, engines.ffmpeg, {"-version"}, {});
    EXPECT_FALSE(check.can_start);
    return check.detail;
  };
  EXPECT_EQ(detail("echo out; exit 1"), "帮助命令退出码：1\nout");
  EXPECT_EQ(detail("echo no library >&2; exit 127"), "帮助命令退出码：127\nno library");
  EXPECT_EQ(detail("kill -SEGV $$"), "帮助命令退出码：N/A\n");
  std::filesystem::permissions(engines.ffmpeg, std::filesystem::perms::owner_read);
  EXPECT_THAT(probe_engine_version(EngineKind::kFfmpeg, engines.ffmpeg, {}, {}).detail,
              StartsWith("本地处理引擎无法启动："));
}

TEST_F(Health, TheTrainerMustBeTheKnownOne) {
  const auto detail = [&] { return check_trainer_health(engines.brush, {}).detail; };
  trainer("brush-cli 1.0.1", kTrainerHelp);
  EXPECT_EQ(detail(), "需要 KestranoBrush kestrano-v1.0.0 的无界面 brush-cli；请重新准备 Brush");
  std::string help(kTrainerHelp);
  help.erase(help.find("--growth-start-iter"), 20);
  trainer("brush-cli 1.0.0", help);
  EXPECT_TRUE(check_trainer_health(engines.brush, {}).can_start) << "brush has no such option";
  help.replace(help.find("--sh-degree"), 11, "--sh-degree=3");
  help.erase(help.find("--export-name"));
  trainer("brush-cli 1.0.0", help);
  EXPECT_EQ(detail(), "KestranoBrush CLI 参数检查失败，缺失参数：--sh-degree, --export-name");
}

TEST_F(Health, ACardThatTheTrainerRefusesIsNamed) {
  script(engines.brush,
         fmt::format(R"(case $1 in --version) echo brush-cli 1.0.0;; --help) echo '{}';;
    *) echo 'Not used: RefusedAdapter {{ name: "Card B", driver_info: "7.1", reason: WrongResults }}'
       echo 'Not used: RefusedAdapter {{ name: "", driver_info: "", reason: DriverCrashed }}'
       echo 'adapters [AdapterInfo {{ name: "CPU", driver: "cpu", device_type: IntegratedGpu }}]';;
    esac)",
                     kTrainerHelp));
  const EngineCheck check = check_all_engines(engines, Mode::kForceFresh, {})[3];
  EXPECT_TRUE(check.can_start);
  const std::string reasons =
      "没有使用显卡 Card B（7.1）：它的计算结果与处理器不同。请更新显卡驱动。\n"
      "没有使用显卡：驱动崩溃了。请更新显卡驱动。";
  EXPECT_THAT(check.detail, EndsWith("\n" + reasons));
  const auto cards = detect_gpu_adapters(engines, true, {});
  EXPECT_EQ(join(cards->refused, "\n"), reasons);
  EXPECT_TRUE(cards->devices.at(0).is_processor());
}

TEST_F(Health, ACardThatTheUserMayNotOpenIsNamed) {
  const Path devices = folder / "dri";
  ASSERT_TRUE(platform::create_folders(devices));
  for (const char* name : {"card0", "renderD128", "renderD129"})
    ASSERT_TRUE(platform::write_new_file(devices / name, ""));
  for (const char* name : {"card0", "renderD129"})
    std::filesystem::permissions(devices / name, std::filesystem::perms::none);
  std::filesystem::permissions(devices / "renderD128", std::filesystem::perms(0666));
  for (const Path& open : {devices.parent_path(), devices})
    std::filesystem::permissions(open, std::filesystem::perms(0755));
  const uid_t user = ::geteuid();
  if (user == 0) {  // to whom nothing is forbidden
    ASSERT_EQ(::seteuid(65534), 0);
  }
  const auto refused = find_forbidden_cards(devices);
  ASSERT_EQ(::seteuid(user), 0);
  EXPECT_THAT(refused, ElementsAre(HasSubstr("/dri/renderD129。")));
}

TEST_F(Health, ColmapMustBeTheKnownBuild) {
  const std::string other = "COLMAP 版本/commit 不匹配；请安装锁定的 COLMAP 4.2.1 引擎包";
  colmap("COLMAP 4.2.1 (Commit bd1fcf6a on x with CUDA)", kOptions);
  EngineCheck check = colmap_check();
  EXPECT_FALSE(check.can_start);
  EXPECT_EQ(check.detail, other);
  EXPECT_EQ(check.acceleration->reason_code, Reason::kColmapUnavailable);
  EXPECT_TRUE(check.colmap_cli_family);

  std::string options(kOptions);
  options.erase(options.find("--FeatureMatching.use_gpu"), 25);
  colmap(kBanner, options);
  check = colmap_check();
  EXPECT_FALSE(check.can_start);
  EXPECT_FALSE(check.colmap_cli_family);
  EXPECT_EQ(check.detail, "COLMAP 缺少 Torvane 所需的 SIFT 提取或匹配参数");

  colmap(kBanner, kOptions, "[ $1 != mapper ]");
  EXPECT_EQ(colmap_check().detail, "COLMAP 必需命令无法正常启动");
  script(engines.colmap, "");
  check = colmap_check();
  EXPECT_FALSE(check.version);
  EXPECT_EQ(check.detail, other);
}

TEST_F(Health, ColmapOnTheProcessor) {
  const std::string plain = "COLMAP 4.2.1 (Commit bd1fcf654 on x)";
  colmap("I20261231 13:22:27.305315 16683 option_manager.cc:1259] " + plain, kOptions);
  EngineCheck check = colmap_check();
  EXPECT_EQ(check.version, plain);
  EXPECT_TRUE(check.can_start);
  EXPECT_FALSE(check.cpu_only);
  EXPECT_EQ(check.acceleration->reason_code, Reason::kColmapCudaUnavailable);
  EXPECT_EQ(check.detail,
            "三个必需命令可启动；COLMAP 4.x CLI；未明确报告 CUDA 构建状态；no compatible Caspar "
            "GPU (or macOS CPU build)");

  colmap("COLMAP 4.2.1 (Commit bd1fcf6 on x Without CUDA)", kOptions);
  EXPECT_EQ(colmap_check().cpu_only, true);
  std::filesystem::create_directories(folder / "colmap/lib");
  for (const char* name : {"libcudart.so.13", "libcurand.so.10"})
    ASSERT_TRUE(platform::write_new_file(folder / "colmap/lib" / name, ""));
  EXPECT_EQ(colmap_check().cpu_only, false) << "the libraries count for more than words";

  ASSERT_TRUE(platform::remove_file(folder / "manifest.json"));
  check = colmap_check();
  EXPECT_EQ(check.acceleration->reason_code, Reason::kRequirementsUnavailable);
  EXPECT_THAT(check.acceleration->reason, EndsWith("，已为兼容性使用 CPU"));
}

TEST_F(Health, ColmapIsAskedOnceByRunsAndAnewByWhoeverChecksIt) {
  const auto asked = [&](Mode mode) {
    EXPECT_TRUE(check_colmap_health(engines, mode, {}).can_start);
    return calls("colmap");
  };
  asked(Mode::kForceFresh);  // also tries Caspar, once
  EXPECT_EQ(asked(Mode::kForceFresh), 6u);
  EXPECT_EQ(asked(Mode::kUseCache), 6u);
  EXPECT_EQ(asked(Mode::kSingleAttempt), 0u);
  colmap(kBanner, kOptions, "exit 1");
  for (int i = 0; i < 2; ++i) {
    EXPECT_FALSE(check_colmap_health(engines, Mode::kUseCache, {}).can_start);
    EXPECT_EQ(calls("colmap"), 6u) << "it may work the next time";
  }
}

TEST_F(Health, CasparIsTriedOnceForEachCard) {
  const auto try_it = [&] { return check_caspar_capability(1, engines.colmap, {}); };
  std::jthread other([&] { EXPECT_EQ(try_it().gpu_index, 1u); });
  EXPECT_EQ(try_it().reason, "BA: Caspar GPU 1; execution probe passed");
  other.join();
  EXPECT_EQ(calls("colmap"), 3u);
  disable_caspar(1, engines.colmap, "crashed");
  EXPECT_EQ(try_it().reason, "Caspar disabled after mapper failure: crashed");
  EXPECT_EQ(check_caspar_capability({}, engines.colmap, {}).reason,
            "no compatible Caspar GPU (or macOS CPU build)");
  EXPECT_EQ(calls("colmap"), 0u);

  std::vector<std::string> arguments;
  append_mapper_ba_args(arguments, {"", process::BaBackendEligibility::kCasparEligible, 1});
  EXPECT_EQ(join(arguments, " "),
            "--Mapper.ba_local_backend CERES --Mapper.ba_global_backend CASPAR "
            "--Mapper.ba_gpu_index 1 --log_level 2");
}

TEST_F(Health, WhoCancelsDoesNotWaitForTheTrialOfAnother) {
  const Path begun = folder / "begun", go = folder / "go";
  colmap(
      kBanner, kOptions,
      fmt::format("touch {}; while [ ! -e {} ]; do sleep 0.01; done", begun.native(), go.native()));
  std::jthread other([&] { check_caspar_capability(1, engines.colmap, {}); });
  while (!platform::path_exists(begun)) std::this_thread::sleep_for(1ms);
  CancelToken cancel;
  cancel.cancel();
  EXPECT_EQ(check_caspar_capability(1, engines.colmap, cancel).reason, "任务已取消");
  EXPECT_TRUE(platform::write_new_file(go, ""));
}

TEST_F(Health, CasparMustWorkToBeUsed) {
  uint32_t card = 0;
  const auto reason = [&] { return check_caspar_capability(card++, engines.colmap, {}).reason; };
  colmap(kBanner, kOptions, "[ \"$2\" = -h ] || echo no device >&2");
  EXPECT_EQ(reason(), "Caspar execution failed: no device");
  colmap("COLMAP 4.2.0 (Commit bd1fcf6 on x)", kOptions);
  EXPECT_EQ(reason(), "Caspar mapper constraint support is unverified for this COLMAP build");
  colmap(kBanner, "--BundleAdjustmentCaspar.gpu_index");
  EXPECT_EQ(reason(), "COLMAP mapper is missing Caspar backend options");
  colmap(kBanner, kOptions, "exit 1");
  EXPECT_EQ(reason(), "Caspar was not compiled into COLMAP");
}

TEST_F(Health, AnEngineThatHangsIsEnded) {
  script(engines.ffmpeg, "sleep 300 & echo $! > pid; wait");
  const Path pid = engines.ffmpeg.parent_path() / "pid";
  // On a busy machine the engine may need longer until it hangs.
  for (auto limit = 1s; limit < 60s && platform::read_file(pid).value_or("").empty(); limit *= 2) {
    const auto output = run_probe({.executable = engines.ffmpeg, .time_limit = limit}, {});
    ASSERT_FALSE(output);
    EXPECT_THAT(start_failure_text(engines.ffmpeg, output.error()), HasSubstr("没有响应"));
  }
  EXPECT_TRUE(platform::ends(std::stoi(platform::read_file(pid).value())));
}

TEST_F(Health, TheLogStartsAnewWhenItIsLong) {
  const Path log = folder / "data/Merivon/engine-health.log";
  append_engine_health_log("first");
  EXPECT_THAT(*platform::read_file(log), testing::MatchesRegex("[0-9]+ first\n"));
  std::filesystem::resize_file(log, 524'287);
  append_engine_health_log("second");
  EXPECT_GT(platform::file_status(log)->size, 524'287u);
  append_engine_health_log("third");
  EXPECT_THAT(*platform::read_file(log), testing::MatchesRegex("[0-9]+ third\n"));
}

TEST_F(Health, DescribesTheBuildItKnows) {
  known_colmap();
  EXPECT_TRUE(check_colmap_build_identity(engines.colmap));
  using Names = std::vector<std::string>;
  const auto first = [&](ImageNames names) {
    return select_first_focal_image(folder / "images", names, engines.colmap).value_or("");
  };
  EXPECT_EQ(first(Names{"a/b.PNG", "c.jpg"}), "a/b.PNG");
  EXPECT_EQ(first(Names{"c.jpg", "a/b.PNG"}), "");
  EXPECT_EQ(first(Names{"a.png", "../b.png"}), "");
  for (const auto& [text, expected] : std::initializer_list<std::pair<const char*, const char*>>{
           {"\n \r\na\\b.png\nc.jpg\n", "a/b.png"}, {"a.png\n b.png\n", ""}, {"/a.png\n", ""}}) {
    write_colmap_file("list.txt", text);
    EXPECT_EQ(first(folder / "colmap/list.txt"), expected) << text;
  }
  EXPECT_EQ(first(folder / "colmap/missing.txt"), "");
  std::filesystem::create_directories(folder / "images/b");
  for (const char* name : {"c.jpg", "b/1.png"})
    ASSERT_TRUE(platform::write_new_file(folder / "images" / name, ""));
  EXPECT_EQ(first({}), "b/1.png");

  // Asked once, until it is exchanged.
  EXPECT_TRUE(runs_known_colmap_build(engines.colmap, {}));
  EXPECT_TRUE(runs_known_colmap_build(engines.colmap, {}));
  EXPECT_EQ(calls("colmap feature_extractor -h"), 1u);
  colmap("COLMAP 4.2.10", "");
  EXPECT_FALSE(runs_known_colmap_build(engines.colmap, {}));

  const auto before = colmap_runtime_fingerprint(engines.colmap);
  EXPECT_TRUE(before);
  for (const auto& [from, to] :
       {std::pair<std::string_view, const char*>(":1,", ":1.0,"), {kColmapCommit, "bd1fcf6"}}) {
    std::string other = build_info();
    other.replace(other.find(from), from.size(), to);
    write_colmap_file("BUILD-INFO.json", other);
    EXPECT_FALSE(check_colmap_build_identity(engines.colmap)) << to;
    EXPECT_EQ(first({}), "");
  }
  EXPECT_NE(colmap_runtime_fingerprint(engines.colmap), before);
  write_colmap_file("BUILD-INFO.json", build_info() + std::string(65'537, ' '));
  EXPECT_FALSE(check_colmap_build_identity(engines.colmap));
}

TEST_F(Health, TheUserIsToldWhenColmapKnowsNoPanoramas) {
  const std::string_view help = "--FeatureExtraction.use_gpu";
  colmap("COLMAP 4.2.1", help);
  EXPECT_TRUE(check_panorama_support(engines, {}));
  colmap("COLMAP 3.9", help, "case \"$*\" in *EQUIRECTANGULAR*) exit 1;; esac");
  EXPECT_THAT(check_panorama_support(engines, {}).error().text(), HasSubstr("不支持全景相机"));
  CancelToken cancel;
  cancel.cancel();
  EXPECT_TRUE(check_panorama_support(engines, cancel).error().is_cancelled());
}

TEST(ColmapBanner, NamesAKnownBuild) {
  const std::string start = "I20261231 1 1 a.cc:1] COLMAP ";
  for (const char* known : {"4.2.1 (Commit bd1fcf6 on 2026", "4.2.1 (Commit bd1fcf654)",
                            "4.2.1 (Commit bd1fcf654d2dd8fefa1466999c190a246f83f4b9 )",
                            "4.2.1 (Commit Unknown on Unknown without GPU support, std hash maps)",
                            "4.2.2 (Commit Unknown on", "4.10 (Commit Unknown on",
                            "\n4.2.1 COLMAP 4.2.1 (Commit bd1fcf6 on 2026"})
    EXPECT_TRUE(check_colmap_version_banner(start + known)) << known;
  for (const char* other :
       {"4.2.1 (Commit bd1fcf6a on", "4.2.1 (Commit bd1fcf on", "4.2.1 (Commit bd1fcf6",
        "4.2.1 (Commit ", "4.2.2 (Commit bd1fcf6 on", "4.2 (Commit Unknown on",
        "4.2.0 (Commit Unknown on", "5.0.0 (Commit Unknown on", "3.8 (Commit Unknown on",
        "4.3.x (Commit Unknown on", "4.2.1"})
    EXPECT_FALSE(check_colmap_version_banner(start + other)) << other;
}

}  // namespace
}  // namespace torvane::engines
