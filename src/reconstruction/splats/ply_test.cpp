#include "reconstruction/splats/ply.h"

#include <gmock/gmock.h>

#include "base/sha256.h"
#include "reconstruction/splats/identity.h"
#include "reconstruction/splats/test_model.h"
#include "reconstruction/splats/trainer_output.h"

namespace torvane::reconstruction {
namespace {

using testing::EndsWith;

std::string replaced(std::string text, std::string_view from, std::string_view to) {
  const size_t place = text.find(from);
  EXPECT_NE(place, std::string::npos) << from;
  return text.replace(place, from.size(), to);
}

std::string refusal(std::string_view start, bool allow_empty = false) {
  const auto header = parse_gaussian_ply_header(start, allow_empty);
  return header ? "" : header.error().detail();
}

TEST(Ply, AcceptsTheDialect) {
  const std::string plain = TestModel().add({}).header();
  const std::string variants[] = {
      replaced(plain, "format", "comment 中文\nobj_info x\nformat"),
      replaced(plain, "property float x", "property float32 x"),
      replaced(
          plain, "end_header",
          "property float nx\nelement face 0\nproperty list uchar int vertex_indices\nend_header"),
      replaced(plain, "element vertex 1", " element \t vertex +1 "),
      replaced(plain, "end_header\n", "end_header"),
  };
  for (const std::string& text : variants) EXPECT_EQ(refusal(text), "") << text;

  const auto header = parse_gaussian_ply_header(TestModel(45).add({}).text()).value();
  EXPECT_EQ(header.stride, 59 * 4);
  EXPECT_EQ(header.sh_degree(), 3);
  EXPECT_EQ(header.property_offsets.find("rot_3")->second, 13 * 4);
}

TEST(Ply, RefusesEverythingElseWithItsReason) {
  const std::string plain = TestModel().add({}).header();
  const auto with_rest = [](size_t count) { return TestModel(count).add({}).header(); };
  const std::pair<std::string, std::string> cases[] = {
      {"", "PLY header 未完整结束"},
      {"ply\n", "PLY header 未完整结束"},
      {"plyx\n", "缺少 ply 文件标识"},
      {std::string(kMaximumPlyHeader + 1, 'p'), "PLY header 超过 1 MB"},
      {replaced(plain, "binary_little_endian", "ascii"), "格式、vertex 数量或属性布局无效"},
      {replaced(plain, "binary_little", "binary_big"), "格式、vertex 数量或属性布局无效"},
      {replaced(plain, "vertex 1", "vertex 0"), "格式、vertex 数量或属性布局无效"},
      {replaced(plain, "vertex 1", "vertex -1"), "element 数量无效"},
      {replaced(plain, "vertex 1", "vertex"), "element 数量无效"},
      {replaced(plain, "vertex 1", "vertex 18446744073709551616"), "element 数量无效"},
      {replaced(plain, "end_header", "element vertex 1\nend_header"), "vertex 包含重复声明"},
      {replaced(plain, "end_header", "element face 1\nend_header"), "仅支持 vertex 数据元素"},
      {replaced(plain, "float x", "double x"), "vertex 只支持标量 float32 属性"},
      {replaced(plain, "float x", "list uchar float x"), "vertex 只支持标量 float32 属性"},
      {replaced(plain, "float x", "float y"), "vertex 包含重复属性"},
      {replaced(plain, "float opacity", "float alpha"), "缺少 opacity 属性"},
      {with_rest(44), "f_rest 属性必须完整对应 SH degree 0–3"},
      {replaced(with_rest(10), "f_rest_9", "f_rest_10"), "f_rest 属性编号不连续"},
  };
  for (const auto& [text, reason] : cases)
    EXPECT_EQ(refusal(text), unsupported_ply_error(reason).detail());
  EXPECT_EQ(refusal(replaced(plain, "vertex 1", "vertex 0"), true), "");
  EXPECT_EQ(refusal(replaced(with_rest(9), "f_rest_8\n", "f_rest_8\nproperty float f_rest_x\n")),
            "");
}

TEST(Ply, HeaderMayHaveOneMegabyte) {
  const std::string plain = TestModel().add({}).header();
  const std::string comment(kMaximumPlyHeader - plain.size() - 1, 'c');
  EXPECT_EQ(refusal(replaced(plain, "format", comment + "\nformat")), "");
  EXPECT_THAT(refusal(replaced(plain, "format", comment + "c\nformat")), EndsWith("超过 1 MB"));
}

TEST(Ply, HeadersOfNewFilesAreKeptButForWhatFewCanRead) {
  TestModel model(9);
  std::swap(model.names[0], model.names[4]);
  const std::string plain = model.add({}).header();
  std::string unusual = replaced(plain, "element vertex 1", " element \tvertex +1 ");
  unusual = replaced(unusual, "float x", "float32  x");
  unusual = replaced(unusual, "end_header",
                     "obj_info y\ncomment Größe\nelement face 0\nproperty list uchar int i\n"
                     "comment  mip\nend_header");
  for (size_t at = 0; (at = unusual.find('\n', at)) != std::string::npos; at += 2)
    unusual.replace(at, 1, "\r\n");
  const std::string expected =
      replaced(replaced(plain, "end_header", "obj_info y\ncomment Gr??e\ncomment  mip\nend_header"),
               "vertex 1", "vertex 250");
  EXPECT_EQ(parse_gaussian_ply_header(unusual)->with_vertex_count(250), expected);
}

class SplatFiles : public SplatTest {
 protected:
  std::string identity_failure(const TestModel& model, std::string_view more = "") {
    const auto identity = compute_gaussian_identity(write("a", model.text() + std::string(more)));
    return identity ? "" : identity.error().detail();
  }
};

TEST_F(SplatFiles, IdentityProvesAWholeAndSoundModel) {
  const float nan = std::numeric_limits<float>::quiet_NaN();
  const std::map<std::string, float> unturned = {{"rot_0", 0}};
  // Enough for several blocks.
  TestModel large(45);
  for (int i = 0; i < 20000; ++i) large.add({{"x", i}});
  const auto identified = compute_gaussian_identity(write("large", large.text())).value();
  EXPECT_EQ(identified.identity, (GaussianIdentity{sha256_text(large.text()), 20000, 3}));
  EXPECT_EQ(identified.file_size, large.text().size());

  EXPECT_THAT(identity_failure(TestModel()), EndsWith("Gaussian output contains zero points"));
  EXPECT_THAT(identity_failure(TestModel().add({}), "x"), EndsWith("PLY data length mismatch"));
  EXPECT_THAT(identity_failure(TestModel().add(unturned).add({})),
              EndsWith("Invalid Gaussian rotation"));
  EXPECT_THAT(identity_failure(TestModel().add(unturned).add({{"f_dc_1", nan}})),
              EndsWith("Non-finite Gaussian attributes"));

  EXPECT_THAT(identity_failure(TestModel(9).add({{"f_rest_8", nan}})),
              EndsWith("Non-finite Gaussian attributes"))
      << "the last of an odd number of values";
  EXPECT_EQ(identity_failure(TestModel(9).add({{"x", -3e38}, {"f_rest_8", 3e38}})), "");

  std::string overflowing =
      replaced(TestModel().add({}).text(), "vertex 1", "vertex 999999999999999999");
  EXPECT_THAT(compute_gaussian_identity(write("b", overflowing)).error().detail(),
              EndsWith("PLY size overflow"));
  CancelToken cancelled;
  cancelled.cancel();
  EXPECT_TRUE(compute_gaussian_identity(folder / "missing", cancelled).error().is_cancelled());
  EXPECT_TRUE(compute_gaussian_identity(folder / "missing").error().is_not_found());
  EXPECT_FALSE(compute_gaussian_identity(folder));
}

TEST_F(SplatFiles, InitializationIsAFileThatNobodyHasChanged) {
  const Path path = write("init.ply", TestModel().add({}).text());
  const auto recorded = identify_initialization(path, {}).value();
  EXPECT_TRUE(verify_initialization(path, recorded, {}));
  write("init.ply", TestModel().add({{"x", 1}}).text());
  EXPECT_THAT(verify_initialization(path, recorded, {}).error().detail(),
              EndsWith("initialization content changed before archive"));
  std::filesystem::create_symlink(path, folder / "link");
  EXPECT_EQ(identify_initialization(folder / "link", {}).error().detail(),
            "Brush initialization contract: initialization entry changed");
}

TEST_F(SplatFiles, TrainerOutputIsCheckedByItsHeaderAndLength) {
  const std::string good = TestModel(9).add({}).add({}).text();
  const std::string header = TestModel(9).add({}).add({}).header();
  const auto facts = check_brush_output_ply(write("good", good + "more")).value();
  EXPECT_EQ(facts.splat_count, 2);
  EXPECT_EQ(facts.file_size, good.size() + 4);
  EXPECT_EQ(facts.sh_degree, 1);

  const std::pair<std::string, std::string> cases[] = {
      {"", "Brush 输出的 PLY 为空"},
      {"ply\n", "PLY 缺少 end_header"},
      {std::string(300 << 10, '\n'), "PLY header 超过 256 KiB 安全限制"},
      {"ply\xFF\nend_header\n", "PLY header 不是有效 UTF-8 文本"},
      {"end_header\n", "输出不是合法 PLY 文件"},
      {replaced(good, "vertex 2", "vertex 0"), "PLY 不包含 Gaussian 顶点"},
      {replaced(good, "float rot_0", "float rot"), "PLY 缺少 Gaussian 属性：rot_0"},
      {good.substr(0, good.size() - 1), "PLY 数据不完整"},
      {replaced(good, "vertex 2", "vertex 18446744073709551615"), "PLY 数据不完整"},
      {replaced(header, "binary_little_endian", "ascii") + "1 1\n1 1\n", ""},
      {replaced(header, "binary_little_endian", "ascii") + "1", "PLY 数据不完整"},
  };
  for (const auto& [text, reason] : cases) {
    const auto checked = check_brush_output_ply(write("a", text));
    EXPECT_EQ(checked ? "" : checked.error().detail(), reason);
  }
  EXPECT_EQ(check_brush_output_ply(write("a", replaced(good, "f_rest_5", "f_rest_y")))->sh_degree,
            std::nullopt);
}

}  // namespace
}  // namespace torvane::reconstruction
