// Files and folders. Every failure is an I/O error with the system's number. Nothing here follows a
// symbolic link where it writes, and nothing replaces a file unless its name says so.
#pragma once

#include <cstdint>
#include <functional>
#include <limits>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "base/cancel_token.h"
#include "base/result.h"
#include "base/time.h"
#include "platform/descriptor.h"

namespace torvane::platform {

enum class FileKind { kRegular, kFolder, kLink, kOther };

// What is kept of a file to know it again later, when its identity may be another.
struct FileStamp {
  uint64_t size = 0;
  std::optional<uint64_t> modified_ms;  // since 1970; of some files it was not kept
};

struct FileStatus {
  FileKind kind = FileKind::kOther;
  uint64_t size = 0;
  Time modified;
  Time changed;  // also when only names or rights did; no program can set it back
  // Together the identity of a file, whatever names it has.
  uint64_t device = 0, inode = 0;

  bool is_regular() const { return kind == FileKind::kRegular; }
  bool is_folder() const { return kind == FileKind::kFolder; }
  bool same_file(const FileStatus& other) const {
    return device == other.device && inode == other.inode;
  }
  // Nobody wrote to the file in between. It may have got another name.
  bool is_unchanged_since(const FileStatus& earlier) const {
    return same_file(earlier) && size == earlier.size && modified == earlier.modified;
  }
  // Not even one who restored its time; a new name counts too.
  bool is_untouched_since(const FileStatus& earlier) const {
    return is_unchanged_since(earlier) && changed == earlier.changed;
  }
  bool matches(const FileStamp& stamp) const;
};

Result<FileStatus> file_status(const Path& path);  // of a link: what it leads to
Result<FileStatus> link_status(const Path& path);  // of a link: the link
bool is_file(const Path& path);
bool is_folder(const Path& path);
// Something has this name, be it a broken link.
bool path_exists(const Path& path);
bool is_forbidden(const Path& path);  // to this user, for reading or for writing

// An open file. Reading and writing go on until all is done or fails.
class File {
 public:
  static Result<File> open(const Path& path);  // for reading; never waits, not even for a pipe
  static Result<File> create_new(const Path& path);     // for writing; fails where something exists
  static Result<File> append(const Path& path);         // created when missing
  static Result<File> open_to_write(const Path& path);  // keeps what is not written over

  // Fewer bytes than asked for only at the end of the file.
  Result<size_t> read(std::span<char> buffer) const;
  Result<size_t> read_at(uint64_t offset, std::span<char> buffer) const;
  Result<> write(std::string_view bytes) const;
  Result<> write_at(uint64_t offset, std::string_view bytes) const;
  // Until the bytes are on the disk.
  Result<> sync() const;
  Result<FileStatus> status() const;
  // Tells the file from all others, also from a later one that has got its name and inode.
  Result<std::string> identity() const;
  // Reports what the file system found wrong only now; the destructor closes without a word.
  Result<> close();
  int descriptor() const { return descriptor_.number(); }

 private:
  friend Result<Descriptor> read_from(std::function<void(const File& pipe)> write);
  explicit File(Descriptor descriptor) : descriptor_(std::move(descriptor)) {}
  Descriptor descriptor_;
};

// The reading end of a pipe. On another thread `write` gets the other end, where writing fails once
// nobody reads any more.
Result<Descriptor> read_from(std::function<void(const File& pipe)> write);

// The whole content; a larger file than the limit is an error of kind InvalidData.
Result<std::string> read_file(const Path& path,
                              uint64_t limit = std::numeric_limits<uint64_t>::max());
// A new file with this content; on failure none is left.
Result<> write_new_file(const Path& path, std::string_view bytes);
// Until the file, or the folder with all that it holds, is on the disk.
Result<> sync(const Path& path);

// How a finished file gets its name when somebody is told that it is safe: its content is on the
// disk first, then it is renamed, then the folder remembers that. So a power cut leaves the old
// file or the new one, whole. A folder is installed with all that it holds.
Result<> install(const Path& finished, const Path& destination);  // replaces what is there
// Fails with AlreadyExists where something has the name.
Result<> install_new(const Path& finished, const Path& destination);

// The rename alone, and the folder remembers it: for what is on the disk already.
Result<> move_replacing(const Path& from, const Path& to);
// Renames, replacing, without waiting: for files that can be made again.
Result<> rename_replacing(const Path& from, const Path& to);
// Fails with AlreadyExists where something has the new name.
Result<> move_new(const Path& from, const Path& to);
// A new file with the content of another: its blocks shared where the file system can.
Result<> copy_new(const Path& from, const Path& to, const CancelToken& cancel = {});
// A second name for a regular file, or a copy where the file system allows no second name. The file
// must then never be written in place: it may be the user's own.
Result<> link_or_copy_new(const Path& from, const Path& to, const CancelToken& cancel = {});

Result<> create_folders(const Path& path);  // with missing parents; an existing folder is fine
// Fails with AlreadyExists where something has the name, so that only one program gets it.
Result<> create_new_folder(const Path& path);
Result<> remove_file(const Path& path);  // a missing file is fine
// A folder with all it holds, links themselves and not what they lead to; missing is fine.
Result<> remove_tree(const Path& path);
// Removes what a killed program has left in a folder: entries whose names begin and end so, and in
// which nothing has changed for so long. Failures are no harm.
void remove_abandoned(const Path& folder, std::string_view prefix, std::string_view suffix = "",
                      std::chrono::seconds quiet = std::chrono::hours(1));
// The names in a folder, ordered by bytes.
Result<std::vector<std::string>> list_folder(const Path& path);
// Absolute, links resolved.
Result<Path> real_path(const Path& path);
// Absolute and free of "..", also where nothing is yet. Links are resolved only where ".." is.
Result<Path> absolute_path(const Path& path);

}  // namespace torvane::platform
