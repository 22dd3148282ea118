#include "engines/brush/run.h"

#include <gmock/gmock.h>

#include "base/sha256.h"
#include "engines/brush/build.h"
#include "engines/pipeline_error.h"
#include "engines/scripted_engines.h"

namespace torvane::engines {
namespace {

using testing::AllOf;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Pair;
using testing::StartsWith;

// A trainer that writes a model and these lines.
class BrushRun : public ScriptedEngines {
 protected:
  BrushRun() { std::filesystem::create_directory(training.dataset); }

  void trainer(std::string_view script_text) { script(engines.brush, script_text); }
  Result<Path> train() { return run_trainer(step, training, run); }
  std::string log() { return platform::read_file(step.log).value_or(""); }
  // What the user is told.
  static std::string sentence(const Result<Path>& result) {
    return result ? "" : to_safe_pipeline_error(result.error()).message;
  }
  static std::string device(std::string_view name) {
    return fmt::format(
        "echo 'INFO Created wgpu compute server on device AdapterInfo {{ name: \"{}\", vendor: 1 "
        "}}'\n",
        name);
  }

  BrushTraining training{
      .dataset = folder / "dataset",
      .export_folder = folder / "work/export",
      .preset = {.total_steps = 3000, .max_resolution = 800, .refine_every = 200}};
  const EngineStep step{.engines = engines, .log = folder / "logs/brush.log"};
  const Path model = training.export_folder / "final.ply.tmp";
  const std::string write_model = fmt::format("echo ply > {}\n", model.native());
  process::RunContext run;
};

TEST_F(BrushRun, ArgumentsSayWhatIsTrained) {
  const std::string start = "--total-train-iters 3000 --max-resolution 800 --refine-every 200 ";
  const std::string end = fmt::format(
      "--export-every 3000 --export-path {} --export-name "
      "final.ply.tmp {}",
      training.export_folder.native(), training.dataset.native());
  const auto arguments = [&] {
    const auto built = build_trainer_arguments(training);
    return built ? join(*built, " ") : built.error().detail();
  };
  EXPECT_EQ(arguments(), start + end);

  training.initial_sh_degree = 1;
  training.alpha = AlphaInterpretation::kMasked;
  EXPECT_EQ(arguments(),
            "--growth-start-iter 0 --sh-degree 1 " + start + end + " --alpha-mode masked");
  training.alpha = AlphaInterpretation::kRuntimeDefault;
  training.initial_sh_degree = 4;
  EXPECT_EQ(arguments(), "Unsupported initialization SH degree");

  training.preset.max_splats = 500'000;
  training.preset.densification = {0.0002F, 0.1F, 2000};
  training.initial_sh_degree = 4;
  training.warm_start = {.growth_start = 5,
                         .sh_degree = 2,
                         .lr_mean = 1.6e-6,
                         .lr_mean_end = 1e-7,
                         .lr_coeffs_dc = 0.002,
                         .lr_opac = 0.012,
                         .lr_scale = 2,
                         .lr_rotation = 0.5,
                         .mean_noise_weight = 40};
  ASSERT_TRUE(platform::write_new_file(training.dataset / "manifest.json", ""));
  EXPECT_THAT(arguments(), testing::Not(HasSubstr("cache")));
  ASSERT_TRUE(platform::write_new_file(training.dataset / "signature.json", ""));
  EXPECT_EQ(arguments(),
            "--growth-start-iter 5 --sh-degree 2 --lr-mean 0.0000016 --lr-mean-end 0.0000001 "
            "--lr-coeffs-dc 0.002 --lr-opac 0.012 --lr-scale 2 --lr-rotation 0.5 "
            "--mean-noise-weight 40 " +
                start +
                "--max-splats 500000 --growth-grad-threshold 0.0002 --growth-select-fraction 0.1 "
                "--growth-stop-iter 2000 --max-scene-batch-cache-size 2GiB " +
                end);
}

TEST_F(BrushRun, EnvironmentNamesTheCardAndAsksForLogLines) {
  const std::string targets = "brush_cli=info,brush_process=info,cubecl_wgpu=info,burn_wgpu=info";
  set("RUST_LOG", "");
  set("RUST_BACKTRACE", "");
  EXPECT_THAT(build_trainer_environment({}), ElementsAre(Pair("RUST_LOG", targets)));
  set("RUST_LOG", "warn");
  EXPECT_THAT(build_trainer_environment({}), ElementsAre(Pair("RUST_LOG", "warn," + targets)));
  unsetenv("RUST_BACKTRACE");
  EXPECT_THAT(build_trainer_environment({.brush_device = "IntegratedGpu(1)"}),
              ElementsAre(Pair("CUBECL_WGPU_DEFAULT_DEVICE", "IntegratedGpu(1)"),
                          Pair("RUST_LOG", "warn," + targets), Pair("RUST_BACKTRACE", "1")));
}

TEST_F(BrushRun, GivesTheModelThatThisRunHasWritten) {
  training.gpu = {.brush_device = "DiscreteGpu(1)", .name = "NVIDIA GeForce RTX 4090"};
  trainer("echo $CUBECL_WGPU_DEFAULT_DEVICE\n" + device("nvidia geforce rtx-4090") +
          "echo Loading dataset\necho 'Refine iter 600, 1250 splats'\n"
          "echo 'Training progress: iteration=1500 total=3000 lod=0'\n"
          "echo 'Done training!'\n" +
          write_model);
  std::vector<std::string> news;
  run.progress = [&](const process::StepProgress& step) {
    news.push_back(step.fraction ? fmt::format("{} {}/{} {}", *step.fraction, step.current,
                                               step.total, step.unit)
                                 : step.message);
  };
  EXPECT_EQ(train(), model);
  EXPECT_THAT(news, ElementsAre("Loading dataset", "0.2 600/3000 steps", "0.5 1500/3000 steps",
                                "Done training!"));
  EXPECT_EQ(calls("brush_app " + join(*build_trainer_arguments(training), " ")), 1U);
  EXPECT_THAT(log(), AllOf(HasSubstr("--total-train-iters\n"), HasSubstr("\nDiscreteGpu(1)\n"),
                           HasSubstr("\nexit_code: Some(0)")));

  // The other name that an export may have, and nothing of it left for the next run.
  trainer(device("NVIDIA GeForce RTX 4090") +
          fmt::format("[ -e {0} ] || echo ply > {0}.ply", model.native()));
  EXPECT_EQ(train(), Path(model) += ".ply");
  trainer(device("NVIDIA GeForce RTX 4090"));
  EXPECT_EQ(sentence(train()), "外部进程执行失败：Brush 未生成预期文件：" + model.native());
}

TEST_F(BrushRun, OneOptionIsLeftOutWhereTheTrainerHasNone) {
  training.warm_start = {.growth_start = 0, .sh_degree = 3};
  const std::string option = "--growth-start-iter 0 ", others = "--sh-degree 3 --lr-mean";
  for (const auto& [help, start] : {std::pair(std::string("--growth-start-iter"), option + others),
                                    std::pair(std::string("--growth-stop-iter"), others)}) {
    trainer(fmt::format("[ $1 != --help ] || {{ echo {}; exit; }}\n{}", help, write_model));
    EXPECT_EQ(train(), model);
    EXPECT_EQ(calls("brush_app " + start), 1U) << help;
  }
}

TEST_F(BrushRun, RefusesTheWrongCard) {
  training.gpu.name = "NVIDIA RTX A5000";
  trainer(device("NVIDIA RTX A4000") + "sleep 60\n" + write_model);
  const auto wrong = train();
  EXPECT_FALSE(run.cancel.cancelled());
  EXPECT_EQ(pipeline_error_code(wrong.error()), "pipeline_failed");
  const std::string told =
      "Brush started on a different graphics device (expected NVIDIA RTX A5000, actual NVIDIA RTX "
      "A4000)";
  EXPECT_EQ(wrong.error().detail(), told);
  EXPECT_THAT(log(), HasSubstr("\n" + told + " after "));

  // Also when the trainer has ended before it could be stopped.
  trainer(device("NVIDIA RTX A4000") + write_model);
  EXPECT_EQ(train().error().detail(), told);

  trainer(write_model);
  EXPECT_EQ(train().error().detail(),
            "Brush did not report the selected graphics device; generation was stopped");
  // What ended the trainer is told, even if it came before the card was.
  trainer("echo 'wgpu error: out of memory' >&2; exit 1");
  EXPECT_EQ(pipeline_error_code(train().error()), "brush_out_of_memory");
}

TEST_F(BrushRun, FailuresHaveTheirSentence) {
  const struct {
    const char* output;
    int exit_code;
    const char* code;
    const char* sentence;
  } cases[] = {
      {"wgpu error: out of memory", 101, "brush_out_of_memory",
       "GPU memory was exhausted during training."},
      {"Parent device is lost", 101, "brush_device_lost",
       "The graphics device disconnected during training."},
      {"Failed to load dataset: 5.png", 1, "brush_dataset",
       "The training images or reconstruction data could not be read completely."},
      {"Export at iteration 3000 failed: final.ply.tmp: No space left on device (os error 28)", 0,
       "pipeline_failed",
       "The generation step could not be completed. See the diagnostic details."},
  };
  for (const auto& [output, exit_code, code, told] : cases) {
    trainer(fmt::format("{}echo 'Refine iter 200, 1250000 splats'\necho '{}' >&2\nexit {}",
                        write_model, output, exit_code));
    const auto failed = train();
    ASSERT_FALSE(failed) << output;
    EXPECT_EQ(pipeline_error_code(failed.error()), code);
    EXPECT_EQ(sentence(failed), told);
    EXPECT_EQ(failed.error().engine_failure()->last_splat_count, 1'250'000U);
    EXPECT_THAT(failed.error().text(), HasSubstr(output));
    EXPECT_THAT(log(), HasSubstr(output));
  }
  // An export in between may fail.
  trainer(write_model + "echo 'Export at iteration 1000 failed: preview.ply'");
  EXPECT_EQ(train(), model);

  std::filesystem::remove(engines.brush);
  EXPECT_THAT(sentence(train()), StartsWith("找不到本地处理引擎："));
}

TEST_F(BrushRun, CanBeCancelledAtEveryStage) {
  for (const char* stage : {"GPU initialization started", "Loading dataset",
                            "Training progress: iteration=10 total=3000", "Export started: x"}) {
    process::RunContext cancelled;
    EngineStep watched = step;
    watched.observer = [&](const process::ProcessEvent& event) {
      if (const auto* line = std::get_if<process::OutputLine>(&event); line && line->line == stage)
        cancelled.cancel.cancel();
    };
    trainer(fmt::format("echo '{}'\nsleep 60\n{}", stage, write_model));
    const auto result = run_trainer(watched, training, cancelled);
    ASSERT_FALSE(result) << stage;
    EXPECT_EQ(pipeline_error_code(result.error()), "cancelled") << stage;
    EXPECT_THAT(log(), HasSubstr("\ncancelled after "));
  }

  // What was finished by then is kept.
  EngineStep late = step;
  process::RunContext cancelled;
  late.observer = [&](const process::ProcessEvent& event) {
    if (std::holds_alternative<process::Exited>(event)) cancelled.cancel.cancel();
  };
  trainer(write_model);
  EXPECT_EQ(run_trainer(late, training, cancelled), model);

  // Before the start nothing is touched.
  ASSERT_TRUE(platform::remove_file(model));
  ASSERT_TRUE(platform::write_new_file(model, "earlier"));
  run.cancel.cancel();
  EXPECT_TRUE(train().error().is_cancelled());
  EXPECT_EQ(platform::read_file(model), "earlier");
}

TEST_F(BrushRun, TellsWhoWatchesWhatItUses) {
  const Path measured = folder / "measured";
  EngineStep watched = step;
  watched.observer = [&](const process::ProcessEvent& event) {
    if (std::holds_alternative<process::ProcessResources>(event))
      (void)platform::write_new_file(measured, "");
  };
  trainer(fmt::format("until [ -e {} ] || [ $((i += 1)) = 6000 ]; do sleep 0.01; done\n{}",
                      measured.native(), write_model));
  EXPECT_EQ(run_trainer(watched, training, run), model);
  EXPECT_TRUE(platform::is_file(measured));
}

TEST_F(BrushRun, KnowsTheBuildOfTheManifest) {
  trainer("");
  EXPECT_FALSE(is_locked_trainer_executable(engines, 0));
  const std::string digest = *sha256_file(engines.brush);
  ASSERT_TRUE(platform::write_new_file(
      folder / "manifest.json",
      fmt::format(R"({{"brush":{{"runtimeBinarySha256":"{}","nativeColmapModelIds":[0,4]}}}})",
                  digest)));
  EXPECT_TRUE(is_locked_trainer_executable(engines, 4));
  EXPECT_FALSE(is_locked_trainer_executable(engines, 1));
  trainer("exit 1");
  EXPECT_FALSE(is_locked_trainer_executable(engines, 4));
}

}  // namespace
}  // namespace torvane::engines
