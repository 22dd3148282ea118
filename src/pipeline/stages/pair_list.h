// The file in which COLMAP is told which pictures to compare: two names in each line.
#pragma once

#include <string>
#include <string_view>

#include "platform/files.h"

namespace torvane::pipeline {

// There can be millions of pairs, so none is kept in memory.
class PairList {
 public:
  static Result<PairList> create(const Path& file);  // in place of an earlier one

  // Refuses a name with a space: COLMAP would take it for two.
  Result<> add(std::string_view first, std::string_view second);
  Result<> close();
  uint64_t size() const { return size_; }

 private:
  explicit PairList(platform::File file) : file_(std::move(file)) {}
  Result<> flush();

  platform::File file_;
  std::string waiting_;
  uint64_t size_ = 0;
};

}  // namespace torvane::pipeline
