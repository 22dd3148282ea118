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

// All that runs make directly in `work` and write into.
constexpr std::string_view kWorkFolders[] = {"frames",
                                             "colmap_frames",
                                             "masks",
                                             "colmap",
                                             "brush",
                                             "inputs",
                                             "gps",
                                             "joint-bridge",
                                             "panorama-training",
                                             "undistorted-training",
                                             "prepared-recovery",
                                             "reshoot-snapshot-v3",
                                             "initialization-archive"};

std::string name_elsewhere(const ProjectPaths& paths) { return "torvane-work-" + paths.id.text(); }

// Also where nothing is there.
Path end_of_link(const ProjectPaths& paths) {
  std::error_code error;
  return platform::real_path(paths.work_dir)
      .value_or(tidy(paths.root / std::filesystem::read_symlink(paths.work_dir, error)));
}

class Restoration {
 public:
  Restoration(const ProjectPaths& paths, const std::function<bool()>& is_own_work)
      : paths_(paths), is_own_work_(is_own_work) {}

  Result<std::vector<std::string>> run() {
    if (TRY(find_work()) == Work::kOwn) {
      TRY(remove_links(paths_.work_dir));
    } else {
      for (std::string_view name : kWorkFolders) {
        const Path folder = paths_.work_dir / name;
        TRY(clear_place_of(folder));
        if (platform::path_exists(folder)) TRY(remove_links(folder));
      }
    }
    for (const Path* folder : {&paths_.frames_dir, &paths_.colmap_frames_dir, &paths_.masks_dir,
                               &paths_.colmap_dir, &paths_.brush_dir, &paths_.logs_dir})
      TRY(make(*folder));
    TRY(remove_links(paths_.logs_dir));
    for (std::string_view folder : kLaterFolders) TRY(clear_place_of(paths_.work_dir / folder));
    return std::move(changes_);
  }

 private:
  enum class Work { kOwn, kShared };  // with whatever else the user keeps there

  Result<Work> find_work() {
    const Path& work = paths_.work_dir;
    const auto status = platform::link_status(work);
    if (!status || status->kind != platform::FileKind::kLink) {
      TRY(make(work));
      return Work::kOwn;
    }
    // What was deleted there begins anew, but not where the disk is only switched off.
    const auto own = find_work_elsewhere(paths_);
    if (own && platform::is_folder(own->parent_path())) (void)platform::create_folders(*own);
    if (!platform::is_folder(work)) return fail(Error::io(ENOENT, end_of_link(paths_)));
    if (own) return Work::kOwn;
    if (is_own_work_()) return Work::kShared;
    const Path folder = TRY(platform::real_path(work)) / name_elsewhere(paths_);
    TRY(make(folder));
    TRY(lead_work_to(folder));
    return Work::kOwn;
  }

  Result<> lead_work_to(const Path& folder) {
    const Path link = paths_.root / ".work.tmp";
    TRY(platform::remove_file(link));
    std::error_code error;
    std::filesystem::create_directory_symlink(folder, link, error);
    if (error) return fail(Error::io(error.value(), link));
    TRY(platform::move_replacing(link, paths_.work_dir));
    changes_.push_back(fmt::format("work is now in {}", shown(folder)));
    return {};
  }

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
  const std::function<bool()>& is_own_work_;
  std::vector<std::string> changes_;
};

}  // namespace

Result<std::vector<std::string>> restore_working_folders(const ProjectPaths& paths,
                                                         const std::function<bool()>& is_own_work) {
  return Restoration(paths, is_own_work).run();
}

std::optional<Path> find_work_elsewhere(const ProjectPaths& paths) {
  const auto status = platform::link_status(paths.work_dir);
  if (!status || status->kind != platform::FileKind::kLink) return std::nullopt;
  const Path folder = end_of_link(paths);
  return folder.filename() == name_elsewhere(paths) ? std::optional(folder) : std::nullopt;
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
