#include "pipeline/publication/publish_output.h"

#include <sys/wait.h>
#include <unistd.h>

#include <csignal>

#include "base/failure_name.h"
#include "base/sha256.h"
#include "pipeline/publication/publication_check.h"
#include "pipeline/publication/test_source.h"
#include "platform/temporary_folder.h"
#include "project/project_documents.h"
#include "reconstruction/splats/test_model.h"

namespace torvane::pipeline {
namespace {

using testing::HasSubstr;

class Publication : public testing::Test {
 protected:
  Publication() {
    EXPECT_TRUE(platform::create_folders(project / "work/brush/training-0"));
    write(final_ply, old_model);
    write(candidate, new_model);
  }
  static void write(const Path& path, std::string_view bytes) {
    EXPECT_TRUE(platform::remove_file(path));
    EXPECT_TRUE(platform::write_new_file(path, bytes));
  }
  std::string final_model() const { return platform::read_file(final_ply).value_or(""); }
  PublicationTransaction prepare() const {
    auto transaction = prepare_publication(
        project, {.file = candidate, .identity = {.attempt_id = "training-0"}}, {});
    EXPECT_TRUE(transaction) << transaction.error().text();
    return *std::move(transaction);
  }
  PublicationPhase phase() const { return (*load_publication_transaction(project))->phase; }

  const platform::TemporaryFolder temporary;
  const Path project = temporary.path() / "project";
  const Path final_ply = project / "final.ply";
  const Path candidate = project / "work/brush/training-0/final.ply.tmp";
  const std::string old_model = reconstruction::TestModel().add({{"x", 1}}).text();
  const std::string new_model = reconstruction::TestModel().add({{"x", 2}}).add({}).text();
};

TEST_F(Publication, ReplacesTheModelAndProvesIt) {
  PublicationTransaction transaction = prepare();
  EXPECT_EQ(final_model(), old_model);
  ASSERT_TRUE(publish_final_output(project, transaction, {}));
  EXPECT_EQ(final_model(), new_model);
  EXPECT_EQ(phase(), PublicationPhase::kCommitted);
  EXPECT_EQ(check_published_output(project)->state, PublishedState::kVerified);

  ASSERT_TRUE(reconcile_project_views(project, transaction.transaction_id));
  ASSERT_TRUE(reconcile_publication(project, transaction.transaction_id));
  EXPECT_EQ(phase(), PublicationPhase::kReconciled);
  const std::string record = *platform::read_file(project / "work/publish-transaction.json");
  ASSERT_TRUE(reconcile_project_views(project, transaction.transaction_id));
  EXPECT_EQ(*platform::read_file(project / "work/publish-transaction.json"), record);

  // Another model of the same size, then none.
  std::string other = new_model;
  other.back() ^= 1;
  write(final_ply, other);
  EXPECT_TRUE(is_named(*check_published_output(project)->failure, FailureName::kForeignModel));
  ASSERT_TRUE(platform::remove_file(final_ply));
  EXPECT_TRUE(check_published_output(project)->failure->is_not_found());
}

TEST_F(Publication, IsReadAgainWhereSomebodyHasTouchedIt) {
  PublicationTransaction transaction = prepare();
  ASSERT_TRUE(publish_final_output(project, transaction, {}));
  const auto proved = [&] { return prove_published_output(project, {})->state; };
  const auto last_change = [&] {
    return (*load_publication_transaction(project))->output_changed_at;
  };
  EXPECT_EQ(proved(), PublishedState::kVerified);
  EXPECT_EQ(last_change(), std::nullopt) << "it wasn't read";

  std::this_thread::sleep_for(std::chrono::milliseconds(20));  // as exact as file times are
  std::string other = new_model;
  other.back() ^= 1;
  write(final_ply, other);
  std::filesystem::last_write_time(final_ply, {});
  EXPECT_EQ(proved(), PublishedState::kMismatch);
  EXPECT_EQ(proved(), PublishedState::kMismatch);
  write(final_ply, new_model);
  EXPECT_EQ(proved(), PublishedState::kVerified);
  EXPECT_EQ(last_change(), platform::file_status(final_ply)->changed);
  EXPECT_EQ(proved(), PublishedState::kVerified);
}

TEST_F(Publication, RefusesWhatItCantPublish) {
  PublicationTransaction transaction = prepare();
  write(candidate, old_model);
  EXPECT_EQ(publish_final_output(project, transaction, {}).error().detail(),
            "Publication candidate changed after it was prepared");
  CancelToken cancelled;
  cancelled.cancel();
  write(candidate, new_model);
  EXPECT_TRUE(publish_final_output(project, transaction, cancelled).error().is_cancelled());
  EXPECT_EQ(final_model(), old_model);
  EXPECT_EQ(platform::list_folder(project)->size(), 2u);  // nothing beside work and final.ply

  EXPECT_EQ(prepare_publication(project, {.file = final_ply, .identity = {.attempt_id = "a"}}, {})
                .error()
                .detail(),
            "Publication candidate and destination must be different files");
  EXPECT_EQ(
      prepare_publication(project, {.file = "/etc/passwd", .identity = {.attempt_id = "a"}}, {})
          .error()
          .kind(),
      Error::Kind::kUnsupportedPath);

  const struct {
    std::function<void(PublicationTransaction&)> damage;
    const char* expected;
  } kDamages[] = {
      {[](auto& t) { t.version = 2, t.candidate_relative_path = "../a"; },
       "Unsupported publication transaction version 2"},
      {[](auto& t) { t.candidate_relative_path = "../a"; }, "../a"},
      {[](auto& t) { t.destination_relative_path = "/a"; }, "/a"},
      {[](auto& t) { t.destination_relative_path = "C:\\a"; }, "C:\\a"},
      {[](auto& t) { t.destination_relative_path = ""; }, ""},
      {[](auto& t) { t.identity.attempt_id = "   "; }, "Publication attempt identity is empty"},
      {[](auto& t) { t.output_sha256 = std::string(63, 'a'); },
       "Publication fingerprint is malformed"},
  };
  for (const auto& [damage, expected] : kDamages) {
    PublicationTransaction damaged = transaction;
    damage(damaged);
    const auto result = validate_publication_transaction(damaged);
    ASSERT_FALSE(result) << expected;
    EXPECT_EQ(result.error().detail(), expected);
  }
  transaction.candidate_relative_path = "work/./brush/training-0/final.ply.tmp";
  EXPECT_TRUE(validate_publication_transaction(transaction));
}

TEST_F(Publication, FinishesWhatACrashHasLeft) {
  EXPECT_EQ(*finish_interrupted_publication(project, {}), std::nullopt);

  // The model was installed, but the record doesn't say so, and the candidate is gone.
  prepare();
  ASSERT_TRUE(platform::rename_replacing(candidate, final_ply));
  auto finished = finish_interrupted_publication(project, {});
  ASSERT_TRUE(finished && *finished);
  EXPECT_EQ((*finished)->output_sha256, sha256_text(new_model));
  EXPECT_EQ(phase(), PublicationPhase::kCommitted);

  // A candidate that has changed, and a published model that is gone: to be published anew.
  write(candidate, new_model);
  prepare();
  write(candidate, old_model);
  EXPECT_EQ(*finish_interrupted_publication(project, {}), std::nullopt);
  EXPECT_EQ(*load_publication_transaction(project), std::nullopt);
  EXPECT_EQ(final_model(), new_model);

  // What somebody has made of a published model is never replaced; a model that is gone is.
  write(candidate, new_model);
  PublicationTransaction published = prepare();
  ASSERT_TRUE(publish_final_output(project, published, {}));
  write(final_ply, old_model);
  EXPECT_FALSE(finish_interrupted_publication(project, {}));
  EXPECT_EQ(final_model(), old_model);
  ASSERT_TRUE(platform::remove_file(final_ply));
  EXPECT_EQ(*finish_interrupted_publication(project, {}), std::nullopt);

  // A damaged model that was never replaced does not stand in the new one's way.
  write(final_ply, "ply");
  prepare();
  ASSERT_TRUE(platform::remove_file(candidate));
  EXPECT_EQ(*finish_interrupted_publication(project, {}), std::nullopt);
  write(candidate, new_model);

  // What can't be read lies aside, be it the model or the record.
  published = prepare();
  ASSERT_TRUE(publish_final_output(project, published, {}));
  const std::string cut_off = new_model.substr(0, new_model.size() - 1);
  write(final_ply, cut_off);
  EXPECT_EQ(check_published_output(project)->state, PublishedState::kDamaged);
  EXPECT_EQ(*finish_interrupted_publication(project, {}), std::nullopt);
  EXPECT_FALSE(platform::path_exists(final_ply));
  EXPECT_EQ(platform::read_file(project / "final.ply.set-aside"), cut_off);
  const Path record = project / "work/publish-transaction.json";
  write(record, "{");
  EXPECT_EQ(*finish_interrupted_publication(project, {}), std::nullopt);
  ASSERT_TRUE(platform::create_folders(record));
  EXPECT_EQ(*finish_interrupted_publication(project, {}), std::nullopt);
  EXPECT_FALSE(platform::path_exists(record));

  // A record that leads out of the project is never acted upon.
  PublicationTransaction outside = prepare();
  outside.destination_relative_path = "../victim.ply";
  ASSERT_TRUE(save_publication_transaction(project, outside));
  EXPECT_THAT(finish_interrupted_publication(project, {}).error().text(),
              HasSubstr("旧任务的历史参数或初始化数据不完整"));
  EXPECT_FALSE(platform::path_exists(temporary.path() / "victim.ply"));
}

// The program is killed while it publishes; whenever that is, final.ply is one of the two models
// and the next run ends with the new one.
TEST_F(Publication, SurvivesBeingKilledAtAnyMoment) {
  for (int i = 0; i < 40; ++i) {
    write(final_ply, old_model);
    write(candidate, new_model);
    (void)platform::remove_file(project / "work/publish-transaction.json");
    const pid_t child = ::fork();
    if (child == 0) {
      auto transaction = prepare_publication(
          project, {.file = candidate, .identity = {.attempt_id = "training-0"}}, {});
      if (transaction) (void)publish_final_output(project, *transaction, {});
      ::_exit(0);
    }
    ::usleep(i * 150);
    ::kill(child, SIGKILL);
    ::waitpid(child, nullptr, 0);
    EXPECT_TRUE(final_model() == old_model || final_model() == new_model);
    const auto finished = finish_interrupted_publication(project, {});
    ASSERT_TRUE(finished) << finished.error().text();
    if (!*finished) {  // nothing was prepared yet
      PublicationTransaction transaction = prepare();
      ASSERT_TRUE(publish_final_output(project, transaction, {}));
    }
    EXPECT_EQ(final_model(), new_model);
    EXPECT_EQ(platform::list_folder(project)->size(), 2u);
  }
}

TEST(PublicationRecord, LeavesBehindWhatWasEditedInALostModel) {
  const platform::TemporaryFolder temporary;
  setenv("XDG_DATA_HOME", (temporary.path() / "data").c_str(), 1);
  const TestSource garden(temporary.path());
  const project::ProjectPaths& paths = garden.paths;
  const auto project = [&] { return *project::read_verified_metadata(paths.root, paths.id); };
  const reconstruction::GaussianEditing edits{
      .revision = 3, .source_splat_count = 1, .deleted_count = 1};
  ASSERT_TRUE(project::update_project_metadata(paths.root, paths.id, [&](auto& metadata) {
    metadata.editing = edits;
    return Result<>();
  }));
  const auto record = [&](ProjectSummaryStatus before) {
    PipelineStateFile state = *load_pipeline_state(paths);
    project::ProjectMetadata metadata = project();
    metadata.status = before;
    EXPECT_TRUE(
        record_publication(paths, state, metadata, **load_publication_transaction(paths.root)));
  };
  record(ProjectSummaryStatus::kCompleted);
  EXPECT_EQ(project().editing, edits) << "it is the same model";
  record(ProjectSummaryStatus::kRunning);
  EXPECT_EQ(project().editing, reconstruction::GaussianEditing());
}

}  // namespace
}  // namespace torvane::pipeline
