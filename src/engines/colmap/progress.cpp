#include "engines/colmap/progress.h"

#include <algorithm>

#include "base/numbers.h"
#include "base/text.h"
#include "engines/colmap/log_line.h"
#include "engines/engine_message.h"

namespace torvane::engines {
namespace {

struct Count {
  uint64_t done, total;
};

// "3/12"
std::optional<Count> parse_count(std::string_view text) {
  const std::vector<std::string_view> sides = split(text, '/');
  if (sides.size() != 2) return std::nullopt;
  const auto done = parse_number<uint64_t>(trim(sides[0]));
  const auto total = parse_number<uint64_t>(sides[1]);
  if (!done || !total || *done == 0 || *done > *total) return std::nullopt;
  return Count{*done, *total};
}

// What the last brackets of the line hold, when the marker stands before them.
std::optional<std::string_view> bracketed(std::string_view line, std::string_view marker) {
  const size_t found = line.find(marker), open = line.rfind('['), close = line.rfind(']');
  if (found == std::string_view::npos || open == std::string_view::npos || open < found ||
      close == std::string_view::npos || close < open)
    return std::nullopt;
  return line.substr(open + 1, close - open - 1);
}

// The mapper adjusts what it has, and places no image.
bool is_refinement(std::string_view lower) {
  return lower.contains("retriangulation") || lower.contains("global bundle adjustment");
}

// What stands after "num_reg_frames=".
std::optional<std::string_view> registered_frames(std::string_view line) {
  auto token = text_after(line, "num_reg_frames=");
  if (!token) token = text_after(line, "num_reg_frames =");
  if (!token) return std::nullopt;
  token = trim(*token);
  token = token->substr(0, token->find(' '));
  return token->substr(0, token->find_last_not_of("),;]") + 1);
}

// A headline of the log, or a hint to whoever chooses the options.
bool is_for_engineers(std::string_view text) {
  return text.starts_with("===") || text.starts_with("Your current options");
}

process::StepProgress counted(Count count, std::string unit) {
  return {.fraction = static_cast<float>(count.done) / static_cast<float>(count.total),
          .current = count.done,
          .total = count.total,
          .unit = std::move(unit)};
}

std::optional<process::StepProgress> read_count(std::string_view text) {
  for (std::string_view marker :
       {"Processed file [", "Processed image [", "Matching image [", "Processing image [",
        "Indexing image [", "Querying for image ", "Undistorting image ["}) {
    const auto brackets = bracketed(text, marker);
    const auto count = brackets ? parse_count(*brackets) : std::nullopt;
    if (!count) continue;
    process::StepProgress progress = counted(*count, "images");
    // Soon done, and only then begins what the step is for.
    if (marker.starts_with("Indexing")) progress.fraction.reset();
    if (marker.starts_with("Undistorting"))
      progress.message = fmt::format("正在准备训练图片 {}/{}", count->done, count->total);
    return progress;
  }
  // All pairs of blocks are matched, row by row: "[2/3, 1/3]"; those of a list are "[2/3]". Each
  // block is told when it begins.
  for (std::string_view marker : {"Processing block [", "Matching block ["}) {
    const auto brackets = bracketed(text, marker);
    if (!brackets) continue;
    const std::vector<std::string_view> counts = split(*brackets, ',');
    const auto row = parse_count(counts[0]);
    const auto column = counts.size() == 1 ? Count{1, 1} : parse_count(counts[1]);
    if (!row || !column) continue;
    const uint64_t done = (row->done - 1) * column->total + column->done - 1;
    // How many blocks there are tells nobody anything.
    return process::StepProgress{.fraction = static_cast<float>(done) /
                                             static_cast<float>(row->total * column->total)};
  }
  return std::nullopt;
}

}  // namespace

std::optional<process::StepProgress> ColmapProgress::read(std::string_view line) {
  const auto logged = parse_log_line(line);
  auto progress = read_text(logged ? logged->message : trim(line));
  if (!progress || !progress->fraction) return progress;
  if (*progress->fraction < fraction_) progress->fraction.reset();
  fraction_ = progress->fraction.value_or(fraction_);
  return progress;
}

std::optional<process::StepProgress> ColmapProgress::read_text(std::string_view text) {
  if (auto registration = read_registration(text)) return registration;
  if (auto count = read_count(text)) {
    if (text.contains("Processing image [")) count->fraction = place_in_rounds(*count);
    return count;
  }
  if (text.contains("Generating sequential image pairs")) rounds_ = 1;
  if (text.contains("Generating image pairs with vocabulary tree") && rounds_ == 1) rounds_ = 2;
  if (is_notable_line(text) && !is_for_engineers(text))
    return process::StepProgress{.message = engine_message(text)};
  return std::nullopt;
}

float ColmapProgress::place_in_rounds(const process::StepProgress& count) {
  if (rounds_ != 2) return *count.fraction;
  if (count.current <= last_of_round_) second_round_ = true;
  last_of_round_ = count.current;
  constexpr float kFirstRound = 0.75F;
  return second_round_ ? kFirstRound + *count.fraction * (1 - kFirstRound)
                       : *count.fraction * kFirstRound;
}

std::optional<process::StepProgress> ColmapProgress::read_registration(std::string_view text) {
  if (text.contains("Registering initial image pair") ||
      text.contains("Initializing with image pair")) {
    registered_ = 0;
    return process::StepProgress{
        .message = engine_message(text), .total = images_, .unit = "images"};
  }

  const auto token = registered_frames(text);
  const auto number = token.and_then(parse_number<uint64_t>);
  if (token && (!number || (images_ != 0 && *number > images_))) return std::nullopt;

  const bool refines = is_refinement(lower_ascii(text));
  if (refines) {
    if (number) registered_ = std::max(registered_, *number);
    if (registered_ == 0) return std::nullopt;
  } else {
    if (!number) return std::nullopt;
    registered_ = *number;
  }
  process::StepProgress progress{
      .message = refines ? engine_message(text) : fmt::format("已注册 {} 张图像", registered_),
      .current = registered_,
      .total = images_,
      .unit = "images"};
  // After the last image the whole model is adjusted once more.
  if (!refines && images_ != 0)
    progress.fraction = static_cast<float>(registered_) / static_cast<float>(images_) * 0.9F;
  return progress;
}

}  // namespace torvane::engines
