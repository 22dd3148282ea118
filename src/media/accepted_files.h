// Which files are pictures and videos, and in what order a folder's pictures are numbered, shown to
// COLMAP and hashed everywhere in the system.
#pragma once

#include <compare>
#include <string_view>
#include <vector>

#include "base/result.h"

namespace torvane::media {

// In any letter case. The desktop program's pages have them from here, too.
inline constexpr std::string_view kPhotoExtensions[] = {"jpg", "jpeg", "png"};
inline constexpr std::string_view kVideoExtensions[] = {"mp4", "mov"};

bool is_supported_image_file(const Path& path);
bool is_supported_video_file(const Path& path);

// Counts as one of its folder's pictures. Links and folders don't, nor does "._a.jpg", in which a
// Mac keeps its notes on "a.jpg" where the disk has no other place for them.
bool is_folder_picture(const Path& file);

// Runs of digits compare by value, everything else byte by byte: img2 < img02 < img10. A true order
// of all texts: what ends first comes first, then the shorter, then the smaller bytes.
std::strong_ordering compare_natural(std::string_view a, std::string_view b);

// By file name without regard to letter case, by compare_natural.
void sort_by_image_name(std::vector<Path>& paths);

// By file name with regard to letter case: the order of pictures that were picked one by one.
void sort_by_source_name(std::vector<Path>& paths);

// The pictures directly in a folder, ordered by name. A path that is no folder itself, a link among
// them, is an unsupported path.
Result<std::vector<Path>> read_dir_sorted(const Path& folder);

}  // namespace torvane::media
