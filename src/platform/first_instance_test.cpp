#include "platform/first_instance.h"

#include <gtest/gtest.h>
#include <poll.h>
#include <sys/wait.h>
#include <unistd.h>

#include <functional>

#include "platform/temporary_folder.h"

namespace torvane::platform {
namespace {

// A program that is the first one and, once a later one has asked, does this.
class FirstProgram {
 public:
  FirstProgram(const Path& folder, const std::function<void(const FirstInstance&)>& when_asked) {
    int ready[2];
    EXPECT_EQ(pipe(ready), 0);
    id_ = fork();
    if (id_ == 0) {
      const auto instance = FirstInstance::become(folder);
      const char news = instance && *instance ? 'y' : 'n';
      pollfd question = {.fd = (*instance)->descriptor(), .events = POLLIN};
      if (write(ready[1], &news, 1) == 1 && poll(&question, 1, -1) == 1) when_asked(**instance);
      _exit(0);
    }
    char news = 0;
    EXPECT_EQ(read(ready[0], &news, 1), 1);
    EXPECT_EQ(news, 'y');
  }
  ~FirstProgram() {
    kill(id_, SIGKILL);
    waitpid(id_, nullptr, 0);
  }

 private:
  pid_t id_;
};

TEST(FirstInstance, IsAskedByLaterOnesAndFollowedWhenItIsKilled) {
  const TemporaryFolder folder;
  {
    const FirstProgram first(folder.path(), [](const FirstInstance& instance) {
      if (instance.take_requests()) pause();
    });
    const auto later = FirstInstance::become(folder.path());
    ASSERT_TRUE(later) << later.error().text();
    EXPECT_FALSE(*later);
  }
  const auto next = FirstInstance::become(folder.path());
  ASSERT_TRUE(next && *next);
  EXPECT_FALSE((*next)->take_requests());
}

// It still listens, but nobody will ever answer.
TEST(FirstInstance, IsFollowedWhileItDies) {
  const TemporaryFolder folder;
  const FirstProgram first(folder.path(), [](const FirstInstance&) {});
  const auto next = FirstInstance::become(folder.path());
  ASSERT_TRUE(next) << next.error().text();
  EXPECT_TRUE(*next);
}

}  // namespace
}  // namespace torvane::platform
