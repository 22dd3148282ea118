#include "reconstruction/splats/identity.h"

#include "base/sha256.h"
#include "platform/files.h"
#include "reconstruction/splats/splat_file.h"

namespace torvane::reconstruction {

JSON_RECORD(GaussianIdentity, required("sha256", &GaussianIdentity::sha256),
            required("splatCount", &GaussianIdentity::splat_count),
            required("shDegree", &GaussianIdentity::sh_degree));

namespace {

// Two at a time. A number is not finite when all bits of its exponent are set; only then does
// adding the lowest one of them reach the sign.
bool all_finite(std::string_view floats) {
  constexpr uint64_t kExponents = 0x7F8000007F800000, kLowest = 0x0080000000800000;
  uint64_t found = 0;
  size_t i = 0;
  for (; i + sizeof(uint64_t) <= floats.size(); i += sizeof(uint64_t)) {
    uint64_t pair;
    std::memcpy(&pair, floats.data() + i, sizeof pair);
    found |= (pair & kExponents) + kLowest;
  }
  return (found & 0x8000000080000000) == 0 &&
         (i == floats.size() || std::isfinite(float_at(floats.data() + i)));
}

bool all_turned(std::string_view records, size_t stride, const std::array<size_t, 4>& rotation) {
  for (size_t record = 0; record < records.size(); record += stride) {
    double squared = 0;
    for (size_t offset : rotation) {
      const double part = float_at(records.data() + record + offset);
      squared += part * part;
    }
    if (squared < 1e-20) return false;
  }
  return true;
}

std::unexpected<Error> initialization_failure(std::string_view reason) {
  return damaged(fmt::format("Brush initialization contract: {}", reason));
}

}  // namespace

Result<IdentifiedGaussian> compute_gaussian_identity(const Path& path, const CancelToken& cancel) {
  TRY(cancel.check());
  const SplatFile file = TRY(SplatFile::open_exact(path));
  const GaussianPlyHeader& header = file.header();
  if (header.vertex_count == 0)
    return fail(unsupported_ply_error("Gaussian output contains zero points"));

  const auto rotation = header.offsets({"rot_0", "rot_1", "rot_2", "rot_3"});
  std::atomic<bool> turned = true;
  Sha256 digest;
  digest.add(header.text);
  TRY(file.stream_records(
      cancel,
      [&](uint64_t, std::string_view records) -> Result<> {
        if (!all_finite(records))
          return fail(unsupported_ply_error("Non-finite Gaussian attributes"));
        if (!all_turned(records, header.stride, rotation)) turned = false;
        return {};
      },
      [&](uint64_t, std::string_view records) -> Result<> {
        digest.add(records);
        return {};
      }));
  std::array<char, 1> more;
  if (file.read_at(file.size(), more))
    return fail(unsupported_ply_error("PLY data length mismatch"));
  if (!turned) return fail(unsupported_ply_error("Invalid Gaussian rotation"));
  return IdentifiedGaussian{.identity = {.sha256 = digest.hex(),
                                         .splat_count = header.vertex_count,
                                         .sh_degree = header.sh_degree()},
                            .file_size = file.size()};
}

Result<IdentifiedGaussian> identify_initialization(const Path& path, const CancelToken& cancel) {
  TRY(cancel.check());
  if (!TRY(platform::link_status(path)).is_regular())
    return initialization_failure("initialization entry changed");
  return compute_gaussian_identity(path, cancel);
}

Result<> verify_initialization(const Path& path, const IdentifiedGaussian& recorded,
                               const CancelToken& cancel) {
  if (!TRY(platform::link_status(path)).is_regular())
    return initialization_failure("initialization entry changed before archive");
  const IdentifiedGaussian now = TRY(compute_gaussian_identity(path, cancel));
  if (now.file_size != recorded.file_size ||
      now.identity.splat_count != recorded.identity.splat_count ||
      now.identity.sha256 != recorded.identity.sha256)
    return initialization_failure("initialization content changed before archive");
  return {};
}

}  // namespace torvane::reconstruction
