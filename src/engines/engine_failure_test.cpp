#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "base/failure_name.h"
#include "base/text.h"
#include "engines/engine_failure_signals.h"
#include "engines/engine_words.h"
#include "engines/pipeline_error.h"
#include "json/json.h"

namespace torvane::engines {
namespace {

using testing::EndsWith;
using testing::StartsWith;
using Class = FailureClass;

// How a run that wrote these lines and ended so is described.
EngineFailure failure(PipelineEngine engine, std::string step, std::string output,
                      ProcessTermination termination = ProcessTermination::exited(1)) {
  EngineFailureSignals signals{.expected_final_iteration = 30000};
  for (std::string_view line : lines(output)) classify_engine_failure(signals, line);
  return describe_engine_failure(engine, std::move(step), {"", output, termination}, signals);
}
EngineFailure mapper(std::string output,
                     ProcessTermination termination = ProcessTermination::exited(1)) {
  return failure(PipelineEngine::kColmap, "mapper", std::move(output), termination);
}
EngineFailure trainer(std::string output,
                      ProcessTermination termination = ProcessTermination::exited(1)) {
  return failure(PipelineEngine::kBrush, "train", std::move(output), termination);
}
const auto kCrash = ProcessTermination::signalled(11, true);

TEST(EngineFailures, OfColmapHaveAClass) {
  EXPECT_EQ(mapper("database is locked\nNo good initial image pair").failure_class,
            Class::kMapperStorage);
  EXPECT_EQ(mapper("=> No good initial image pair found.").failure_class, Class::kMapperSource);
  EXPECT_EQ(
      failure(PipelineEngine::kColmap, "exhaustive_matcher", "No images registered").failure_class,
      std::nullopt);
  // It ends so where it only lacks space, and writes a stack trace after its reason.
  const auto kAborted = ProcessTermination::signalled(6, false);
  const std::string reason = "what():  [database_sqlite.cc:1737] SQLite error: ";
  EXPECT_EQ(mapper(reason + "database or disk is full\n*** SIGABRT", kAborted).failure_class,
            Class::kMapperStorage);
  const EngineFailure unknown = mapper(reason + "constraint failed\n*** SIGABRT", kAborted);
  EXPECT_EQ(unknown.failure_class, Class::kColmapCrash);
  EXPECT_THAT(unknown.detail, StartsWith(reason + "constraint failed\n---"));
  EXPECT_FALSE(mapper("", kCrash).heuristic);
  EXPECT_TRUE(mapper("disk full").heuristic);
  EXPECT_EQ(mapper("disk full\nlast words").detail,
            "disk full\n--- current attempt tail ---\ndisk full\nlast words");
}

TEST(EngineFailures, AMapperWithoutAModelIsNoBrokenEngine) {
  const std::string no_model =
      "E20261018 12:00:00.000000 1234 mapper.cc:42] Failed to create any sparse model.\n";
  EXPECT_TRUE(mapper(no_model).no_usable_sparse_model);
  EXPECT_TRUE(mapper("ERROR: failed to create any sparse model...").no_usable_sparse_model);
  EXPECT_FALSE(mapper(no_model + "Check failed: x").no_usable_sparse_model);
  EXPECT_FALSE(mapper(no_model + "E1018 12:00:00.0 1234 a.cc:4] Bad").no_usable_sparse_model);
  EXPECT_FALSE(mapper(no_model, ProcessTermination::exited(2)).no_usable_sparse_model);
  EXPECT_FALSE(mapper(no_model, kCrash).no_usable_sparse_model);
  EXPECT_TRUE(no_sparse_model_error("  failed TO create any sparse model... "));
  EXPECT_FALSE(no_sparse_model_error("Failed to create any sparse models"));
}

TEST(EngineFailures, OfTheTrainerHaveAClass) {
  const struct {
    const char* output;
    std::optional<Class> expected;
  } cases[] = {
      {"wgpu error: out of memory", Class::kBrushOutOfMemory},
      {"gpu: out of memory (host memory)", std::nullopt},
      {"Parent device is lost\nVK_ERROR_OUT_OF_DEVICE_MEMORY", Class::kBrushOutOfMemory},
      {"Buffer too big: exceeds max_buffer_size", Class::kBrushResourceLimit},
      {"Parent device is lost", Class::kBrushDeviceLost},
      {"requested feature is not available on this device", Class::kBrushGpu},
      {"images/a.png: early EOF", Class::kBrushDataset},
      {"GPU initialization started\nvkCreateDevice failed: -3", std::nullopt},
      {"GPU initialization started\nGPU initialization completed", std::nullopt},
  };
  for (const auto& [output, expected] : cases)
    EXPECT_EQ(trainer(output).failure_class, expected) << output;

  const EngineFailure ended = trainer("GPU initialization started", kCrash);
  EXPECT_EQ(ended.failure_class, Class::kBrushGpu);
  EXPECT_THAT(ended.detail, EndsWith("\nfailure_reason=gpu_initialization_terminated"
                                     "\nexecution_phase=gpu_initialization"));
  EXPECT_THAT(trainer("Training loss became NaN", ProcessTermination::exited(3)).detail,
              StartsWith("Training loss became NaN\n--- current"));
  EXPECT_EQ(trainer("Training loss became NaN", ProcessTermination::exited(101)).detail,
            "Training loss became NaN");
}

TEST(EngineFailures, TheLastExportIsTold) {
  const std::string line =
      "[12:00] Export at iteration 30000 failed: /out: iteration 30000, final.ply.tmp: Input/output"
      " error (os error 5)";
  const EngineFailure last = trainer(line);
  EXPECT_EQ(last.failure_class, std::nullopt);
  EXPECT_EQ(last.final_export->iteration, 30000u);
  EXPECT_THAT(last.detail, EndsWith("\nfailure_reason=brush_final_export_failed"
                                    "\nexport_iteration=30000\nreported_os_error=Some(5)"));
  EXPECT_THAT(trainer("Export at iteration 30000 failed").detail,
              EndsWith("reported_os_error=None"));
  for (const char* other :
       {"Export at iteration 29000 failed: (os error 5)", "Export at iteration 30000 failedly",
        "Export at iteration 30000 failed: x: iteration 30000, preview.ply: y"})
    EXPECT_FALSE(trainer(other).final_export) << other;
}

TEST(EngineFailures, EvidenceIsBounded) {
  std::string flood;
  for (int i = 0; i < 1000; ++i) flood += fmt::format("gpu out of memory {}\n", i / 2);
  flood += "gpu out of memory " + std::string(100'000, 'x');
  const EngineFailure failure = trainer(flood);
  EXPECT_THAT(failure.detail, StartsWith("gpu out of memory 0\ngpu out of memory 1\n"
                                         "gpu out of memory 2\ngpu out of memory 3\n---"));
  EXPECT_LT(failure.detail.size(), 5000u);
}

TEST(PipelineErrors, AreClassifiedByEngineOrWords) {
  const Error attempt = Error::engine_failed(mapper("No images registered")).with_context("a=1");
  auto found = classify_pipeline_error(PipelineStage::kTrainingSplats, attempt);
  EXPECT_EQ(found.failure_class, Class::kMapperSource);
  EXPECT_EQ(found.engine, PipelineEngine::kColmap);

  found = classify_pipeline_error(PipelineStage::kMatching, Error::message("database is locked"));
  EXPECT_EQ(found.failure_class, Class::kMapperStorage);
  EXPECT_TRUE(found.heuristic);
  found = classify_pipeline_error(PipelineStage::kReconstructing,
                                  named(FailureName::kNoUsableModel, Error::message("x")));
  EXPECT_EQ(found.failure_class, Class::kMapperSource);
  found = classify_pipeline_error(PipelineStage::kProbingVideo, Error::message("no such file"));
  EXPECT_EQ(found.failure_class, std::nullopt);
  EXPECT_EQ(found.engine, PipelineEngine::kFfmpeg);
}

TEST(PipelineErrors, AreTellableToAnybody) {
  const Error attempt = Error::engine_failed(mapper("/home/me: No images registered"));
  EXPECT_EQ(*json::compact_text(to_safe_pipeline_error(attempt.with_context("secret=1"))),
            R"({"code":"mapper_source",)"
            R"("message":"The images could not be connected into a reconstruction.",)"
            R"("engine":"colmap","failureKind":"mapper_source","classificationIsHeuristic":true,)"
            R"("termination":{"exitCode":1,"windowsStatus":"0x00000001"}})");
  EXPECT_EQ(*json::compact_text(to_safe_pipeline_error(Error::cancelled().with_context("b=1"))),
            R"({"code":"cancelled","message":"任务已取消","classificationIsHeuristic":false})");
  EXPECT_EQ(to_safe_pipeline_error(Error::message("x")).message, "外部进程执行失败：x");
  EXPECT_EQ(to_safe_pipeline_error(Error::engine_failed(trainer("?"))).message,
            "The generation step could not be completed. See the diagnostic details.");

  ServiceError service = ServiceError::of("TASK_BUSY", "x");
  EXPECT_EQ(to_safe_pipeline_error(service).message, "已有任务正在运行");
  service.details = R"({"pipelineError":{"code":"pipeline_failed","message":"m",
                        "failureKind":"unheard_of","classificationIsHeuristic":false}})";
  EXPECT_EQ(to_safe_pipeline_error(service).message, "m");
  EXPECT_FALSE(to_safe_pipeline_error(service).failure_kind);
}

TEST(PipelineErrors, KeepTheirClassWhenTheyAreSaved) {
  const SafePipelineError told =
      to_safe_pipeline_error(Error::engine_failed(trainer("wgpu error: out of memory")));
  ServiceError saved = ServiceError::of("TASK_ERROR", "x");
  saved.details = R"({"pipelineError":)" + *json::compact_text(told) + "}";
  EXPECT_EQ(to_safe_pipeline_error(saved).code, "brush_out_of_memory");
  EXPECT_EQ(*json::compact_text(to_safe_pipeline_error(saved)), *json::compact_text(told));
  saved.details = R"({"pipelineError":{"code":"unheard_of","message":"m"}})";
  EXPECT_EQ(to_safe_pipeline_error(saved).code, "pipeline_failed");
}

}  // namespace
}  // namespace torvane::engines
