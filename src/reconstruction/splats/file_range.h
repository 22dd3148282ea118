// Models outside of any project, which the pages read and write piece by piece.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "platform/files.h"

namespace torvane::reconstruction {

// Fewer bytes than asked for only at the file's end. Fails when the file is not the expected one.
Result<std::string> read_file_range(const Path& path, uint64_t offset, size_t length,
                                    const std::optional<platform::FileStamp>& expected = {});

// Over what stands there in an existing file, or behind it. Never for a file that may be a second
// name of one of the user's.
Result<> write_file_bytes(const Path& path, std::string_view bytes, uint64_t offset = 0);

}  // namespace torvane::reconstruction
