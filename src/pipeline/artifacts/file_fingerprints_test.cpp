#include "pipeline/artifacts/file_fingerprints.h"

#include <gtest/gtest.h>

#include "media/working_images.h"
#include "platform/files.h"
#include "platform/temporary_folder.h"
#include "reconstruction/colmap/database_fingerprint.h"
#include "reconstruction/colmap/registration.h"
#include "reconstruction/colmap/validated_model.h"
#include "reconstruction/splats/identity.h"
#include "reconstruction/splats/trainer_output.h"

namespace torvane::pipeline {
namespace {

constexpr std::string_view kSha256OfAbc =
    "ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad";

ArtifactManifest manifest(std::string attempt, std::vector<ArtifactFile> files,
                          std::optional<std::string> semantic_identity = {}) {
  return build_artifact_manifest(std::move(attempt), "u", 1, std::move(semantic_identity),
                                 std::move(files))
      .value();
}

TEST(ArtifactManifests, AreIdentifiedByTheirContent) {
  const ArtifactFile file = {
      .relative_path = "work/a.bin", .file_size = 3, .modified_nanos = 1700000000000000000};
  const auto identity = manifest("run", {file}).artifact_identity;
  EXPECT_EQ(identity, "0bb1272c49c8f9979b4a2b2e77b417585d762fca7fd33df0edae23994d51ba50");
  EXPECT_EQ(manifest("another run", {file}).artifact_identity, identity);

  ArtifactFile other = file;
  other.modified_nanos = 1;
  EXPECT_NE(manifest("run", {other}).artifact_identity, identity);
  other.relative_path = "work/A.bin";
  EXPECT_EQ(manifest("run", {file, other}), manifest("run", {other, file}));
}

TEST(ArtifactManifests, OnlyFilesOfTheProjectAreTaken) {
  const platform::TemporaryFolder folder;
  const Path project = folder.path() / "project";
  ASSERT_TRUE(platform::create_folders(project / "work"));
  ASSERT_TRUE(platform::write_new_file(project / "work/a", "abc"));
  ASSERT_TRUE(platform::write_new_file(folder.path() / "outside", "abc"));
  std::filesystem::create_symlink("a", project / "work/link");
  std::filesystem::create_directory_symlink(folder.path(), project / "elsewhere");

  const auto file = fingerprint_artifact_file(project, project / "work/../work/a", {});
  ASSERT_TRUE(file) << file.error().text();
  EXPECT_EQ(file->relative_path, "work/a");
  EXPECT_EQ(file->file_size, 3);
  EXPECT_EQ(file->sha256, kSha256OfAbc);
  // Only what was touched since is read again.
  ArtifactFile known = *file;
  known.sha256 = "known";
  const ArtifactManifest earlier = manifest("run", {known});
  EXPECT_EQ(
      fingerprint_artifact_file(project, project / "work/a", {}, {.earlier = &earlier})->sha256,
      "known");
  std::filesystem::last_write_time(project / "work/a", {});
  EXPECT_EQ(
      fingerprint_artifact_file(project, project / "work/a", {}, {.earlier = &earlier})->sha256,
      kSha256OfAbc);

  for (const char* refused : {"work", "work/link", "elsewhere/outside"}) {
    const auto result = fingerprint_artifact_file(project, project / refused, {});
    ASSERT_FALSE(result) << refused;
    EXPECT_EQ(result.error().kind(), Error::Kind::kUnsupportedPath) << refused;
  }
}

TEST(ArtifactManifests, OfDatabasesAreComparedByWhatTheyHold) {
  const ArtifactFile database = {
      .relative_path = "work/database.db", .file_size = 3, .modified_nanos = 1, .sha256 = "aa"};
  ArtifactFile rewritten = database;
  rewritten.sha256 = "bb";
  rewritten.file_size = 4;
  ArtifactFile touched = database;
  touched.modified_nanos = 2;
  ArtifactFile without_digest = database;
  without_digest.sha256.reset();

  const auto matches = [](const ArtifactManifest& stored, const ArtifactManifest& fresh) {
    return database_manifest_matches(stored, fresh);
  };
  EXPECT_TRUE(matches(manifest("1", {database}, "m"), manifest("2", {rewritten}, "m")));
  EXPECT_FALSE(matches(manifest("1", {database}, "m"), manifest("2", {rewritten}, "n")));
  EXPECT_TRUE(matches(manifest("1", {database}, "old"), manifest("2", {touched}, "m")));
  EXPECT_FALSE(matches(manifest("1", {without_digest}), manifest("2", {without_digest}, "m")));
  EXPECT_FALSE(matches(manifest("1", {}), manifest("2", {}, "m")));
}

TEST(ArtifactManifests, ThatCannotBeBuiltLetTheStageRunAgain) {
  const auto normalized = [](const Error& error, const CancelToken& cancel = {}) {
    return normalize_artifact_result<int>(fail(error), cancel);
  };
  for (const Error& error :
       {Error::damaged("changed"), Error::io(IoKind::kNotFound, ""), Error::unsupported_path("/a"),
        Error::io(IoKind::kInvalidData, "").with_context("file=a"), Error::unparsable("")})
    EXPECT_FALSE(normalized(error).value()) << error.text();
  for (const Error& error : {Error::io(IoKind::kPermissionDenied, ""),
                             Error::message("std::bad_alloc"), Error::io(ENOMEM)})
    EXPECT_FALSE(normalized(error)) << error.text();
  EXPECT_EQ(normalize_artifact_result<int>(7, {}).value(), 7);

  CancelToken cancelled;
  cancelled.cancel();
  EXPECT_TRUE(normalized(Error::damaged("changed"), cancelled).error().is_cancelled());
}

// Each reader of what a stage leaves tells damage from other trouble.
TEST(ArtifactManifests, DamagedFilesLetTheStageRunAgain) {
  const platform::TemporaryFolder folder;
  const Path file = folder.path() / "cameras.bin";
  ASSERT_TRUE(platform::write_new_file(file, "damaged"));
  for (const char* name : {"images.bin", "points3D.bin"})
    ASSERT_TRUE(platform::write_new_file(folder.path() / name, "damaged"));
  const auto runs_again = [](const auto& read) {
    return !read && means_unusable_file(read.error());
  };
  EXPECT_TRUE(runs_again(reconstruction::check_brush_output_ply(file)));
  EXPECT_TRUE(runs_again(reconstruction::compute_gaussian_identity(file, {})));
  EXPECT_TRUE(runs_again(reconstruction::load_validated_sparse_model(folder.path())));
  EXPECT_TRUE(runs_again(reconstruction::check_sparse_registration(folder.path(), 2)));
  EXPECT_TRUE(runs_again(reconstruction::fingerprint_colmap_database_stable(file, {})));
  EXPECT_TRUE(runs_again(media::check_working_images(
      {.frames = folder.path(), .colmap_images = folder.path()}, 2, false, {})));
}

}  // namespace
}  // namespace torvane::pipeline
