#include "platform/user_folders.h"

#include <pwd.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cstdlib>

#include "base/text.h"
#include "platform/files.h"

namespace torvane::platform {
namespace {

// An environment variable that holds an absolute path; anything else counts as unset.
std::optional<Path> absolute_variable(const char* name) {
  const char* value = std::getenv(name);
  if (!value || value[0] != '/') return std::nullopt;
  return absolute_path(value).value_or(value);
}

// The value of a line XDG_DOCUMENTS_DIR="value"; nothing when it is no such line or not usable.
std::optional<Path> documents_line(std::string_view line, const Path& home) {
  constexpr std::string_view kStart = "XDG_DOCUMENTS_DIR=\"";
  line = trim(line);
  if (!line.starts_with(kStart)) return std::nullopt;
  line.remove_prefix(kStart.size());
  std::string value;
  size_t i = 0;
  for (; i < line.size() && line[i] != '"'; ++i) {
    if (line[i] == '\\' && i + 1 < line.size()) ++i;
    value += line[i];
  }
  if (i != line.size() - 1) return std::nullopt;
  if (value.starts_with("$HOME/")) value.replace(0, 5, home.native());
  if (!value.starts_with('/')) return std::nullopt;
  return absolute_path(value).value_or(value);
}

struct Account {
  std::string name, full_name;
  Path home;
};
Account account() {
  struct passwd entry, *found = nullptr;
  char buffer[4096];
  if (::getpwuid_r(::getuid(), &entry, buffer, sizeof buffer, &found) != 0 || !found) return {};
  // Behind the name, room and telephone may follow.
  const std::string_view person = found->pw_gecos ? found->pw_gecos : "";
  return {found->pw_name, std::string(person.substr(0, person.find(','))), found->pw_dir};
}

}  // namespace

std::string user_name() { return account().name; }

std::string user_full_name() { return to_utf8(account().full_name); }

Result<Path> home_folder() {
  if (auto home = absolute_variable("HOME")) return *home;
  if (const Path home = account().home; home.is_absolute()) return home;
  return fail(Error::io(IoKind::kNotFound, "home folder is unknown"));
}

Result<Path> local_data_folder() {
  if (auto folder = absolute_variable("XDG_DATA_HOME")) return *folder;
  return TRY(home_folder()) / ".local/share";
}

Result<Path> application_data_folder() { return TRY(local_data_folder()) / "Merivon"; }

Result<Path> documents_folder() {
  const Path home = tidy(TRY(home_folder()));
  const Path config = absolute_variable("XDG_CONFIG_HOME").value_or(home / ".config");
  std::optional<Path> folder;
  if (const auto text = read_file(config / "user-dirs.dirs", 1 << 20)) {
    for (std::string_view line : lines(*text))
      if (auto value = documents_line(line, home)) folder = value;  // the last one counts
  }
  // The home folder itself is the desktop's way to say that there is none.
  return folder && *folder != home ? *folder : home / "Documents";
}

Result<> create_private_folder(const Path& folder) {
  if (::mkdir(folder.c_str(), 0700) != 0 && errno != EEXIST) return fail(Error::io(errno, folder));
  if (!TRY(link_status(folder)).is_folder()) return fail(Error::io(ENOTDIR, folder));
  return {};
}

Result<Path> program_path() { return real_path("/proc/self/exe"); }

}  // namespace torvane::platform
