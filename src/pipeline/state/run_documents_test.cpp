#include "pipeline/state/run_documents.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace torvane::pipeline {
namespace {

TEST(TerminalFailure, KeepsTheRunsOwnError) {
  const Error primary = Error::message("no features");
  EXPECT_EQ(attach_terminal_failure(primary, TerminalStep::kWriteState, Error::io(ENOSPC)).text(),
            "外部进程执行失败：no features\n"
            "Terminal record persistence failed\n"
            "terminal_save_operation=write_terminal_state\n"
            "path_role=project_state\n"
            "secondary_error_kind=StorageFull\n"
            "secondary_os_error=28");
  EXPECT_THAT(
      attach_terminal_failure(primary, TerminalStep::kWriteMetadata, Error::unparsable("x", 2, 3))
          .context(),
      testing::EndsWith("path_role=project_metadata\nsecondary_error_kind=InvalidData\n"
                        "secondary_os_error=none\njson_line=2\njson_column=3"));
}

}  // namespace
}  // namespace torvane::pipeline
