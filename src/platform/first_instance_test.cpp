#include "platform/first_instance.h"

#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include "platform/temporary_folder.h"

namespace torvane::platform {
namespace {

TEST(FirstInstance, IsAskedByLaterOnesAndFollowedWhenItIsKilled) {
  const TemporaryFolder folder;
  int ready[2];
  ASSERT_EQ(pipe(ready), 0);
  const pid_t first = fork();
  if (first == 0) {
    const auto instance = FirstInstance::become(folder.path());
    const char news = instance && *instance ? 'y' : 'n';
    if (write(ready[1], &news, 1) == 1) pause();
    _exit(0);
  }
  char news = 0;
  ASSERT_EQ(read(ready[0], &news, 1), 1);
  ASSERT_EQ(news, 'y');
  const auto later = FirstInstance::become(folder.path());
  ASSERT_TRUE(later) << later.error().text();
  EXPECT_FALSE(*later);

  kill(first, SIGKILL);
  waitpid(first, nullptr, 0);
  const auto next = FirstInstance::become(folder.path());
  ASSERT_TRUE(next && *next);
  EXPECT_FALSE((*next)->take_requests());
  EXPECT_FALSE(*FirstInstance::become(folder.path()));
  EXPECT_TRUE((*next)->take_requests());
  EXPECT_FALSE((*next)->take_requests());
}

}  // namespace
}  // namespace torvane::platform
