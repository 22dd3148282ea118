#include "commands/agents/export_page.h"

#include <gmock/gmock.h>

#include "commands/exports/model_file.h"
#include "commands/exports/video.h"
#include "commands/exports/web_page.h"
#include "commands/models/edits.h"
#include "commands/models/preview.h"
#include "commands/models/test_project.h"
#include "commands/projects/delete_project.h"

namespace torvane::commands {
namespace {

using mcp::ExportFormat;
using mcp::ExportPhase;

class ExportPage : public testing::Test {
 protected:
  ExportPage() { EXPECT_TRUE(mcp_export_executor_ready(services, {page})); }

  ServiceResult<mcp::ExportJob> start(ExportFormat format, const std::string& request) {
    return services.agent_exports.start({garden.id, format, request}, program.tasks);
  }
  // As the page does it.
  Result<ExportedModel> encode(const mcp::ExportJob& job, std::string_view bytes) {
    const Uuid& id = job.session_id;
    const ModelFormat format = mcp::model_format(job.format);
    TRY(prepare_gaussian_model_export(services, {id}));
    TRY(start_gaussian_model_encoding(services, {id, format}));
    if (format == ModelFormat::kPly) return complete_gaussian_model_export(services, {id});
    TRY(write_gaussian_model_export_chunk(services, {id, 0}, bytes));
    return complete_gaussian_model_export(services, {id, ModelValidation{9, 0}});
  }
  mcp::ExportJob now(const mcp::ExportJob& job) {
    return services.agent_exports.find(job.export_id).value();
  }
  // The page asks the agent whether the model may be moved.
  void ask(const mcp::ExportJob& job) {
    const mcp::ExecutorUpdate question{.export_id = job.export_id,
                                       .executor_id = page,
                                       .phase = ExportPhase::kAwaitingConfirmation,
                                       .confirmation_id = 1,
                                       .adjustment = reconstruction::Adjustment()};
    ASSERT_TRUE(update_mcp_model_export(services, {question}));
  }
  std::vector<std::string> files() const { return *platform::list_folder(garden.folder); }

  TestProgram program;
  Services& services = program.services;
  const FinishedProject garden = add_finished_project(program, "garden");
  const FinishedProject tower = add_finished_project(program, "tower");
  const Uuid page = platform::random_uuid();
};

TEST_F(ExportPage, MakesFilesOfTheirOwnWhileTheUserLooksAtModels) {
  const std::pair<ExportFormat, const char*> formats[] = {
      {ExportFormat::kPly, ".ply"},
      {ExportFormat::kCompressedPly, ".compressed.ply"},
      {ExportFormat::kSpz, ".spz"},
      {ExportFormat::kSog, ".sog"}};
  for (const auto& [format, ending] : formats) {
    const auto job = start(format, ending);
    ASSERT_TRUE(job) << job.error().text();
    for (const FinishedProject& project : {tower, garden}) {
      EXPECT_TRUE(prepare_gaussian_preview(services, {project.id.text()}));
      EXPECT_TRUE(release_gaussian_preview(services, {project.id.text()}));
    }
    const auto exported = encode(*job, "abc");
    ASSERT_TRUE(exported) << exported.error().text();
    const std::string name = "mcp-" + job->session_id.text() + ending;
    EXPECT_EQ(exported->path, garden.folder / "exports" / name);
    EXPECT_TRUE(platform::is_file(exported->path));
    const mcp::ExportJob done = now(*job);
    EXPECT_EQ(done.phase, ExportPhase::kCompleted);
    EXPECT_EQ(*done.result->find("path"), json::Value(shown(exported->path)));
    EXPECT_EQ(*done.result->find("format"), json::Value(name_of(format)));
  }
  EXPECT_FALSE(services.models.running_export());
}

TEST_F(ExportPage, LeavesNothingOfAnExportThatIsOver) {
  const auto before = files();
  const std::function<void(const mcp::ExportJob&)> ends[] = {
      [&](const auto& job) { EXPECT_TRUE(services.agent_exports.cancel(job.export_id)); },
      [&](const auto&) { EXPECT_TRUE(mcp_export_executor_stopped(services, {page})); },
      [&](const auto& job) {
        const mcp::ExecutorUpdate failed{
            .export_id = job.export_id, .executor_id = page, .phase = ExportPhase::kFailed};
        EXPECT_TRUE(update_mcp_model_export(services, {failed}));
      }};
  for (size_t i = 0; i < std::size(ends); ++i) {
    const auto job = start(ExportFormat::kSog, fmt::format("{}", i));
    ASSERT_TRUE(job) << job.error().text();
    ASSERT_TRUE(prepare_gaussian_model_export(services, {job->session_id}));
    ASSERT_TRUE(start_gaussian_model_encoding(services, {job->session_id, ModelFormat::kSog}));
    ASSERT_NE(files(), before);
    ends[i](*job);
    EXPECT_TRUE(now(*job).is_over());
    EXPECT_EQ(files(), before) << i;
    ASSERT_TRUE(mcp_export_executor_ready(services, {page}));
  }
}

TEST_F(ExportPage, NeverKeepsTheUserFromEditingOrExporting) {
  const std::string id = tower.id.text();
  ASSERT_TRUE(prepare_gaussian_preview(services, {id}));
  const std::function<bool()> own[] = {
      [&] {
        return begin_gaussian_model_export(services, {id, {}, 0, ModelFormat::kPly}).has_value();
      },
      [&] {
        return begin_gaussian_html_export(services, {id, 0}).has_value();
      },
      [&] { return begin_gaussian_video_export(services, {id}).has_value(); }};
  for (size_t i = 0; i < std::size(own); ++i) {
    const auto job = start(ExportFormat::kSpz, fmt::format("{}", i));
    ASSERT_TRUE(job) << job.error().text();
    ASSERT_TRUE(prepare_gaussian_model_export(services, {job->session_id}));
    EXPECT_TRUE(save_gaussian_transform(services, {garden.id.text(), {.scale = 2}}));
    EXPECT_FALSE(own[i]()) << "one at a time";

    ask(*job);
    EXPECT_TRUE(own[i]()) << "nobody may ever answer " << i;
    EXPECT_EQ(now(*job).phase, ExportPhase::kFailed);
    services.models.close_export(services.models.exporting->export_id);
  }
}

TEST_F(ExportPage, WaitsForAnAnswerWhileOtherProjectsAreDeleted) {
  const auto job = start(ExportFormat::kSpz, "1");
  ASSERT_TRUE(job) << job.error().text();
  ask(*job);
  EXPECT_FALSE(delete_project(services, {platform::random_uuid().text()}));
  EXPECT_TRUE(delete_project(services, {tower.id.text()}));
  EXPECT_EQ(now(*job).phase, ExportPhase::kAwaitingConfirmation);
  EXPECT_TRUE(delete_project(services, {garden.id.text()}));
  EXPECT_EQ(now(*job).phase, ExportPhase::kFailed);
}

TEST_F(ExportPage, WritesNowhereButInTheProject) {
  const Path elsewhere = program.folder.path() / "elsewhere";
  ASSERT_TRUE(platform::create_folders(elsewhere));
  std::filesystem::create_directory_symlink(elsewhere, garden.folder / "exports");
  const auto refused = start(ExportFormat::kPly, "1");
  ASSERT_FALSE(refused);
  EXPECT_THAT(refused.error().message,
              testing::HasSubstr("Export directory must not be redirected"));

  ASSERT_TRUE(platform::remove_file(garden.folder / "exports"));
  const auto job = start(ExportFormat::kPly, "2");
  ASSERT_TRUE(job);
  std::filesystem::create_directory_symlink(elsewhere, garden.folder / "exports");
  EXPECT_FALSE(encode(*job, ""));
  EXPECT_TRUE(platform::list_folder(elsewhere)->empty());
}

}  // namespace
}  // namespace torvane::commands
