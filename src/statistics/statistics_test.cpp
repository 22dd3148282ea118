#include <latch>

#include "base/engine_failure.h"
#include "net/test_server.h"
#include "pipeline/reshoot/connection_proof.h"
#include "project/document.h"
#include "reconstruction/colmap/registration.h"
#include "statistics/failure_kind.h"
#include "statistics/run_statistics.h"
#include "tasks/test_tasks.h"

namespace torvane::statistics {
namespace {

using net::HttpResponse;
using net::TestServer;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

const StageCompleted kStage{Stage::kMatching, 7};

class Statistics : public tasks::Tasks {
 protected:
  StatisticsService::Setup sends_to(const TestServer& server) const {
    return {.folder = data,
            .address = server.url("/api/telemetry/event"),
            .patience = net::kEndlessPatience};
  }
  // The names of the events that have arrived.
  static std::vector<std::string> events(const TestServer& server) {
    std::vector<std::string> names;
    for (const TestServer::Request& request : server.requests())
      names.push_back(*json::read<json::Value>(request.body)->find("event")->string());
    return names;
  }
  std::string saved() const { return platform::read_file(data / "telemetry.json").value_or(""); }

  static HttpResponse accept(const TestServer::Request&) { return {.status = 204}; }

  const Path data = folder / "data";
};

TEST_F(Statistics, GoNowhereWithoutConsent) {
  const TestServer server(accept);
  StatisticsService statistics(sends_to(server));
  const TelemetryStatus first = statistics.initialize();
  EXPECT_FALSE(first.analytics_enabled || first.settings_error);
  EXPECT_TRUE(first.consent_decided);
  EXPECT_EQ(first.delivery_status, TelemetryDeliveryStatus::kConfigured);
  EXPECT_THAT(saved(), HasSubstr("\"schemaVersion\": 4"));
  statistics.send(kStage);
  statistics.wait_until_sent();
  EXPECT_THAT(events(server), IsEmpty());

  EXPECT_TRUE(statistics.set_consent(true).analytics_enabled);
  statistics.send(kStage);
  statistics.wait_until_sent();
  EXPECT_THAT(events(server), ElementsAre("daily_active", "pipeline_stage_completed"));

  EXPECT_FALSE(statistics.set_consent(false).analytics_enabled);
  statistics.send(kStage);
  statistics.wait_until_sent();
  EXPECT_EQ(server.requests().size(), 2u);
}

TEST_F(Statistics, ThatWaitToBeSentEndWithTheConsent) {
  const auto asked = std::make_shared<std::latch>(1), answer = std::make_shared<std::latch>(1);
  const TestServer server([=](const TestServer::Request&) {
    asked->count_down();
    answer->wait();
    return HttpResponse{.status = 500};
  });
  StatisticsService statistics(sends_to(server));
  statistics.set_consent(true);
  statistics.send(kStage);
  asked->wait();  // the first event is on its way, the second one waits
  statistics.set_consent(false);
  answer->count_down();
  statistics.wait_until_sent();
  EXPECT_THAT(events(server), ElementsAre("daily_active"));
}

TEST_F(Statistics, TellOnceADayThatTheProgramIsUsed) {
  const TestServer server(accept);
  for (int start = 0; start < 2; ++start) {
    StatisticsService statistics(sends_to(server));
    if (start == 0) statistics.set_consent(true);
    statistics.initialize();
    statistics.initialize();
    statistics.wait_until_sent();
  }
  EXPECT_THAT(events(server), ElementsAre("daily_active"));
  auto config = json::read_file<TelemetryConfig>(data / "telemetry.json").value();
  config.last_heartbeat_app_version = "0.9.0";  // before an update
  ASSERT_TRUE(project::save_json_document(data / "telemetry.json", config));
  StatisticsService updated(sends_to(server));
  updated.initialize();
  updated.wait_until_sent();
  EXPECT_EQ(server.requests().size(), 2u);
}

TEST_F(Statistics, KeepTheirSettings) {
  const std::string id = "5f0c2a9e-6f0b-4f0e-9d8a-3b1a7c1d2e3f";
  const std::string old = R"({"schemaVersion":3,"installId":")" + id +
                          R"(","analyticsEnabled":true,"consentDecided":false})";
  ASSERT_TRUE(platform::create_folders(data));
  ASSERT_TRUE(platform::write_new_file(data / "telemetry.json", old));
  const TelemetryStatus migrated = StatisticsService({.folder = data}).initialize();
  EXPECT_FALSE(migrated.analytics_enabled || migrated.consent_decided);
  EXPECT_EQ(migrated.delivery_status, TelemetryDeliveryStatus::kNotConfigured);
  EXPECT_THAT(saved(), testing::AllOf(HasSubstr(id), HasSubstr("\"schemaVersion\": 4")));

  const std::string broken = saved() + "x";
  ASSERT_TRUE(platform::remove_file(data / "telemetry.json"));
  ASSERT_TRUE(platform::write_new_file(data / "telemetry.json", broken));
  StatisticsService confused({.folder = data});
  EXPECT_TRUE(confused.initialize().settings_error);
  EXPECT_FALSE(confused.set_consent(true).analytics_enabled);
  EXPECT_EQ(saved(), broken);

  const TelemetryStatus homeless = StatisticsService(StatisticsService::Setup()).initialize();
  EXPECT_THAT(*homeless.settings_error, HasSubstr("无法初始化匿名统计设置"));
}

TEST_F(Statistics, TellOfRuns) {
  const TestServer server(accept);
  StatisticsService statistics(sends_to(server));
  statistics.set_consent(true);
  statistics.wait_until_sent();
  Result<pipeline::PipelineResult> result;
  auto setup = this->setup([&](const tasks::RunOrder& order, process::RunContext& run) {
    auto made = tasks::road(order, run);
    return result ? made : result;
  });
  setup.observers = {[&](const tasks::TaskRecord& task) { return observe_run(statistics, task); }};
  tasks::TaskService tasks(setup);
  const auto run = [&](Result<pipeline::PipelineResult> end) {
    result = std::move(end);
    const size_t before = server.requests().size();
    const auto created = tasks.create(request());
    EXPECT_TRUE(tasks.start(created->task_id));
    tasks.wait_until_idle();
    statistics.wait_until_sent();
    auto names = events(server);
    names.erase(names.begin(), names.begin() + static_cast<std::ptrdiff_t>(before));
    std::erase(names, "pipeline_stage_completed");
    return names;
  };
  const auto properties = [&] {
    return *json::read<json::Value>(server.requests().back().body)->find("properties");
  };

  EXPECT_THAT(run({}),
              ElementsAre("generation_started", "generation_completed", "planner_evaluation"));
  EXPECT_EQ(std::ranges::count(events(server), "pipeline_stage_completed"),
            std::ssize(tasks::kStages));
  EXPECT_EQ(*properties().find("outcome")->string(), "completed");
  EXPECT_TRUE(properties().find("failureStage")->is_null());
  EXPECT_TRUE(properties().at("/stageDurations/matchingMs")->number() >= 0);

  EXPECT_THAT(run(std::unexpected(Error::io(ENOSPC))),
              ElementsAre("generation_started", "generation_failed", "planner_evaluation"));
  EXPECT_EQ(*properties().find("errorCode")->string(), "disk_space_low");
  EXPECT_EQ(*properties().find("failureStage")->string(), "exporting");

  // Stopped by the user, also where a layer has added its words.
  EXPECT_THAT(run(std::unexpected(Error::cancelled().with_context("stage=training"))),
              ElementsAre("generation_started"));
  for (const TestServer::Request& request : server.requests())
    EXPECT_THAT(request.body, testing::Not(HasSubstr("garden")));
}

TEST(FailureKinds, AreFoundByKindWordsAndStage) {
  const auto engine = [](PipelineEngine engine, std::string step, std::string detail = "",
                         std::optional<FailureClass> failure_class = {}) {
    return Error::engine_failed({.engine = engine,
                                 .step = std::move(step),
                                 .detail = std::move(detail),
                                 .failure_class = failure_class});
  };
  const std::tuple<Error, Stage, FailureKind> cases[] = {
      {Error::of(Error::Kind::kEngineMissing), Stage::kMatching, FailureKind::kEngineUnavailable},
      {Error::of(Error::Kind::kInvalidVideo), Stage::kProbingVideo, FailureKind::kInvalidInput},
      {Error::message("DISK FULL"), Stage::kMatching, FailureKind::kDiskSpaceLow},
      {Error::message("x"), Stage::kMatching, FailureKind::kColmapMatchingFailed},
      {reconstruction::no_usable_sparse_model_error().error(), Stage::kValidatingReconstruction,
       FailureKind::kLowRegisteredImages},
      {pipeline::captures_not_joined_error().error(), Stage::kValidatingReconstruction,
       FailureKind::kLowRegisteredImages},
      {Error::io(EIO), Stage::kMatching, FailureKind::kIoFailed},
      {Error::unparsable("x"), Stage::kMatching, FailureKind::kUnknown},
      {engine(PipelineEngine::kColmap, "exhaustive_matcher"), Stage::kExporting,
       FailureKind::kColmapMatchingFailed},
      {engine(PipelineEngine::kColmap, "mapper", "disk full", FailureClass::kMapperStorage),
       Stage::kReconstructing, FailureKind::kDiskSpaceLow},
      {engine(PipelineEngine::kBrush, "train", "", FailureClass::kBrushOutOfMemory),
       Stage::kTrainingSplats, FailureKind::kBrushOutOfMemory},
      {engine(PipelineEngine::kBrush, "train"), Stage::kTrainingSplats, FailureKind::kBrushFailed},
  };
  for (const auto& [error, stage, kind] : cases)
    EXPECT_EQ(classify_failure(error, stage), kind) << error.text();
  EXPECT_EQ(classify_failure(Error::of(Error::Kind::kUnsupportedInput), {}), std::nullopt);
}

TEST(Events, PutCountsAndTimesIntoClasses) {
  const std::pair<uint64_t, std::string_view> counts[] = {
      {0, "0-100"}, {100, "0-100"}, {101, "101-300"}, {2000, "1001-2000"}, {2001, "2000+"}};
  for (const auto& [count, name] : counts) EXPECT_EQ(name_of(frame_count_class(count)), name);
  const std::pair<double, std::string_view> times[] = {
      {10, "0-10s"}, {10.5, "10-30s"}, {300, "2-5m"}, {300.5, "5m+"}, {NAN, "5m+"}};
  for (const auto& [time, name] : times) EXPECT_EQ(name_of(input_duration_class(time)), name);
}

TEST(Events, WithPrivateMembersAreRefused) {
  const auto anonymous = [](const char* text) {
    return is_anonymous(json::read<json::Value>(text).value());
  };
  EXPECT_TRUE(anonymous(R"({"installId":"x","userName":"x","a":[{"framePlan":{}}]})"));
  for (const char* text : {R"({"a":[{"projectName":"x"}]})", R"({"FilePath":1})",
                           R"({"video-name":1})", R"({"properties":{"path":null}})"})
    EXPECT_FALSE(anonymous(text)) << text;
}

}  // namespace
}  // namespace torvane::statistics
