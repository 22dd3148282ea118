#include "imports/gaussian_imports.h"

#include <gmock/gmock.h>

#include <cstdlib>

#include "base/failure_name.h"
#include "imports/model_files.h"
#include "platform/files.h"
#include "platform/test_disk.h"
#include "project/app_settings.h"
#include "project/catalog.h"
#include "project/project_documents.h"
#include "project/project_model.h"
#include "reconstruction/splats/test_model.h"

namespace torvane::imports {
namespace {

using namespace std::chrono_literals;
using reconstruction::TestModel;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

std::string refused(const auto& result) { return result ? "not refused" : result.error().detail(); }

class Imports : public testing::Test {
 protected:
  Imports() {
    setenv("XDG_DATA_HOME", (folder / "data").c_str(), 1);
    EXPECT_TRUE(platform::create_folders(folder / "in"));
    EXPECT_TRUE(platform::create_folders(projects));
    EXPECT_TRUE(project::update_app_settings([&](project::AppSettings& settings) {
      settings.projects_root = projects;
      return true;
    }));
  }
  Path write(const std::string& name, std::string_view bytes) {
    EXPECT_TRUE(platform::write_new_file(folder / "in" / name, bytes));
    return folder / "in" / name;
  }
  std::vector<FoundModel> look_at(const Path& path) {
    const auto found = imports.probe(imports.select(path), {});
    EXPECT_TRUE(found) << found.error().text();
    if (!found) return {};
    probe = found->first;
    return found->second.models;
  }
  Result<BegunImport> begin(const Path& path, const std::string& name = "") {
    const auto models = look_at(path);
    return imports.begin({.probe_id = probe, .model_id = models.at(0).id, .project_name = name});
  }

  const platform::TemporaryFolder temporary;
  const Path folder = *platform::real_path(temporary.path());
  const Path projects = folder / "projects";
  bool generating = false;
  std::weak_ptr<const void> held;
  GaussianImports imports{[this]() -> ServiceResult<std::shared_ptr<const void>> {
    if (generating) return fail("TASK_BUSY", "已有生成任务正在运行，请等待完成后再导入");
    auto hold = std::make_shared<int>();
    held = hold;
    return hold;
  }};
  Uuid probe;
  const std::string model = TestModel().add({}).add({}).text();
};

TEST_F(Imports, PlainPlyIsUsedWhereItLiesAndCanBeFoundAgain) {
  const Path source = write("Vase.PLY", model);
  const BegunImport begun = begin(source, "My: vase").value();
  EXPECT_TRUE(begun.model.direct_ply);
  EXPECT_FALSE(held.expired());
  EXPECT_EQ(refused(begin(source)), "已有 Gaussian 导入正在进行");
  const auto summary = imports.complete({.import_id = begun.import_id});
  ASSERT_TRUE(summary) << summary.error().text();
  EXPECT_TRUE(held.expired());
  EXPECT_EQ(summary->final_ply, source);
  EXPECT_EQ(summary->splat_count, 2);
  EXPECT_THAT(*platform::list_folder(projects), ElementsAre("My_ vase"));

  const Path moved = folder / "in/moved.ply",
             other = write("other.ply", TestModel().add({}).text());
  ASSERT_TRUE(platform::rename_replacing(source, moved));
  std::filesystem::last_write_time(moved, std::filesystem::last_write_time(moved) - 1h);  // a copy
  EXPECT_EQ(refused(imports.relink(summary->id, imports.select(other), {})),
            "所选文件与原导入模型的指纹不一致");
  EXPECT_EQ(imports.relink(summary->id, imports.select(moved), {})->final_ply, moved);
  EXPECT_TRUE(project::resolve_preview_model(summary->id));
}

TEST_F(Imports, DecodedModelArrivesWholeOrNotAtAll) {
  const BegunImport begun = begin(write("a.spz", "packed")).value();
  EXPECT_EQ(imports.read(begun.import_id, "", 2, 100), "cked");
  EXPECT_EQ(refused(imports.read(begun.import_id, "../a.spz", 0, 1)), "导入文件不在已授权清单中");
  EXPECT_EQ(imports.write(begun.import_id, 0, model.substr(0, 99)), 99);
  EXPECT_EQ(refused(imports.write(begun.import_id, 0, "x")), "导入转换分块顺序无效");
  EXPECT_EQ(imports.write(begun.import_id, 99, model.substr(99)), model.size());
  const auto summary = imports.complete({.import_id = begun.import_id, .splat_count = 2});
  ASSERT_TRUE(summary) << summary.error().text();
  EXPECT_EQ(*platform::read_file(projects / "a/cache/model.ply"), model);
  EXPECT_THAT(platform::TestDisk::unsafe_files(projects), IsEmpty());
  EXPECT_EQ(project::load_project_index()->size(), 1);
  EXPECT_EQ(refused(imports.complete({.import_id = begun.import_id})),
            "Gaussian 导入会话不存在或已结束");
}

TEST_F(Imports, MayHaveAnyName) {
  const Path source = write("a.ply", model);
  const std::pair<std::string, std::string> cases[] = {
      {"project", "project"}, {"", "a"}, {" \u3000\t", "a-2"}, {"...", "project-2"}};
  for (const auto& [name, expected] : cases) {
    const auto summary = imports.complete({.import_id = begin(source, name).value().import_id});
    ASSERT_TRUE(summary) << summary.error().text();
    EXPECT_EQ(Path(summary->project_path).filename(), expected) << name;
  }
}

TEST_F(Imports, ModelOfAnotherProjectOutlivesIt) {
  const auto vase = imports.complete({.import_id = begin(write("vase.ply", model))->import_id});
  const Path exported = vase->project_path / "edit.ply";
  ASSERT_TRUE(platform::write_new_file(exported, model));
  const auto copy = imports.complete({.import_id = begin(exported)->import_id});
  ASSERT_TRUE(copy) << copy.error().text();
  ASSERT_TRUE(platform::remove_tree(vase->project_path));
  EXPECT_EQ(platform::read_file(project::resolve_preview_model(copy->id)->model), model);
}

TEST_F(Imports, LostCopyIsMadeAgainFromTheUsersFile) {
  const Path source = write("a.spz", "packed");
  const auto finish = [&](const BegunImport& begun) {
    EXPECT_TRUE(imports.write(begun.import_id, 0, model));
    return imports.complete({.import_id = begun.import_id, .splat_count = 2}).value();
  };
  const Uuid id = finish(begin(source).value()).id;
  const auto edit = [](project::ProjectMetadata& metadata) -> Result<> {
    metadata.editing.revision = 3;
    return {};
  };
  ASSERT_TRUE(project::update_project_metadata(projects / "a", id, edit));
  std::filesystem::resize_file(projects / "a/cache/model.ply", 0);
  EXPECT_TRUE(is_named(project::resolve_preview_model(id).error(), FailureName::kLostImport));

  const Path moved = folder / "in/moved.spz";
  ASSERT_TRUE(platform::rename_replacing(source, moved));
  EXPECT_TRUE(is_named(imports.begin_restoration(id, {}).error(), FailureName::kLostImport));
  ASSERT_TRUE(imports.relink(id, imports.select(moved), {}));
  EXPECT_EQ(finish(imports.begin_restoration(id, {}).value()).id, id);
  EXPECT_EQ(project::resolve_preview_model(id)->metadata.editing.revision, 3);
  EXPECT_EQ(*platform::read_file(projects / "a/cache/model.ply"), model);
  EXPECT_THAT(*platform::list_folder(projects), ElementsAre("a"));
}

TEST_F(Imports, NameThatIsTakenMeanwhileCostsNothing) {
  const BegunImport begun = begin(write("a.ply", model)).value();
  ASSERT_TRUE(platform::create_folders(projects / "a"));
  const auto summary = imports.complete({.import_id = begun.import_id});
  ASSERT_TRUE(summary) << summary.error().text();
  EXPECT_EQ(platform::list_folder(projects)->size(), 2);
}

TEST_F(Imports, FailedOrCancelledOneLeavesNoProject) {
  const Path source = write("a.splat", "packed");
  const std::function<void(const Uuid&)> ends[] = {
      [&](const Uuid& id) { imports.cancel(id); }, [&](const Uuid&) { imports.cancel_running(); },
      [&](const Uuid& id) {  // cut off
        EXPECT_TRUE(imports.write(id, 0, model.substr(0, model.size() - 1)));
        EXPECT_FALSE(imports.complete({.import_id = id}));
      },
      [&](const Uuid& id) {
        EXPECT_TRUE(imports.write(id, 0, model));
        EXPECT_EQ(refused(imports.complete({.import_id = id, .splat_count = 3})),
                  "转换后的 Gaussian 数量与源模型不一致");
      },
      [&](const Uuid& id) { EXPECT_FALSE(imports.complete({.import_id = id, .sh_bands = 4})); }};
  for (const auto& end : ends) {
    end(begin(source).value().import_id);
    EXPECT_THAT(*platform::list_folder(projects), IsEmpty());
    EXPECT_TRUE(project::load_project_index()->empty());
    EXPECT_TRUE(held.expired());
  }
  generating = true;
  EXPECT_EQ(refused(begin(source)), "已有生成任务正在运行，请等待完成后再导入");
}

TEST_F(Imports, FolderIsSearchedForWhatAPersonCallsAModel) {
  write("b.ply", "ply\nformat ascii 1.0\n");
  write("a.ksplat", "x");
  write("notes.txt", "x");
  ASSERT_TRUE(platform::create_folders(folder / "in/1/2/3/4/5"));
  write("1/2/3/4/deep.sog", "x");
  write("1/2/3/4/5/deeper.sog", "x");
  std::vector<std::string> names;
  for (const FoundModel& found : look_at(folder / "in")) names.push_back(found.path.filename());
  EXPECT_THAT(names, ElementsAre("deep.sog", "a.ksplat", "b.ply"));
  EXPECT_EQ(imports.probe(imports.select(folder / "in/notes.txt"), {}).error().kind(),
            Error::Kind::kUnsupportedInput);
}

TEST_F(Imports, BadModelIsNoneForTheOthersOfItsFolder) {
  const Path bad = write("meta.json", R"({"f":"../x.webp"})");
  const std::string sentence = "SOG 引用了导入目录外的文件：../x.webp";
  EXPECT_EQ(refused(imports.probe(imports.select(bad), {})), sentence);
  write("vase.ply", model);
  const auto models = look_at(folder / "in");
  ASSERT_EQ(models.size(), 2);
  EXPECT_EQ(refused(imports.begin({.probe_id = probe, .model_id = models[0].id})), sentence);
  EXPECT_TRUE(imports.begin({.probe_id = probe, .model_id = models[1].id}));
}

TEST_F(Imports, PlyWithMoreBehindItsSplatsIsDecodedWithoutIt) {
  EXPECT_TRUE(look_at(write("a.ply", model)).at(0).direct_ply);
  const FoundModel longer = look_at(write("longer.ply", model + "x")).at(0);
  EXPECT_FALSE(longer.direct_ply);
  EXPECT_EQ(longer.format, GaussianFileFormat::kPly);
  EXPECT_EQ(longer.file_size, model.size());
}

TEST_F(Imports, SogOfSeveralFilesIsCalledAsItsFolder) {
  ASSERT_TRUE(platform::create_folders(folder / "in/garden"));
  write("garden/a.webp", "AAAA");
  const auto found = scan_for_models(write("garden/meta.json", R"({"f":["a.webp"]})"), {});
  ASSERT_TRUE(found) << found.error().text();
  EXPECT_EQ(found->suggested_name, "garden");
  EXPECT_EQ(shown_model("/a/garden/meta.json"), "garden.sog");
  EXPECT_EQ(shown_model("/a/garden/vase.sog"), "vase.sog");
}

TEST_F(Imports, SogNamesOnlyFilesBesideIt) {
  write("a.webp", "AAAA");
  write("b.webp", "BBBB");
  const Path meta = write("meta.json", R"({"f":["a.webp","b.webp"]})");
  const auto files = collect_sog_files(meta).value();
  EXPECT_EQ(fingerprint_model_files({files[2], files[0], files[1]})->sha256,
            "f170079fbb96e7098ae2d50d849847ec1736870432ac2d986beb851d0068ee7f");
  std::filesystem::create_symlink(folder / "in/a.webp", folder / "in/link.webp");
  const std::pair<std::string, std::string> cases[] = {
      {"../x.webp", "SOG 引用了导入目录外的文件：../x.webp"},
      {"/x.webp", "SOG 引用了导入目录外的文件：/x.webp"},
      {"link.webp", "SOG 不允许通过符号链接读取关联文件：link.webp"},
      {"none.webp", "SOG 缺少关联文件：none.webp"}};
  for (const auto& [name, refusal] : cases) {
    ASSERT_TRUE(platform::remove_file(meta));
    write("meta.json", fmt::format(R"({{"f":"{}"}})", name));
    EXPECT_EQ(refused(collect_sog_files(meta)), refusal);
  }
  std::filesystem::resize_file(meta, 100 << 20);  // of another program
  EXPECT_THAT(refused(collect_sog_files(meta)), HasSubstr("file is larger than"));
}

}  // namespace
}  // namespace torvane::imports
