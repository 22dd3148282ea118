#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <fstream>

#include "base/cancel_token.h"
#include "base/cut_text.h"
#include "base/engine_failure.h"
#include "base/failure_name.h"
#include "base/numbers.h"
#include "base/result.h"
#include "base/service_error.h"
#include "base/sha256.h"
#include "base/text.h"
#include "base/threads.h"

namespace torvane {
namespace {

using namespace std::chrono_literals;

TEST(Error, ShowsWordsPayloadAndContext) {
  const Error cancelled = Error::cancelled().with_context("stage").with_context("a=1\nb=2");
  EXPECT_EQ(cancelled.text(), "任务已取消\nstage\na=1\nb=2");
  EXPECT_TRUE(cancelled.is_cancelled());
  EXPECT_EQ(cancelled.message_text(), "任务已取消");
  EXPECT_EQ(cancelled.context_value("b"), "2");
  EXPECT_EQ(cancelled.context_value("c"), std::nullopt);
  EXPECT_EQ(Error::message("x").text(), "外部进程执行失败：x");
  EXPECT_EQ(Error::engine_start("colmap", "No such file").text(),
            "本地处理引擎无法启动：colmap（No such file）");
  const Error full = Error::io(ENOSPC).with_io_context("io_substep=write");
  EXPECT_EQ(name_of(*full.io_kind()), "StorageFull");
  EXPECT_EQ(full.text(), "文件读写失败：No space left on device\nio_substep=write");
  EXPECT_EQ(Error::message("x").with_io_context("y").text(), "外部进程执行失败：x");
}

TEST(Error, KeepsWhatItKnowsBesideItsText) {
  const Error lost =
      with_cause(Error::io(EACCES),
                 named(FailureName::kMissingVideo, Error::coded("INPUT_CHANGED", "it is gone")))
          .about("/a/v.mp4")
          .about("/a")
          .with_advice("Put it back.");
  EXPECT_EQ(lost.text(), "外部进程执行失败：INPUT_CHANGED: it is gone");
  EXPECT_EQ(lost.facts().words, "it is gone");
  EXPECT_EQ(lost.file(), "/a/v.mp4");
  EXPECT_THAT(lost.facts().names,
              testing::ElementsAre("missing_video", "PermissionDenied", "INPUT_CHANGED"));
  // In the words of whoever refuses for that reason.
  const Error refused = fail("TASK_BUSY", lost).error().as_error();
  EXPECT_EQ(refused.text(), "外部进程执行失败：TASK_BUSY: INPUT_CHANGED: it is gone");
  EXPECT_EQ(refused.facts().words, "it is gone");
  EXPECT_EQ(refused.facts().advice, "Put it back.");
  EXPECT_EQ(refused.file(), "/a/v.mp4");
  EXPECT_TRUE(is_named(refused, FailureName::kMissingVideo));
}

TEST(Error, EngineAttemptsAreToldInOrder) {
  const EngineFailure first{.engine = PipelineEngine::kColmap,
                            .step = "mapper",
                            .detail = "one",
                            .termination = ProcessTermination::exited(1)};
  EngineFailure last = first;
  last.detail = "two";
  last.termination = ProcessTermination::signalled(11, true);
  last.previous_attempts = {first};
  EXPECT_EQ(Error::engine_failed(last).text(),
            "COLMAP mapper attempt 2: exit_code: None; signal: 11; core_dumped: Some(true)\ntwo\n"
            "--- previous attempt 1 (context only) ---\n"
            "exit_code: Some(1) (0x00000001)\none");
}

TEST(Error, BecomesAServiceErrorInOneWay) {
  const std::pair<Error, std::string> cases[] = {
      {Error::of(Error::Kind::kColmapDisabled), "UNSUPPORTED_INPUT"},
      {Error::of(Error::Kind::kUnsupportedInput), "UNSUPPORTED_INPUT"},
      {Error::io(ENOENT), "IO_ERROR: No such file or directory"},
      {Error::unparsable("x", 1, 1), "INVALID_DATA: x"},
      {Error::coded("INPUT_CHANGED"), "INPUT_CHANGED: INPUT_CHANGED"},
      {Error::coded("INPUT_CHANGED", "x"), "INPUT_CHANGED: INPUT_CHANGED: x"},
      {Error::message("/a/INPUT_CHANGED/b"), "TASK_ERROR"},
      {Error::message("x"), "TASK_ERROR: 外部进程执行失败：x"},
      {Error::damaged("x"), "TASK_ERROR: 外部进程执行失败：x"},
  };
  for (const auto& [error, text] : cases)
    EXPECT_THAT(ServiceError(error.with_context("a")).text(), testing::StartsWith(text));
}

TEST(Paths, AreComparedByTheirComponents) {
  EXPECT_TRUE(same_path("/a//b/", "/a/./b"));
  EXPECT_FALSE(same_path("/a/b/../b", "/a/b"));
  EXPECT_TRUE(is_inside("/a/b/c", "/a/b/"));
  EXPECT_TRUE(is_inside("/a", "/"));
  EXPECT_FALSE(is_inside("/a/bc", "/a/b"));
  EXPECT_FALSE(is_inside("/a/b/../../etc", "/a/b"));
  for (const char* name : {"", ".", "..", "a/b", "a\\b", "c:"})
    EXPECT_FALSE(is_plain_component(name));
  for (const char* path : {"", "/a", "a/../b", "./a", "a//"})
    EXPECT_FALSE(is_plain_relative(path)) << path;
  EXPECT_TRUE(is_plain_relative("frames/Bild 1.jpg"));
}

TEST(Text, CountsCharactersNotBytes) {
  EXPECT_EQ(last_characters("a中文", 2), "中文");
  EXPECT_EQ(first_characters("a中文", 2), "a中");
  EXPECT_EQ(last_characters("a中文", 9), "a中文");
  EXPECT_EQ(first_bytes("a中文", 6), "a中");
  EXPECT_EQ(last_bytes("a中文", 5), "文");
  EXPECT_EQ(last_bytes("a中文", 7), "a中文");
  for (const char* bad :
       {"\xc0\xaf", "\xed\xa0\x80", "\xf4\x90\x80\x80", "\xe4\xb8", "\x80", "12345678\xff"})
    EXPECT_FALSE(is_utf8(bad));
  EXPECT_EQ(to_utf8("中\xff!"), "中\uFFFD!");
  EXPECT_EQ(lines("a\r\n\nb\n"), (std::vector<std::string_view>{"a", "", "b"}));
  EXPECT_EQ(words(" a\t b\r\n"), (std::vector<std::string_view>{"a", "b"}));
  EXPECT_EQ(words(" "), std::vector<std::string_view>());
  for (const char* space : {" ", "\t", "\u0085", "\u3000"}) EXPECT_TRUE(is_white_space(space));
  for (const char* other : {"", "a", "\u200B", "中"}) EXPECT_FALSE(is_white_space(other)) << other;
}

TEST(Text, LosesItsColours) {
  EXPECT_EQ(without_colours("\x1b[0;31mE1 sfm.cc] Failed\n\x1b[mI2\x1b["), "E1 sfm.cc] Failed\nI2");
  EXPECT_EQ(without_colours("[0;31m plain"), "[0;31m plain");
}

TEST(Numbers, PlainFormHasNoExponent) {
  EXPECT_EQ(to_count(2.9), 2u);
  EXPECT_EQ(to_count(-1), 0u);
  EXPECT_EQ(to_count(NAN), 0u);
  EXPECT_EQ(to_count(1e30), UINT64_MAX);
  EXPECT_EQ(plain_number(60.0), "60");
  EXPECT_EQ(plain_number(1e-7), "0.0000001");
  EXPECT_EQ(plain_number(0.1f), "0.1");
  EXPECT_EQ(plain_number(1e22), "10000000000000000000000");
  EXPECT_EQ(parse_number<double>(plain_number(5e-324)), 5e-324);
  for (const char* bad : {"", "+", "+-1", " 1", "1 ", "4294967296", "-1", "0x1", "1.0"})
    EXPECT_EQ(parse_number<uint32_t>(bad), std::nullopt) << bad;
  EXPECT_EQ(parse_number<uint32_t>("+12"), 12u);
}

TEST(CancelToken, ChildrenEndWithTheirParentAndKeepTheReason) {
  const CancelToken parent, other;
  const CancelToken child = parent.child(), grandchild = child.child();
  child.cancel(Error::message("time is up"));
  EXPECT_TRUE(grandchild.cancelled());
  EXPECT_EQ(grandchild.check().error().detail(), "time is up");
  EXPECT_FALSE(parent.cancelled());
  parent.cancel();
  EXPECT_TRUE(parent.check().error().is_cancelled());
  EXPECT_FALSE(child.check().error().is_cancelled()) << "the first reason stays";
  EXPECT_TRUE(parent.child().cancelled());
  EXPECT_FALSE(other.wait_for(1ms));

  int calls = 0;
  const auto kept = other.on_cancel([&] { ++calls; });
  {
    const auto dropped = other.on_cancel([&] { calls += 10; });
  }
  auto thread = start_worker([&] { other.cancel(); });
  EXPECT_TRUE(other.wait_for(60s));
  thread.join();  // those who wait may wake before the functions have run
  EXPECT_EQ(calls, 1);
}

TEST(Threads, FirstFailureWinsAndScopesAreInherited) {
  const auto scope = std::make_shared<const int>(5);
  RunScopeGuard guard(scope);
  std::atomic<int> in_scope = 0;
  ASSERT_TRUE(parallel_for(100, {}, [&](size_t) -> Result<> {
    in_scope += current_run_scope() == scope;
    return {};
  }));
  EXPECT_EQ(in_scope, 100);
  const auto failed = parallel_for(100, {}, [&](size_t i) -> Result<> {
    if (i == 3) throw std::runtime_error("three");
    if (i >= 7) return fail("later");
    std::this_thread::sleep_for(1ms);
    return {};
  });
  EXPECT_EQ(failed.error().detail(), "three");
  const CancelToken cancelled;
  cancelled.cancel();
  EXPECT_TRUE(
      parallel_for(1, cancelled, [](size_t) -> Result<> { return {}; }).error().is_cancelled());
  EXPECT_TRUE(parallel_for(0, cancelled, [](size_t) -> Result<> { return {}; }));
}

TEST(Threads, ACancelEndsTheWaitForATurn) {
  std::timed_mutex mutex;
  const CancelToken cancel;
  const auto turn = lock_unless_cancelled(mutex, cancel);
  ASSERT_TRUE(turn);
  const auto next = start_worker(
      [&] { EXPECT_TRUE(lock_unless_cancelled(mutex, cancel).error().is_cancelled()); });
  cancel.cancel();
}

TEST(Threads, AreNotNeeded) {
  const pid_t process = fork();
  if (process == 0) {
    // Limits hold for ordinary users only. Where root can't become one, threads are made as ever.
    const rlimit none = {0, 0};
    if (setrlimit(RLIMIT_NPROC, &none) == 0 && getuid() == 0) (void)!setuid(1);
    std::atomic<int> done = 0;
    run_together({[&] { ++done; }, [&] { ++done; }});
    _exit(done == 2 ? 0 : 1);
  }
  int status = 0;
  waitpid(process, &status, 0);
  EXPECT_EQ(status, 0);
}

TEST(Sha256, OfTextsAndFiles) {
  const std::string empty = "e3b0c44298fc1c149afbf4c8996fb92427ae41e4649b934ca495991b7852b855";
  EXPECT_EQ(sha256_text(""), empty);
  Sha256 digest;
  digest.add_text("ab");
  digest.add_number(int16_t{-2});
  EXPECT_EQ(digest.hex(), sha256_text(std::string_view("\2\0\0\0\0\0\0\0ab\xFE\xFF", 12)));

  const Path path = testing::TempDir() + "sha256_test";
  for (size_t size : {0, 1, 65536, 65537, 200000}) {
    const std::string bytes(size, 'a');
    std::ofstream(path, std::ios::binary | std::ios::trunc) << bytes;
    EXPECT_EQ(*sha256_file(path), sha256_text(bytes)) << size;
  }
  const CancelToken cancelled;
  cancelled.cancel();
  EXPECT_TRUE(sha256_file(path, cancelled).error().is_cancelled());
  std::filesystem::remove(path);
  EXPECT_TRUE(sha256_file(path, cancelled).error().is_not_found());
  EXPECT_FALSE(sha256_file("/")) << "a folder";
}

}  // namespace
}  // namespace torvane
