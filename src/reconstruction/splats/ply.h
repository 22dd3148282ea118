// The one dialect of PLY that splat models are kept in: binary little-endian, a `vertex` element
// of 32-bit floats only, spherical harmonics of degree 0 to 3. Other files are refused with a
// reason; further float properties are carried along untouched.
#pragma once

#include <array>
#include <cstdint>
#include <cstring>
#include <map>
#include <optional>
#include <string>
#include <string_view>

#include "base/result.h"

namespace torvane::reconstruction {

inline constexpr size_t kMaximumPlyHeader = 1 << 20;

// Absent when so many f_rest_ properties make no whole degree.
std::optional<uint32_t> sh_degree_of(size_t f_rest_count);

struct GaussianPlyHeader {
  std::string text;  // as read; the first record follows it
  std::map<std::string, size_t, std::less<>> property_offsets;  // inside a record
  uint64_t vertex_count = 0;
  size_t stride = 0;        // bytes in a record
  size_t f_rest_count = 0;  // 0, 9, 24 or 45

  uint32_t sh_degree() const { return *sh_degree_of(f_rest_count); }
  // The names must be there: the required ones always are.
  template <size_t N>
  std::array<size_t, N> offsets(const std::string_view (&names)[N]) const {
    std::array<size_t, N> result;
    for (size_t i = 0; i < N; ++i) result[i] = property_offsets.find(names[i])->second;
    return result;
  }
  // The header of a new file with so many of these records. Only what many programs can't read is
  // changed: empty elements, other names of the float, signs of other scripts, Windows' line ends.
  std::string with_vertex_count(uint64_t count) const;
};

// Takes the start of the file: all of it, or at least one byte more than a header may have.
Result<GaussianPlyHeader> parse_gaussian_ply_header(std::string_view start,
                                                    bool allow_empty_vertices = false);

// A property inside a record.
inline float float_at(const char* place) {
  float value;
  std::memcpy(&value, place, sizeof value);
  return value;
}
inline void set_float(char* place, double value) {
  const float narrow = static_cast<float>(value);
  std::memcpy(place, &narrow, sizeof narrow);
}

// What every refusal of a splat model looks like.
Error unsupported_ply_error(std::string_view message);

}  // namespace torvane::reconstruction
