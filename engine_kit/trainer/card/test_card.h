// For tests: the driver that computes on the processor, as a card.
#pragma once

#include "trainer/card/kernel_list.h"

namespace trainer::card {

class TestCard {
 public:
  // The slice is KernelList's.
  explicit TestCard(uint32_t slice = 1024)
      : device_(open()), list_(must(KernelList::open(*device_, slice))) {}

  static std::unique_ptr<Device> open() {
    for (const Card& card : find_cards()) {
      if (card.is_software()) return must(Device::open(card.number));
    }
    throw std::runtime_error("mesa-vulkan-drivers is missing");
  }

  Device& device() { return *device_; }
  KernelList& list() { return *list_; }

  template <class T>
  Buffer buffer(const std::vector<T>& values) {
    Buffer buffer = must(Buffer::make(*device_, values.size() * sizeof(T)));
    must(buffer.write(std::span(values)));
    return buffer;
  }
  // After everything in the list. The size is rounded up to 16 bytes.
  template <class T>
  std::vector<T> read(const Buffer& buffer, size_t count) {
    must(list_->finish());
    std::vector<T> values(count);
    must(buffer.read(std::span(values)));
    return values;
  }

  template <class T>
  static T must(Result<T> result) {
    if (!result) throw std::runtime_error(result.error().text());
    return *std::move(result);
  }
  static void must(const Result<>& result) {
    if (!result) throw std::runtime_error(result.error().text());
  }

 private:
  std::unique_ptr<Device> device_;
  std::unique_ptr<KernelList> list_;
};

}  // namespace trainer::card
