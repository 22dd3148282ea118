#include "platform/files.h"

#include <fcntl.h>
#include <linux/fs.h>
#include <sys/ioctl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <climits>
#include <cstdio>
#include <cstdlib>
#include <thread>

#include "base/failure_name.h"
#include "platform/never_anew.h"
#include "platform/user_folders.h"

namespace torvane::platform {
namespace {

std::unexpected<Error> system_failure(const Path& file) { return fail(Error::io(errno, file)); }

// An open file knows only its number; the kernel knows what it is called now.
std::unexpected<Error> system_failure(const File& file) {
  const int error = errno;
  std::error_code unknown;
  return fail(Error::io(error, std::filesystem::read_symlink(
                                   fmt::format("/proc/self/fd/{}", file.descriptor()), unknown)));
}

// Calls again what a signal interrupted.
template <class Call>
auto uninterrupted(Call call) {
  decltype(call()) result;
  do {
    result = call();
  } while (result == -1 && errno == EINTR);
  return result;
}

// Files may carry dates that 64 bits of nanoseconds don't reach, such as 1601 for an unknown one.
Time to_time(const struct timespec& from) {
  using std::chrono::seconds;
  constexpr seconds kMost =
      std::chrono::floor<seconds>(Time::max().time_since_epoch()) - seconds(1);
  return Time(std::clamp(seconds(from.tv_sec), -kMost, kMost) +
              std::chrono::nanoseconds(from.tv_nsec));
}

FileStatus to_status(const struct stat& from) {
  const auto kind = S_ISREG(from.st_mode)   ? FileKind::kRegular
                    : S_ISDIR(from.st_mode) ? FileKind::kFolder
                    : S_ISLNK(from.st_mode) ? FileKind::kLink
                                            : FileKind::kOther;
  return {.kind = kind,
          .size = static_cast<uint64_t>(from.st_size),
          .modified = to_time(from.st_mtim),
          .changed = to_time(from.st_ctim),
          .device = from.st_dev,
          .inode = from.st_ino};
}

Result<Descriptor> open_descriptor(const Path& path, int flags) {
  const int descriptor =
      uninterrupted([&] { return ::open(path.c_str(), flags | O_CLOEXEC, 0666); });
  if (descriptor == -1) return system_failure(path);
  return Descriptor(descriptor);
}

// Not every network disk can do it. After a rename the folder shows the old or the new file, both
// complete, so a failure is no harm.
void sync_folder(const Path& folder) {
  if (auto descriptor = open_descriptor(folder, O_RDONLY | O_DIRECTORY))
    ::fsync(descriptor->number());
}

void sync_names(const Path& from, const Path& to) {
  const auto folder_of = [](const Path& path) {
    return path.has_parent_path() ? path.parent_path() : Path(".");
  };
  sync_folder(folder_of(to));
  if (folder_of(from) != folder_of(to)) sync_folder(folder_of(from));
}

Result<> copy_content(const File& from, const File& to, const CancelToken& cancel) {
  if (::ioctl(to.descriptor(), FICLONE, from.descriptor()) == 0) return {};
  constexpr size_t kPiece = 16 << 20;
  while (true) {
    TRY(cancel.check());
    const ssize_t copied = uninterrupted([&] {
      return ::copy_file_range(from.descriptor(), nullptr, to.descriptor(), nullptr, kPiece, 0);
    });
    if (copied == 0) break;
    if (copied > 0) continue;
    if (errno != EXDEV && errno != EINVAL && errno != ENOSYS && errno != EOPNOTSUPP)
      return system_failure(to);
    break;
  }
  // What is left where the kernel can't copy between these two file systems; usually nothing.
  std::vector<char> buffer(1 << 20);
  while (true) {
    TRY(cancel.check());
    const size_t count = TRY(from.read(buffer));
    if (count == 0) return {};
    TRY(to.write({buffer.data(), count}));
  }
}

// Of what is read whole. A device may have no end at all.
constexpr uint64_t kLargestInMemory = 1 << 30;

bool is_device(const File& file) {
  struct stat found;
  return ::fstat(file.descriptor(), &found) == 0 &&
         (S_ISCHR(found.st_mode) || S_ISBLK(found.st_mode));
}

// Where drives appear only the system may make folders, so the whole way to one that isn't
// connected is missing. Where a single folder is, the one around it is there and closed.
Error in_missing_folder(const Error& error) {
  const bool told = !error.context().empty();
  return told || error.io_kind() != IoKind::kPermissionDenied
             ? error
             : named(FailureName::kNoFolder, error);
}

}  // namespace

bool FileStatus::matches(const FileStamp& stamp) const {
  const auto modified_ms =
      std::chrono::floor<std::chrono::milliseconds>(modified.time_since_epoch()).count();
  return size == stamp.size &&
         (!stamp.modified_ms || *stamp.modified_ms == static_cast<uint64_t>(modified_ms));
}

Result<FileStatus> file_status(const Path& path) {
  struct stat found;
  if (::stat(path.c_str(), &found) != 0) return system_failure(path);
  return to_status(found);
}

Result<FileStatus> link_status(const Path& path) {
  struct stat found;
  if (::lstat(path.c_str(), &found) != 0) return system_failure(path);
  return to_status(found);
}

bool is_file(const Path& path) {
  const auto found = file_status(path);
  return found && found->is_regular();
}

bool is_folder(const Path& path) {
  const auto found = file_status(path);
  return found && found->is_folder();
}

bool is_forbidden(const Path& path) {
  return ::eaccess(path.c_str(), R_OK | W_OK) != 0 && errno == EACCES;
}

bool path_exists(const Path& path) { return link_status(path).has_value(); }

Result<File> File::open(const Path& path) {
  // Changes nothing for files; a pipe would wait for somebody to write.
  return File(TRY(open_descriptor(path, O_RDONLY | O_NONBLOCK)));
}

Result<File> File::create_new(const Path& path) {
  return File(TRY(open_descriptor(path, O_WRONLY | O_CREAT | O_EXCL)));
}

Result<File> File::append(const Path& path) {
  return File(TRY(open_descriptor(path, O_WRONLY | O_CREAT | O_APPEND | O_NOFOLLOW | O_NONBLOCK)));
}

Result<File> File::open_to_write(const Path& path) {
  return File(TRY(open_descriptor(path, O_WRONLY | O_NOFOLLOW)));
}

Result<size_t> File::read(std::span<char> buffer) const {
  size_t done = 0;
  while (done < buffer.size()) {
    const ssize_t count = uninterrupted(
        [&] { return ::read(descriptor(), buffer.data() + done, buffer.size() - done); });
    if (count == -1) return system_failure(*this);
    if (count == 0) break;
    done += count;
  }
  return done;
}

Result<size_t> File::read_at(uint64_t offset, std::span<char> buffer) const {
  size_t done = 0;
  while (done < buffer.size()) {
    const ssize_t count = uninterrupted([&] {
      return ::pread(descriptor(), buffer.data() + done, buffer.size() - done, offset + done);
    });
    if (count == -1) return system_failure(*this);
    if (count == 0) break;
    done += count;
  }
  return done;
}

Result<> File::write(std::string_view bytes) const {
  while (!bytes.empty()) {
    const ssize_t count =
        uninterrupted([&] { return ::write(descriptor(), bytes.data(), bytes.size()); });
    if (count == -1) return system_failure(*this);
    bytes.remove_prefix(count);
  }
  return {};
}

Result<> File::write_at(uint64_t offset, std::string_view bytes) const {
  while (!bytes.empty()) {
    const ssize_t count =
        uninterrupted([&] { return ::pwrite(descriptor(), bytes.data(), bytes.size(), offset); });
    if (count == -1) return system_failure(*this);
    bytes.remove_prefix(count);
    offset += count;
  }
  return {};
}

Result<> File::sync() const {
  if (uninterrupted([&] { return ::fsync(descriptor()); }) != 0) return system_failure(*this);
  return {};
}

Result<FileStatus> File::status() const {
  struct stat found;
  if (::fstat(descriptor(), &found) != 0) return system_failure(*this);
  return to_status(found);
}

// A disk may come back under another device's name, so that is no part of it.
Result<std::string> File::identity() const {
  struct statx found;
  if (::statx(descriptor(), "", AT_EMPTY_PATH, STATX_INO | STATX_BTIME, &found) != 0)
    return system_failure(*this);
  const auto& born = found.stx_btime;
  return fmt::format("{}:{}", found.stx_ino, born.tv_sec * 1'000'000'000 + born.tv_nsec);
}

Result<> File::close() {
  // Not repeated after a signal: Linux has closed the file even then.
  if (::close(descriptor_.release()) != 0 && errno != EINTR) return system_failure(*this);
  return {};
}

Result<std::string> read_file(const Path& path, uint64_t limit) {
  const File file = TRY(File::open(path));
  limit = std::min(limit, is_device(file) ? 0 : kLargestInMemory);
  const auto too_large = [&] {
    return fail(Error::io(IoKind::kInvalidData, fmt::format("file is larger than {} bytes", limit))
                    .about(path));
  };
  const uint64_t size = TRY(file.status()).size;
  if (size > limit) return too_large();
  // The size is only a hint: the file may grow, and some files of the system report none.
  std::string content(size + 1, '\0');
  size_t filled = 0;
  while (true) {
    const size_t wanted = content.size() - filled;
    const size_t count = TRY(file.read({content.data() + filled, wanted}));
    filled += count;
    if (filled > limit) return too_large();
    if (count < wanted) break;
    content.resize(content.size() * 2);
  }
  content.resize(filled);
  return content;
}

Result<> write_new_file(const Path& path, std::string_view bytes) {
  File file = TRY(File::create_new(path));
  Result<> written = file.write(bytes);
  if (written) written = file.close();
  if (!written) ::unlink(path.c_str());
  return written;
}

Result<> sync(const Path& path) {
  const FileStatus status = TRY(link_status(path));
  if (status.is_regular()) return TRY(File::open(path)).sync();
  if (!status.is_folder()) return {};
  for (const std::string& name : TRY(list_folder(path))) TRY(sync(path / name));
  sync_folder(path);
  return {};
}

Result<> install(const Path& finished, const Path& destination) {
  TRY(sync(finished));
  return move_replacing(finished, destination);
}

Result<> install_new(const Path& finished, const Path& destination) {
  TRY(sync(finished));
  return move_new(finished, destination);
}

Result<> rename_replacing(const Path& from, const Path& to) {
  if (::rename(from.c_str(), to.c_str()) != 0) return system_failure(from);
  return {};
}

Result<> move_replacing(const Path& from, const Path& to) {
  TRY(rename_replacing(from, to));
  sync_names(from, to);
  return {};
}

Result<> move_new(const Path& from, const Path& to) {
  if (::renameat2(AT_FDCWD, from.c_str(), AT_FDCWD, to.c_str(), RENAME_NOREPLACE) != 0) {
    if (errno != EINVAL && errno != ENOSYS) return system_failure(from);
    // A file system without that flag. Only one program can make something of this name, and may
    // then replace it.
    const bool is_folder = TRY(link_status(from)).is_folder();
    TRY(is_folder ? create_new_folder(to) : write_new_file(to, ""));
    if (const auto moved = rename_replacing(from, to); !moved) {
      is_folder ? ::rmdir(to.c_str()) : ::unlink(to.c_str());
      return moved;
    }
  }
  sync_names(from, to);
  return {};
}

Result<> copy_new(const Path& from, const Path& to, const CancelToken& cancel) {
  const File source = TRY(File::open(from));
  if (TRY(source.status()).is_folder()) return fail(Error::io(EISDIR, from));
  File target = TRY(File::create_new(to));
  Result<> copied = copy_content(source, target, cancel);
  if (copied) copied = target.close();
  if (!copied) ::unlink(to.c_str());
  return copied;
}

Result<> link_or_copy_new(const Path& from, const Path& to, const CancelToken& cancel) {
  // A link's second name would be one more link, so its file is copied.
  if (TRY(link_status(from)).is_regular() && ::link(from.c_str(), to.c_str()) == 0) return {};
  return copy_new(from, to, cancel);
}

Result<> create_folders(const Path& path) {
  if (is_folder(path)) return {};
  if (NeverAnew::holds_for(path)) return fail(Error::io(ENOENT, path));
  if (const Path parent = path.parent_path(); !parent.empty() && parent != path)
    if (const auto made = create_folders(parent); !made)
      return fail(in_missing_folder(made.error()));
  // What the programs keep is nobody else's business, also where homes are open to all.
  const mode_t rights = path == application_data_folder().value_or("") ? 0700 : 0777;
  if (::mkdir(path.c_str(), rights) != 0 && !(errno == EEXIST && is_folder(path)))
    return system_failure(path);
  return {};
}

Result<> create_new_folder(const Path& path) {
  if (::mkdir(path.c_str(), 0777) != 0) return system_failure(path);
  return {};
}

Result<> remove_file(const Path& path) {
  if (::unlink(path.c_str()) != 0 && errno != ENOENT) return system_failure(path);
  return {};
}

Result<> remove_tree(const Path& path) {
  std::error_code error;
  std::filesystem::remove_all(path, error);
  if (error) return fail(Error::io(error.value(), path));
  return {};
}

void remove_abandoned(const Path& folder, std::string_view prefix, std::string_view suffix,
                      std::chrono::seconds quiet) {
  const Time limit = now() - quiet;
  const auto unchanged = [&](const Path& path) {
    const auto status = link_status(path);
    return status && status->modified < limit;
  };
  const auto names = list_folder(folder).value_or(std::vector<std::string>());
  for (const std::string& name : names) {
    if (!name.starts_with(prefix) || !name.ends_with(suffix)) continue;
    const Path path = folder / name;
    // A folder's own time tells only of its direct entries.
    const auto inside = list_folder(path).value_or(std::vector<std::string>());
    if (unchanged(path) && std::ranges::all_of(inside, [&](const std::string& entry) {
          return unchanged(path / entry);
        }))
      (void)remove_tree(path);
  }
}

Result<std::vector<std::string>> list_folder(const Path& path) {
  std::error_code error;
  std::vector<std::string> names;
  for (std::filesystem::directory_iterator entry(path, error), end; !error && entry != end;
       entry.increment(error))
    names.push_back(entry->path().filename().native());
  if (error) return fail(Error::io(error.value(), path));
  std::ranges::sort(names);
  return names;
}

Result<Path> real_path(const Path& path) {
  const std::unique_ptr<char, decltype(&std::free)> resolved(::realpath(path.c_str(), nullptr),
                                                             &std::free);
  if (!resolved) return system_failure(path);
  return Path(resolved.get());
}

Result<Path> absolute_path(const Path& path) {
  std::error_code error;
  Path result = std::filesystem::absolute(path, error);
  if (!error && std::ranges::find(result, Path("..")) != result.end())
    result = std::filesystem::weakly_canonical(result, error);
  if (error) return fail(Error::io(error.value(), path));
  return tidy(result);
}

Result<Descriptor> read_from(std::function<void(const File& pipe)> write) {
  Pipe pipe = TRY(Pipe::make());
  try {
    std::thread([write = std::move(write), to = File(std::move(pipe.write))] {
      write(to);
    }).detach();
  } catch (const std::system_error&) {  // the system gives no more threads
    return fail(Error::io(EAGAIN));
  }
  return std::move(pipe.read);
}

}  // namespace torvane::platform
