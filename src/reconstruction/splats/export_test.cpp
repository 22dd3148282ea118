#include <gmock/gmock.h>

#include "json/json.h"
#include "reconstruction/splats/edited_file.h"
#include "reconstruction/splats/export_progress.h"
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

TEST_F(Exports, WebPageTellsPhasesAndWholePercents) {
  HtmlExportProgress progress(record(), "e");
  for (const double percent : {0.0, 0.4, 45.0}) progress.report("model", percent);
  for (const double percent : {45.0, 45.5, 99.0}) progress.report("packing", percent);
  const auto step = [](std::string_view phase, std::string_view progress) {
    return fmt::format(R"({{"exportId":"e","phase":"{}","progress":{}}})", phase, progress);
  };
  EXPECT_THAT(events, ElementsAre(step("model", "0.0"), step("model", "45.0"),
                                  step("packing", "45.0"), step("packing", "99.0")));
}

}  // namespace
}  // namespace torvane::reconstruction
