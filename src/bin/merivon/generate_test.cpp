// `merivon generate` as a user runs it.
#include <csignal>

#include "base/threads.h"
#include "bin/merivon/test_merivon.h"
#include "engines/scripted_engines.h"
#include "json/json.h"
#include "pipeline/publication/test_source.h"
#include "pipeline/reshoot/base_project/inspection.h"
#include "pipeline/run/pipeline_result.h"
#include "pipeline/run/test_project.h"
#include "platform/file_lock.h"
#include "platform/test_processes.h"
#include "project/app_settings.h"
#include "project/catalog.h"
#include "project/project_documents.h"

namespace torvane {
namespace {

using testing::EndsWith;
using testing::HasSubstr;
using testing::StartsWith;

// With engines that do nothing and one graphics card, in a folder of its own.
class Generate : public engines::ScriptedEngines {
 protected:
  Generate() { ready_engines(); }

  Outcome generate(std::vector<std::string> arguments, process::ProcessObserver observer = {}) {
    arguments.insert(arguments.begin(),
                     {"generate", "--engine-dir", folder.native(), "--projects-root", "projects"});
    return run_merivon(std::move(arguments), folder, {}, std::move(observer));
  }
  void make_photos(const std::string& name, int count, media::PictureSize size = {32, 24}) {
    ASSERT_TRUE(platform::create_folders(folder / name));
    for (int i = 0; i < count; ++i)
      ASSERT_TRUE(platform::write_new_file(folder / name / fmt::format("{}.jpg", i),
                                           media::fixtures::jpeg(size)));
  }
  void trainer_adapters(std::string_view adapters) {
    script(engines.brush, fmt::format("echo 'adapters [{}]' >&2; exit 101", adapters));
  }
  json::Value inspected(std::vector<std::string> arguments) {
    arguments.push_back("--inspect");
    const Outcome outcome = generate(arguments);
    EXPECT_EQ(outcome.status, 0) << outcome.errors;
    EXPECT_EQ(outcome.errors, "");
    return json::read<json::Value>(outcome.output).value_or(nullptr);
  }
};

TEST_F(Generate, RefusalsNameTheOptionThatAnswersThem) {
  make_photos("few", 12);
  make_photos("enough", 30);
  make_photos("many", 101);
  ASSERT_TRUE(platform::create_folders(folder / "colmap/0"));
  ASSERT_TRUE(platform::create_folders(folder / "empty"));
  for (const char* file :
       {"notes.txt", "colmap/0/cameras.bin", "colmap/0/images.bin", "colmap/0/points3D.bin"})
    ASSERT_TRUE(platform::write_new_file(folder / file, ""));
  const std::string unsupported = "不支持所选文件或文件夹，请选择当前入口支持的文件类型。\n";
  const std::string no_colmap = "暂不支持导入 COLMAP 文件或文件夹。\n";
  const struct {
    std::vector<std::string> arguments;
    std::string error;
  } cases[] = {
      {{}, unsupported},
      {{"few/1.jpg"}, unsupported},
      {{"notes.txt"}, "不支持的文件路径：" + (folder / "notes.txt").native() + "\n"},
      {{"missing"}, "文件读写失败：No such file or directory\n"},
      {{"--colmap-model", "a", "--images", "b"}, no_colmap},
      {{"colmap/0"}, no_colmap},
      {{"enough", "enough"}, "素材存在重复输入"},
      {{"enough", "empty"}, "外部进程执行失败：每个图片集至少需要2张图片。\n"},
      {{"enough", "--frame-sampling-fps", "0.01"}, "Invalid generation policy"},
      {{"enough", "--gpu", "x"}, "外部进程执行失败：GPU_SELECTION_UNAVAILABLE\n"},
      {{"few"}, "外部进程执行失败：CONFIRMATION_REQUIRED\n"},
      {{"many"}, "外部进程执行失败：CONFIRMATION_REQUIRED\n"},
      {{"enough", "--source-project", "98d17f0b-eac3-45e5-966e-cd39d3a4cabc"},
       "外部进程执行失败：CONFIRMATION_REQUIRED: --camera-relation is required for every ordinary "
       "source\n"},
      {{"enough", "--source-project", "98d17f0b-eac3-45e5-966e-cd39d3a4cabc", "--camera-relation",
        "same"},
       "外部进程执行失败：项目索引中不存在该项目\n"},
  };
  for (const auto& [arguments, error] : cases) {
    const Outcome outcome = generate(arguments);
    EXPECT_EQ(outcome.status, 1) << join(arguments, " ");
    EXPECT_EQ(outcome.output, "");
    EXPECT_THAT(outcome.errors, HasSubstr(error)) << join(arguments, " ");
  }
  EXPECT_FALSE(platform::path_exists(folder / "projects"));

  // With the answer the work begins, which these engines can't do.
  for (const std::vector<std::string>& answered :
       {std::vector<std::string>{"few", "--accept-small-image-warning"},
        {"many", "--image-order", "exhaustive"}}) {
    const Outcome outcome = generate(answered);
    EXPECT_EQ(outcome.status, 1);
    EXPECT_THAT(outcome.errors, HasSubstr("ExtractingFeatures: "));
  }
}

TEST_F(Generate, AllQuestionsAreAskedAtOnce) {
  make_photos("few", 12);
  make_photos("many", 101);
  const std::vector<std::string> for_photos = {"--accept-small-image-warning", "--image-order"};
  const std::vector<std::string> for_additions = {"--image-order", "--camera-relation same: Same",
                                                  "What is the current model like?",
                                                  "--model-condition good: "};
  const auto expect = [&](const std::string& arguments, const auto& options) {
    const std::string refusal = read_in_terminal("generate --engine-dir . " + arguments, folder);
    for (const std::string& option : options) EXPECT_THAT(refusal, HasSubstr(option));
  };
  expect("few many", for_photos);
  expect("many few --source-project 98d17f0b-eac3-45e5-966e-cd39d3a4cabc", for_additions);
  trainer_adapters(
      "AdapterInfo { name: \"A\", device_type: DiscreteGpu }, "
      "AdapterInfo { name: \"B\", device_type: DiscreteGpu }");
  expect("few many", for_photos);
}

TEST_F(Generate, AddsCapturesToAFinishedProject) {
  const pipeline::TestSource garden(folder);
  const std::string before = garden.files();
  make_photos("new", 2);
  std::vector<std::string> arguments = {"new", "--source-project", garden.paths.id.text(),
                                        "--camera-relation", "same"};
  EXPECT_EQ(generate(arguments).errors,
            "外部进程执行失败：CONFIRMATION_REQUIRED: --model-condition is required\n");
  arguments.insert(arguments.end(), {"--model-condition", "good"});
  const Outcome outcome = generate(arguments);
  EXPECT_THAT(outcome.errors, HasSubstr("ExtractingFeatures: "));
  EXPECT_EQ(garden.files(), before);
  const auto entries = project::load_project_index();
  ASSERT_TRUE(entries && entries->size() == 2);
  const auto& [id, project] = entries->back();
  EXPECT_EQ(project::read_verified_metadata(project, id)->name, "garden_补拍");

  arguments[0] = "photos";
  EXPECT_THAT(generate(arguments).errors, StartsWith("外部进程执行失败：补拍时不能再次使用原素材"));
}

TEST_F(Generate, InspectsWithoutMakingAnything) {
  make_photos("few", 2);
  make_photos("other", 2);
  const json::Value found = inspected({"few", "other/0.jpg", "other/1.jpg", "--image-order",
                                       "sequential", "--frame-sampling-fps", "2"});
  std::vector<std::string> members;
  for (const auto& [name, value] : *found.object()) members.push_back(name);
  EXPECT_THAT(members, testing::ElementsAre("colmap", "generationPolicy", "gpu", "inputs",
                                            "materials", "planIsEstimate"));
  EXPECT_EQ(found.at("/materials")->array()->size(), 2u);
  const json::Value& photos = *found.at("/inputs/items/1");
  EXPECT_EQ(*photos.find("imageMatchingStrategy"), "sequential");
  EXPECT_EQ(*photos.find("confirmedImageOrder"), true);
  EXPECT_EQ(*photos.find("projection"), "perspective");
  EXPECT_EQ(*photos.find("identity"), *found.at("/materials/1/identity"));
  EXPECT_EQ(*found.at("/gpu/selection/deviceKind"), "discreteGpu");
  EXPECT_FALSE(platform::path_exists(folder / "projects"));
}

TEST_F(Generate, TheProjectionHoldsForEveryCapture) {
  make_photos("panoramas", 2, {64, 32});
  make_photos("photos", 2);
  for (const char* said : {"equirectangular", "perspective"}) {
    const json::Value found = inspected({"panoramas", "photos", "--video-projection", said});
    for (const char* capture : {"/inputs/items/0/projection", "/inputs/items/1/projection"})
      EXPECT_EQ(*found.at(capture), said);
  }
}

TEST_F(Generate, TheUserChoosesAmongGraphicsCards) {
  make_photos("photos", 30);
  const std::string a = "AdapterInfo { name: \"A\", device_type: DiscreteGpu }";
  const std::string b = "AdapterInfo { name: \"B\", device_type: IntegratedGpu }";
  trainer_adapters(a + ", " + b);
  const json::Value open = inspected({"photos"});
  EXPECT_TRUE(open.at("/gpu/selection")->is_null());
  const std::string id_a = *open.at("/gpu/devices/0/localDeviceId")->string();
  const std::string id_b = *open.at("/gpu/devices/1/localDeviceId")->string();
  EXPECT_EQ(
      generate({"photos"}).errors,
      fmt::format("外部进程执行失败：CONFIRMATION_REQUIRED: multiple GPUs are available; pass "
                  "--gpu <device-id>. Options: {} (A) [recommended], {} (B)\n",
                  id_a, id_b));
  const auto selected = [&](std::vector<std::string> arguments) {
    arguments.insert(arguments.begin(), "photos");
    const json::Value found = inspected(arguments);
    const json::Value* id = found.at("/gpu/selection/localDeviceId");
    return id ? *id->string() : "";
  };
  EXPECT_EQ(selected({"--gpu", id_b}), id_b);

  const auto remember = [&](bool ask) {
    ASSERT_TRUE(project::update_app_settings([&](project::AppSettings& settings) {
      settings.hardware = {process::GpuSelection{id_b, process::BrushDeviceKind::kIntegratedGpu},
                           ask};
      return true;
    }));
  };
  remember(false);
  EXPECT_EQ(selected({}), id_b);
  EXPECT_EQ(selected({"--gpu", id_a}), id_a);
  remember(true);
  EXPECT_EQ(selected({}), "");
  // A card that is gone is forgotten.
  remember(false);
  trainer_adapters(a);
  EXPECT_EQ(selected({}), id_a);
  EXPECT_EQ(project::load_app_settings()->hardware, project::HardwareSettings());
}

TEST_F(Generate, OneAtATimeInAFolder) {
  make_photos("photos", 30);
  const Path records = folder / "projects/.cli-task-records";
  ASSERT_TRUE(platform::create_folders(records));
  const auto other = platform::FileLock::take(records / "owner.lock", platform::LockWait::kNo);
  ASSERT_TRUE(other);
  EXPECT_THAT(generate({"photos"}).errors,
              EndsWith("外部进程执行失败：TASK_BUSY: CLI task records are already in use: lock "
                       "acquisition failed because the operation would block\n"));
  EXPECT_EQ(platform::list_folder(folder / "projects")->size(), 1u);
  inspected({"photos"});
}

TEST_F(Generate, EndsItsEnginesWhenInterrupted) {
  make_photos("photos", 30);
  colmap(kBanner, kOptions,
         fmt::format("[ \"$1 $2\" = 'feature_extractor -h' ] || [ $1 != feature_extractor ] || "
                     "{{ echo $$ > {}; sleep 300; }}\n{}",
                     (folder / "pid").native(), kCaspar));
  std::atomic<int> program = 0;
  const auto engine = [&] {
    return std::atoi(platform::read_file(folder / "pid").value_or("").c_str());
  };
  const auto interrupt = start_worker([&] {
    wait_until([&] { return engine() != 0 && program != 0; });
    kill(program, SIGINT);
  });
  const Outcome outcome = generate({"photos"}, [&](const process::ProcessEvent& event) {
    if (const auto* started = std::get_if<process::Started>(&event)) program = started->process_id;
  });
  EXPECT_EQ(outcome.status, 128 + SIGINT);
  EXPECT_FALSE(platform::is_running(engine()));
  const auto entries = project::load_project_index();
  ASSERT_TRUE(entries && entries->size() == 1);
  const auto& [id, project] = *entries->begin();
  EXPECT_THAT(outcome.errors, EndsWith("\n任务已取消\n"));
  EXPECT_EQ(project::read_verified_metadata(project, id)->status, ProjectSummaryStatus::kCancelled);
}

TEST_F(Generate, GoesOnWhenNobodyReadsItsProgress) {
  make_photos("photos", 30);
  const Path last_step = folder / "extracted";
  colmap(kBanner, kOptions,
         fmt::format("[ \"$1 $2\" = 'feature_extractor -h' ] || [ $1 != feature_extractor ] || "
                     "touch {}\n{}",
                     last_step.native(), kCaspar));
  process::RunContext run;
  const std::string command = fmt::format(
      "'{}' generate photos --engine-dir . --projects-root projects 2>&1 | head -n 1", MERIVON);
  ASSERT_TRUE(process::run_engine_process(
      {.executable = "/bin/sh", .arguments = {"-c", command}, .working_directory = folder}, run));
  EXPECT_TRUE(platform::path_exists(last_step));
}

// With the engines of this machine.
class GenerateForReal : public testing::Test {
 protected:
  GenerateForReal() {
    EXPECT_TRUE(platform::write_new_file(
        folder / "config.json", json::pretty_text(pipeline::quick_config()->document).value()));
  }
  Outcome generate(const Path& photos) const {
    return run_merivon({"generate", photos, "--quality", "fast", "--accept-small-image-warning",
                        "--projects-root", "new/projects"},
                       folder, environment);
  }

  const platform::TemporaryFolder temporary;
  const Path& folder = temporary.path();
  const std::vector<std::pair<std::string, std::string>> environment = {
      {"KESTRANO_PIPELINE_CONFIG", "config.json"},
      {"XDG_DATA_HOME", folder / "data"},
      {"LC_ALL", "C"}};
  const Path photos = engines::resolve_engine_dir().root.parent_path() / "sample/small/photos";
};

TEST_F(GenerateForReal, PhotosBecomeAModel) {
  const Outcome outcome = generate(photos);
  ASSERT_EQ(outcome.status, 0) << outcome.errors;
  const auto result = json::read<pipeline::PipelineResult>(outcome.output);
  ASSERT_TRUE(result) << outcome.output;
  EXPECT_EQ(std::filesystem::file_size(result->final_ply), result->file_size);
  EXPECT_THAT(outcome.errors, HasSubstr("his takes about "));
  EXPECT_THAT(outcome.errors, HasSubstr("\n100.00% Completed: "));
  EXPECT_THAT(outcome.errors, HasSubstr("\nThe model is " + result->final_ply.native()));
  EXPECT_THAT(outcome.errors, EndsWith(" and 12 of 12 pictures joined.\n"));
  const auto tasks = platform::read_file(folder / "new/projects/.cli-task-records/tasks.json");
  EXPECT_THAT(tasks.value_or(""), HasSubstr("\"source\": \"cli\""));

  setenv("XDG_DATA_HOME", (folder / "data").c_str(), 1);
  const auto source = pipeline::inspect_base_project(*Uuid::parse(result->project_id), {});
  EXPECT_TRUE(source) << source.error().text();
}

TEST_F(GenerateForReal, TellsHowToTakePhotosThatFit) {
  ASSERT_TRUE(platform::create_folders(folder / "same"));
  for (const char* name : {"1.jpg", "2.jpg", "3.jpg"})
    std::filesystem::copy_file(photos / "IMG_0001.jpg", folder / "same" / name);
  EXPECT_THAT(
      read_in_terminal("generate same --quality fast --accept-small-image-warning "
                       "--projects-root new/projects",
                       folder, environment),
      HasSubstr("Too few pictures fit together.\nThe pictures show too little in common, or "
                "were all taken from one place."));
}

}  // namespace
}  // namespace torvane
