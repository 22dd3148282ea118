// What an agent asks for when it reads a task's logs.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "json/type.h"

namespace torvane::tasks {

struct LogRequest {
  Uuid task_id;
  std::optional<Uuid> run_id;
  std::optional<std::vector<std::string>> sources;
  std::optional<std::string> cursor;  // from an earlier answer
  std::optional<uint64_t> tail_lines;
  std::optional<uint64_t> max_bytes;

  bool operator==(const LogRequest&) const = default;
  static const json::Type& json();
};

}  // namespace torvane::tasks
