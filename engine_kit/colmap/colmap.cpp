// colmap 4.2.1 on the command line, the installed 3.8 behind it.
#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <exception>
#include <fstream>

#include "commands.h"
#include "database.h"
#include "log.h"
#include "model.h"

namespace {

using colmap::Command;
using colmap::Files;
using colmap::Options;
using colmap::Severity;
using front::Arguments;

constexpr const char* kVersion = "COLMAP 4.2.1 (Commit bd1fcf6 on 2026-10-18 without GPU support)";

std::string value(const Options& options, std::string_view name) {
  const auto found = options.find(name);
  return found == options.end() ? "" : found->second;
}

int run_3_8(const Arguments& arguments) {
  setenv("QT_QPA_PLATFORM", "offscreen", 1);  // it is a desktop program too
  return front::run("/usr/bin/colmap", arguments, colmap::Translator());
}

// The trees of 4.2 have another form, and 3.8 would take any file for one.
bool is_vocabulary_of_3_8(const std::filesystem::path& path) {
  std::ifstream file(path, std::ios::binary | std::ios::ate);
  const auto size = static_cast<uint64_t>(std::max<std::streamoff>(file.tellg(), 0));
  uint64_t words = 0, dimensions = 0;
  file.seekg(0);
  file.read(reinterpret_cast<char*>(&words), sizeof words);
  file.read(reinterpret_cast<char*>(&dimensions), sizeof dimensions);
  return file && dimensions == 128 && words > 0 && words < size / dimensions;
}

bool vocabulary_is_readable(const Options& options) {
  if (value(options, "SequentialMatching.loop_detection") == "0") return true;
  for (const char* name : {"SequentialMatching.vocab_tree_path",
                           "VocabTreeMatching.vocab_tree_path", "vocab_tree_path"})
    if (const std::string path = value(options, name);
        !path.empty() && !is_vocabulary_of_3_8(path)) {
      colmap::log(Severity::kError, "Failed to read the vocabulary tree " + path);
      return false;
    }
  return true;
}

// A copy that is gone once the mapper has read it, so that nothing is left if we are killed.
int run_mapper(Arguments arguments, const std::string& database) {
  std::string folder = std::filesystem::temp_directory_path() / "torvane-mapper-XXXXXX";
  if (!mkdtemp(folder.data())) throw std::runtime_error("cannot create a folder like " + folder);
  const auto remove_copy = [&] {
    std::error_code ignored;
    std::filesystem::remove_all(folder, ignored);
  };
  int status = 0;
  try {
    colmap::copy_for_mapper(database, folder + "/database.db");
    *(std::ranges::find(arguments, "--database_path") + 1) = folder + "/database.db";
    setenv("QT_QPA_PLATFORM", "offscreen", 1);
    status = front::run("/usr/bin/colmap", arguments,
                        [&, translate = colmap::Translator()](std::string_view line) mutable {
                          if (line.starts_with("Elapsed time:")) remove_copy();
                          translate(line);
                        });
  } catch (...) {
    remove_copy();
    throw;
  }
  remove_copy();
  return status;
}

int run(const Command& command, const Options& options, const Arguments& arguments) {
  const std::string database = value(options, "database_path");
  const std::filesystem::path output = value(options, "output_path");
  int status = 0;
  switch (command.files) {
    case Files::kDatabase:
      if (!database.empty()) colmap::lend_database(database);
      status = run_3_8(arguments);
      if (!database.empty()) colmap::take_back_database(database);
      break;
    case Files::kModels:
      status = database.empty() ? run_3_8(arguments) : run_mapper(arguments, database);
      colmap::complete_model(output);
      for (const auto& entry : std::filesystem::directory_iterator(output))
        if (entry.is_directory()) colmap::complete_model(entry.path());
      break;
    case Files::kModel:
      status = run_3_8(arguments);
      colmap::complete_model(output);
      break;
    case Files::kUndistorted:
      status = run_3_8(arguments);
      colmap::complete_model(output / "sparse");
      break;
  }
  return status;
}

int fail(const std::string& text) {
  colmap::log(Severity::kError, text);
  return EXIT_FAILURE;
}

void list_commands() {
  std::printf("%s\nUsage:\n  colmap [command] [options]\nAvailable commands:\n  help\n  version\n",
              kVersion);
  for (const Command& command : colmap::commands())
    std::printf("  %s\n", std::string(command.name).c_str());
}

}  // namespace

int main(int count, char** values) {
  const Arguments arguments(values + std::min(count, 2), values + count);
  const std::string_view name = count < 2 ? "help" : values[1];
  if (name == "help" || name == "-h" || name == "--help") {
    list_commands();
    return EXIT_SUCCESS;
  }
  if (name == "version") {
    std::puts(kVersion);
    return EXIT_SUCCESS;
  }
  const auto command = std::ranges::find(colmap::commands(), name, &Command::name);
  if (command == colmap::commands().end())
    return fail("Command `" + std::string(name) +
                "` not recognized. To list the available commands, run `colmap help`.");
  if (std::ranges::any_of(arguments, [](auto& a) { return a == "-h" || a == "--help"; })) {
    colmap::log(Severity::kInfo, kVersion);
    std::fputs(colmap::help(*command).c_str(), stderr);
    return EXIT_SUCCESS;
  }

  const auto options = colmap::parse_options(*command, arguments);
  if (!options) return fail("Failed to parse options - " + options.error() + ".");
  const auto translated = colmap::arguments_for_3_8(*command, *options);
  if (!translated) return fail(translated.error());
  if (!vocabulary_is_readable(*options)) return EXIT_FAILURE;
  try {
    front::end_like(run(*command, *options, *translated));
  } catch (const std::exception& exception) {
    return fail(exception.what());
  }
}
