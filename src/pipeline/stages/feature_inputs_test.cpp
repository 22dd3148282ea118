#include "pipeline/stages/feature_inputs.h"

#include <gmock/gmock.h>

#include "media/pictures/picture_fixtures.h"
#include "platform/files.h"
#include "platform/temporary_folder.h"

namespace torvane::pipeline {
namespace {

using Names = std::vector<std::string>;

class FeatureInputsTest : public testing::Test {
 protected:
  FeatureInputsTest() {
    for (const char* name : {"1.png", "2.png", "3.png", "sub/4.png"}) add("images", name, {40, 30});
  }
  void add(const char* folder, const std::string& name, media::PictureSize size) const {
    const Path path = temporary.path() / folder / name;
    EXPECT_TRUE(platform::create_folders(path.parent_path()));
    EXPECT_TRUE(platform::remove_file(path));
    EXPECT_TRUE(platform::write_new_file(path, media::fixtures::png(size)));
  }
  // "masks", "no masks" or what is wrong.
  std::string check(const Names& names, bool masks_required = false) const {
    const auto use_masks = check_feature_inputs({.images = temporary.path() / "images",
                                                 .masks = temporary.path() / "masks",
                                                 .names = names,
                                                 .masks_required = masks_required},
                                                {});
    if (!use_masks && use_masks.error().io_kind()) return use_masks.error().text();
    if (!use_masks) return use_masks.error().detail();
    return *use_masks ? "masks" : "no masks";
  }
  const platform::TemporaryFolder temporary;
};

TEST_F(FeatureInputsTest, MasksAreForAllPicturesOrForNone) {
  const Names all = {"1.png", "2.png", "3.png"};
  EXPECT_EQ(check({"1.png", "sub/4.png"}), "no masks");
  const auto problem = [](std::string_view reason, std::string_view image) {
    return fmt::format("COLMAP feature mask preflight: {}; image={}", reason, image);
  };
  EXPECT_EQ(check(all, true), problem("required mask is missing", "1.png"));
  for (const char* name : {"2.png.png", "3.png.png"}) add("masks", name, {40, 30});
  EXPECT_EQ(check(all), problem("required mask is missing", "1.png"));
  EXPECT_EQ(check({"2.png", "3.png"}), "masks");
  add("masks", "3.png.png", {40, 29});
  EXPECT_EQ(check({"2.png", "3.png"}),
            problem("mask dimensions differ from the prepared image", "3.png"));

  EXPECT_EQ(check({}), problem("empty feature image group", ""));
  EXPECT_EQ(check({"../1.png"}), problem("unsafe feature image name", "../1.png"));
  EXPECT_EQ(check({"1.png", "1.png"}), problem("duplicate feature image name", "1.png"));
  const std::string missing = check({std::string(300, 'x')});
  EXPECT_THAT(missing, testing::HasSubstr("COLMAP feature mask preflight; role=image; image=" +
                                          std::string(180, 'x')));
  EXPECT_THAT(missing, testing::Not(testing::HasSubstr(std::string(181, 'x'))));
}

TEST_F(FeatureInputsTest, AMaskIsAFileInItsFolder) {
  EXPECT_TRUE(platform::create_folders(temporary.path() / "masks/1.png.png"));
  std::filesystem::create_symlink(temporary.path() / "images/2.png",
                                  temporary.path() / "masks/2.png.png");
  for (const char* name : {"1.png", "2.png"})
    EXPECT_THAT(check({name}), testing::HasSubstr("role=mask; image="));
}

}  // namespace
}  // namespace torvane::pipeline
