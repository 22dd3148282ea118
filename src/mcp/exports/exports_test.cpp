#include <future>

#include "mcp/test_agent.h"
#include "platform/random.h"
#include "project/catalog.h"
#include "project/document.h"
#include "project/folders.h"
#include "project/project_model.h"

namespace torvane::mcp {
namespace {

using enum ExportPhase;

// The window's part is played by the test.
class AgentExports : public Agent {
 protected:
  AgentExports()
      : Agent(tasks::road,
              {.is_busy = [this] { return is_busy; },
               .begin = [this](const Uuid&, auto) -> Result<DesktopExports::Session> {
                 if (!refusal_of_desktop.empty()) return fail(refusal_of_desktop);
                 return DesktopExports::Session{platform::random_uuid(), {.scale = 2}, 7};
               },
               .end = [this](const Uuid& id) { ended.push_back(id); },
               .send_work = [this](const auto& sent) { work = sent; },
               .send_control = [this](const auto& sent) { controls.push_back(sent); }}) {
    EXPECT_TRUE(exports.page_is_ready(page));
  }

  Value start(const char* format, const std::string& request = "first") {
    return use(
        "start_model_export",
        Object{{"project_id", project.text()}, {"format", format}, {"client_request_id", request}});
  }
  Value with_id() const { return Object{{"export_id", work.export_id.text()}}; }
  Value status() { return use("get_model_export_status", with_id()); }
  Value answer(uint64_t question, bool accepted) {
    Value arguments = with_id();
    arguments.set("confirmation_id", question);
    arguments.set("accepted", accepted);
    return use("confirm_model_export", arguments);
  }
  ServiceResult<> tell(ExecutorUpdate update) {
    update.export_id = work.export_id;
    update.executor_id = page;
    return exports.update(update);
  }
  ServiceResult<> ask() {
    return tell({.phase = kAwaitingConfirmation,
                 .confirmation_id = 3,
                 .adjustment = reconstruction::Adjustment{{1, 2, 3}, 0.5}});
  }
  Result<> complete() {
    return exports.complete(work.session_id, []() -> Result<Value> {
      return Value(Object{{"path", "/x/exports/mcp-1.spz"}, {"fileSize", 9}, {"format", "spz"}});
    });
  }
  static std::string text(const Value& reply, const char* member) {
    const Value* found = reply.at(member);
    return found && found->string() ? *found->string() : "";
  }
  static std::string phase(const Value& reply) { return text(reply, "/phase"); }
  static std::string code(const Value& reply) { return text(reply, "/error/code"); }
  Path records() const { return *project::app_data_dir() / "mcp-exports.json"; }

  const Uuid project = platform::random_uuid();
  const Uuid page = platform::random_uuid();
  bool is_busy = false;
  std::string refusal_of_desktop;
  ModelExportWork work;
  std::vector<ModelExportControl> controls;
  std::vector<Uuid> ended;
};

TEST_F(AgentExports, AskAboutAnSpzThatWouldBeMovedAndTellOfTheFile) {
  EXPECT_EQ(phase(start("spz")), "starting");
  EXPECT_EQ(work.format, reconstruction::ModelFormat::kSpz);
  EXPECT_EQ(work.edit_revision, 7);
  EXPECT_EQ(phase(start("spz")), "starting") << "the same request is the same export";
  EXPECT_EQ(code(start("sog")), "IDEMPOTENCY_CONFLICT");
  EXPECT_EQ(code(start("spz", "second")), "EXPORT_BUSY");

  ASSERT_TRUE(tell({.phase = kPreparing, .progress = 12.5}));
  EXPECT_EQ(status().find("progress")->number(), 12.5);
  ASSERT_TRUE(ask());
  const Value asked = status();
  EXPECT_EQ(asked.at("/confirmation/confirmation_id")->number(), 3);
  EXPECT_EQ(asked.at("/confirmation/adjustment/scale")->number(), 0.5);
  EXPECT_EQ(text(asked, "/confirmation/title/en"), "Automatically adjust model coordinates?");
  EXPECT_THAT(text(asked, "/confirmation/description/zh-CN"), testing::HasSubstr("\n\n"));
  EXPECT_EQ(*use("get_app_status").at("/model_export/active_export/phase"),
            Value("awaiting_confirmation"));

  EXPECT_EQ(code(answer(4, true)), "STALE_CONFIRMATION");
  EXPECT_EQ(phase(answer(3, true)), "preparing");
  EXPECT_EQ(code(answer(3, true)), "STALE_CONFIRMATION");
  ASSERT_EQ(controls.size(), 1u);
  EXPECT_EQ(controls[0].action, ExportAction::kConfirm);
  EXPECT_EQ(controls[0].confirmation_id, 3);

  ASSERT_TRUE(complete());
  const Value done = status();
  EXPECT_EQ(phase(done), "completed");
  EXPECT_EQ(done.find("progress")->number(), 100);
  EXPECT_EQ(done.at("/result/coordinate_adjustment/scale")->number(), 0.5);
  EXPECT_EQ(phase(use("cancel_model_export", with_id())), "completed");
  EXPECT_EQ(phase(start("sog", "second")), "starting");
}

TEST_F(AgentExports, EndWhenTheAgentWantsItOrThePageFails) {
  EXPECT_EQ(phase(start("spz")), "starting");
  ASSERT_TRUE(ask());
  EXPECT_EQ(phase(answer(3, false)), "cancelled");
  EXPECT_EQ(ended.back(), work.session_id);
  EXPECT_EQ(controls.back().action, ExportAction::kCancel);
  EXPECT_FALSE(complete()) << "no file appears afterwards";

  EXPECT_EQ(phase(start("ply", "second")), "starting");
  ASSERT_TRUE(tell({.phase = kPublishing}));
  EXPECT_EQ(code(use("cancel_model_export", with_id())), "EXPORT_PUBLISHING");
  ASSERT_TRUE(tell({.phase = kFailed, .error = "文件读写失败：No space left: /home/ann/x"}));
  const Value failed = status();
  EXPECT_EQ(phase(failed), "failed");
  EXPECT_EQ(code(failed), "EXPORT_FAILED");
  EXPECT_EQ(text(failed, "/error/message"),
            "A file could not be read or written: No space left: [REDACTED]");
  EXPECT_FALSE(platform::read_file(records())->contains("/home/ann"));
  EXPECT_EQ(ended.back(), work.session_id);
}

TEST_F(AgentExports, EndWithThePageThatEncodesThem) {
  const std::function<void()> ends[] = {
      [&] { EXPECT_TRUE(exports.page_has_left(page)); },
      [&] { EXPECT_TRUE(exports.page_is_ready(platform::random_uuid())); },
      [&] {
        exports.page_begins();
        exports.retire_old_page();
      },
      [&] { exports.retire_page(); }};
  for (size_t i = 0; i < std::size(ends); ++i) {
    EXPECT_EQ(phase(start("sog", fmt::format("{}", i))), "starting");
    ASSERT_TRUE(tell({.phase = kEncoding}));
    ASSERT_TRUE(exports.page_has_left(platform::random_uuid())) << "another one";
    EXPECT_EQ(phase(status()), "encoding");
    ends[i]();
    EXPECT_EQ(phase(status()), "interrupted") << i;
    EXPECT_EQ(ended.back(), work.session_id);
    EXPECT_EQ(tell({.phase = kEncoding}).error().code, "STALE_EXECUTOR");
    EXPECT_EQ(exports.status()->has_page, i == 1) << i;
    ASSERT_TRUE(exports.page_is_ready(page));
  }
}

TEST_F(AgentExports, AreInterruptedWhenTheProgramWasKilled) {
  start("spz");
  ASSERT_TRUE(ask());
  const Path garden = folder / "garden";
  const Path left = project::unfinished_export(garden, work.session_id);
  ASSERT_TRUE(platform::create_folders(garden));
  ASSERT_TRUE(platform::write_new_file(left, "half"));
  ASSERT_TRUE(project::upsert_indexed_project(project, garden));

  ModelExports next({.is_busy = [] { return false; }});
  EXPECT_EQ(next.find(work.export_id)->phase, kInterrupted);
  EXPECT_FALSE(platform::path_exists(left));
  const auto saved = json::read_file<std::vector<ExportJob>>(records());
  EXPECT_EQ(saved->at(0).phase, kInterrupted);
  EXPECT_FALSE(saved->at(0).confirmation_id);
  EXPECT_EQ(saved->at(0).transform.scale, 2);

  ASSERT_TRUE(project::write_project_json_atomically(records(), R"([{"phase":"paused"}])"));
  ModelExports damaged({.is_busy = [] { return false; }});
  EXPECT_EQ(damaged.find(work.export_id).error().code, "INVALID_DATA");
  EXPECT_EQ(damaged.page_is_ready(page).error().code, "INVALID_DATA");
  EXPECT_EQ(*platform::read_file(records()), R"([{"phase":"paused"}])");
}

TEST_F(AgentExports, FailWhenThePageDoesNotBegin) {
  std::promise<Uuid> given_up;
  ModelExports exports({.is_busy = [] { return false; },
                        .begin = [](const Uuid&, auto) { return DesktopExports::Session(); },
                        .end = [&](const Uuid& id) { given_up.set_value(id); },
                        .send_work = [](const auto&) {},
                        .send_control = [](const auto&) {}},
                       std::chrono::milliseconds(1));
  ASSERT_TRUE(exports.page_is_ready(page));
  const auto started = exports.start({project, ExportFormat::kPly, "first"}, tasks);
  ASSERT_TRUE(started) << started.error().text();
  given_up.get_future().wait();
  const auto failed = exports.find(started->export_id);
  EXPECT_EQ(failed->phase, kFailed);
  EXPECT_EQ(*failed->error->find("code"), Value("EXPORT_EXECUTOR_UNAVAILABLE"));
}

TEST_F(AgentExports, RefuseWhatCanNotBeDone) {
  const std::string other = platform::random_uuid().text();
  const auto start_with = [&](const std::string& request) { return code(start("ply", request)); };
  EXPECT_EQ(start_with(""), "INVALID_ARGUMENT");
  EXPECT_EQ(start_with(std::string(257, 'x')), "INVALID_ARGUMENT");
  EXPECT_EQ(refusal("cancel_model_export", R"({"export_id":")" + other + "\"}"),
            "EXPORT_NOT_FOUND");
  EXPECT_EQ(refusal("confirm_model_export",
                    R"({"confirmation_id":-1,"accepted":true,"export_id":")" + other + "\"}"),
            "INVALID_ARGUMENT");
  ASSERT_TRUE(exports.page_has_left(page));
  EXPECT_EQ(start_with("a"), "EXPORT_EXECUTOR_UNAVAILABLE");
  ASSERT_TRUE(exports.page_is_ready(page));
  is_busy = true;
  EXPECT_EQ(start_with("a"), "EXPORT_BUSY");
  is_busy = false;
  refusal_of_desktop = "已有导出正在进行";
  EXPECT_EQ(start_with("a"), "TASK_ERROR");
  refusal_of_desktop = "";
  EXPECT_EQ(start_with(std::string(256, 'x')), "");
}

TEST(ExportUpdate, MovesAnExportForwardOnly) {
  const reconstruction::Adjustment valid{{0, 0, 0}, 1}, flat{{0, 0, 0}, 0}, larger{{0, 0, 0}, 1.5};
  const auto question = [](auto adjustment) {
    return ExecutorUpdate{
        .phase = kAwaitingConfirmation, .confirmation_id = 1, .adjustment = adjustment};
  };
  struct Case {
    ExportJob job;
    ExecutorUpdate update;
    std::string result;  // the phase and progress, or the refusal
  };
  const ExportFormat spz = ExportFormat::kSpz;
  const std::string no_question = "Invalid SPZ confirmation";
  const std::string not_yours = "Only the backend may finish or cancel exports";
  const Case cases[] = {
      {{.phase = kStarting}, {.phase = kEncoding, .progress = 42}, "encoding 42"},
      {{.phase = kEncoding, .progress = 42}, {.phase = kPreparing, .progress = 10}, "encoding 42"},
      {{.phase = kEncoding, .progress = 42}, {.phase = kEncoding, .progress = 100}, "encoding -1"},
      {{.phase = kEncoding}, {.phase = kEncoding, .progress = -1}, "encoding -1"},
      {{.phase = kEncoding}, {.phase = kCompleted}, not_yours},
      {{.phase = kEncoding}, {.phase = kStarting}, not_yours},
      {{.phase = kAwaitingConfirmation}, {.phase = kEncoding}, "awaiting_confirmation -1"},
      {{.phase = kCancelling}, {.phase = kEncoding}, "cancelling -1"},
      {{.format = spz, .phase = kPreparing}, question(valid), "awaiting_confirmation -1"},
      {{.format = spz, .phase = kPreparing}, question(flat), no_question},
      {{.format = spz, .phase = kPreparing}, question(larger), no_question},
      {{.format = spz, .phase = kPreparing, .adjustment = valid}, question(valid), no_question},
      {{.format = spz, .phase = kEncoding}, question(valid), no_question},
      {{.phase = kPreparing}, question(valid), no_question}};
  for (size_t i = 0; i < std::size(cases); ++i) {
    ExportJob job = cases[i].job;
    const auto moved = take_update(job, cases[i].update);
    const std::string now = fmt::format("{} {}", name_of(job.phase), job.progress.value_or(-1));
    EXPECT_EQ(moved ? now : moved.error().message, cases[i].result) << i;
    EXPECT_EQ(moved.value_or(false), job.phase != cases[i].job.phase) << i;
  }
}

}  // namespace
}  // namespace torvane::mcp
