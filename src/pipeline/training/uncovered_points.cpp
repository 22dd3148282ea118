#include "pipeline/training/uncovered_points.h"

#define BOOST_ALLOW_DEPRECATED_HEADERS  // Boost's geometry takes one of its own
#include <boost/geometry.hpp>
#include <boost/geometry/index/rtree.hpp>
#include <cmath>

#include "reconstruction/colmap/model_reader.h"
#include "reconstruction/splats/splat_file.h"

namespace torvane::pipeline {
namespace {

using namespace reconstruction;
namespace geometry = boost::geometry;
using Place = geometry::model::point<float, 3, geometry::cs::cartesian>;
using Places = geometry::index::rtree<Place, geometry::index::quadratic<16>>;

constexpr std::string_view kPosition[] = {"x", "y", "z"};
constexpr std::string_view kColour[] = {"f_dc_0", "f_dc_1", "f_dc_2"};
constexpr std::string_view kScale[] = {"scale_0", "scale_1", "scale_2"};
constexpr double kColourBasis = 0.28209479177387814;  // of spherical harmonics of degree 0

Result<Places> read_places(const SplatFile& splats, const CancelToken& cancel) {
  std::vector<Place> places(splats.header().vertex_count);
  const auto offsets = splats.header().offsets(kPosition);
  const size_t stride = splats.header().stride;
  TRY(splats.stream_records(cancel, [&](uint64_t first, std::string_view records) -> Result<> {
    for (size_t i = 0; i < records.size() / stride; ++i) {
      const char* record = records.data() + i * stride;
      places[first + i] = Place(float_at(record + offsets[0]), float_at(record + offsets[1]),
                                float_at(record + offsets[2]));
    }
    return {};
  }));
  return Places(places);
}

Place place_of(const ColmapPoint3D& point) {
  const auto& [x, y, z] = point.position;
  return Place(static_cast<float>(x), static_cast<float>(y), static_cast<float>(z));
}

// The mean distance to the nearest three, the place itself left out.
double gap_around(const Place& place, const Places& points) {
  double sum = 0;
  int count = 0;
  for (auto near = points.qbegin(geometry::index::nearest(place, 4)); near != points.qend();
       ++near) {
    const double distance = geometry::distance(*near, place);
    sum += distance;
    count += distance > 0;
  }
  return count == 0 ? 0 : sum / count;
}

// As round and as large as the gaps between the points.
void append_splat(const GaussianPlyHeader& header, const ColmapPoint3D& point, double gap,
                  std::string& records) {
  records.resize(records.size() + header.stride, '\0');
  char* record = records.data() + records.size() - header.stride;
  for (size_t i = 0; i < 3; ++i) {
    set_float(record + header.offsets(kPosition)[i], point.position[i]);
    set_float(record + header.offsets(kColour)[i], (point.color[i] / 255.0 - 0.5) / kColourBasis);
    set_float(record + header.offsets(kScale)[i], std::log(gap / 2));
  }
  set_float(record + header.property_offsets.find("rot_0")->second, 1);
}

Result<> write_all(const SplatFile& splats, const std::string& added, const Path& target,
                   const CancelToken& cancel) {
  const GaussianPlyHeader& header = splats.header();
  platform::File file = TRY(platform::File::create_new(target));
  TRY(file.write(header.with_vertex_count(header.vertex_count + added.size() / header.stride)));
  TRY(splats.stream_records(
      cancel, [](uint64_t, std::string_view) { return Result<>(); },
      [&](uint64_t, std::string_view records) { return file.write(records); }));
  TRY(file.write(added));
  return file.close();
}

}  // namespace

Result<uint64_t> add_uncovered_points(const Path& splats, const Path& sparse_model,
                                      const Path& target, const CancelToken& cancel) {
  std::vector<Place> places;
  TRY(for_each_colmap_point(sparse_model, [&](ColmapPoint3D& point) -> Result<> {
    places.push_back(place_of(point));
    return {};
  }));
  const Places points(places);
  const SplatFile model = TRY(SplatFile::open(splats));
  const Places covered = TRY(read_places(model, cancel));

  std::string added;
  TRY(for_each_colmap_point(sparse_model, [&](ColmapPoint3D& point) -> Result<> {
    TRY(cancel.check());
    const Place place = place_of(point);
    const double gap = gap_around(place, points);
    const auto nearest = covered.qbegin(geometry::index::nearest(place, 1));
    if (gap > 0 && geometry::distance(*nearest, place) > gap)
      append_splat(model.header(), point, gap, added);
    return {};
  }));
  if (!added.empty()) TRY(write_all(model, added, target, cancel));
  return added.size() / model.header().stride;
}

}  // namespace torvane::pipeline
