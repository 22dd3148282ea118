#include "frame_statistics.h"

#include <fmt/format.h>
#include <sys/mman.h>
#include <unistd.h>

#include <algorithm>
#include <fstream>
#include <iostream>
#include <iterator>
#include <optional>

#include "base/numbers.h"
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

// The time stamp grows by this factor to make room for the frame's number.
constexpr int64_t kRoom = 1'000'000;

std::string add_number() { return fmt::format("setpts=PTS*{}+N", kRoom); }

// Notes the time stamp (which needs some metadata to be there) and takes the number off again.
std::string note_and_restore(const Scratch& file) {
  return fmt::format(
      "metadata=mode=add:key=kit:value=1,metadata=mode=print:file={},setpts=floor(PTS/{})",
      file.path(), kRoom);
}

struct SourceFrame {
  int64_t number, time_stamp;
};

// From lines like "frame:12   pts:6144000012 pts_time:400000". Nothing when a frame had no time.
std::optional<std::vector<SourceFrame>> noted_frames(const Scratch& file) {
  std::vector<SourceFrame> frames;
  const std::string text = contents(file.path());
  for (const std::string_view line : torvane::lines(text)) {
    const size_t start = line.find(" pts:");
    if (!line.starts_with("frame:") || start == line.npos) continue;
    const std::string_view rest = line.substr(start + 5);
    const auto noted = torvane::parse_number<int64_t>(rest.substr(0, rest.find(' ')));
    if (!noted) return std::nullopt;
    const int64_t number = (*noted % kRoom + kRoom) % kRoom;
    frames.push_back({number, (*noted - number) / kRoom});
  }
  return frames;
}

struct Output {
  std::string file, format = "{fidx} {sidx} {n} {t}";
  size_t map = 0;  // position of the "-map" value; 0: no filter graph of several outputs
  Scratch notes;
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

void note_frames(Arguments& arguments, const std::vector<Output>& outputs) {
  const bool is_complex = !value_after(arguments, "-filter_script:v");
  std::string* path =
      value_after(arguments, is_complex ? "-filter_complex_script" : "-filter_script:v");
  if (!path) refuse("frame statistics are kept only for outputs with a filter script");
  std::string script = contents(*path);
  // Filters before the selection may change time stamps.
  const size_t selection = script.find("select=");
  if (selection == script.npos) refuse("the filter script does not select frames");
  script.insert(selection, add_number() + ",");
  if (!is_complex) {
    script += "," + note_and_restore(outputs.front().notes);
  } else {
    for (const Output& output : outputs) {
      if (output.map == 0) refuse("frame statistics of an output without -map");
      std::string& label = arguments[output.map];
      const std::string noted = fmt::format("[noted{}]", output.map);
      script += fmt::format(";{}{}{}", label, note_and_restore(output.notes), noted);
      label = noted;
    }
  }
  const Scratch changed;
  std::ofstream(changed.path(), std::ios::binary) << script;
  *path = changed.path();
}

std::string time_base(const std::string& input) {
  std::string found;
  front::run("/usr/bin/ffprobe",
             {"-v", "quiet", "-select_streams", "v:0", "-show_entries", "stream=time_base", "-of",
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

bool write_statistics(const Output& output, const std::string& time_base) {
  const auto frames = noted_frames(output.notes);
  if (!frames) return false;
  std::ofstream file(output.file, std::ios::binary);
  for (size_t i = 0; i < frames->size(); ++i) {
    std::string line = replaced(output.format, "{n}", std::to_string(i));
    line = replaced(line, "{ni}", std::to_string((*frames)[i].number));
    line = replaced(line, "{ptsi}", std::to_string((*frames)[i].time_stamp));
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
  note_frames(arguments, outputs);

  const int status = front::run("/usr/bin/ffmpeg", arguments);
  for (const Output& output : outputs)
    if (!write_statistics(output, base) && status == 0)
      refuse(fmt::format("cannot write the frame statistics {}", output.file));
  return status;
}

}  // namespace ffmpeg
