#include <fcntl.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <linux/filter.h>
#include <linux/seccomp.h>
#include <netinet/in.h>
#include <sys/prctl.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <fstream>
#include <future>

#include "base/sha256.h"
#include "platform/file_digest.h"
#include "platform/file_lock.h"
#include "platform/files.h"
#include "platform/network.h"
#include "platform/never_anew.h"
#include "platform/processors.h"
#include "platform/random.h"
#include "platform/temporary_folder.h"
#include "platform/test_disk.h"
#include "platform/trash.h"
#include "platform/user_folders.h"

namespace torvane::platform {
namespace {

class Files : public testing::Test {
 protected:
  Path write(const std::string& name, std::string_view bytes = "x") {
    EXPECT_TRUE(write_new_file(folder / name, bytes));
    return folder / name;
  }
  TemporaryFolder temporary;
  const Path folder = temporary.path();
};

TEST_F(Files, NothingIsReplacedUnlessAsked) {
  const Path a = write("a", "first"), b = write("b", "second");
  EXPECT_EQ(write_new_file(a, "x").error().io_kind(), IoKind::kAlreadyExists);
  EXPECT_EQ(move_new(a, b).error().io_kind(), IoKind::kAlreadyExists);
  EXPECT_EQ(copy_new(a, b).error().io_kind(), IoKind::kAlreadyExists);
  EXPECT_EQ(link_or_copy_new(a, b).error().io_kind(), IoKind::kAlreadyExists);
  EXPECT_EQ(*read_file(b), "second");
  ASSERT_TRUE(move_replacing(a, b));
  EXPECT_EQ(*read_file(b), "first");
  EXPECT_FALSE(path_exists(a));
  ASSERT_TRUE(move_new(b, a));
  EXPECT_EQ(*read_file(a), "first");
}

TEST_F(Files, WhatIsInstalledIsOnTheDiskBeforeItHasItsName) {
  const Path old = write("old", "first");
  ASSERT_TRUE(install(write("new", "second"), old));
  EXPECT_EQ(*read_file(old), "second");
  EXPECT_EQ(TestDisk::name_when_synced(old), "new");

  ASSERT_TRUE(create_folders(folder / "made/inner"));
  write("made/inner/file");
  EXPECT_EQ(install_new(folder / "made", old).error().io_kind(), IoKind::kAlreadyExists);
  ASSERT_TRUE(install_new(folder / "made", folder / "project"));
  EXPECT_THAT(TestDisk::unsafe_files(folder), testing::IsEmpty());
  write("project/later");
  EXPECT_THAT(TestDisk::unsafe_files(folder), testing::ElementsAre("project/later"));
}

// Makes these system calls fail in this process, as simple file systems do.
void refuse(const std::map<uint32_t, uint32_t>& errors_by_call) {
  std::vector<sock_filter> filter = {
      BPF_STMT(BPF_LD | BPF_W | BPF_ABS, offsetof(seccomp_data, nr))};
  for (const auto& [call, error] : errors_by_call) {
    filter.push_back(BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, call, 0, 1));
    filter.push_back(BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_ERRNO | error));
  }
  filter.push_back(BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_ALLOW));
  const sock_fprog program = {static_cast<unsigned short>(filter.size()), filter.data()};
  prctl(PR_SET_NO_NEW_PRIVS, 1, 0, 0, 0);
  ASSERT_EQ(prctl(PR_SET_SECCOMP, SECCOMP_MODE_FILTER, &program), 0);
}

TEST_F(Files, MoveOnSimpleFileSystemsToo) {
  const Path a = write("a", "first"), b = write("b", "second"), c = folder / "c";
  const Path filled = folder / "filled", moved = folder / "moved";
  ASSERT_TRUE(create_new_folder(filled));
  write("filled/file");
  std::map<uint32_t, uint32_t> missing = {{SYS_renameat2, EINVAL}, {SYS_linkat, EPERM}};
#ifdef SYS_link  // some processors have only the other one
  missing[SYS_link] = EPERM;
#endif
  const pid_t child = fork();
  if (child == 0) {
    refuse(missing);
    const auto refused = move_new(a, b);
    const bool kept = !refused && refused.error().io_kind() == IoKind::kAlreadyExists;
    const bool all_moved = move_new(a, c) && move_new(filled, moved);
    _exit(kept && all_moved && !move_new(moved, folder) ? 0 : 1);
  }
  int status = 0;
  waitpid(child, &status, 0);
  ASSERT_EQ(status, 0);
  EXPECT_FALSE(path_exists(a));
  EXPECT_EQ(*read_file(b), "second");
  EXPECT_EQ(*read_file(c), "first");
  EXPECT_FALSE(path_exists(filled));
  EXPECT_TRUE(is_file(moved / "file"));
}

TEST_F(Files, SecondNamesAndCopies) {
  const Path a = write("a", std::string(3 << 20, 'a'));
  ASSERT_TRUE(link_or_copy_new(a, folder / "b"));
  EXPECT_TRUE(file_status(folder / "b")->same_file(*file_status(a)));
  ASSERT_TRUE(copy_new(a, folder / "c"));
  EXPECT_FALSE(file_status(folder / "c")->same_file(*file_status(a)));
  EXPECT_EQ(*read_file(folder / "c"), *read_file(a));
  std::filesystem::create_symlink(a, folder / "link");
  ASSERT_TRUE(link_or_copy_new(folder / "link", folder / "d"));
  EXPECT_TRUE(link_status(folder / "d")->is_regular());
  EXPECT_FALSE(copy_new(folder, folder / "e"));
  EXPECT_FALSE(path_exists(folder / "e"));
}

TEST_F(Files, AreReadOnceForTheirDigestWhateverNamesTheyHave) {
  const Path file = write("a", "a photo"), other_name = folder / "b";
  ASSERT_TRUE(link_or_copy_new(file, other_name));
  const FileDigests digests;
  size_t read = 0;
  const auto digest = [&](const Path& path) {
    return digests.of(path, {}, [&](size_t bytes) { read += bytes; }).value();
  };
  EXPECT_EQ(digest(file), sha256_text("a photo"));
  const CancelToken cancelled;
  cancelled.cancel();
  EXPECT_EQ(digests.of(other_name, cancelled), sha256_text("a photo"));
  EXPECT_EQ(read, 7u);

  ASSERT_TRUE(remove_file(file));
  write("a", "another");
  EXPECT_TRUE(digests.of(file, cancelled).error().is_cancelled());
  EXPECT_EQ(digest(file), sha256_text("another"));
  std::ofstream(file, std::ios::app) << "!";
  EXPECT_EQ(digest(file), sha256_text("another!"));
  EXPECT_EQ(digest(other_name), sha256_text("a photo"));
  EXPECT_EQ(read, 7u + 7u + 8u);
}

TEST_F(Files, ReadingHasLimits) {
  const Path a = write("a", "12345");
  EXPECT_EQ(*read_file(a, 5), "12345");
  EXPECT_EQ(read_file(a, 4).error().io_kind(), IoKind::kInvalidData);
  EXPECT_EQ(read_file(folder / "b").error().io_kind(), IoKind::kNotFound);
  EXPECT_FALSE(read_file("/proc/self/status")->empty()) << "a file that reports size 0";
  ASSERT_EQ(mkfifo((folder / "pipe").c_str(), 0600), 0);
  EXPECT_EQ(*read_file(folder / "pipe"), "") << "nobody writes, and nobody waits";
  std::filesystem::create_symlink("/dev/zero", folder / "zeros");
  EXPECT_EQ(read_file(folder / "zeros").error().io_kind(), IoKind::kInvalidData);
}

TEST_F(Files, WhatIsMadeMeanwhileCanBeRead) {
  const auto ignored = std::signal(SIGPIPE, SIG_IGN);  // as the programs do
  const std::string bytes(3'000'000, 'x');
  const auto read = [&](size_t most) {
    const auto all_written = std::make_shared<std::promise<bool>>();
    const auto pipe = read_from([=, &bytes](const File& to) {
                        all_written->set_value(to.write(bytes).has_value());
                      }).value();
    std::string found(most, '\0');
    size_t size = 0;
    for (ssize_t got = 1; got > 0 && size < most; size += got)
      got = ::read(pipe.number(), &found[size], most - size);
    return std::pair(found.substr(0, size) == bytes.substr(0, most), all_written->get_future());
  };
  auto [is_whole, all_written] = read(bytes.size() + 1);
  EXPECT_TRUE(is_whole && all_written.get());
  auto [is_begun, rest_written] = read(10);
  EXPECT_TRUE(is_begun);
  EXPECT_FALSE(rest_written.get()) << "whoever goes early leaves nobody waiting";
  std::signal(SIGPIPE, ignored);
}

TEST_F(Files, NobodyElseLooksIntoTemporaryOnes) {
  using std::filesystem::perms;
  EXPECT_EQ(std::filesystem::status(folder).permissions(), perms::owner_all);
}

TEST_F(Files, DatesMayLieBeyondWhatNanosecondsReach) {
  const Path a = write("a");
  const timespec times[] = {{.tv_sec = 13'569'465'600}, {.tv_sec = 13'569'465'600}};  // in 2400
  ASSERT_EQ(utimensat(AT_FDCWD, a.c_str(), times, 0), 0);
  EXPECT_GT(file_status(a)->modified, now());
}

TEST_F(Files, RemovingATreeLeavesWhatItsLinksLeadTo) {
  const Path kept = write("kept");
  ASSERT_TRUE(create_folders(folder / "tree/a/b"));
  std::filesystem::create_directory_symlink(folder, folder / "tree/a/link");
  ASSERT_TRUE(remove_tree(folder / "tree"));
  EXPECT_TRUE(path_exists(kept));
  EXPECT_FALSE(path_exists(folder / "tree"));
  EXPECT_EQ(create_folders(kept / "x").error().io_kind(), IoKind::kAlreadyExists);
}

TEST_F(Files, FolderThatWasMovedAwayDoesNotBeginAnew) {
  const Path project = folder / "drive/project";
  {
    const NeverAnew whole_run(project);
    EXPECT_FALSE(create_folders(project / "work/frames"));
    EXPECT_FALSE(path_exists(folder / "drive"));
    EXPECT_TRUE(create_folders(folder / "drive/another"));
  }
  EXPECT_TRUE(create_folders(project / "work/frames"));
}

TEST_F(Files, OnlyWhatNobodyWorksOnIsAbandoned) {
  for (const char* name : {"old", "busy"})
    ASSERT_TRUE(create_folders(folder / ("." + std::string(name)) / "inner"));
  const auto age = [&](const Path& path) {
    std::filesystem::last_write_time(
        path, std::filesystem::file_time_type::clock::now() - std::chrono::hours(2));
  };
  age(folder / ".old/inner");
  age(folder / ".old");
  age(folder / ".busy");
  age(write("kept"));
  remove_abandoned(folder, ".");
  EXPECT_EQ(*list_folder(folder), (std::vector<std::string>{".busy", "kept"}));
}

TEST_F(Files, LocksHoldAcrossProcessesAndEndWithThem) {
  const Path path = write("lock", "content");
  int ready[2];
  ASSERT_EQ(pipe(ready), 0);
  const pid_t child = fork();
  if (child == 0) {
    auto lock = FileLock::take(path, LockWait::kNo);
    if (lock && ::write(ready[1], "x", 1) == 1) pause();
    _exit(1);
  }
  char byte;
  ASSERT_EQ(::read(ready[0], &byte, 1), 1);
  const auto refused = FileLock::take(path, LockWait::kNo);
  ASSERT_FALSE(refused);
  EXPECT_EQ(refused.error().detail(), "lock acquisition failed because the operation would block");
  kill(child, SIGKILL);
  waitpid(child, nullptr, 0);
  EXPECT_TRUE(FileLock::take(path, LockWait::kYes));
  EXPECT_EQ(*read_file(path), "content");
}

// A program that is being started has all that was open, until it begins.
TEST_F(Files, LocksAreGivenBackForThoseWhoInheritThem) {
  auto lock = std::make_optional(FileLock::take(folder / "lock", LockWait::kNo).value());
  const pid_t child = fork();
  if (child == 0) {
    while (true) pause();
  }
  lock.reset();
  EXPECT_TRUE(FileLock::take(folder / "lock", LockWait::kNo));
  kill(child, SIGKILL);
  waitpid(child, nullptr, 0);
}

TEST_F(Files, DocumentsFolderFollowsTheDesktop) {
  setenv("HOME", folder.c_str(), 1);
  setenv("XDG_CONFIG_HOME", folder.c_str(), 1);
  const Path config = folder / "user-dirs.dirs", usual = folder / "Documents";
  const auto with = [&](std::string_view text) {
    EXPECT_TRUE(remove_file(config));
    EXPECT_TRUE(write_new_file(config, text));
    return *documents_folder();
  };
  EXPECT_EQ(*documents_folder(), usual);
  EXPECT_EQ(with("XDG_DOCUMENTS_DIR=\"$HOME/Doku mente/\"\n"), folder / "Doku mente");
  EXPECT_EQ(with("# x\nXDG_DOCUMENTS_DIR=\"/a\"\nXDG_DOCUMENTS_DIR=\"/b\\\"c\"\n"), "/b\"c");
  EXPECT_EQ(with("XDG_DOCUMENTS_DIR=\"$HOME//Docs\"\n"), folder / "Docs");
  EXPECT_EQ(with("XDG_DOCUMENTS_DIR=\"$HOME/\"\n"), usual);
  EXPECT_EQ(with("XDG_DOCUMENTS_DIR=\"relative\"\nXDG_DOCUMENTS_DIR=/x\n"), usual);
  EXPECT_EQ(with("XDG_DOCUMENTS_DIR=\"$HOME/a/../Docs\"\n"), folder / "Docs");
  setenv("HOME", (folder / "b/..").c_str(), 1);
  EXPECT_EQ(*home_folder(), folder);
}

TEST_F(Files, FileManagersKnowFromWhereTheTrashCame) {
  setenv("XDG_DATA_HOME", folder.c_str(), 1);
  ASSERT_TRUE(move_to_trash(write("50% café")));
  EXPECT_TRUE(is_file(folder / "Trash/files/50% café"));
  EXPECT_THAT(*read_file(folder / "Trash/info/50% café.trashinfo"),
              testing::HasSubstr("\nPath=" + folder.native() + "/50%25%20caf%C3%A9\n"));
  EXPECT_THAT(TestDisk::unsafe_files(folder / "Trash/info"), testing::IsEmpty());
}

TEST_F(Files, AbsolutePathsHaveNoWayUp) {
  ASSERT_TRUE(create_folders(folder / "real/inner"));
  std::filesystem::create_symlink(folder / "real/inner", folder / "link");
  EXPECT_EQ(*absolute_path(folder / "link/./new"), folder / "link/new");
  EXPECT_EQ(*absolute_path(folder / "new/../other"), folder / "other");
  EXPECT_EQ(*absolute_path(folder / "link/../new"), folder / "real/new");
}

TEST(Random, IdsAreVersionFour) {
  const std::string a = random_uuid().text(), b = random_uuid().text();
  EXPECT_NE(a, b);
  EXPECT_EQ(a[14], '4');
  EXPECT_THAT("89ab", testing::HasSubstr(a.substr(19, 1)));
}

TEST(Processors, OnesOwnLoadIsKnown) {
  const auto becomes = [](uint64_t running) {  // threads need a moment to begin and to end
    for (int i = 0; i < 2000 && own_running_threads() != running; ++i)
      std::this_thread::sleep_for(std::chrono::milliseconds(10));
    return own_running_threads() == running;
  };
  ASSERT_TRUE(becomes(1));
  std::atomic<bool> ends = false;
  std::vector<std::jthread> threads;
  for (int i = 0; i < 3; ++i)
    threads.emplace_back([&] {
      while (!ends) continue;
    });
  const pid_t child = ::fork();
  while (child == 0 && !ends) continue;  // until it is killed
  EXPECT_TRUE(becomes(5));
  ends = true;
  ::kill(child, SIGKILL);
  EXPECT_EQ(::waitpid(child, nullptr, 0), child);
  threads.clear();
  EXPECT_TRUE(becomes(1));
}

TEST(Network, ClosedConnectionsAreNobodys) {
  sockaddr_in own{.sin_family = AF_INET, .sin_addr = {htonl(INADDR_LOOPBACK)}}, peer{};
  auto* const address = reinterpret_cast<sockaddr*>(&own);
  socklen_t size = sizeof own;
  const int server = ::socket(AF_INET, SOCK_STREAM, 0), client = ::socket(AF_INET, SOCK_STREAM, 0);
  ASSERT_EQ(::bind(server, address, size), 0);
  ASSERT_EQ(::listen(server, 1), 0);
  ASSERT_EQ(::getsockname(server, address, &size), 0);
  ASSERT_EQ(::connect(client, address, size), 0);
  ASSERT_EQ(::getsockname(client, reinterpret_cast<sockaddr*>(&peer), &size), 0);
  const auto is_own = [&] {
    return is_own_connection("127.0.0.1", ntohs(peer.sin_port), ntohs(own.sin_port));
  };
  EXPECT_TRUE(is_own());
  ::close(client);
  EXPECT_FALSE(is_own()) << "the system lists it as root's, whoever it was";
  ::close(server);
}

}  // namespace
}  // namespace torvane::platform
