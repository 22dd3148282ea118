#include "frame_statistics.h"

#include <fmt/format.h>
#include <sys/mman.h>
#include <unistd.h>

#include <algorithm>
#include <charconv>
#include <fstream>
#include <iostream>
#include <iterator>
#include <optional>

#include "base/text.h"

namespace ffmpeg {
namespace {

using front::Arguments;

constexpr std::string_view kFileOption = "-stats_enc_pre", kFormatOption = "-stats_enc_pre_fmt";

[[noreturn]] void refuse(std::string_view reason) {
  std::cerr << "engine kit: " << reason << '\n';
  _exit(1);
}

std::string contents(const std::string& path) {
  std::ifstream file(path, std::ios::binary);
  if (!file) refuse(fmt::format("cannot read {}", path));
  return {std::istreambuf_iterator<char>(file), {}};
}

// A file without a name that the child can open too. Nothing is left of it when we end.
class Scratch {
 public:
  Scratch() : path_(fmt::format("/proc/self/fd/{}", memfd_create("frames", 0))) {}
  const std::string& path() const { return path_; }

 private:
  std::string path_;
};

// Filters that note each frame's number and time stamp; the first is needed for the second to
// write.
std::string mark() { return "metadata=mode=add:key=kit:value=1"; }
std::string note(const Scratch& file) {
  return fmt::format("metadata=mode=print:file={}", file.path());
}

// The time stamps that a note holds, in order: "frame:12   pts:6144    pts_time:0.4".
std::vector<std::string> noted_times(const Scratch& file) {
  std::vector<std::string> times;
  const std::string text = contents(file.path());
  for (const std::string_view line : torvane::lines(text)) {
    const size_t start = line.find(" pts:");
    if (!line.starts_with("frame:") || start == line.npos) continue;
    const std::string_view rest = line.substr(start + 5);
    times.emplace_back(rest.substr(0, rest.find(' ')));
  }
  return times;
}

struct Output {
  std::string file, format = "{fidx} {sidx} {n} {t}";
  size_t map = 0;  // position of the "-map" value; 0: no filter graph of several outputs
  Scratch after;
};

// The outputs with statistics. Their options are taken out of the arguments.
std::vector<Output> take_outputs(Arguments& arguments) {
  std::vector<Output> outputs;
  size_t map = 0;
  for (size_t i = 0; i + 1 < arguments.size();) {
    if (arguments[i] == kFileOption) {
      outputs.emplace_back().file = arguments[i + 1];
      outputs.back().map = map;
    } else if (arguments[i] == kFormatOption && !outputs.empty()) {
      outputs.back().format = arguments[i + 1];
    } else {
      if (arguments[i] == "-map") map = i + 1;
      ++i;
      continue;
    }
    arguments.erase(arguments.begin() + i, arguments.begin() + i + 2);
  }
  return outputs;
}

std::string* value_after(Arguments& arguments, std::string_view option) {
  const auto found = std::ranges::find(arguments, option);
  return found == arguments.end() || found + 1 == arguments.end() ? nullptr : &found[1];
}

void note_frames(Arguments& arguments, const std::vector<Output>& outputs, const Scratch& before) {
  std::string script;
  std::string* path = value_after(arguments, "-filter_script:v");
  if (path) {
    script = fmt::format("{},{},{},{}", mark(), note(before), contents(*path),
                         note(outputs.front().after));
  } else if ((path = value_after(arguments, "-filter_complex_script"))) {
    constexpr std::string_view kInput = "[0:v]";
    script = contents(*path);
    const size_t input = script.find(kInput);
    if (input == script.npos) refuse("the filter script does not begin at [0:v]");
    script.insert(input + kInput.size(), fmt::format("{},{},", mark(), note(before)));
    for (const Output& output : outputs) {
      if (output.map == 0) refuse("frame statistics of an output without -map");
      std::string& label = arguments[output.map];
      const std::string noted = fmt::format("[noted{}]", output.map);
      script += fmt::format(";{}{}{}", label, note(output.after), noted);
      label = noted;
    }
  } else {
    refuse("frame statistics are kept only for outputs with a filter script");
  }
  const Scratch changed;
  std::ofstream(changed.path(), std::ios::binary) << script;
  *path = changed.path();
}

std::string time_base(const std::string& input) {
  std::string found;
  front::run("/usr/bin/ffprobe",
             {"-v", "error", "-select_streams", "v:0", "-show_entries", "stream=time_base", "-of",
              "default=noprint_wrappers=1:nokey=1", "-i", input},
             [&](std::string_view line) {
               if (found.empty()) found = line;
             });
  return found;
}

std::string replaced(std::string text, std::string_view what, std::string_view with) {
  for (size_t at = 0; (at = text.find(what, at)) != text.npos; at += with.size())
    text.replace(at, what.size(), with);
  return text;
}

bool write_statistics(const Output& output, const std::vector<std::string>& input_times,
                      const std::string& time_base) {
  std::ofstream file(output.file, std::ios::binary);
  size_t input = 0, number = 0;
  for (const std::string& time : noted_times(output.after)) {
    while (input < input_times.size() && input_times[input] != time) ++input;
    if (input == input_times.size()) return false;
    std::string line = replaced(output.format, "{ni}", std::to_string(input++));
    line = replaced(line, "{n}", std::to_string(number++));
    line = replaced(line, "{ptsi}", time == "NOPTS" ? "9223372036854775807" : time);
    file << replaced(line, "{tbi}", time_base) << '\n';
  }
  file.close();
  return !file.fail();
}

}  // namespace

bool wants_frame_statistics(const Arguments& arguments) {
  return std::ranges::find(arguments, kFileOption) != arguments.end();
}

int run_with_frame_statistics(Arguments arguments) {
  const std::vector<Output> outputs = take_outputs(arguments);
  const std::string* input = value_after(arguments, "-i");
  if (outputs.empty() || !input) refuse("frame statistics need an input and a file");
  const std::string base = time_base(*input);
  const Scratch before;
  note_frames(arguments, outputs, before);

  const int status = front::run("/usr/bin/ffmpeg", arguments);
  const std::vector<std::string> input_times = noted_times(before);
  for (const Output& output : outputs)
    if (!write_statistics(output, input_times, base) && status == 0)
      refuse(fmt::format("cannot write the frame statistics {}", output.file));
  return status;
}

}  // namespace ffmpeg
