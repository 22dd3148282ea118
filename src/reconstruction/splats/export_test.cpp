#include <gmock/gmock.h>

#include "json/json.h"
#include "reconstruction/splats/deletion_bitmap.h"
#include "reconstruction/splats/html_export.h"
#include "reconstruction/splats/test_model.h"

namespace torvane::reconstruction {
namespace {

using testing::ElementsAre;

class Exports : public SplatTest {
 protected:
  auto record() {
    return [this](const auto& step) { events.push_back(json::compact_text(step).value()); };
  }
  std::vector<std::string> events;
};

TEST_F(Exports, EditedModelTellsItsSteps) {
  const Path source = write("a.ply", TestModel().add({}).add({}).text());
  ASSERT_TRUE(
      write_edited_model(source, folder / "edit.ply", {}, {}, edit_export_progress(record(), "p")));
  EXPECT_EQ(events.front(), R"({"projectId":"p","processedSplats":2,"totalSplats":4,)"
                            R"("progress":50.0})");
  EXPECT_EQ(events.back(), R"({"projectId":"p","processedSplats":4,"totalSplats":4,)"
                           R"("progress":100.0})");
}

TEST_F(Exports, ModelExportIsQuietBetweenItsEnds) {
  const auto begin = std::chrono::steady_clock::now();
  ModelExportProgress progress(record(), "e", "p");
  for (uint64_t done = 0; done <= 1000; ++done) progress.report("preparing", done, 1000);
  const auto passed = std::chrono::steady_clock::now() - begin;
  EXPECT_LE(events.size(), 2 + passed / std::chrono::milliseconds(50));
  EXPECT_EQ(events.back(), R"({"exportId":"e","projectId":"p",)"
                           R"("phase":"preparing","progress":100.0})");
}

TEST_F(Exports, HtmlPageAppearsWhenItIsComplete) {
  const auto step = [](std::string_view phase, std::string_view progress) {
    return fmt::format(R"({{"exportId":"e","phase":"{}","progress":{}}})", phase, progress);
  };
  const HtmlExport request{
      .export_id = "e",
      .project = folder,
      .model = write("a.ply", TestModel().add({{"x", 1}}).add({{"x", 2}}).text()),
      .destination = folder / "preview.html",
      .editing = {.revision = 1, .source_splat_count = 2, .deleted_count = 1}};
  ASSERT_TRUE(write_deletion_bitmap(folder, 1, 2, "\x01"));
  const RenderPage render = [](const Path& page, const ExportView& model,
                               HtmlExportProgress& progress) -> Result<> {
    TRY(platform::write_new_file(page, TRY(model.read(0, model.size()))));
    progress.report("packing", 45.5);
    progress.report("packing", 99);
    return {};
  };

  const auto page = write_html_viewer_export(request, render, {}, record()).value();
  const std::string expected = TestModel().add({{"x", 2}}).text();
  EXPECT_EQ(platform::read_file(request.destination), expected);
  EXPECT_EQ(page.file_size, expected.size());
  EXPECT_EQ(page.splat_count, 1);
  EXPECT_THAT(events,
              ElementsAre(step("model", "0.0"), step("model", "45.0"), step("packing", "45.0"),
                          step("packing", "99.0"), step("completed", "100.0")));

  // The user's own file of that name, a cancel and a failing page leave nothing behind.
  EXPECT_FALSE(write_html_viewer_export(request, render, {}, record()));
  const CancelToken cancel;
  const RenderPage cancelled = [&](const Path& page, const ExportView&, HtmlExportProgress&) {
    cancel.cancel();
    return platform::write_new_file(page, "half");
  };
  EXPECT_TRUE(
      write_html_viewer_export(request, cancelled, cancel, record()).error().is_cancelled());
  EXPECT_EQ(platform::read_file(request.destination), expected);
  EXPECT_THAT(platform::list_folder(folder).value(), ElementsAre("a.ply", "edits", "preview.html"));
}

}  // namespace
}  // namespace torvane::reconstruction
