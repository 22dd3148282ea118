#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/ptrace.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <random>

#include "base/text.h"
#include "base/threads.h"
#include "json/json.h"
#include "platform/child_process.h"
#include "platform/temporary_folder.h"
#include "platform/test_processes.h"
#include "process/engine_process.h"

namespace torvane::process {
namespace {

using namespace std::chrono_literals;
using testing::HasSubstr;
using testing::StartsWith;

EngineProcessRequest shell(std::string script) {
  return {.executable = "/bin/sh", .arguments = {"-c", std::move(script)}};
}

class EngineProcess : public testing::Test {
 protected:
  // The number that a script has written into a file.
  int process_in(const Path& file) {
    for (int i = 0; i < 2000; ++i) {
      const auto text = platform::read_file(file);
      if (text && text->ends_with('\n')) return std::stoi(*text);
      std::this_thread::sleep_for(10ms);
    }
    return 0;
  }
  platform::TemporaryFolder temporary;
  const Path folder = temporary.path();
  const Path pid_file = folder / "pid";
  RunContext run;
};

TEST_F(EngineProcess, CapturesWithinLimits) {
  auto request = shell("printf 'abcdefghijkl\\n'; echo bad >&2; exit ${CODE:-0}");
  auto output = *run_engine_process(request, run);
  EXPECT_EQ(output.standard_output, "abcdefghijkl\n");
  EXPECT_EQ(output.standard_error, "bad\n");
  EXPECT_TRUE(output.success());

  request.output_tail_limit = 10;
  EXPECT_EQ(run_engine_process(request, run)->standard_output, "defghijkl\n");

  request.structured_stdout_limit = 5;
  EXPECT_EQ(run_engine_process(request, run).error().detail(),
            "Structured stdout capture limit exceeded: stdout_bytes=13; limit_bytes=5; "
            "stdout_truncated=true; exit_code: Some(0) (0x00000000)");
  request.environment = {{"CODE", "3"}};
  output = *run_engine_process(request, run);
  EXPECT_EQ(output.standard_output, "abcde");
  EXPECT_EQ(output.termination.exit_code, 3);
  request.environment.clear();
  request.structured_stdout_limit = 13;
  EXPECT_EQ(run_engine_process(request, run)->standard_output, "abcdefghijkl\n")
      << "a document is kept whole, whatever is kept of other output";
}

TEST_F(EngineProcess, WritesItsSectionOfTheLog) {
  auto request = shell("echo hi");
  request.log_path = folder / "logs/engine.log";
  std::vector<std::string> events;
  uint64_t start = 0, end = 0;
  uint32_t process_id = 0;
  request.observer = [&](const ProcessEvent& event) {
    if (const auto* started = std::get_if<Started>(&event)) process_id = started->process_id;
    if (const auto* opened = std::get_if<LogOpened>(&event)) {
      EXPECT_NE(process_id, 0u) << "whose log it is comes first";
      start = opened->start;
    }
    if (const auto* closed = std::get_if<LogClosed>(&event)) end = closed->end;
    if (const auto* line = std::get_if<OutputLine>(&event)) events.push_back(line->line);
  };
  ASSERT_TRUE(run_engine_process(request, run));
  const std::string first = *platform::read_file(*request.log_path);
  EXPECT_THAT(first,
              testing::MatchesRegex("executable: /bin/sh\narguments:\n  -c\n  echo hi\nhi\n"
                                    "exit_code: Some.0. .0x00000000.\nelapsed_ms: [0-9]+\n\n"));
  EXPECT_EQ(start, 0u);
  EXPECT_EQ(end, first.size());
  ASSERT_TRUE(run_engine_process(request, run));
  EXPECT_EQ(start, first.size()) << "appended";
  EXPECT_EQ(events, (std::vector<std::string>{"hi", "hi"}));
}

TEST_F(EngineProcess, LinesOfBothStreamsStayWhole) {
  auto request =
      shell("for i in $(seq 300); do printf 'out'; printf 'err' >&2; echo; echo >&2; done");
  request.log_path = folder / "log";
  std::vector<std::string> seen;
  request.observer = [&](const ProcessEvent& event) {
    if (const auto* line = std::get_if<OutputLine>(&event)) seen.push_back(line->line);
  };
  ASSERT_TRUE(run_engine_process(request, run));
  EXPECT_EQ(seen.size(), 600u);
  EXPECT_EQ(std::ranges::count(seen, "out"), 300);
  const std::string text = *platform::read_file(*request.log_path);
  EXPECT_EQ(text.find("outerr"), std::string::npos);
  EXPECT_EQ(text.find("errout"), std::string::npos);
}

TEST_F(EngineProcess, ALineWithoutEndComesInPieces) {
  auto request = shell("head -c 5000000 /dev/zero | tr '\\0' x");
  request.output_tail_limit = 10;
  size_t longest = 0, total = 0;
  request.observer = [&](const ProcessEvent& event) {
    if (const auto* line = std::get_if<OutputLine>(&event)) {
      longest = std::max(longest, line->line.size());
      total += line->line.size();
    }
  };
  ASSERT_TRUE(run_engine_process(request, run));
  EXPECT_EQ(total, 5'000'000u);
  EXPECT_LT(longest, 1'500'000u);
}

TEST(EngineOutput, ItsEndIsQuoted) {
  std::string text;
  for (int i = 0; i < 5000; ++i) text += i < 904 ? "一" : "二";
  const std::string tail = process_output_tail({text, "\x1b[m \n", {}});
  EXPECT_EQ(tail.size(), 4096 * 3u);
  EXPECT_TRUE(tail.starts_with("二"));
  EXPECT_EQ(process_output_tail({text, " \x1b[31mbad\x1b[m\n", {}}), "bad");
}

TEST_F(EngineProcess, FailuresHaveNames) {
  EXPECT_EQ(run_engine_process({.executable = folder}, run).error().kind(),
            Error::Kind::kEngineMissing);
  ASSERT_TRUE(platform::write_new_file(folder / "text", "no program"));
  EXPECT_EQ(run_engine_process({.executable = folder / "text"}, run).error().text(),
            "本地处理引擎无法启动：" + (folder / "text").native() + "（Permission denied）");
  const auto crash = *run_engine_process(shell("kill -SEGV $$"), run);
  EXPECT_TRUE(crash.termination.crashed());
  EXPECT_THAT(*json::compact_text(crash.termination),
              StartsWith(R"({"exitCode":null,"signal":11,)"));
  auto slow = shell("printf 'last words'; sleep 300");
  slow.time_limit = 5s;
  slow.log_path = folder / "log";
  EXPECT_THAT(run_engine_process(slow, run).error().text(),
              StartsWith("本地处理引擎没有响应：/bin/sh（5 秒内没有完成）。请"));
  EXPECT_THAT(*platform::read_file(folder / "log"),
              HasSubstr("last words\ntime limit of 5000 ms reached after "));
  EXPECT_EQ(run.active_processes, 0);
}

TEST_F(EngineProcess, ACancelEndsEverythingAndIsNoted) {
  auto request =
      shell("trap '' INT TERM HUP; (trap '' TERM; sleep 300) & echo $! > pid; sleep 300");
  request.working_directory = folder;
  request.log_path = folder / "log";
  const auto canceller = start_worker([&] {
    process_in(pid_file);
    run.cancel.cancel();
  });
  const auto result = run_engine_process(request, run);
  ASSERT_FALSE(result);
  EXPECT_TRUE(result.error().is_cancelled());
  EXPECT_TRUE(platform::ends(process_in(pid_file)));
  EXPECT_THAT(*platform::read_file(folder / "log"),
              testing::MatchesRegex("(.|\n)*cancelled after [0-9]+ ms\n\n"));
  EXPECT_EQ(run.active_processes, 0);
}

TEST_F(EngineProcess, GrandchildrenThatKeepThePipeAreNotWaitedFor) {
  const auto start = std::chrono::steady_clock::now();
  EXPECT_EQ(run_engine_process(shell("sleep 300 & echo hi"), run)->standard_output, "hi\n");
  EXPECT_EQ(
      run_engine_process(shell("setsid sleep 300 & sleep 0.1; echo hi"), run)->standard_output,
      "hi\n");
  auto flood = shell("setsid yes & sleep 0.1; echo hi >&2");
  flood.output_tail_limit = 100;
  EXPECT_EQ(run_engine_process(flood, run)->standard_error, "hi\n");
  EXPECT_LT(std::chrono::steady_clock::now() - start, 60s);
}

TEST_F(EngineProcess, WhoLeavesTheGroupIsEndedToo) {
  auto request = shell("exec perl -e 'setpgrp(0, getpgrp(getppid())); sleep 300'");
  request.time_limit = 500ms;
  EXPECT_EQ(run_engine_process(request, run).error().kind(), Error::Kind::kEngineTimeout);
}

TEST_F(EngineProcess, PausesDontCountAsItsTime) {
  auto request = shell("sleep 0.1; echo hi");
  request.time_limit = 1ms;
  platform::pause_children();
  const auto output = run_engine_process(request, run);
  platform::resume_children();
  ASSERT_TRUE(output) << output.error().text();
  EXPECT_EQ(output->standard_output, "hi\n");
  EXPECT_FALSE(run_engine_process(request, run));
}

TEST_F(EngineProcess, WhoCannotBeEndedIsNotWaitedFor) {
  // Nobody hears of the end of a process whose tracer keeps it to itself.
  pid_t engine = 0, tracer = 0;
  bool traced = false;
  auto request = shell("sleep 300");
  request.observer = [&](const ProcessEvent& event) {
    const auto* started = std::get_if<Started>(&event);
    if (!started) return;
    engine = static_cast<pid_t>(started->process_id);
    int answer[2];
    ASSERT_EQ(pipe(answer), 0);
    tracer = fork();
    if (tracer == 0) {
      const char seized = ptrace(PTRACE_SEIZE, engine, nullptr, nullptr) == 0;
      if (write(answer[1], &seized, 1) == 1) pause();
      _exit(0);
    }
    char seized = 0;
    traced = read(answer[0], &seized, 1) == 1 && seized;
    close(answer[0]);
    close(answer[1]);
    run.cancel.cancel();
  };
  const auto result = run_engine_process(request, run);
  EXPECT_TRUE(result.error().is_cancelled());
  kill(tracer, SIGKILL);
  waitpid(tracer, nullptr, 0);
  if (!traced) GTEST_SKIP() << "this system lets nobody trace a process";
  EXPECT_EQ(waitpid(engine, nullptr, 0), engine) << "it was left to itself";
}

TEST_F(EngineProcess, NothingSurvivesAKilledProgram) {
  const pid_t program = fork();
  if (program == 0) {
    auto request =
        shell("setsid sleep 300 & echo $! > far; trap '' TERM; sleep 300 & echo $! > pid; wait");
    request.working_directory = folder;
    (void)run_engine_process(request, run);
    _exit(0);
  }
  const int near = process_in(pid_file), far = process_in(folder / "far");
  EXPECT_TRUE(platform::is_running(near));
  kill(program, SIGKILL);
  waitpid(program, nullptr, 0);
  EXPECT_TRUE(platform::ends(near));
  EXPECT_TRUE(platform::ends(far)) << "although it has left the group";
}

size_t entries(const Path& folder) { return platform::list_folder(folder)->size(); }

TEST_F(EngineProcess, AThousandRunsLeakNothing) {
  (void)run_engine_process(shell("true"), run);  // what is made once for the whole program
  const size_t files = entries("/proc/self/fd"), threads = entries("/proc/self/task");
  std::atomic<int> cancelled = 0;
  ASSERT_TRUE(parallel_for(1000, {}, [&](size_t i) -> Result<> {
    RunContext own;
    std::jthread canceller;
    std::minstd_rand random(i + 1);
    if (i % 3 == 0) {
      canceller = std::jthread([&own, delay = random() % 4000] {
        std::this_thread::sleep_for(std::chrono::microseconds(delay));
        own.cancel.cancel();
      });
    }
    const auto output = run_engine_process(shell("echo out; echo err >&2"), own);
    if (output) {
      EXPECT_EQ(output->standard_output + output->standard_error, "out\nerr\n");
    } else {
      EXPECT_TRUE(output.error().is_cancelled()) << output.error().text();
      ++cancelled;
    }
    return {};
  }));
  EXPECT_GT(cancelled, 0);
  EXPECT_EQ(entries("/proc/self/fd"), files);
  // The system may still list a thread that has just been joined.
  for (int i = 0; i < 2000 && entries("/proc/self/task") > threads; ++i)
    std::this_thread::sleep_for(10ms);
  ASSERT_EQ(entries("/proc/self/task"), threads);
  // Every child has been waited for, but for the one guard of the program.
  ptrdiff_t children = 0;
  const std::vector<std::string> tasks = *platform::list_folder("/proc/self/task");
  for (const std::string& thread : tasks) {
    const auto ids = platform::read_file("/proc/self/task/" + thread + "/children");
    children += std::ranges::count(*ids, ' ');
  }
  EXPECT_LE(children, 1);
}

TEST_F(EngineProcess, SamplesResources) {
  std::vector<ProcessResources> samples;
  const CancelToken second;
  {
    ResourceSampler sampler(static_cast<uint32_t>(getpid()), [&](const ProcessResources& sample) {
      samples.push_back(sample);
      if (samples.size() == 2) second.cancel();
    });
    EXPECT_TRUE(second.wait_for(60s));
  }
  EXPECT_FALSE(samples[0].cpu_percent);
  EXPECT_TRUE(samples[1].cpu_percent);
  EXPECT_GT(samples[1].memory_bytes, 1'000'000u);
}

TEST_F(EngineProcess, ResourcesAreMeasuredOnRequestOnly) {
  auto request = shell("until [ -e measured ] || [ $((i += 1)) = $TURNS ]; do sleep 0.01; done");
  request.working_directory = folder;
  int samples = 0;
  request.observer = [&](const ProcessEvent& event) {
    if (!std::holds_alternative<ProcessResources>(event)) return;
    ++samples;
    (void)platform::write_new_file(folder / "measured", "");
  };
  request.environment = {{"TURNS", "50"}};
  ASSERT_TRUE(run_engine_process(request, run));
  EXPECT_EQ(samples, 0);
  request.environment = {{"TURNS", "6000"}};
  request.measure_resources = true;
  ASSERT_TRUE(run_engine_process(request, run));
  EXPECT_GT(samples, 0);
}

TEST(NvidiaSmi, UsageLines) {
  const auto gpus = parse_nvidia_smi_usage(
      "GPU-1, NVIDIA RTX A6000, Ada, 37, 1024, 49140\r\n\n"
      "GPU-2, B, [N/A], x, 5\n");
  ASSERT_TRUE(gpus);
  EXPECT_EQ(*json::compact_text(*gpus),
            R"([{"uuid":"GPU-1","name":"NVIDIA RTX A6000, Ada","utilizationPercent":37.0,)"
            R"("memoryUsedMib":1024,"memoryTotalMib":49140},{"uuid":"GPU-2","name":"B",)"
            R"("utilizationPercent":null,"memoryUsedMib":null,"memoryTotalMib":5}])");
  for (const char* bad : {"", "\n \n", "GPU-1, A, 1, 2", "1, A, 1, 2, 3", "GPU-1, A, 1, 2, 3\nx"})
    EXPECT_FALSE(parse_nvidia_smi_usage(bad)) << bad;
  EXPECT_FALSE(parse_nvidia_smi_usage("GPU-1, A, 101, 2, 3")->front().utilization_percent);
}

}  // namespace
}  // namespace torvane::process
