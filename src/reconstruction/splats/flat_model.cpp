#include "reconstruction/splats/flat_model.h"

#include "reconstruction/splats/block_stream.h"

namespace torvane::reconstruction {

FlatModel::FlatModel(SplatFile source) : source_(std::move(source)) {
  GaussianPlyHeader header = source_.header();
  std::erase_if(header.property_offsets,
                [](const auto& property) { return property.first.starts_with("f_rest_"); });
  for (const auto& [name, offset] : header.property_offsets) kept_.push_back(offset);
  std::ranges::sort(kept_);
  header.stride = kept_.size() * sizeof(float);
  for (auto& [name, offset] : header.property_offsets)
    offset = (std::ranges::lower_bound(kept_, offset) - kept_.begin()) * sizeof(float);
  header_ = header.with_vertex_count(header.vertex_count);
}

Result<FlatModel> FlatModel::open(const Path& source) {
  return FlatModel(TRY(SplatFile::open(source)));
}

uint64_t FlatModel::size() const {
  return header_.size() + source_.header().vertex_count * kept_.size() * sizeof(float);
}

Result<> FlatModel::write_to(const platform::File& file) const {
  TRY(file.write(header_));
  const size_t stride = source_.header().stride;
  const uint64_t count = source_.header().vertex_count, at_once = kBlockBytes / stride + 1;
  const auto make = [&](uint64_t index, std::string& block) -> Result<> {
    const uint64_t first = index * at_once, splats = std::min(at_once, count - first);
    block.resize(splats * stride);
    TRY(source_.read_records(first, block));
    char* to = block.data();  // never overtakes what is still to be read
    for (const char *splat = block.data(), *end = splat + block.size(); splat < end;
         splat += stride)
      for (const size_t offset : kept_) {
        std::memmove(to, splat + offset, sizeof(float));
        to += sizeof(float);
      }
    block.resize(to - block.data());
    return {};
  };
  const auto take = [&](uint64_t, std::string& block) { return file.write(block); };
  return stream_blocks((count + at_once - 1) / at_once, {}, make, take);
}

}  // namespace torvane::reconstruction
