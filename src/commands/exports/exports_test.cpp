#include <gmock/gmock.h>

#include "commands/exports/model_file.h"
#include "commands/exports/ply_copies.h"
#include "commands/exports/video.h"
#include "commands/exports/web_page.h"
#include "commands/models/edits.h"
#include "commands/models/preview.h"
#include "commands/models/test_project.h"
#include "engines/ffprobe.h"
#include "process/engine_process.h"
#include "reconstruction/splats/trainer_output.h"

namespace torvane::commands {
namespace {

using testing::HasSubstr;
using testing::Not;

std::string refused(const auto& result) { return result ? "not refused" : result.error().detail(); }

class Exports : public testing::Test {
 protected:
  Exports() {
    program.services.web_asset = [](const std::string& name) -> std::optional<std::string> {
      return "of " + name + " & more";
    };
    EXPECT_TRUE(prepare_gaussian_preview(services, {garden.id.text()}));
  }
  std::vector<std::string> temporary_files() const {
    std::vector<std::string> names = *platform::list_folder(garden.folder);
    std::erase_if(names, [](const std::string& name) { return !name.ends_with(".tmp"); });
    return names;
  }
  Result<Uuid> begin(ModelFormat format) {
    return begin_gaussian_model_export(services, {garden.id.text(), garden.metadata().transform,
                                                  garden.metadata().editing.revision, format});
  }
  Result<BegunExport> begin_page(HtmlView view = {}) {
    return begin_gaussian_html_export(services,
                                      {garden.id.text(), garden.metadata().editing.revision, view});
  }

  TestProgram program;
  Services& services = program.services;
  const FinishedProject garden = add_finished_project(program, "garden");
};

TEST_F(Exports, PlyIsWrittenByTheProgramInPlaceOfTheLastOne) {
  ASSERT_TRUE(platform::write_new_file(garden.folder / "edit.ply", "the last one"));
  for (int i = 0; i < 2; ++i) {
    const Uuid id = begin(ModelFormat::kPly).value();
    EXPECT_EQ(prepare_gaussian_model_export(services, {id})->splat_count, 9);
    EXPECT_EQ(start_gaussian_model_encoding(services, {id, ModelFormat::kPly}), "edit.ply");
    const auto exported = complete_gaussian_model_export(services, {id});
    ASSERT_TRUE(exported) << exported.error().text();
    EXPECT_EQ(exported->path, garden.folder / "edit.ply");
    EXPECT_EQ(platform::read_file(exported->path), nine_splats());
  }
  EXPECT_THAT(temporary_files(), testing::IsEmpty());
}

TEST_F(Exports, EncodedModelArrivesInOrder) {
  const Uuid id = begin(ModelFormat::kSpz).value();
  const auto write = [&](uint64_t offset, std::string bytes) {
    return write_gaussian_model_export_chunk(services, {id, offset}, bytes);
  };
  EXPECT_EQ(refused(write(0, "a")), "导出格式未就绪");
  const auto prepared = prepare_gaussian_model_export(services, {id}).value();
  EXPECT_EQ(refused(prepare_gaussian_model_export(services, {id})), "模型导出已经准备完成");
  ASSERT_TRUE(start_gaussian_model_encoding(services, {id, ModelFormat::kSpz}));
  const auto source =
      read_gaussian_model_export_chunk(services, {id, "source", 0, prepared.file_size});
  EXPECT_EQ(source->data, nine_splats());

  EXPECT_EQ(write(0, "abc"), 3);
  EXPECT_EQ(refused(write(0, "abc")), "模型导出分块顺序无效");
  EXPECT_EQ(refused(write(3, std::string(1'024'001, 'x'))),
            "导出必须使用不超过 1,024,000 字节的二进制分块");
  EXPECT_EQ(read_gaussian_model_export_chunk(services, {id, "output", 1, 100})->data, "bc");
  EXPECT_EQ(refused(read_gaussian_model_export_chunk(services, {id, "output", 4, 1})),
            "导出读取越界");
  EXPECT_EQ(refused(begin(ModelFormat::kSog)), "已有导出正在进行");
  EXPECT_EQ(refused(prepare_gaussian_preview(services, {garden.id.text()})),
            "导出期间不能重新加载或切换预览项目");
  EXPECT_EQ(refused(save_gaussian_transform(services, {garden.id.text(), {}})), "已有导出正在进行");

  const auto exported = complete_gaussian_model_export(services, {id, ModelValidation{9, 0}});
  EXPECT_EQ(exported->path, garden.folder / "edit.spz");
  EXPECT_EQ(platform::read_file(exported->path), "abc");
}

TEST_F(Exports, OneThatFailsOrIsCancelledLeavesNothingAndTheNextCanBegin) {
  const std::function<Result<>(const Uuid&)> ends[] = {
      [&](const Uuid& id) { return cancel_gaussian_model_export(services, {id}); },
      [&](const Uuid& id) {
        EXPECT_EQ(refused(complete_gaussian_model_export(services, {id, ModelValidation{8, 0}})),
                  "导出回读校验失败：Gaussian 数量或 SH 阶数发生变化");
        return Result<>();
      },
      [&](const Uuid& id) {
        EXPECT_FALSE(complete_gaussian_model_export(services, {id, ModelValidation{9, 0}}));
        return Result<>();
      },
      [&](const Uuid&) { return release_gaussian_preview(services, {garden.id.text()}); }};
  ASSERT_TRUE(platform::create_folders(garden.folder / "edit.sog/the user's"));
  for (const auto& end : ends) {
    const Uuid id = begin(ModelFormat::kSog).value();
    ASSERT_TRUE(prepare_gaussian_model_export(services, {id}));
    ASSERT_TRUE(start_gaussian_model_encoding(services, {id, ModelFormat::kSog}));
    ASSERT_TRUE(write_gaussian_model_export_chunk(services, {id, 0}, "abc"));
    ASSERT_TRUE(end(id));
    EXPECT_EQ(refused(complete_gaussian_model_export(services, {id})),
              "模型导出会话不存在或已结束");
    EXPECT_THAT(temporary_files(), testing::IsEmpty());
  }
}

TEST_F(Exports, PageHoldsCameraModelAndViewer) {
  EXPECT_EQ(refused(begin_page({.fov = 180})), "Invalid HTML camera state");
  const auto begun = begin_page().value();
  const auto page = commit_gaussian_html_export(services, {begun.export_id});
  ASSERT_TRUE(page) << page.error().text();
  EXPECT_EQ(page->path, garden.folder / "preview.html");
  const std::string text = *platform::read_file(page->path);
  EXPECT_THAT(text, HasSubstr(R"({"locale":"zh-CN","splatCount":9,"view":{"distance":1.0,)"));
  EXPECT_THAT(text, HasSubstr("<script type=\"application/octet-stream\" data-ply-chunk>cGx5"));
  EXPECT_THAT(text, HasSubstr("of html-viewer/licenses.txt &amp; more"));
  EXPECT_EQ(refused(commit_gaussian_html_export(services, {begun.export_id})),
            "HTML export token is expired or already in use");

  const auto second = begin_page().value();
  EXPECT_EQ(second.destination_path, garden.folder / "preview-2.html");
  EXPECT_EQ(refused(begin_page()), "An HTML export is already running");
  ASSERT_TRUE(cancel_gaussian_html_export(services, {second.export_id}));
  EXPECT_TRUE(begin_page());
}

TEST_F(Exports, PageKnowsWhereItsModelWasPhotographed) {
  const auto page_text = [&] {
    const auto page = commit_gaussian_html_export(services, {begin_page().value().export_id});
    return *platform::read_file(page.value().path);
  };
  EXPECT_THAT(page_text(), Not(HasSubstr("viewer-photos")));
  add_cameras(garden);
  // The viewer's x points the other way than the file's.
  ASSERT_TRUE(
      save_gaussian_transform(services, {garden.id.text(), {.position = {-5, 0, 0}, .scale = 2}}));
  EXPECT_THAT(page_text(), HasSubstr(R"(id="viewer-photos">[{"position":[5.0,)"));
}

TEST_F(Exports, PageThatIsBeingWrittenIsFinishedThoughItsModelIsLeft) {
  const auto begun = begin_page().value();
  services.web_asset = [&](const std::string&) {
    std::jthread([&] {
      EXPECT_TRUE(release_gaussian_preview(services, {garden.id.text()}));
    }).join();
    EXPECT_TRUE(services.models.running_export());
    return "part";
  };
  EXPECT_TRUE(commit_gaussian_html_export(services, {begun.export_id}));
  EXPECT_FALSE(services.models.running_export());
}

TEST_F(Exports, PageTakesNoOtherFilesNameAndLeavesNothingWhenCancelled) {
  const auto begun = begin_page().value();
  services.web_asset = [&](const std::string&) {
    (void)platform::write_new_file(begun.destination_path, "the user's");
    return "part";
  };
  const auto page = commit_gaussian_html_export(services, {begun.export_id});
  ASSERT_TRUE(page) << page.error().text();
  EXPECT_EQ(page->path, garden.folder / "preview-2.html");
  EXPECT_EQ(platform::read_file(begun.destination_path), "the user's");

  const auto cancelled = begin_page().value();
  services.web_asset = [&](const std::string&) {
    EXPECT_TRUE(cancel_gaussian_html_export(services, {cancelled.export_id}));
    return "part";
  };
  EXPECT_TRUE(commit_gaussian_html_export(services, {cancelled.export_id}).error().is_cancelled());
  EXPECT_FALSE(platform::path_exists(cancelled.destination_path));
  EXPECT_THAT(temporary_files(), testing::IsEmpty());
  EXPECT_TRUE(begin_page());
}

TEST_F(Exports, PlacedPlyIsAnExportLikeTheOthers) {
  ASSERT_TRUE(platform::write_new_file(garden.folder / "edit.ply", "the last one"));
  const auto write = [&] {
    return export_transformed_gaussian(services, {garden.id.text(), {.scale = 2}});
  };
  const auto begun = begin_page().value();
  EXPECT_EQ(refused(write()), "已有导出正在进行");
  ASSERT_TRUE(cancel_gaussian_html_export(services, {begun.export_id}));
  const auto exported = write();
  ASSERT_TRUE(exported) << exported.error().text();
  EXPECT_EQ(exported->path, garden.folder / "edit.ply");
  EXPECT_EQ(platform::read_file(exported->path)->size(), exported->file_size);
  EXPECT_THAT(temporary_files(), testing::IsEmpty());
  EXPECT_TRUE(begin_page());
}

TEST_F(Exports, VideoIsInstalledUnlessTheModelHasChanged) {
  const std::string video = std::string("\0\0\0\x18", 4) + "ftypmp42";
  const auto begin = [&] {
    const auto begun = begin_gaussian_video_export(services, {garden.id.text()});
    EXPECT_TRUE(begun) << begun.error().text();
    return Uuid::parse(begun.value_or(BegunExport()).export_id);
  };
  const auto id = begin();
  EXPECT_EQ(refused(commit_gaussian_video_export(services, {id}, "no video")),
            "视频编码结果不是有效的 MP4 文件（缺少 ftyp 标识）。");
  const auto exported = commit_gaussian_video_export(services, {id}, video);
  ASSERT_TRUE(exported) << exported.error().text();
  EXPECT_EQ(exported->path, garden.folder / "preview.mp4");

  const auto stale = begin();
  ASSERT_TRUE(save_gaussian_transform(services, {garden.id.text(), {.scale = 2}}));
  EXPECT_EQ(refused(commit_gaussian_video_export(services, {stale}, video)),
            "导出期间编辑状态发生变化，请重试");
  EXPECT_THAT(temporary_files(), testing::IsEmpty());
  begin();
}

TEST_F(Exports, VideoOfAnotherCodecBecomesOneThatPlaysEverywhere) {
  services.engines = engines::resolve_engine_dir();
  const Path made = program.folder.path() / "vp9.mp4";
  process::RunContext run;
  const auto encoded = process::run_engine_process(
      {.executable = services.engines.ffmpeg,
       .arguments = {"-v", "error", "-f", "lavfi", "-i", "testsrc2=duration=1:size=180x320", "-c:v",
                     "libvpx-vp9", "-b:v", "9M", made}},
      run);
  ASSERT_TRUE(encoded && encoded->success());
  const std::string video = *platform::read_file(made);

  const auto begun = begin_gaussian_video_export(services, {garden.id.text()}).value();
  const auto exported =
      commit_gaussian_video_export(services, {Uuid::parse(begun.export_id)}, video);
  ASSERT_TRUE(exported) << exported.error().text();
  EXPECT_EQ(engines::probe_video_info(services.engines, exported->path, run)->codec, "h264");
  EXPECT_EQ(exported->file_size, platform::read_file(exported->path)->size());
  EXPECT_LT(exported->file_size, video.size());
  EXPECT_EQ(exported->height, 320);
  EXPECT_EQ(exported->duration_ms, 1000);
  EXPECT_THAT(temporary_files(), testing::IsEmpty());
}

TEST_F(Exports, OriginalIsCopiedButNeverOntoItself) {
  const Path copy = program.folder.path() / "copy.ply";
  ASSERT_TRUE(export_ply(services, {garden.model, copy}));
  EXPECT_EQ(platform::read_file(copy), nine_splats());
  ASSERT_TRUE(export_ply(services, {garden.model, garden.model}));
  EXPECT_EQ(platform::read_file(garden.model), nine_splats());
  EXPECT_FALSE(export_ply(services, {copy, program.folder.path() / "other.ply"}));
  EXPECT_FALSE(prepare_editor_model(services, {garden.id.text()}).value());

  const reconstruction::GaussianCrop crop{reconstruction::SphereCrop{.radius = 2}};
  const auto begun = begin_gaussian_edit_save(services, {garden.id.text(), {crop, 0}});
  ASSERT_TRUE(commit_gaussian_edit_save(services, {begun->edit_id}, std::string(2, '\0')));
  const Path cropped = *prepare_editor_model(services, {garden.id.text()}).value();
  EXPECT_EQ(reconstruction::check_brush_output_ply(cropped)->splat_count, 3);

  ASSERT_TRUE(platform::remove_file(copy));
  ASSERT_TRUE(platform::write_new_file(copy, "the user's"));
  services.closing.cancel();
  EXPECT_FALSE(export_ply(services, {garden.model, copy}));
  EXPECT_EQ(platform::read_file(copy), "the user's") << "until the new one is whole";
  EXPECT_THAT(temporary_files(), testing::IsEmpty());
}

}  // namespace
}  // namespace torvane::commands
