#include "reports/failure_registry.h"

#include <latch>

#include "net/test_server.h"
#include "platform/random.h"
#include "reports/hardware_summary.h"
#include "tasks/task_failure.h"
#include "tasks/test_tasks.h"

namespace torvane::reports {
namespace {

using net::HttpResponse;
using net::TestServer;
using testing::AllOf;
using testing::EndsWith;
using testing::HasSubstr;
using testing::Not;

// What FFmpeg has said of a video, and COLMAP of a photo.
constexpr std::string_view kLog = R"(executable: /opt/engines/ffmpeg
Input #0, mov,mp4, from '{0}':
  Metadata:
    title           : Jonas at the pond
    artist          : Annabel Keller
    comment         : Call annabel@example.org, +43 660 1234567
                    : or come to 12 Mill Lane
    location        : +48.2082+016.3738+171.000000/
    com.apple.quicktime.author: Annabel Keller
  Stream #0:0: Video: h264 (High), yuv420p, 480x270, 30 fps
{1}: No such file
  GPS:             LAT=48.208, LON=16.374, ALT=170.000
Connected to 192.168.1.20, Authorization: Bearer abc123
exit_code: Some(1) (0x00000001)
)";

class Reports : public tasks::Tasks {
 protected:
  Reports() {
    setenv("HOME", home.c_str(), 1);
    setenv("USER", "akeller", 1);
    EXPECT_TRUE(platform::create_folders(party));
    for (const Path& file : {film, photo}) EXPECT_TRUE(platform::write_new_file(file, "x"));
  }

  // A run that fails after an engine has told much.
  Uuid fail_run(FailureRegistry& reports, std::string log, Error error) {
    auto setup = this->setup([&](const tasks::RunOrder& order, process::RunContext& run) {
      EXPECT_TRUE(tasks::long_road(order, run, 1, [] {}));
      const Path file = order.task.creation_intent->project_path / "logs/ffmpeg.log";
      EXPECT_TRUE(platform::write_new_file(file, log));
      run.events(process::LogOpened{file, 0});
      return Result<pipeline::PipelineResult>(std::unexpected(error));
    });
    setup.observers = {[&](const tasks::TaskRecord& task) { return reports.observe(task); }};
    tasks::TaskService tasks(setup);
    tasks::TaskRequest request = this->request();
    request.input_path = film;
    const pipeline::GenerationInputs inputs{
        pipeline::CaptureInputs{{{.id = "a", .source = {pipeline::VideoFile{film}}},
                                 {.id = "b", .source = {pipeline::ImageFolder{party}}}}}};
    request.parameters = json::Object{{"inputs", json::to_value(inputs).value()}};
    const auto created = tasks.create(request);
    EXPECT_TRUE(created) << created.error().text();
    const auto started = tasks.start(created->task_id);
    EXPECT_TRUE(started) << started.error().text();
    return *ended(tasks, created->task_id).error->failure_id;
  }
  static std::string code(const auto& result) { return result ? "" : result.error().code; }

  const Path home = folder / "home/akeller";
  const Path party = home / "Family Keller/Jonas' birthday";
  const Path film = party / "Jonas and the pond 2.mp4", photo = party / "Grandma Rosa 3.jpg";
};

HttpResponse receipt(const TestServer::Request& request, const std::string& accepted = "true") {
  const auto report = json::read<json::Value>(request.body);
  return {.body = R"({"reportId":")" + *report->find("reportId")->string() + R"(","accepted":)" +
                  accepted + "}"};
}

TEST_F(Reports, TellNothingPrivate) {
  FailureRegistry reports("https://localhost/api/telemetry/event");
  const std::string log = fmt::format(kLog, film.native(), photo.native());
  // The quotations begin and end within a name.
  const std::string cut = photo.native().substr(0, photo.native().size() - 6);
  const Uuid failure = fail_run(
      reports, log,
      Error::message("and the pond 2.mp4: broken\npath=" + photo.native() + "\nNo " + cut));
  ASSERT_TRUE(reports.offers_report(failure));
  const PreparedReport prepared = reports.prepare(failure).value();
  const std::string text = json::pretty_text(prepared.report).value();
  // "48.2" alone may be the second at which the report was made.
  for (const char* word : {"Jonas", "pond", "Annabel", "Keller", "Rosa", "birthday", "example",
                           "1234567", "Mill", "+48.2", "=48.2", "192.168", "abc123"})
    EXPECT_THAT(text, Not(HasSubstr(word)));
  EXPECT_THAT(text, Not(HasSubstr(folder.native())));
  EXPECT_THAT(prepared.report.log_tail, AllOf(HasSubstr("--- ffmpeg ---"), HasSubstr("h264 (High)"),
                                              EndsWith("exit_code: Some(1) (0x00000001)\n")));
  EXPECT_THAT(prepared.report.detail, HasSubstr("broken"));
  EXPECT_EQ(prepared.report.stage, PipelineStage::kExporting);
  EXPECT_EQ(reports.prepare(failure)->draft_id, prepared.draft_id);
}

TEST_F(Reports, TellOfRunsThatCouldNotGoOn) {
  FailureRegistry reports("https://example.org/");
  tasks::TaskRecord task{.input_path = film};
  task.runs.emplace_back();
  const ServiceError refusal =
      tasks::run_failure_error(Error::damaged("the record is damaged"), task.task_id, {});
  reports.remember(task, refusal);
  const auto details = *json::read<json::Value>(*refusal.details);
  const Uuid failure = *Uuid::parse(*details.at("/pipelineError/failureId")->string());
  EXPECT_TRUE(reports.offers_report(failure));
  EXPECT_THAT(reports.prepare(failure)->report.detail, HasSubstr("the record is damaged"));
}

TEST_F(Reports, FitIntoTheirLimits) {
  FailureRegistry reports("");
  const std::string quotes(65'000, '"');  // each takes two bytes in JSON
  const Uuid failure =
      fail_run(reports, "first\n" + quotes + "\nlast\n", Error::message(std::string(20'000, 'x')));
  const ErrorReport report = reports.prepare(failure)->report;
  EXPECT_EQ(report.detail.size(), 16'384u);
  EXPECT_LE(report.log_tail.size(), 65'536u);
  EXPECT_LE(json::compact_text(report)->size(), 131'072u);
  EXPECT_THAT(report.log_tail, EndsWith("\nlast\n"));
  EXPECT_FALSE(reports.offers_report(failure)) << "there is nowhere to send it";
  EXPECT_EQ(code(reports.prepare(platform::random_uuid())), "report_expired");
}

TEST_F(Reports, AreSentOnceAndOnlyWhenAccepted) {
  std::vector<std::function<HttpResponse(const TestServer::Request&)>> answers = {
      [](const auto& request) { return receipt(request, "false"); },
      [](const auto& request) { return receipt(request, R"(true,"message":"thanks")"); },
      [](const auto&) {
        return HttpResponse{.body = R"({"reportId":"5f0c2a9e-6f0b-4f0e-9d8a-3b1a7c1d2e3f",)"
                                    R"("accepted":true})"};
      },
      [](const auto&) { return HttpResponse{.status = 500}; },
      [](const auto&) {
        return HttpResponse{.status = 302, .headers = {{"Location", "/else"}}};
      },
      [](const auto&) { return HttpResponse{.body = std::string(4097, ' ')}; }};
  const size_t refusals = answers.size();
  size_t next = 0;
  const TestServer server([&](const TestServer::Request& request) {
    return next < answers.size() ? answers[next++](request) : receipt(request);
  });
  FailureRegistry reports(" " + server.url("/api/telemetry/event") + "\n", net::kEndlessPatience);
  const Uuid failure = fail_run(reports, "log\n", Error::message("x"));
  EXPECT_TRUE(server.requests().empty());
  const PreparedReport prepared = reports.prepare(failure).value();
  EXPECT_TRUE(server.requests().empty()) << "the user has not read it yet";

  for (size_t i = 0; i < refusals; ++i)
    EXPECT_EQ(code(reports.send(prepared.draft_id)), "report_unavailable") << i;
  for (int again = 0; again < 2; ++again) {
    const auto sent = reports.send(prepared.draft_id);
    ASSERT_TRUE(sent) << sent.error().code;
    EXPECT_TRUE(sent->accepted && sent->report_id == failure);
  }
  const auto requests = server.requests();
  ASSERT_EQ(requests.size(), refusals + 1);
  EXPECT_EQ(requests.back().body, json::compact_text(prepared.report).value());
  EXPECT_EQ(requests.back().method + requests.back().path, "POST/api/telemetry/event");
  EXPECT_EQ(requests.back().header("X-Torvane-Report"), "diagnostic-v1");
  EXPECT_EQ(requests.back().header("Content-Type"), "application/json");
  EXPECT_EQ(code(reports.send(platform::random_uuid())), "report_expired");
}

TEST_F(Reports, WaitForTheServerButNotForEver) {
  const auto asked = std::make_shared<std::latch>(1), answer = std::make_shared<std::latch>(1);
  const TestServer server([=](const TestServer::Request& request) {
    if (request.path == "/later") asked->count_down();
    answer->wait();
    return receipt(request);
  });
  const auto prepare = [&](FailureRegistry& reports) {
    return reports.prepare(fail_run(reports, "log\n", Error::message("x")))->draft_id;
  };
  FailureRegistry hasty(server.url("/"), {.all = std::chrono::milliseconds(200)});
  const Uuid late = prepare(hasty);
  for (int again = 0; again < 2; ++again) EXPECT_EQ(code(hasty.send(late)), "report_unavailable");

  FailureRegistry patient(server.url("/later"), net::kEndlessPatience);
  const Uuid draft = prepare(patient);
  std::jthread first([&] { EXPECT_EQ(code(patient.send(draft)), ""); });
  asked->wait();
  EXPECT_EQ(code(patient.send(draft)), "report_busy");
  answer->count_down();
}

TEST(HardwareSummary, NamesTheSystem) {
  const ReportSystem debian =
      describe_system("NAME=\"Debian GNU/Linux\"\nVERSION_ID=\"12\"\nID=debian");
  EXPECT_EQ(debian.name, "debian");
  EXPECT_EQ(debian.version, "12");
  EXPECT_EQ(describe_system("ID=" + std::string(300, 'x')).name.size(), 256u);
  EXPECT_EQ(describe_system(""), ReportSystem());
}

}  // namespace
}  // namespace torvane::reports
