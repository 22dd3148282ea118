// How far COLMAP is, read from the lines that it writes.
#pragma once

#include <optional>
#include <string_view>

#include "process/run_context.h"

namespace torvane::engines {

// One for each step. Some count several times, or run the program again; the fraction only rises.
class ColmapProgress {
 public:
  // `images`: how many the mapper was given, 0 when unknown. It tells only how many it has placed.
  explicit ColmapProgress(uint64_t images = 0) : images_(images) {}

  // What the line tells, if anything.
  std::optional<process::StepProgress> read(std::string_view line);

 private:
  std::optional<process::StepProgress> read_text(std::string_view text);
  std::optional<process::StepProgress> read_registration(std::string_view text);
  float place_in_rounds(const process::StepProgress& count);

  const uint64_t images_;
  uint64_t registered_ = 0;  // in the model that the mapper works on; it may begin another
  float fraction_ = 0;
  // Sequential matching with loop detection goes through the images twice.
  int rounds_ = 0;
  bool second_round_ = false;
  uint64_t last_of_round_ = 0;
};

}  // namespace torvane::engines
