#pragma once

#include <cstdint>
#include <filesystem>
#include <string>
#include <vector>

namespace sample {

// Writes a JPEG file with what a phone notes in its photos. The time reads "2026:05:17 10:30:00".
// False when the file can't be written.
bool write_photo(const std::filesystem::path& file, const std::vector<uint8_t>& pixels, int width,
                 int height, int focal_length_in_35mm, const std::string& time);

}  // namespace sample
