// For tests of servers: threads of ended connections may still be leaving when a test has ended. A
// process that ends before them looks as if it leaked what they hold.
#pragma once

#include <gtest/gtest.h>

#include <thread>

#include "platform/files.h"

namespace torvane::net {

class ServerThreads : public testing::Environment {
 public:
  void TearDown() override {
    using namespace std::chrono_literals;
    for (int tries = 0; tries < 1000 && count() > before_; ++tries)
      std::this_thread::sleep_for(10ms);
  }
  void SetUp() override { before_ = count(); }

 private:
  static size_t count() {
    return platform::list_folder("/proc/self/task").value_or(std::vector<std::string>()).size();
  }
  size_t before_ = 0;
};

inline testing::Environment* const kServerThreads =
    testing::AddGlobalTestEnvironment(new ServerThreads);

}  // namespace torvane::net
