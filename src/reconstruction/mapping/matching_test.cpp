#include "reconstruction/mapping/matching.h"

#include "base/sha256.h"
#include "engines/pipeline_error.h"
#include "media/pictures/picture_fixtures.h"
#include "reconstruction/mapping/features.h"
#include "reconstruction/mapping/retrieval.h"
#include "reconstruction/mapping/scripted_colmap.h"

namespace torvane::reconstruction {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::StartsWith;

class FeaturesAndMatches : public ScriptedColmap {
 protected:
  FeaturesAndMatches() {
    EXPECT_TRUE(platform::create_folders(folder / "pictures"));
    write("pictures/1.jpg", "");
    write("pictures/2.jpg", "");
    write("list.txt", "1.jpg\r\n\n2.jpg\n");
    make_database(folder / "extracted.db", 2, {});
  }
  // The only command line of a step that has to succeed.
  std::string line_of(const Result<>& result) {
    EXPECT_TRUE(result) << result.error().text();
    const auto found = command_lines();
    EXPECT_EQ(found.size(), 1u);
    const std::string line = found.empty() ? "" : found[0];
    expect_known_options(line);
    return line;
  }
  Result<> extract(const FeatureExtraction& extraction) {
    return run_colmap_feature_extractor(extraction, step, run);
  }
  // Of an extraction that begins anew and finds the features of both pictures.
  std::string extraction_line(const FeatureExtraction& extraction) {
    EXPECT_TRUE(platform::remove_file(database));
    answers({fmt::format("cp {}/extracted.db {}", folder.native(), database.native())});
    return line_of(extract(extraction));
  }
  const FeatureExtraction pictures{
      .database = database, .images = folder / "pictures", .image_list = folder / "list.txt"};
};

TEST_F(FeaturesAndMatches, OnlyAsManyPicturesAtOnceAsFitIntoMemory) {
  constexpr uint64_t kGigabyte = 1'000'000'000;
  using Limits = ExtractionLimits;
  EXPECT_EQ(limits_within_memory({4000, 3000}, 2400, 4 * kGigabyte), Limits(3, 2400));
  EXPECT_EQ(limits_within_memory({3000, 4000}, 2400, 4 * kGigabyte), Limits(3, 2400));
  EXPECT_EQ(limits_within_memory({7680, 3840}, 4096, 12 * kGigabyte), Limits(4, 4096));
  EXPECT_GT(limits_within_memory({640, 360}, 2400, 4 * kGigabyte).threads, 50u);

  // Not even one has room: the pictures are made as small as it needs, and no smaller.
  const Limits smaller = limits_within_memory({4000, 3000}, 3200, 14 * kGigabyte / 10);
  EXPECT_EQ(smaller.threads, 1u);
  EXPECT_THAT(smaller.max_image_size, testing::AllOf(testing::Gt(2400u), testing::Lt(2600u)));
  EXPECT_EQ(limits_within_memory({4000, 3000}, smaller.max_image_size, 14 * kGigabyte / 10),
            smaller);
  EXPECT_EQ(limits_within_memory({12000, 9000}, 2400, 0), Limits(1, 800));
  EXPECT_EQ(limits_within_memory({640, 480}, 2400, 0), Limits(1, 2400)) << "they are small";

  write("pictures/1.jpg", media::fixtures::jpeg({40, 30}));
  FeatureExtraction extraction = pictures;
  EXPECT_THAT(extraction_line(extraction), testing::Not(HasSubstr("num_threads")));
  write("pictures/1.jpg", media::fixtures::png({1 << 30, 1 << 10}, 8, 2, ""));  // by its header
  std::vector<std::string> warnings;
  run.progress = [&](const process::StepProgress& said) {
    if (said.warning) warnings.push_back(said.message);
  };
  EXPECT_THAT(extraction_line(extraction),
              testing::AllOf(HasSubstr("--FeatureExtraction.max_image_size 800 "),
                             HasSubstr("--FeatureExtraction.num_threads 1 ")));
  EXPECT_THAT(warnings, ElementsAre(kSmallerForMemory));
  extraction.gpu = 0;
  EXPECT_THAT(extraction_line(extraction), testing::Not(HasSubstr("num_threads")));
}

TEST_F(FeaturesAndMatches, FeatureCommandLines) {
  EXPECT_EQ(extraction_line(pictures),
            "feature_extractor --database_path work/database.db --image_path pictures "
            "--ImageReader.camera_model SIMPLE_RADIAL --ImageReader.single_camera 1 "
            "--FeatureExtraction.use_gpu 0 --image_list_path list.txt");
  FeatureExtraction full = pictures;
  full.masks = folder / "masks";
  full.camera_params = "500,320,240,0";
  full.gpu = 1;
  full.max_image_size = 2048;
  full.max_features = 8192;
  EXPECT_EQ(extraction_line(full),
            "feature_extractor --database_path work/database.db --image_path pictures "
            "--ImageReader.camera_model SIMPLE_RADIAL --ImageReader.single_camera 1 "
            "--FeatureExtraction.use_gpu 1 --FeatureExtraction.max_image_size 2048 "
            "--SiftExtraction.max_num_features 8192 --FeatureExtraction.gpu_index 1 "
            "--ImageReader.mask_path masks --image_list_path list.txt "
            "--ImageReader.camera_params 500,320,240,0");

  // To a camera that is already there.
  FeatureExtraction more = pictures;
  more.existing_camera = 3;
  EXPECT_EQ(extraction_line(more),
            "feature_extractor --database_path work/database.db --image_path pictures "
            "--image_list_path list.txt --ImageReader.existing_camera_id 3 "
            "--FeatureExtraction.use_gpu 0");
}

TEST_F(FeaturesAndMatches, ACancelledExtractionGoesOnWithItsCamera) {
  make_database(database, 1, {});
  // As a killed COLMAP leaves it: the camera's picture stands only beside the database.
  ASSERT_TRUE(SqliteDatabase::open_writable(database)->execute("PRAGMA journal_mode=WAL"));
  {
    const auto writer = SqliteDatabase::open_writable(database).value();
    ASSERT_TRUE(writer.execute("UPDATE images SET camera_id=7"));
    for (const char* end : {"", "-wal"})
      std::filesystem::copy(database.native() + end, folder / ("killed.db" + std::string(end)));
  }
  for (const char* end : {"", "-wal"})
    std::filesystem::rename(folder / ("killed.db" + std::string(end)), database.native() + end);
  answers({fmt::format("cp {}/extracted.db {}", folder.native(), database.native())});
  EXPECT_THAT(line_of(extract(pictures)), HasSubstr("--ImageReader.existing_camera_id 7"));

  // Pictures of another camera have nothing to do with it.
  write("pictures/3.jpg", "");
  write("list.txt", "3.jpg");
  (void)extract(pictures);
  EXPECT_THAT(command_lines()[0], HasSubstr("--ImageReader.single_camera 1"));
}

TEST_F(FeaturesAndMatches, PanoramasHaveACameraOfTheirOwn) {
  const std::string camera = R"({"version":1,"sourceSha256":"","sfmWidth":2048,"sfmHeight":1024,
                                 "faceSize":1,"fieldOfViewDegrees":90.0})";
  write("work/panorama-camera.json", camera);
  FeatureExtraction extraction = pictures;
  extraction.camera_params = "1,2,3,4";
  EXPECT_THAT(extraction_line(extraction),
              HasSubstr("--ImageReader.camera_model EQUIRECTANGULAR --ImageReader.single_camera 1 "
                        "--FeatureExtraction.use_gpu 0 --image_list_path list.txt "
                        "--ImageReader.camera_params 2048,1024"));
  EXPECT_THAT(line_of(run_colmap_exhaustive_matcher({database}, step, run)),
              StartsWith("exhaustive_matcher --database_path"));
  write("work/panorama-camera.json", camera + "x");
  EXPECT_EQ(extract(extraction).error().kind(), Error::Kind::kUnparsableOutput);
  EXPECT_THAT(command_lines(), ElementsAre());
}

TEST_F(FeaturesAndMatches, PicturesThatColmapPassedOverAreNoticed) {
  make_database(database, 8, {});
  ASSERT_TRUE(SqliteDatabase::open_writable(database)->execute(
      "UPDATE images SET camera_id=9 WHERE image_id=2;"
      "UPDATE keypoints SET data=zeroblob(47) WHERE image_id=3;"
      "UPDATE descriptors SET cols=64 WHERE image_id=4;"
      "UPDATE descriptors SET rows=2, data=zeroblob(256) WHERE image_id=5;"
      "DELETE FROM keypoints WHERE image_id=6;"
      "UPDATE keypoints SET rows=9223372036854775807 WHERE image_id=7"));
  write("list.txt", "1.jpg\n2.jpg\n3.jpg\n4.jpg\n5.jpg\n6.jpg\n7.jpg\n8.jpg\nnone.jpg");
  const auto failed = extract(pictures);
  const std::string text =
      "COLMAP feature_extractor database validation failed: expected images=9, incomplete "
      "images=7; samples=[2.jpg: camera missing; 3.jpg: features missing or invalid; 4.jpg: "
      "features missing or invalid; 5.jpg: features missing or invalid; 6.jpg: features missing "
      "or invalid]. Inspect the feature extraction log for skipped-image errors.";
  EXPECT_EQ(failed.error().detail(), text);
  EXPECT_THAT(log(), HasSubstr("[Torvane] 外部进程执行失败：" + text + "\n"));

  write("list.txt", "a\nb\na\n");
  EXPECT_EQ(extract(pictures).error().detail(),
            "COLMAP feature_extractor image list contains duplicate names");
  write("list.txt", "\n\r\n");
  EXPECT_EQ(extract(pictures).error().detail(), "COLMAP feature_extractor image list is empty");
}

TEST_F(FeaturesAndMatches, MatcherCommandLines) {
  vocabulary_tree("tree", 4, sha256_text("tree"));
  const Matching matching{.database = database}, on_card{.database = database, .gpu = 0};
  EXPECT_EQ(line_of(run_colmap_exhaustive_matcher(on_card, step, run)),
            "exhaustive_matcher --database_path work/database.db --FeatureMatching.use_gpu 1 "
            "--FeatureMatching.gpu_index 0 --ExhaustiveMatching.block_size 50");
  // Relative to where the program was started.
  EXPECT_THAT(line_of(run_colmap_exhaustive_matcher({"database.db"}, step, run)),
              StartsWith("exhaustive_matcher --database_path " +
                         (std::filesystem::current_path() / "database.db").native()));
  EXPECT_EQ(line_of(run_colmap_sequential_matcher(matching, false, step, run)),
            "sequential_matcher --database_path work/database.db --FeatureMatching.use_gpu 0 "
            "--SequentialMatching.overlap 10 --SequentialMatching.loop_detection 0");
  EXPECT_EQ(line_of(run_colmap_sequential_matcher(matching, true, step, run)),
            "sequential_matcher --database_path work/database.db --FeatureMatching.use_gpu 0 "
            "--SequentialMatching.overlap 10 --SequentialMatching.loop_detection 1 "
            "--SequentialMatching.loop_detection_period 10 "
            "--SequentialMatching.loop_detection_num_images 50 "
            "--SequentialMatching.vocab_tree_path colmap/tree.bin");
  EXPECT_EQ(line_of(run_colmap_matches_importer(matching, folder / "pairs.txt", step, run)),
            "matches_importer --database_path work/database.db --FeatureMatching.use_gpu 0 "
            "--match_list_path pairs.txt --match_type pairs");
  EXPECT_EQ(line_of(run_colmap_vocab_tree_matcher(matching, folder / "list.txt", 50, step, run)),
            "vocab_tree_matcher --database_path work/database.db --FeatureMatching.use_gpu 0 "
            "--VocabTreeMatching.vocab_tree_path colmap/tree.bin "
            "--VocabTreeMatching.match_list_path list.txt --VocabTreeMatching.num_images 50");
  EXPECT_EQ(line_of(run_colmap_loop_matcher(matching, folder / "list.txt", step, run)),
            line_of(run_colmap_vocab_tree_matcher(matching, folder / "list.txt", 50, step, run)));
}

TEST_F(FeaturesAndMatches, WhyNothingMatchedIsTold) {
  const auto reason = [&] { return check_verified_matches(database, step).error().detail(); };
  make_database(database, 3, {{1, 2, 40}});
  EXPECT_TRUE(check_verified_matches(database, step));
  make_database(database, 3, {{1, 2, 0}});
  EXPECT_THAT(reason(), StartsWith("图片中可识别的细节太少"));
  ASSERT_TRUE(SqliteDatabase::open_writable(database)->execute("UPDATE keypoints SET rows=5000"));
  EXPECT_THAT(reason(), StartsWith("图片之间没有足够的重叠，或只拍到了没有纹理的墙面"));
  answers({"echo 'E20261231 13:22:43.027688 17616 sift.cc:9] Not enough GPU memory' >&2", ""});
  ASSERT_TRUE(run_colmap_exhaustive_matcher({database}, step, run));
  EXPECT_EQ(reason(), "图片匹配没有得到结果，COLMAP 报告：Not enough GPU memory");
  ASSERT_TRUE(run_colmap_exhaustive_matcher({database}, step, run));
  EXPECT_THAT(reason(), StartsWith("图片之间没有足够的重叠")) << "the earlier run doesn't count";
}

TEST_F(FeaturesAndMatches, FailureIsKnownByItsKind) {
  const std::tuple<std::string, std::string_view, std::string_view> failures[] = {
      {"echo 'CUDA error: out of memory' >&2; exit 1", "pipeline_failed",
       "The generation step could not be completed. See the diagnostic details."},
      {"echo 'No space left on device' >&2; exit 1", "mapper_storage",
       "The reconstruction files could not be read."},
      {"kill -SEGV $$", "colmap_crash",
       "The COLMAP process terminated abnormally. The underlying cause is not yet known."}};
  for (const auto& [script, code, message] : failures) {
    answers({script});
    const auto failed = extract(pictures);
    ASSERT_FALSE(failed) << script;
    const engines::SafePipelineError told = engines::to_safe_pipeline_error(failed.error());
    EXPECT_EQ(told.code, code);
    EXPECT_EQ(told.message, message);
  }
  EXPECT_THAT(log(), HasSubstr("CUDA error: out of memory\n"));
}

TEST_F(FeaturesAndMatches, CancelEndsThem) {
  answers({waits(), waits()});
  for (const std::function<Result<>(process::RunContext&)>& work :
       {std::function([&](process::RunContext& stopped) {
          return run_colmap_feature_extractor(pictures, step, stopped);
        }),
        std::function([&](process::RunContext& stopped) {
          return run_colmap_exhaustive_matcher({database}, step, stopped);
        })})
    EXPECT_TRUE(cancelled_while_waiting(work).is_cancelled());
  EXPECT_EQ(command_lines().size(), 2u);
  EXPECT_THAT(log(), HasSubstr("cancelled after "));
}

TEST_F(FeaturesAndMatches, AnotherColmapHasOtherOptionsOrNone) {
  const std::string start = "[ \"$2\" != -h ] || ";
  make_database(database, 2, {});
  script(engines.colmap, start + "{ echo --SiftExtraction.use_gpu --SiftMatching.use_gpu; exit; }");
  FeatureExtraction extraction = pictures;
  extraction.max_image_size = 9;
  ASSERT_TRUE(extract(extraction));
  EXPECT_THAT(command_lines()[0],
              HasSubstr("--SiftExtraction.use_gpu 0 --SiftExtraction.max_image_size 9"));
  script(engines.colmap, start + "{ echo --help; exit; }");
  EXPECT_EQ(extract(extraction).error().text(),
            "当前引擎版本不支持安全接入：COLMAP feature_extractor 不支持已知的 SIFT GPU 参数");
  script(engines.colmap, "exit 1");
  EXPECT_EQ(run_colmap_exhaustive_matcher({database}, step, run).error().detail(),
            "COLMAP feature_extractor -h 退出码 1");
}

TEST_F(FeaturesAndMatches, TheVocabularyTreeIsTheOneThatCameWithTheEngine) {
  std::string shown;
  run.progress = [&](const process::StepProgress& progress) { shown = progress.message; };
  const auto problem = [&] {
    const auto matched = run_colmap_vocab_tree_matcher({database}, "list.txt", 9, step, run);
    EXPECT_THAT(command_lines(), ElementsAre());
    const std::string& text = matched.error().detail();
    EXPECT_THAT(text, StartsWith("闭环检测所需的辅助文件缺失或损坏。请重新安装 Torvane，"
                                 "或关闭自动优化后重试。\n"));
    // Who walks in a circle gets a model all the same.
    shown.clear();
    EXPECT_THAT(line_of(run_colmap_sequential_matcher({database}, true, step, run)),
                testing::EndsWith("--SequentialMatching.loop_detection 0"));
    EXPECT_EQ(shown, "引擎缺少词汇树，已跳过闭环检测");
    EXPECT_TRUE(run_colmap_loop_matcher({database}, "list.txt", step, run));
    return text.substr(text.find('\n') + 1);
  };
  vocabulary_tree("tree", 5, sha256_text("tree"));
  EXPECT_EQ(problem(), "词汇树文件大小与引擎锁不一致");
  vocabulary_tree("trie", 4, sha256_text("tree"));
  EXPECT_EQ(problem(), "词汇树 SHA256 与引擎锁不一致");
  ASSERT_TRUE(platform::remove_file(folder / "colmap/tree.bin"));
  problem();
  run.cancel.cancel();
  EXPECT_TRUE(run_colmap_sequential_matcher({database}, true, step, run).error().is_cancelled());
}

TEST_F(FeaturesAndMatches, SimilarSourcesAreRetrieved) {
  vocabulary_tree("tree", 4, sha256_text("tree"));
  answers({R"(
echo 'image_name=s1.jpg, score=0.9'
echo 'Querying for image q1.jpg [1/3]' >&2
echo 'image_name=s2.jpg, score=0.41' >&2
echo 'image_name=other.jpg, score=0.4' >&2
echo 'image_name=s1.jpg, score=0.3' >&2
echo 'image_name=s3.jpg, score=0.2' >&2
echo 'Querying for image who.jpg [2/3]' >&2
echo 'image_name=s1.jpg, score=0.9' >&2
echo 'Querying for image q 2.jpg [3/3]' >&2
echo 'image_name=s3.jpg, score=0.9' >&2)",
           "echo nothing"});
  Retrieval retrieval{.database = database,
                      .source_images = {"s1.jpg", "s2.jpg", "s3.jpg"},
                      .query_images = {"q1.jpg", "q 2.jpg"},
                      .candidates_each = 2};
  using Pair = CandidatePair;
  const auto pairs = retrieve_colmap_source_candidates(retrieval, step, run);
  ASSERT_TRUE(pairs) << pairs.error().text();
  EXPECT_THAT(*pairs, ElementsAre(Pair{"q1.jpg", "s2.jpg"}, Pair{"q1.jpg", "s1.jpg"},
                                  Pair{"q 2.jpg", "s3.jpg"}));
  EXPECT_THAT(command_lines(),
              ElementsAre("vocab_tree_retriever --database_path work/database.db "
                          "--vocab_tree_path colmap/tree.bin "
                          "--database_image_list_path work/retrieval-source.txt "
                          "--query_image_list_path work/retrieval-query.txt --num_images 2"));
  EXPECT_EQ(platform::read_file(folder / "work/retrieval-query.txt"), "q1.jpg\nq 2.jpg");

  const auto none = retrieve_colmap_source_candidates(retrieval, step, run);
  ASSERT_FALSE(none);
  EXPECT_THAT(none.error().text(),
              HasSubstr("COLMAP retrieval returned no verifiable source candidates"));
  retrieval.query_images.clear();
  EXPECT_EQ(retrieve_colmap_source_candidates(retrieval, step, run)->size(), 0u);
}

}  // namespace
}  // namespace torvane::reconstruction
