// colmap 4.2.1 on the command line, the installed 3.8 behind it.
#include <algorithm>
#include <cstdio>
#include <cstdlib>

#include "arguments.h"
#include "log.h"
#include "work.h"

namespace {

using colmap::Command;
using colmap::Severity;
using front::Arguments;

constexpr const char* kVersion =
    "COLMAP 4.2.1 (Commit Unknown on Unknown without GPU support, engine kit over COLMAP 3.8)";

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
  if (!options) return fail("Failed to parse options - " + options.error().detail() + ".");
  const auto status = colmap::do_command(*command, *options);
  if (!status) return fail(status.error().detail());
  front::end_like(*status);
}
