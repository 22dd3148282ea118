// A log file that belongs to a run, with the part of the file that is the run's own.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "json/type.h"

namespace torvane::activity {

struct RegisteredLog {
  std::string source;   // the log's key among the run's logs
  Path path;            // canonical
  Path root;            // the canonical folder that holds it
  std::string file_id;  // tells whether the path still leads to the same file
  uint64_t start = 0;
  std::optional<uint64_t> end;     // absent while the log is being written
  bool activity = false;           // the run's journal of events
  bool activity_complete = false;  // no event is missing in the journal

  bool operator==(const RegisteredLog&) const = default;
  static const json::Type& json();
};

}  // namespace torvane::activity
