#include "work.h"

#include <unistd.h>

#include <algorithm>
#include <cstdlib>
#include <fstream>
#include <iterator>
#include <set>

#include "database.h"
#include "log.h"
#include "model.h"
#include "pictures.h"
#include "temporary_folder.h"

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

int run_3_8(const Arguments& arguments) {
  setenv("QT_QPA_PLATFORM", "offscreen", 1);  // it is a desktop program too
  // Else each run leaves a log of its equation solver in the temporary folder.
  setenv("GLOG_logtostderr", "1", 1);
  setenv("GLOG_minloglevel", "1", 1);
  return front::run("/usr/bin/colmap", arguments, Translator());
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

Result<> check_vocabulary(const Command& command, const Options& options) {
  if (command.name == "vocab_tree_builder") return {};  // it makes one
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

// Puts copies in the place of what 3.8 can't read or would change.
Result<> lend_files(const Command& command, Arguments& arguments) {
  const auto images = std::ranges::find(arguments, "--image_path");
  if (images != arguments.end()) images[1] = TRY(readable_pictures(images[1]));
  const auto database = std::ranges::find(arguments, "--database_path");
  if (command.files != Files::kModels || database == arguments.end()) return {};
  const Path copy = TRY(make_temporary_folder()) / "database.db";
  TRY(copy_for_mapper(database[1], copy));
  database[1] = copy;
  return {};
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
  TRY(check_vocabulary(command, options));
  // It tells of each block, and without a graphics card one of 50 images takes minutes.
  if (command.name == "exhaustive_matcher")
    options.try_emplace("ExhaustiveMatching.block_size", "10");
  Arguments arguments = TRY(arguments_for_3_8(command, options));
  TRY(lend_files(command, arguments));
  const std::string database = value(options, "database_path");
  const bool changes_database = command.files == Files::kDatabase && !database.empty();
  if (changes_database) TRY(lend_database(database));
  const int status = run_3_8(arguments);
  if (changes_database) TRY(take_back_database(database));
  if (command.files == Files::kModels && status == 0) TRY(complete_models(options));
  return status;
}

}  // namespace colmap
