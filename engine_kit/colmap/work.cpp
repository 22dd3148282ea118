#include "work.h"

#include <unistd.h>

#include <algorithm>
#include <cstdlib>
#include <fstream>
#include <functional>
#include <iterator>
#include <memory>
#include <set>

#include "database.h"
#include "log.h"
#include "model.h"

namespace colmap {
namespace {

using front::Arguments;
using torvane::fail;
using torvane::Path;
using torvane::Result;

std::string value(const Options& options, std::string_view name) {
  const auto found = options.find(name);
  return found == options.end() ? "" : found->second;
}

int run_3_8(
    const Arguments& arguments,
    const std::function<void(std::string_view)>& look = [](std::string_view) {}) {
  setenv("QT_QPA_PLATFORM", "offscreen", 1);  // it is a desktop program too
  Translator translate;
  return front::run("/usr/bin/colmap", arguments, [&](std::string_view line) {
    look(line);
    translate(line);
  });
}

// The trees of 4.2 have another form, and 3.8 would take any file for one.
bool is_vocabulary_of_3_8(const Path& path) {
  std::ifstream file(path, std::ios::binary | std::ios::ate);
  const auto size = static_cast<uint64_t>(std::max<std::streamoff>(file.tellg(), 0));
  uint64_t words = 0, dimensions = 0;
  file.seekg(0);
  file.read(reinterpret_cast<char*>(&words), sizeof words);
  file.read(reinterpret_cast<char*>(&dimensions), sizeof dimensions);
  return file && dimensions == 128 && words > 0 && words < size / dimensions;
}

Result<> check_vocabulary(const Options& options) {
  if (value(options, "SequentialMatching.loop_detection") == "0") return {};
  for (const char* name : {"SequentialMatching.vocab_tree_path",
                           "VocabTreeMatching.vocab_tree_path", "vocab_tree_path"})
    if (const std::string path = value(options, name); !path.empty() && !is_vocabulary_of_3_8(path))
      return fail("Failed to read the vocabulary tree " + path);
  return {};
}

// 3.8 can hold all cameras or none. Where only some are listed, the option stays and is refused.
Result<> hold_listed_cameras(Options& options) {
  constexpr const char* kList = "Mapper.constant_camera_list_path";
  const std::string path = value(options, kList), database = value(options, "database_path");
  if (path.empty() || !std::ifstream(database)) return {};
  std::ifstream file(path);
  const std::set<std::string> listed{std::istream_iterator<std::string>(file), {}};
  if (!std::ranges::includes(listed, TRY(camera_ids(database)))) return {};
  options.erase(kList);
  for (const char* part : {"focal_length", "principal_point", "extra_params"})
    options[std::string("Mapper.ba_refine_") + part] = "0";
  return {};
}

// On a copy of the database that is gone once it has been read, so that nothing is left if we are
// killed.
Result<int> map(Arguments arguments) {
  const auto database = std::ranges::find(arguments, "--database_path");
  if (database == arguments.end()) return run_3_8(arguments);
  std::string folder = std::filesystem::temp_directory_path() / "torvane-mapper-XXXXXX";
  if (!mkdtemp(folder.data())) return fail("cannot create a folder like " + folder);
  // 3.8 may be removing files in it at the same moment, so that one attempt may not be enough.
  const auto clean_up = [&](auto...) {
    std::error_code ignored;
    std::filesystem::remove_all(folder, ignored);
  };
  const std::shared_ptr<void> at_the_end(nullptr, clean_up);
  TRY(copy_for_mapper(database[1], folder + "/database.db"));
  database[1] = folder + "/database.db";
  bool has_been_read = false;
  return run_3_8(arguments, [&](std::string_view line) {
    has_been_read = has_been_read || line.starts_with("Elapsed time:");
    if (has_been_read) clean_up();
  });
}

Result<> complete_models(const Options& options) {
  const Path output = value(options, "output_path"), input = value(options, "input_path");
  const std::string fixed = value(options, "Mapper.fix_existing_frames");
  if (!input.empty() && (fixed == "1" || fixed == "true")) TRY(put_back(output, input));
  TRY(complete_model(output));
  std::error_code error;
  for (const auto& entry : std::filesystem::directory_iterator(output, error))
    TRY(complete_model(entry.path()));
  return {};
}

}  // namespace

Result<int> do_command(const Command& command, Options options) {
  TRY(hold_listed_cameras(options));
  TRY(check_vocabulary(options));
  const Arguments arguments = TRY(arguments_for_3_8(command, options));
  const std::string database = value(options, "database_path");
  const Path output = value(options, "output_path");
  int status = 0;
  switch (command.files) {
    case Files::kDatabase:
      if (!database.empty()) TRY(lend_database(database));
      status = run_3_8(arguments);
      if (!database.empty()) TRY(take_back_database(database));
      break;
    case Files::kModels:
      status = TRY(map(arguments));
      if (status == 0) TRY(complete_models(options));
      break;
    case Files::kModel:
      status = run_3_8(arguments);
      TRY(complete_model(output));
      break;
    case Files::kUndistorted:
      status = run_3_8(arguments);
      TRY(complete_model(output / "sparse"));
      break;
  }
  return status;
}

}  // namespace colmap
