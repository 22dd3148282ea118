#include "reports/private_names.h"

#include <set>

#include "activity/redaction.h"
#include "base/text.h"
#include "json/json.h"
#include "pipeline/inputs/input_paths.h"
#include "pipeline/state/run_documents.h"
#include "platform/user_folders.h"
#include "tasks/requests/generation_choices.h"

namespace torvane::reports {
namespace {

// Of the request, and of an earlier project that it adds to. They may be gone: that can be why the
// run has failed.
std::vector<Path> captured_files(const tasks::TaskRecord& task) {
  std::vector<Path> files{task.input_path};
  const auto add = [&](const std::vector<Path>& more) {
    files.insert(files.end(), more.begin(), more.end());
  };
  const auto choices = tasks::choices_of(task);
  const auto* captures =
      choices ? std::get_if<pipeline::CaptureInputs>(&choices->inputs->value) : nullptr;
  if (captures) {
    for (const pipeline::CaptureInput& capture : captures->items) {
      add(pipeline::given_paths(capture.source));
      add(pipeline::list_capture_files(capture.source).value_or(std::vector<Path>()));
    }
  }
  if (task.project_id && task.project_path) {
    const auto state = pipeline::load_pipeline_state(
        project::build_project_paths(*task.project_id, *task.project_path));
    if (state && state->inputs) {
      for (const pipeline::PreparedCapture& source : state->inputs->sources) add(source.originals);
      for (const pipeline::CaptureRecord& taken : state->inputs->captures)
        for (const pipeline::CapturedFile& file : taken.files) files.push_back(file.path);
    }
  }
  return files;
}

// "0012" tells nothing, and stands in many numbers.
bool tells_something(const std::string& name) {
  return name.size() > 2 && name.find_first_not_of("0123456789") != std::string::npos;
}

constexpr size_t kShortestPart = 4;

// How much of the text's beginning is the end of a name.
size_t length_of_name_end(std::string_view text, const std::vector<std::string>& names) {
  size_t longest = 0;
  for (const std::string_view name : names)
    for (size_t at = 1; at + std::max(longest + 1, kShortestPart) <= name.size(); ++at)
      if (text.starts_with(name.substr(at))) longest = name.size() - at;
  return longest;
}

// How much of the text's end is the beginning of a name.
size_t length_of_name_start(std::string_view text, const std::vector<std::string>& names) {
  size_t longest = 0;
  for (const std::string_view name : names)
    for (size_t size = name.size(); size >= std::max(longest + 1, kShortestPart); --size)
      if (text.ends_with(name.substr(0, size))) longest = size;
  return longest;
}

// A quotation begins with a line, or behind the words that introduce it, and ends with the line.
std::string without_cut_names(std::string_view text, const std::vector<std::string>& names) {
  std::vector<std::string> kept;
  for (const std::string_view line : split(text, '\n')) {
    const auto quoted = text_after(line, "：");
    std::string_view quotation = quoted.value_or(line);
    std::string told(line.substr(0, line.size() - quotation.size()));
    const size_t begun = length_of_name_end(quotation, names);
    if (begun > 0) told += "[REDACTED]";
    quotation.remove_prefix(begun);
    if (quotation.ends_with("…")) quotation.remove_suffix(std::string_view("…").size());
    const size_t broken_off = length_of_name_start(quotation, names);
    quotation.remove_suffix(broken_off);
    told += quotation;
    if (broken_off > 0) told += "[REDACTED]";
    kept.push_back(told);
  }
  return join(kept, "\n");
}

}  // namespace

PrivateNames::PrivateNames(const tasks::TaskRecord& task) {
  const Path home = platform::home_folder().value_or("/");
  std::set<Path> paths{home, task.projects_root};
  if (task.project_path) paths.insert(*task.project_path);
  for (const Path& file : captured_files(task)) {
    paths.insert(file);
    if (tells_something(file.stem())) paths.insert(file.stem());
    // Folders have telling names, too: all below the user's own one, or below a drive.
    for (Path folder = file.parent_path();
         folder.has_relative_path() && folder.parent_path().has_relative_path() &&
         !is_inside(home, folder);
         folder = folder.parent_path())
      if (!paths.insert(folder).second) break;
  }
  tokens_ = activity::collect_private_tokens({paths.begin(), paths.end()});
}

std::string PrivateNames::redact(std::string_view text) const {
  return activity::redact_log_text(text, tokens_);
}

std::string PrivateNames::redact_error(std::string_view text) const {
  return redact(without_cut_names(text, tokens_));
}

}  // namespace torvane::reports
