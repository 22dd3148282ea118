#include "media/photos/focal_length.h"

#include <algorithm>
#include <cmath>

#include "base/threads.h"
#include "media/pictures/exif.h"

namespace torvane::media {
namespace {

// Of the picture on 35 mm film, by which focal lengths are compared.
constexpr double kFilmDiagonal = 43.27;

double diagonal(PictureSize size) { return std::hypot(size.width, size.height); }

// As COLMAP reads it.
std::optional<double> stated_focal_length(const Exif& exif, PictureSize size) {
  if (const auto on_film = exif.focal_length_on_film(); on_film.value_or(0) > 0)
    return *on_film / kFilmDiagonal * diagonal(size);
  const auto millimetres = exif.focal_length(), resolution = exif.sensor_resolution();
  const auto scale = units_per_millimetre(exif.sensor_resolution_unit());
  if (!millimetres || !resolution || !scale) return std::nullopt;
  return *millimetres * *resolution * *scale;
}

std::optional<double> read_focal_length(const Path& photo) {
  const PictureHeader header = read_picture_header(photo);
  for (const MetadataBlock& block : header.metadata) {
    if (block.kind != MetadataBlock::Kind::kExif) continue;
    const auto stated = stated_focal_length(Exif(block.bytes), header.size);
    if (stated && is_possible_focal_length(*stated, header.size)) return stated;
  }
  return std::nullopt;
}

}  // namespace

bool is_possible_focal_length(double pixels, PictureSize size) {
  constexpr double kShortest = 5, kLongest = 500;  // millimetres on film
  const double on_film = pixels / diagonal(size) * kFilmDiagonal;
  return on_film >= kShortest && on_film <= kLongest;
}

std::optional<double> units_per_millimetre(uint32_t unit) {
  // Inch, centimetre, millimetre, micrometre.
  constexpr double kUnits[] = {1 / 25.4, 0.1, 1, 1000};
  return unit >= 2 && unit <= 5 ? std::optional(kUnits[unit - 2]) : std::nullopt;
}

Result<std::optional<double>> usual_focal_length(const std::vector<Path>& photos,
                                                 const CancelToken& cancel) {
  std::vector<std::optional<double>> stated(photos.size());
  TRY(parallel_for(photos.size(), cancel, [&](size_t i) -> Result<> {
    stated[i] = read_focal_length(photos[i]);
    return {};
  }));
  std::erase(stated, std::nullopt);
  if (stated.empty()) return std::nullopt;
  const auto middle = stated.begin() + static_cast<ptrdiff_t>(stated.size() / 2);
  std::ranges::nth_element(stated, middle);
  return *middle;
}

}  // namespace torvane::media
