#include "reconstruction/mapping/first_images.h"

#include "reconstruction/colmap/camera.h"
#include "reconstruction/colmap/database.h"
#include "reconstruction/mapping/name_list.h"

namespace torvane::reconstruction {
namespace {

constexpr size_t kMostCandidates = 3;

struct Candidate {
  int64_t image_id = 0;
  bool has_focal_length = false;  // from the picture's metadata
  std::vector<int64_t> neighbours;
  uint64_t matches = 0;
  uint64_t most_matches = 0;  // with one neighbour
};
using Candidates = std::map<int64_t, Candidate>;

// The images that the mapper uses; nothing when one has a camera that nobody can judge.
Result<std::optional<Candidates>> read_images(const ColmapDatabase& database, const NameSet& listed,
                                              const CancelToken& cancel) {
  Candidates images;
  auto row = TRY(
      database.query("SELECT images.image_id,images.name,cameras.prior_focal_length,cameras.model "
                     "FROM images JOIN cameras USING(camera_id)"));
  while (TRY(row.next())) {
    TRY(cancel.check());
    if (!listed.empty() && !listed.contains(TRY(row.text(1)))) continue;
    const CameraModelLayout* camera = find_camera_model(TRY(row.number<int32_t>(3)));
    if (!camera || !camera->perspective) return std::nullopt;
    const auto id = TRY(row.number<int64_t>(0));
    if (id < 1 || id >= ImagePair::kFactor) return fail("Invalid COLMAP image identifier");
    const bool has_focal_length = TRY(row.number<int64_t>(2)) != 0;
    images[id] = {.image_id = id, .has_focal_length = has_focal_length};
  }
  return images;
}

Result<> read_matches(const ColmapDatabase& database, Candidates& images,
                      const CancelToken& cancel) {
  auto row = TRY(database.query(
      "SELECT pair_id,rows FROM two_view_geometries WHERE rows>=15 AND config NOT IN (0,1) "
      "ORDER BY pair_id"));
  while (TRY(row.next())) {
    TRY(cancel.check());
    const auto [first, second] = ImagePair(TRY(row.number<int64_t>(0)));
    if (first < 1 || first >= second) return fail("Invalid COLMAP image pair identifier");
    const auto one = images.find(first), other = images.find(second);
    if (one == images.end() || other == images.end()) continue;
    const auto matches = TRY(row.number<uint64_t>(1));
    for (auto& [image, neighbour] : {std::pair{&one->second, second}, {&other->second, first}}) {
      image->neighbours.push_back(neighbour);
      image->most_matches = std::max(image->most_matches, matches);
      if (__builtin_add_overflow(image->matches, matches, &image->matches))
        return fail("COLMAP correspondence count overflow");
    }
  }
  return {};
}

// Each next one sees as many images as possible that none before it sees.
std::vector<uint32_t> choose(const Candidates& images) {
  std::vector<const Candidate*> left;
  for (const auto& [id, image] : images)
    if (image.matches != 0) left.push_back(&image);
  std::ranges::stable_sort(left, [](const Candidate* a, const Candidate* b) {
    return std::pair(a->has_focal_length, a->matches) > std::pair(b->has_focal_length, b->matches);
  });

  std::vector<uint32_t> chosen;
  std::set<int64_t> covered;
  const auto gain = [&](const Candidate* image) {
    if (chosen.empty()) return std::ptrdiff_t{0};  // the first is the best by itself
    return std::ranges::count_if(image->neighbours,
                                 [&](int64_t id) { return !covered.contains(id); }) +
           !covered.contains(image->image_id);
  };
  while (!left.empty() && chosen.size() < kMostCandidates) {
    const auto best = std::ranges::max_element(left, {}, gain);
    const Candidate* image = *best;
    left.erase(best);
    chosen.push_back(static_cast<uint32_t>(image->image_id));
    covered.insert(image->image_id);
    covered.insert(image->neighbours.begin(), image->neighbours.end());
  }
  return chosen;
}

bool match_well(const Candidates& images) {
  constexpr uint64_t kFirstPair = 100;  // COLMAP begins with no fewer matches
  const auto well = std::ranges::count_if(
      images, [](const auto& image) { return image.second.most_matches >= kFirstPair; });
  return static_cast<size_t>(well) * 3 >= images.size() * 2;
}

}  // namespace

Result<std::optional<FirstImages>> select_first_images(const MapperCommand& command,
                                                       const CancelToken& cancel) {
  NameSet listed;
  if (command.image_list) listed = TRY(read_name_list(*command.image_list, "Mapper"));
  const auto database = TRY(ColmapDatabase::open_immutable(command.database));
  auto images = TRY(read_images(database, listed, cancel));
  if (!images) return std::nullopt;
  if (!listed.empty() && images->size() != listed.size())
    return fail("Mapper image list does not match the feature database");
  TRY(read_matches(database, *images, cancel));
  return FirstImages{.image_ids = choose(*images),
                     .input_images = images->size(),
                     .match_well = match_well(*images)};
}

}  // namespace torvane::reconstruction
