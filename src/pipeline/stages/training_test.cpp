#include "engines/pipeline_error.h"
#include "pipeline/run/progress.h"
#include "pipeline/run/test_project.h"
#include "pipeline/stages/stages.h"
#include "pipeline/training/test_run.h"
#include "pipeline/training/trainer_settings.h"
#include "platform/user_folders.h"
#include "presets/smaller_training.h"
#include "reconstruction/splats/test_model.h"

namespace torvane::pipeline {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

class TrainingStage : public TrainingRun {
 protected:
  TrainingStage() {
    EXPECT_TRUE(platform::create_folders(run.paths.root));
    trainer_knows("1");
    EXPECT_TRUE(prepare_training_dataset(run));
    replace(folder / "model.ply", reconstruction::TestModel().add({}).add({}).text());
  }

  // What the trainer does each time that it is started, as shell commands that know $export.
  void answers(const std::vector<std::string>& commands) {
    replace(folder / "count", "0\n");
    for (size_t i = 0; i < commands.size(); ++i)
      replace(folder / fmt::format("answer-{}", i), commands[i]);
    script(engines.brush, fmt::format(R"(cd {}
for word; do [ "$last" != --export-path ] || export=$word; last=$word; done
count=$(cat count); echo $((count + 1)) > next; mv next count
cp project/state.json state-$count
. ./answer-$count)",
                                      folder.native()));
  }

  // Steps and largest model of each training since the last question.
  std::vector<std::string> trainings() {
    const std::string text = platform::read_file(folder / "calls").value_or("");
    EXPECT_TRUE(platform::remove_file(folder / "calls"));
    std::vector<std::string> found;
    for (std::string_view line : lines(text)) {
      const auto value = [&](std::string_view option) {
        return words(text_after(line, option).value_or("-"))[0];
      };
      found.push_back(fmt::format("{} {}", value("--total-train-iters"), value("--max-splats")));
    }
    return found;
  }
  // What the trainer could read in state.json when it was started for the nth time.
  PipelineStateFile state_at(int start) {
    return *json::read<PipelineStateFile>(
        *platform::read_file(folder / fmt::format("state-{}", start)));
  }
  void allow_fallback() {
    run.inputs().execution_plan = ExecutionPlan{.fallback = {.allow_algorithm_fallback = true}};
  }

  const std::string writes_model = "cp model.ply $export/final.ply.tmp";
  const std::string runs_out_of_memory =
      "echo 'Refine iter 200, 3001 splats'; echo 'wgpu error: out of memory' >&2; exit 101";
};

TEST_F(TrainingStage, EveryFailureEnds) {
  using enum Quality;
  const std::string good = writes_model, memory = runs_out_of_memory,
                    card = "echo 'Parent device is lost' >&2; exit 101", crash = "kill -SEGV $$",
                    rubbish = "echo ply > $export/final.ply.tmp";
  const std::string full = "15000 6192", smaller = "7000 2400";
  const std::string no_memory = "GPU memory was exhausted during training.";
  enum Fallback { kForbidden, kAllowed };
  const struct {
    Quality tier;
    Fallback fallback;
    std::vector<std::string> answers, trainings;
    std::string told;
  } cases[] = {
      {kBalanced, kAllowed, {good}, {full}, ""},
      {kBalanced, kForbidden, {memory, good}, {full, smaller}, ""},
      {kBalanced, kForbidden, {memory, memory}, {full, smaller}, no_memory},
      {kBalanced, kAllowed, {memory, memory}, {full, smaller}, no_memory},  // nothing is smaller
      {kFast, kForbidden, {memory}, {"7000 3096"}, no_memory},
      {kHigh, kForbidden, {memory, good}, {"30000 7740", "30000 2400"}, ""},
      {kBalanced, kAllowed, {card}, {full}, "The graphics device disconnected during training."},
      {kBalanced, kAllowed, {crash}, {full}, "The generation step could not be completed."},
      {kBalanced, kForbidden, {rubbish}, {full}, "外部进程执行失败：第一阶段仅支持 Torvane/Brush"},
      {kBalanced, kAllowed, {rubbish, good}, {full, full}, ""},
      {kBalanced, kAllowed, {rubbish, rubbish}, {full, full}, "外部进程执行失败：第一阶段"},
  };
  const PipelineStateFile before = run.state;
  for (const auto& [tier, fallback, commands, expected, told] : cases) {
    SCOPED_TRACE(join(commands, "\n"));
    run.state = before;
    run.state.preset = tier;
    if (fallback == kAllowed) allow_fallback();
    answers(commands);
    const auto trained = train(run);
    EXPECT_EQ(trained.has_value(), told.empty());
    if (!trained) {
      EXPECT_THAT(engines::to_safe_pipeline_error(trained.error()).message,
                  testing::StartsWith(told));
    }
    EXPECT_EQ(trainings(), expected);
    EXPECT_EQ(run.state.validated_output.has_value(), trained.has_value());
    EXPECT_TRUE(platform::remove_tree(run.paths.brush_dir / "collection-training-0"));
  }
}

// The engine kit's trainer, on a card whose driver breaks: see engine_kit/trainer/broken_driver.
TEST_F(TrainingStage, ACardThatFailsStillMakesAModel) {
  const Path driver = platform::program_path()->parent_path().parent_path() / "broken_driver";
  set("VK_LAYER_PATH", driver);
  set("VK_INSTANCE_LAYERS", "VK_LAYER_broken_driver");
  set("BROKEN_DRIVER", folder / "fault");
  set("CUBECL_WGPU_DEFAULT_DEVICE", "Cpu(0)");
  const auto scope = presets::enter_config_scope(quick_config());
  run.engines.brush = engines::resolve_engine_dir().brush;
  const PipelineStateFile before = run.state;

  run.state.preset = Quality::kBalanced;
  replace(folder / "fault", "memory 100");
  const auto trained = train(run);
  ASSERT_TRUE(trained) << trained.error().text();
  EXPECT_FALSE(platform::path_exists(folder / "fault"));
  EXPECT_TRUE(run.state.brush_training.oom_retry_used);
  const auto log = [&](const char* name) {
    return platform::read_file(run.paths.logs_dir / name).value_or("");
  };
  EXPECT_THAT(log("brush.log"), HasSubstr("VK_ERROR_OUT_OF_DEVICE_MEMORY"));
  EXPECT_THAT(log("brush-retry.log"), HasSubstr("device_type: Cpu"));

  // A card that is gone may be back when the user continues.
  EXPECT_TRUE(platform::remove_tree(run.paths.brush_dir / "collection-training-0"));
  run.state = before;
  run.state.preset = Quality::kFast;
  for (const auto& [fault, code] : {std::pair{"lost 50", "brush_device_lost"},
                                    {"cleared 50", "brush_device_lost"},
                                    {"closed", "pipeline_failed"}}) {
    replace(folder / "fault", fault);
    EXPECT_EQ(engines::pipeline_error_code(train(run).error()), code) << fault;
  }
  EXPECT_TRUE(platform::remove_file(folder / "fault"));
  EXPECT_TRUE(train(run));
}

TEST_F(TrainingStage, AModelThatMemoryHasLimitedIsKnownAsSuch) {
  answers({"echo Model limited by memory: 87 of 100 splats; " + writes_model});
  const auto trained = train(run);
  ASSERT_TRUE(trained) << trained.error().text();
  const auto training = load_pipeline_state(run.paths)->brush_training;
  EXPECT_EQ(training.splats_in_memory, 87U);
  EXPECT_GT(training.resolved->preset.max_splats, 87U);

  // Its file was lost, and there is more room now.
  EXPECT_TRUE(platform::remove_tree(run.paths.brush_dir / "collection-training-0"));
  run.state.brush_complete = false;
  answers({writes_model});
  ASSERT_TRUE(train(run));
  EXPECT_FALSE(run.state.brush_training.splats_in_memory);
}

// They took what the memory had room for as a setting.
TEST_F(TrainingStage, AdditionsOfEarlierVersionsCanBeTrainedAgain) {
  const TrustedInitialization model{.identity = {.splat_count = 2000}};
  engines::BrushTrainingCheckpoint& training = run.state.brush_training;
  run.state.preset = Quality::kBalanced;
  ASSERT_TRUE(settle_trainer_settings(run, {}, model));
  const auto full = training.resolved;
  const auto smaller = presets::oom_retry_preset(*full, 3001, 2000);
  for (const auto& settings : {full, smaller}) {
    training.resolved = settings;
    training.oom_retry_started = settings == smaller;
    training.oom_retry_source_count = 3001;
    training.resolved->preset.max_splats = 1999;
    const auto settled = settle_trainer_settings(run, {}, model);
    EXPECT_TRUE(settled) << settled.error().text();
    EXPECT_EQ(training.resolved, settings);
  }
}

TEST_F(TrainingStage, TellsOfEachAttemptBeforeItBegins) {
  run.state.brush_training.resolved =
      presets::brush_profile_preset(BrushTrainingProfile::kHighStandard, {}, {});
  allow_fallback();
  answers({runs_out_of_memory, runs_out_of_memory, "echo Parent device is lost; exit 1"});
  const auto trained = train(run);
  ASSERT_FALSE(trained);
  EXPECT_THAT(trained.error().text(),
              testing::AllOf(HasSubstr("device is lost"), HasSubstr("out of memory")));
  const auto state_of_start = [&](int start) {
    const PipelineStateFile state = state_at(start);
    const auto& training = state.brush_training;
    return fmt::format("{} {} {} {}", presets::shown_name(training.resolved->profile),
                       training.oom_retry_started, training.oom_retry_used,
                       state.inputs->execution_plan->fallback.training_fallbacks_used);
  };
  EXPECT_EQ(state_of_start(0), "high-standard false false 0");
  EXPECT_EQ(state_of_start(1), "high-low true false 0");
  EXPECT_EQ(state_of_start(2), "high-emergency true true 1");

  // The user may forbid to try again.
  run.state = state_at(0);
  run.inputs().execution_plan.reset();
  run.state.generation_policy->auto_retry_enabled = false;
  EXPECT_EQ(trainings().size(), 3U);
  answers({runs_out_of_memory});
  EXPECT_FALSE(train(run));
  EXPECT_EQ(trainings().size(), 1U);
}

TEST_F(TrainingStage, GoesOnWithTheSmallerTraining) {
  run.state.preset = Quality::kBalanced;
  answers({runs_out_of_memory});
  context.progress = [&](const process::StepProgress& step) {
    if (step.message.starts_with("[BrushRetry]")) context.cancel.cancel();
  };
  EXPECT_TRUE(train(run).error().is_cancelled());
  EXPECT_EQ(trainings().size(), 1U);

  context.cancel = CancelToken();
  run.state = *load_pipeline_state(run.paths);
  answers({runs_out_of_memory});
  EXPECT_FALSE(train(run));
  EXPECT_THAT(trainings(), ElementsAre("7000 2400"));
  EXPECT_THAT(*platform::read_file(run.paths.logs_dir / "brush-retry.log"),
              HasSubstr("out of memory"));
}

TEST_F(TrainingStage, TakesTheModelOfAnEarlierRun) {
  answers({writes_model});
  ASSERT_TRUE(train(run));
  EXPECT_EQ(run.state.validated_output->splat_count, 2U);
  EXPECT_EQ(run.state.validated_output->registered_images, 2U);
  const Path file = run.candidate;
  EXPECT_EQ(trainings().size(), 1U);

  // Also when that run was killed before it could say so.
  for (const bool told : {true, false}) {
    run.state = state_at(0);
    run.state.brush_complete = told;
    answers({});
    ASSERT_TRUE(train(run));
    EXPECT_EQ(run.candidate, file);
    EXPECT_THAT(trainings(), IsEmpty());
  }

  // A model that is only half there is made again, one that was finished is missed first.
  replace(file, "ply");
  run.state = state_at(0);
  answers({writes_model});
  EXPECT_TRUE(train(run));
  ASSERT_TRUE(platform::remove_file(file));
  EXPECT_EQ(train(run).error().detail(), "Missing completed Brush output");
  answers({writes_model});
  EXPECT_TRUE(train(run));
}

TEST_F(TrainingStage, AModelOfFewPicturesCarriesAWarning) {
  const PipelineStateFile before = run.state;
  const auto warning = [&](size_t pictures) {
    run.state = before;
    run.inputs().sources[0].names.resize(pictures, "blurred.png");
    answers({writes_model});
    EXPECT_TRUE(train(run));
    EXPECT_TRUE(publish(run));
    EXPECT_TRUE(platform::remove_tree(run.paths.brush_dir / "collection-training-0"));
    return run.result->warning.value_or("");
  };
  EXPECT_EQ(warning(4), "");
  EXPECT_EQ(warning(5), "注册率 40.0%：低于 50%，将继续训练，但结果质量可能受影响");
}

TEST_F(TrainingStage, IsTheLongestPartOfTheProgress) {
  float told = 0;
  RunProgress progress([&](const activity::PipelineEvent& event) { told = event.progress; });
  progress.follow(context);
  context.report({.stage = PipelineStage::kTrainingSplats, .substage = "trainingValidation"});
  EXPECT_EQ(told, 60);
  answers({writes_model});
  ASSERT_TRUE(train(run));
  EXPECT_GE(told, 66);
}

TEST_F(TrainingStage, BeginsWithNoModelThatItDoesNotKnow) {
  answers({writes_model});
  replace(run.dataset() / "init.ply", *platform::read_file(folder / "model.ply"));
  EXPECT_EQ(train(run).error().detail(),
            "Brush initialization contract: visible initialization does not match the saved route");
  EXPECT_THAT(trainings(), IsEmpty());
}

}  // namespace
}  // namespace torvane::pipeline
