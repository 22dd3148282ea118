// The processor as the adapter that the trainer runs on. Its callers know graphics cards only, so
// it counts as an integrated one.
#pragma once

#include <cstdint>
#include <string>

namespace trainer {

struct Adapter {
  std::string name;
  unsigned threads = 1;
  uint64_t free_memory = 0;  // bytes

  // As callers read it.
  std::string info() const;
};
Adapter find_adapter();

// Whether the environment asks for this adapter, or for none in particular.
bool is_adapter_wanted();

}  // namespace trainer
