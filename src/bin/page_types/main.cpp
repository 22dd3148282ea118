// page_types FOLDER: writes records.ts and commands.ts, which give the pages a typed function for
// each command and a type for each record. Run while building.
#include <cstdio>
#include <cstdlib>

#include "bin/page_types/typescript.h"
#include "platform/files.h"

namespace {

// Left alone when it says the same: what depends on it isn't built again.
torvane::Result<> write_if_changed(const torvane::Path& file, const std::string& text) {
  if (const auto before = torvane::platform::read_file(file); before && *before == text) return {};
  const torvane::Path next = file.string() + ".new";
  TRY(torvane::platform::remove_file(next));
  TRY(torvane::platform::write_new_file(next, text));
  return torvane::platform::rename_replacing(next, file);
}

torvane::Result<> write_types(const torvane::Path& folder) {
  using namespace torvane;
  const auto types =
      TRY(page_types::describe_for_pages(commands::all_commands(), commands::all_events()));
  TRY(write_if_changed(folder / "records.ts", types.records));
  return write_if_changed(folder / "commands.ts", types.commands);
}

}  // namespace

int main(int count, char** arguments) {
  if (count != 2) return std::fprintf(stderr, "page_types FOLDER\n"), EXIT_FAILURE;
  const auto written = write_types(arguments[1]);
  if (written) return EXIT_SUCCESS;
  std::fprintf(stderr, "%s\n", written.error().text().c_str());
  return EXIT_FAILURE;
}
