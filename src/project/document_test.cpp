#include "project/document.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sched.h>
#include <sys/mman.h>
#include <sys/mount.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <fstream>
#include <random>

#include "platform/temporary_folder.h"

namespace torvane::project {
namespace {

using testing::ElementsAre;

class Document : public testing::Test {
 protected:
  platform::TemporaryFolder temporary;
  const Path folder = temporary.path(), target = folder / "state.json";
};

// What the function returns, from a process of its own that may have given up rights.
std::string in_child(const std::function<std::string()>& work) {
  int ends[2];
  if (::pipe(ends) != 0) return "no pipe";
  const pid_t child = ::fork();
  if (child == 0) {
    const std::string text = work();
    _exit(::write(ends[1], text.data(), text.size()) == static_cast<ssize_t>(text.size()) ? 0 : 1);
  }
  ::close(ends[1]);
  std::string text(4096, '\0');
  text.resize(std::max<ssize_t>(::read(ends[0], text.data(), text.size()), 0));
  ::close(ends[0]);
  ::waitpid(child, nullptr, 0);
  return text;
}

std::string outcome(const Result<>& result) { return result ? "written" : result.error().text(); }

TEST_F(Document, IsReplacedAsAWhole) {
  ASSERT_TRUE(save_json_document(target, std::string("first")));
  std::filesystem::create_symlink(target, folder / "link");
  ASSERT_TRUE(save_json_document(folder / "link", std::string("second")));
  EXPECT_EQ(*json::read_file<std::string>(target), "first") << "links are not followed";
  EXPECT_EQ(*json::read_file<std::string>(folder / "link"), "second");
  EXPECT_FALSE(save_json_document(target, Path("\xff")));
  EXPECT_EQ(*json::read_file<std::string>(target), "first");
  ASSERT_TRUE(write_project_json_atomically(folder / "\xff", "x"));
  const std::string longest(255, 'a');
  ASSERT_TRUE(write_project_json_atomically(folder / longest, "x"));
  EXPECT_THAT(*platform::list_folder(folder), ElementsAre(longest, "link", "state.json", "\xff"));
}

// A document that tells which one it is, so that any missing or mixed part shows.
std::string version(uint32_t number) {
  return fmt::format("{:010}", number) + std::string(number * 7919 % 100'000, 'a' + number % 26);
}

TEST_F(Document, IsWholeWheneverItsWriterIsKilled) {
  // How many writes the writer has begun, in memory that both processes see.
  auto* begun = static_cast<std::atomic<uint32_t>*>(::mmap(nullptr, sizeof(std::atomic<uint32_t>),
                                                           PROT_READ | PROT_WRITE,
                                                           MAP_SHARED | MAP_ANONYMOUS, -1, 0));
  std::minstd_rand random(1);
  size_t interrupted = 0;
  for (uint32_t round = 0; round < 250; ++round) {
    *begun = 0;
    const pid_t writer = ::fork();
    while (writer == 0)
      if (!write_project_json_atomically(target, version(round * 1000 + ++*begun))) _exit(1);
    while (*begun < 2 && ::waitpid(writer, nullptr, WNOHANG) == 0) std::this_thread::yield();
    std::this_thread::sleep_for(std::chrono::microseconds(random() % 4000));
    ::kill(writer, SIGKILL);
    int status = 0;
    ::waitpid(writer, &status, 0);
    ASSERT_TRUE(WIFSIGNALED(status)) << "a write failed";

    const std::string text = *platform::read_file(target);
    const auto number = static_cast<uint32_t>(std::stoul(text.substr(0, 10)));
    ASSERT_TRUE(text == version(number)) << text.size() << " bytes of version " << number;
    ASSERT_GE(number, round * 1000 + *begun - 1) << "a finished write was lost";
    const std::vector<std::string> names = *platform::list_folder(folder);
    for (const std::string& name : names) {
      if (name == "state.json") continue;
      ++interrupted;  // the writer died between creating and renaming
      ASSERT_TRUE(platform::remove_file(folder / name));
    }
  }
  EXPECT_GT(interrupted, 10u) << "the kills missed the moments that matter";
  ::munmap(begun, sizeof *begun);
}

TEST_F(Document, StaysWhenTheWriteFails) {
  ASSERT_TRUE(write_project_json_atomically(target, "old"));
  const std::string large(1 << 20, 'x');

  EXPECT_EQ(in_child([&] {
              const rlimit limit = {65536, 65536};
              ::setrlimit(RLIMIT_FSIZE, &limit);
              std::signal(SIGXFSZ, SIG_IGN);
              return outcome(write_project_json_atomically(target, large));
            }),
            "文件读写失败：File too large\nio_substep=write_state_temp");

  EXPECT_EQ(in_child([&] {
              // Permissions don't bind root, so it becomes nobody first.
              ::chmod(folder.c_str(), 0555);
              if (::getuid() == 0 && ::setuid(65534) != 0) return std::string("no rights");
              return outcome(write_project_json_atomically(target, "new"));
            }),
            "文件读写失败：Permission denied\nio_substep=create_state_temp");
  ::chmod(folder.c_str(), 0755);

  std::filesystem::create_directories(folder / "folder/x");
  EXPECT_EQ(outcome(write_project_json_atomically(folder / "folder", "new")),
            "文件读写失败：Is a directory\nio_substep=replace_with_backup");

  EXPECT_EQ(*platform::read_file(target), "old");
  EXPECT_THAT(*platform::list_folder(folder), ElementsAre("folder", "state.json"));
}

// Gives this process mounts of its own. Who is not root becomes it in a world of his own first.
bool may_mount() {
  const auto user = ::getuid(), group = ::getgid();
  if (user == 0) return ::unshare(CLONE_NEWNS) == 0;
  const auto write = [](const char* file, const std::string& text) {
    std::ofstream(std::string("/proc/self/") + file) << text;
  };
  if (::unshare(CLONE_NEWUSER | CLONE_NEWNS) != 0) return false;
  write("setgroups", "deny");
  write("uid_map", fmt::format("0 {} 1", user));
  write("gid_map", fmt::format("0 {} 1", group));
  return true;
}

TEST_F(Document, StaysWhenTheDiskIsFull) {
  const std::string result = in_child([&] {
    // A small file system that only this process sees.
    if (!may_mount() || ::mount(nullptr, "/", nullptr, MS_REC | MS_PRIVATE, nullptr) != 0 ||
        ::mount("tmpfs", folder.c_str(), "tmpfs", 0, "size=64k") != 0)
      return std::string("no mount");
    if (!write_project_json_atomically(target, "old")) return std::string("not even the first");
    std::string text = outcome(write_project_json_atomically(target, std::string(1 << 20, 'x')));
    return fmt::format("{}\n{}, {} file", text, *platform::read_file(target),
                       platform::list_folder(folder)->size());
  });
  if (result == "no mount") GTEST_SKIP() << "this machine allows no mounts";
  EXPECT_EQ(result,
            "文件读写失败：No space left on device\nio_substep=write_state_temp\nold, 1 file");
}

TEST_F(Document, PublishingMovesAFinishedFile) {
  ASSERT_TRUE(platform::write_new_file(folder / "new", "model"));
  ASSERT_TRUE(platform::write_new_file(target, "old"));
  EXPECT_FALSE(run_atomic_publication(folder / "new", folder / "missing/final.ply"));
  EXPECT_EQ(*platform::read_file(folder / "new"), "model") << "still there after a failure";
  ASSERT_TRUE(run_atomic_publication(folder / "new", target));
  EXPECT_EQ(*platform::read_file(target), "model");
  EXPECT_FALSE(platform::path_exists(folder / "new"));
}

}  // namespace
}  // namespace torvane::project
