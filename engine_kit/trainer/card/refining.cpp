#include "trainer/card/refining.h"

#include <algorithm>

#include "trainer/card/shaders.h"

namespace trainer::card {
namespace {

constexpr size_t kMostAtOnce = 1 << 16;  // 32 MB

}  // namespace

Result<std::vector<float>> Refining::pulls(const SplatBlocks& model, size_t splats,
                                           const Buffer& pulls) {
  list_.separate();
  for (uint32_t first = 0; const Buffer& block : model.buffers()) {
    list_.run_beside(shaders::mark, groups_for(model.stride()), {&block, &pulls},
                     std::array{first, uint32_t(splats), model.stride()});
    first += model.stride();
  }
  TRY(list_.finish());
  std::vector<float> values(splats);
  TRY(pulls.read(std::span(values)));
  return values;
}

Result<> Refining::refine(SplatBlocks& model, SplatBlocks& moments, const Refinement& refinement) {
  size_t most = refinement.count;
  for (const auto& [from, to] : refinement.divided) most = std::max<size_t>(most, to + 1);
  for (SplatBlocks* blocks : {&model, &moments}) TRY(blocks->grow(device_, list_, most));
  TRY(move(model, moments, refinement.divided, true));
  return move(model, moments, refinement.moved, false);
}

Result<> Refining::move(const SplatBlocks& model, const SplatBlocks& moments,
                        std::span<const Refinement::Way> ways, bool dividing) {
  while (!ways.empty()) {
    const auto some = ways.first(std::min(ways.size(), kMostAtOnce));
    ways = ways.subspan(some.size());
    const size_t bytes = some.size() * SplatBlocks::kPlanes * 16;
    TRY(list_.fit(ways_, some.size_bytes()));
    for (Buffer* taken : {&taken_, &taken_moments_}) TRY(list_.fit(*taken, bytes));
    TRY(ways_.write(some));
    for (const Shader* shader : {&shaders::take, &shaders::put}) {
      list_.separate();
      for (size_t i = 0; i < model.buffers().size(); ++i) {
        list_.run_beside(
            *shader, groups_for(some.size()),
            {&ways_, &model.buffers()[i], &moments.buffers()[i], &taken_, &taken_moments_},
            std::array{uint32_t(i) * model.stride(), model.stride(), uint32_t(some.size()),
                       uint32_t(dividing)});
      }
    }
    TRY(list_.finish());
  }
  return {};
}

}  // namespace trainer::card
