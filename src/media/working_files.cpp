#include "media/working_files.h"

#include "platform/files.h"

namespace torvane::media {
namespace {

// Always the same name, so that what a crash has left is replaced by the next try.
template <class Make>
Result<> make_beside(const Path& destination, Make make) {
  Path partial = destination;
  partial += ".partial";
  TRY(platform::remove_file(partial));
  TRY(make(partial));
  TRY(platform::rename_replacing(partial, destination));
  // Renaming one name of a file to another name of the same file leaves both.
  return platform::remove_file(partial);
}

}  // namespace

Result<> place_file(const Path& source, const Path& destination, const CancelToken& cancel) {
  return make_beside(destination, [&](const Path& partial) {
    return platform::link_or_copy_new(source, partial, cancel);
  });
}

Result<> copy_file(const Path& source, const Path& destination, const CancelToken& cancel) {
  return make_beside(destination, [&](const Path& partial) {
    return platform::copy_new(source, partial, cancel);
  });
}

Result<> write_working_file(const Path& destination, std::string_view bytes) {
  return make_beside(destination,
                     [&](const Path& partial) { return platform::write_new_file(partial, bytes); });
}

}  // namespace torvane::media
