#include "reconstruction/mapping/one_place.h"

#include <algorithm>
#include <cmath>
#include <map>

#include "reconstruction/colmap/camera.h"
#include "reconstruction/colmap/database.h"
#include "reconstruction/colmap/validation_error.h"
#include "reconstruction/rotation.h"

namespace torvane::reconstruction {
namespace {

// Of pairs of pictures, and of the matches in each.
constexpr size_t kLeastPairs = 10, kMostPairs = 100;
constexpr size_t kLeastMatches = 30, kMostMatches = 100;
// Noise hides what a smaller motion is made of.
constexpr double kLeastMotion = 0.15;
// Measured, on nine tenths of the pairs: 0.0012 and less on a tripod, 0.004 where a hand moved the
// camera by a few centimetres.
constexpr double kStillness = 0.002;
// Of the motion that turning can't explain. Measured: less than 0.9 % on the spot, 2 % where an arm
// swings the camera around the body in a small room, 4 % and more where somebody walked.
constexpr double kMostUnexplained = 0.01;
constexpr double kShortestLens = 0.4, kLongestLens = 1.6;
// A camera that glides over flat ground shifts its pictures, as an endless lens does that turns.
// Others bend them as well, so that an endless one leaves 4 % and more unexplained.
constexpr double kEndlessLens = 10, kUnexplainedByEndless = 0.03;

// Lengths on a picture are parts of its longer edge; places count from the middle.
struct Place {
  double x = 0, y = 0;
};
using Places = std::vector<Place>;

struct Pair {
  Places from, to;  // of the same things
  double motion = 0;
};

// What this share of the values doesn't exceed.
double quantile(std::vector<double> values, double share) {
  const auto at = values.begin() + static_cast<std::ptrdiff_t>(share * (values.size() - 1));
  std::ranges::nth_element(values, at);
  return *at;
}

Point direction(const Place& place, double focal_length) {
  const double length = std::hypot(place.x, place.y, focal_length);
  return {place.x / length, place.y / length, focal_length / length};
}

// The share of the pair's motion that remains when the camera is turned as well as possible.
double unexplained_motion(const Pair& pair, double focal_length) {
  std::vector<Point> from, to;
  for (const Place& place : pair.from) from.push_back(direction(place, focal_length));
  for (const Place& place : pair.to) to.push_back(direction(place, focal_length));

  Quaternion turn = {0, 0, 0, 1};
  // Matches that are further off than this count little: some are wrong.
  for (const double tolerance : {1.0, 1.0, 1.0, 0.1, 0.03, 0.01, 0.003, 0.003}) {
    const Matrix3 matrix = to_matrix(turn);
    Matrix3 sum{};  // symmetric; times the missing turn it gives the torque
    Point torque{};
    for (size_t i = 0; i < from.size(); ++i) {
      const Point a = {dot(matrix[0], from[i]), dot(matrix[1], from[i]), dot(matrix[2], from[i])};
      const Point pull = cross(a, to[i]);
      const double weight = 1 / (1 + dot(pull, pull) * std::pow(focal_length / tolerance, 2));
      for (size_t row = 0; row < 3; ++row) {
        torque[row] += weight * pull[row];
        for (size_t column = 0; column < 3; ++column)
          sum[row][column] += weight * ((row == column) - a[row] * a[column]);
      }
    }
    const Matrix3 adjoint = {cross(sum[1], sum[2]), cross(sum[2], sum[0]), cross(sum[0], sum[1])};
    const double scale = 2 * dot(sum[0], adjoint[0]);
    Quaternion missing = {0, 0, 0, 1};
    for (size_t axis = 0; axis < 3; ++axis) missing[axis] = dot(adjoint[axis], torque) / scale;
    turn = normalized(multiply(missing, turn));
  }

  std::vector<double> distances;
  for (size_t i = 0; i < from.size(); ++i) {
    const Point seen = rotate_by_quaternion(turn, from[i]);
    const double depth = std::max(seen[2], 0.01) / focal_length;
    distances.push_back(std::hypot(seen[0] / depth - pair.to[i].x, seen[1] / depth - pair.to[i].y));
  }
  return quantile(std::move(distances), 0.75) / pair.motion;
}

// By turning this lens, up to this share of the motion. A tenth of the pairs may tell otherwise.
bool is_explained_by(double focal_length, double most_unexplained, const std::vector<Pair>& pairs) {
  size_t others = 0;
  return std::ranges::none_of(pairs, [&](const Pair& pair) {
    return unexplained_motion(pair, focal_length) > most_unexplained &&
           ++others > pairs.size() / 10;
  });
}

// Nothing for a camera whose pictures aren't flat.
Result<std::optional<Places>> read_keypoints(const ColmapDatabase& database, int64_t image) {
  auto row = TRY(database.query(
      fmt::format("SELECT keypoints.rows,keypoints.cols,keypoints.data,width,height,model "
                  "FROM keypoints JOIN images USING(image_id) JOIN cameras USING(camera_id) "
                  "WHERE image_id={}",
                  image)));
  if (!TRY(row.next())) return artifact_unavailable_error();
  const DatabaseMatrix keypoints = TRY(row.matrix(0, sizeof(float)));
  const auto width = TRY(row.number<uint32_t>(3)), height = TRY(row.number<uint32_t>(4));
  const CameraModelLayout* camera = find_camera_model(TRY(row.number<int32_t>(5)));
  if (!camera || !camera->perspective) return std::nullopt;
  if (!is_keypoint_width(keypoints.cols)) return artifact_unavailable_error();

  const double longer_edge = std::max({width, height, 1u});
  Places places;
  for (uint64_t i = 0; i < keypoints.rows; ++i) {
    std::array<float, 2> keypoint;
    std::memcpy(keypoint.data(), keypoints.data.data() + i * keypoints.cols * sizeof(float),
                sizeof keypoint);
    if (!std::isfinite(keypoint[0]) || !std::isfinite(keypoint[1]))
      return artifact_unavailable_error();
    places.push_back(
        {(keypoint[0] - width / 2.0) / longer_edge, (keypoint[1] - height / 2.0) / longer_edge});
  }
  return places;
}

// Scattered over all that match well. None where a camera's pictures aren't flat.
Result<std::vector<Pair>> read_pairs(const ColmapDatabase& database) {
  auto row = TRY(database.query(
      fmt::format("SELECT pair_id,rows,cols,data FROM two_view_geometries WHERE pair_id IN "
                  "(SELECT pair_id FROM two_view_geometries WHERE rows>={} "
                  "ORDER BY pair_id%65521*48271%65521,pair_id LIMIT {})",
                  kLeastMatches, kMostPairs)));
  std::map<int64_t, Places> keypoints;
  std::vector<Pair> pairs;
  while (TRY(row.next())) {
    const auto [first, second] = ImagePair(TRY(row.number<int64_t>(0)));
    for (const int64_t image : {first, second}) {
      if (keypoints.contains(image)) continue;
      auto places = TRY(read_keypoints(database, image));
      if (!places) return {};
      keypoints[image] = *std::move(places);
    }
    const DatabaseMatrix matches = TRY(row.matrix(1, sizeof(uint32_t)));
    if (matches.cols != 2) return artifact_unavailable_error();
    Pair& pair = pairs.emplace_back();
    std::vector<double> motions;
    for (uint64_t i = 0; i < matches.rows; i += 1 + matches.rows / kMostMatches) {
      std::array<uint32_t, 2> match;
      std::memcpy(match.data(), matches.data.data() + i * sizeof match, sizeof match);
      if (match[0] >= keypoints[first].size() || match[1] >= keypoints[second].size())
        return artifact_unavailable_error();
      const Place from = keypoints[first][match[0]], to = keypoints[second][match[1]];
      pair.from.push_back(from);
      pair.to.push_back(to);
      motions.push_back(std::hypot(to.x - from.x, to.y - from.y));
    }
    pair.motion = quantile(std::move(motions), 0.5);
  }
  return pairs;
}

}  // namespace

Result<bool> taken_from_one_place(const Path& database) {
  std::vector<Pair> pairs = TRY(read_pairs(TRY(ColmapDatabase::open_immutable(database))));
  const size_t all = pairs.size();
  // Whatever has moved before it.
  const size_t moved =
      std::ranges::count_if(pairs, [](const Pair& pair) { return pair.motion > kStillness; });
  if (all > 0 && moved <= all / 10) return true;
  std::erase_if(pairs, [](const Pair& pair) { return pair.motion < kLeastMotion; });
  // A few may be a turn at one place of a walk.
  if (pairs.size() < std::max(kLeastPairs, all / 3)) return false;

  if (is_explained_by(kEndlessLens, kUnexplainedByEndless, pairs)) return false;
  for (double lens = kShortestLens; lens < kLongestLens; lens *= 1.05)
    if (is_explained_by(lens, kMostUnexplained, pairs)) return true;
  return false;
}

}  // namespace torvane::reconstruction
