#include "phone_link/complete.h"

#include "base/log.h"
#include "base/text.h"
#include "base/threads.h"
#include "platform/file_digest.h"
#include "platform/files.h"

namespace torvane::phone_link {
namespace {

constexpr size_t kReaders = 4;

bool holds(const Path& path, const SessionFile& file) {
  const auto status = platform::link_status(path);
  if (!status || !status->is_regular() || status->size != file.size) return false;
  const auto digest = platform::digest_file(path, {});
  return digest && digest->sha256 == file.sha256;
}

// "x.jpg", "x (2).jpg", "x (3).jpg" ...
std::string candidate(const std::string& name, int number) {
  if (number == 1) return name;
  const Path path(name);
  return fmt::format("{} ({}){}", path.stem().native(), number, path.extension().native());
}

// Names that this completion has given, and the files that it made for them.
struct Names {
  std::vector<std::string> given;
  // The last number tried for each announced name: phones like to call all photos the same.
  std::map<std::string, int> numbers;
  std::vector<Path> made;

  bool is_given(std::string_view name) const {
    return std::ranges::any_of(
        given, [&](const std::string& other) { return equal_ignoring_case(name, other); });
  }
};

Result<std::string> name_file(const CaptureSession& session, size_t index, Names& names) {
  const SessionFile& file = session.files[index];
  for (int& number = names.numbers[lower_ascii(file.name)];;) {
    std::string name = candidate(file.name, ++number);
    if (names.is_given(name)) continue;
    const Path path = session.folder / name;
    // From a try that was cut short; a stranger's file keeps its name.
    if (platform::path_exists(path)) {
      if (!holds(path, file)) continue;
    } else {
      // Where a disk has no links this is a copy, which may be cut short. Then it has no name yet.
      const Path unnamed = session.folder / ".unnamed";
      TRY(platform::remove_file(unnamed));
      TRY(platform::link_or_copy_new(part_file_path(session, index), unnamed));
      TRY(platform::sync(unnamed));
      TRY(platform::rename_replacing(unnamed, path));  // the session's document syncs the folder
      names.made.push_back(path);
    }
    names.given.push_back(name);
    return name;
  }
}

}  // namespace

std::vector<size_t> find_bad_files(const CaptureSession& session) {
  std::vector<char> is_bad(session.files.size());
  (void)parallel_for(
      is_bad.size(), {},
      [&](size_t index) -> Result<> {
        const Path part = part_file_path(session, index);
        is_bad[index] = !holds(part, session.files[index]);
        if (is_bad[index]) (void)platform::remove_file(part);
        return {};
      },
      kReaders);
  std::vector<size_t> bad;
  for (size_t index = 0; index < is_bad.size(); ++index)
    if (is_bad[index]) bad.push_back(index);
  return bad;
}

Result<> install_capture(LinkStore& store, CaptureSession& session) {
  CaptureSession complete = session;
  complete.status = kComplete;
  Names names;
  const auto install = [&]() -> Result<> {
    for (size_t index = 0; index < session.files.size(); ++index)
      complete.files[index].name = TRY(name_file(session, index, names));
    return store.save_capture_session(complete);
  };
  const Result<> installed = install();
  if (installed) {
    session = std::move(complete);
  } else {
    for (const Path& path : names.made) (void)platform::remove_file(path);
  }
  return installed;
}

void remove_parts(const CaptureSession& session) {
  for (size_t index = 0; index < session.files.size(); ++index)
    if (const auto removed = platform::remove_file(part_file_path(session, index)); !removed)
      log::warning("phone_link", "A part file is left: {}", removed.error().text());
}

}  // namespace torvane::phone_link
