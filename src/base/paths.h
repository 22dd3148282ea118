// Paths as values: nothing here looks at the disk. A path is bytes; where it becomes text for a
// document it has to be UTF-8, where it is shown to a person invalid bytes are replaced.
#pragma once

#include <filesystem>
#include <string>
#include <string_view>

namespace torvane {

using Path = std::filesystem::path;

std::string shown(const Path& path);

// Without repeated and trailing separators and "." components; ".." is kept, because behind a link
// it means another folder.
Path tidy(const Path& path);

// By components after tidy(): "/a//b/" is "/a/b". Case counts.
bool same_path(const Path& a, const Path& b);
// The path is the root or lies below it. A path with ".." never counts as inside.
bool is_inside(const Path& path, const Path& root);

// Exactly one ordinary name: not empty, "." or "..", without separators, ":" and NUL.
bool is_plain_component(std::string_view name);
// A relative path of ordinary names only, safe to join to a folder.
bool is_plain_relative(const Path& path);

}  // namespace torvane
