// Memory that kernels read and write.
#pragma once

#include <cstring>
#include <span>

#include "trainer/card/device.h"

namespace trainer::card {

enum class Place {
  kCard,    // the card's own
  kUpload,  // the processor writes, the card reads; in the card's own memory where that is possible
  kReturn,  // the card writes, the processor reads
};

// How much of so many bytes the card has to give. Drivers may give more than others leave free at
// the moment, so it is asked for, and given back.
uint64_t obtainable_memory(Device& device, uint64_t wanted);

class Buffer {
 public:
  // Of any content. The device must outlive it.
  static Result<Buffer> make(Device& device, uint64_t bytes, Place place = Place::kCard);
  Buffer() = default;
  Buffer(Buffer&& other) noexcept { swap(other); }
  Buffer& operator=(Buffer&& other) noexcept {
    Buffer old(std::move(other));
    swap(old);
    return *this;
  }
  ~Buffer();

  VkBuffer handle() const { return handle_; }
  uint64_t bytes() const { return bytes_; }
  // Where the processor sees it; only in the places that it uses.
  std::byte* mapped() const { return mapped_; }

  // Wait for all work, then copy. For what happens rarely.
  template <class T>
  Result<> write(std::span<const T> values, uint64_t first = 0) {
    return copy(const_cast<T*>(values.data()), values.size_bytes(), first * sizeof(T), true);
  }
  template <class T>
  Result<> read(std::span<T> values, uint64_t first = 0) const {
    return copy(values.data(), values.size_bytes(), first * sizeof(T), false);
  }
  Result<> clear();

 private:
  void swap(Buffer& other);
  Result<> copy(void* values, uint64_t bytes, uint64_t offset, bool to_card) const;

  Device* device_ = nullptr;
  VkBuffer handle_ = nullptr;
  VkDeviceMemory memory_ = nullptr;
  uint64_t bytes_ = 0;
  std::byte* mapped_ = nullptr;
};

}  // namespace trainer::card
