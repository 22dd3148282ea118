#include "pipeline/state/gps_manifest.h"

#include "base/sha256.h"
#include "json/record_cases.h"
#include "platform/files.h"
#include "platform/temporary_folder.h"

namespace torvane::pipeline {
namespace {

TEST(GpsManifest, Table) {
  json::check_record<GpsManifest>({
      {R"({"version": 1, "origin": null, "records": [{"name": "1.jpg", "source": "/a.jpg",
           "fix": [48.1, 11.5, null, 5, 10], "sourceIdentity": "b"}]})",
       R"({"version": 1,
           "records": [{"name": "1.jpg",
             "fix": {"latitude": 48.1, "longitude": 11.5, "altitude": null,
               "horizontalStd": 5.0, "verticalStd": 10.0},
             "source": "/a.jpg", "sourceIdentity": "b"}],
           "origin": null})"},
      {R"({"version": 1, "records": []})", "missing field `origin`"},
  });
}

// Projects keep these: another value would throw their models away.
TEST(GpsManifest, Identities) {
  EXPECT_EQ(gps_records_fingerprint({}),
            "1788f993b4772e3516f5409992386cee14668f98ca23773646f1670a8ffaf8d9");
  const GpsManifest manifest{
      .records = {
          {.name = "a.jpg",
           .fix = {.latitude = 48.5, .longitude = 11.25, .horizontal_std = 5, .vertical_std = 10},
           .source = "/m/a.jpg",
           .source_identity = "id1"}}};
  const std::string fingerprint =
      "f59ffcdcb4ee9dd1b23c2104b80f9b9f2162b33f4e1d269f77bf16ea0eed1b36";
  EXPECT_EQ(gps_records_fingerprint(manifest.records), fingerprint);
  EXPECT_EQ(gps_input_identity("abc", {}), sha256_text(R"(["abc",null])"));

  GpsCheckpoint checkpoint{.fingerprint = fingerprint};
  EXPECT_EQ(belongs_to(manifest, checkpoint), false);
  checkpoint.manifest_identity = gps_manifest_identity(manifest).value();
  EXPECT_EQ(belongs_to(manifest, checkpoint), true);
  GpsManifest other = manifest;
  other.version = 2;
  checkpoint.manifest_identity = gps_manifest_identity(other).value();
  EXPECT_EQ(belongs_to(other, checkpoint), false);
}

TEST(GpsManifest, KnowsATouchedPhoto) {
  const platform::TemporaryFolder folder;
  const Path photo = folder.path() / "1.jpg";
  ASSERT_TRUE(platform::write_new_file(photo, "photo"));
  const std::string before = gps_source_identity(photo).value();
  EXPECT_EQ(gps_source_identity(photo), before);
  std::filesystem::last_write_time(
      photo, std::filesystem::file_time_type::clock::now() + std::chrono::seconds(9));
  EXPECT_NE(gps_source_identity(photo), before);
}

}  // namespace
}  // namespace torvane::pipeline
