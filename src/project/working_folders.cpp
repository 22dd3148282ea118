#include "project/working_folders.h"

#include "platform/files.h"

namespace torvane::project {
namespace {

constexpr std::string_view kArchive = "cache-archive";
// Folders that come to be while a run works.
constexpr std::string_view kLaterFolders[] = {kArchive,
                                              "inputs",
                                              "gps",
                                              "joint-bridge",
                                              "colmap/authoritative",
                                              "colmap/gps-v1",
                                              "brush/dataset",
                                              "brush/collection-training-0"};

class Restoration {
 public:
  explicit Restoration(const ProjectPaths& paths) : paths_(paths) {}

  Result<std::vector<std::string>> run() {
    if (!platform::is_folder(paths_.work_dir)) {
      const auto status = platform::link_status(paths_.work_dir);
      // The disk that it leads to may only be switched off.
      if (status && status->kind == platform::FileKind::kLink)
        return fail(Error::io(ENOENT, paths_.work_dir));
      TRY(make(paths_.work_dir));
    }
    TRY(remove_links(paths_.work_dir));
    for (const Path* folder : {&paths_.frames_dir, &paths_.colmap_frames_dir, &paths_.masks_dir,
                               &paths_.colmap_dir, &paths_.brush_dir, &paths_.logs_dir})
      TRY(make(*folder));
    TRY(remove_links(paths_.logs_dir));
    for (std::string_view folder : kLaterFolders) TRY(clear_place_of(paths_.work_dir / folder));
    return std::move(changes_);
  }

 private:
  Result<> make(const Path& folder) {
    TRY(clear_place_of(folder));
    return platform::create_folders(folder);
  }

  Result<> clear_place_of(const Path& folder) {
    const auto status = platform::link_status(folder);
    if (!status || status->is_folder()) return {};
    if (status->kind == platform::FileKind::kLink) return remove_link(folder);
    const Path aside = TRY(set_aside(folder));
    changes_.push_back(fmt::format("set aside {} as {}", shown(folder), shown(aside.filename())));
    return {};
  }

  // It holds nothing itself.
  Result<> remove_link(const Path& link) {
    std::error_code ignored;
    changes_.push_back(fmt::format("removed the link {} to {}", shown(link),
                                   shown(std::filesystem::read_symlink(link, ignored))));
    return platform::remove_file(link);
  }

  Result<> remove_links(const Path& folder) {
    using Entries = std::filesystem::recursive_directory_iterator;
    constexpr auto kReadable = std::filesystem::directory_options::skip_permission_denied;
    std::error_code error;
    std::vector<Path> links;
    for (Entries entry(folder, kReadable, error), end; !error && entry != end;
         entry.increment(error)) {
      if (entry->is_symlink(error)) links.push_back(entry->path());
      if (entry.depth() == 0 && entry->path().filename() == kArchive)
        entry.disable_recursion_pending();
    }
    if (error) return fail(Error::io(error.value(), folder));
    for (const Path& link : links) TRY(remove_link(link));
    return {};
  }

  const ProjectPaths& paths_;
  std::vector<std::string> changes_;
};

}  // namespace

Result<std::vector<std::string>> restore_working_folders(const ProjectPaths& paths) {
  return Restoration(paths).run();
}

Result<Path> set_aside(const Path& path) {
  Path aside = unique_child_path(path.parent_path(), path.filename().native() + ".set-aside");
  TRY(platform::move_new(path, aside));
  return aside;
}

Result<Path> resolve_in_project(const Path& project, const Path& file) {
  const Path real = TRY(platform::real_path(file)), root = TRY(platform::real_path(project));
  if (is_inside(real, root)) return real.lexically_relative(root);
  const auto work = platform::real_path(root / "work");
  if (work && is_inside(real, *work)) return Path("work") / real.lexically_relative(*work);
  return fail(Error::unsupported_path(file));
}

}  // namespace torvane::project
