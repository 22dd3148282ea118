// Graphics cards, as their Vulkan drivers present them. A machine without a driver has none.
#pragma once

#include <volk.h>

#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "base/result.h"

namespace trainer::card {

using torvane::Result;

// Plain bytes: one process can tell another, for which only the handle means nothing.
struct Card {
  uint32_t number = 0;  // in the driver's order
  VkPhysicalDevice handle = nullptr;
  VkPhysicalDeviceProperties properties{};  // name, kind, and what it allows
  VkPhysicalDeviceDriverProperties driver{};
  VkPhysicalDevicePCIBusInfoPropertiesEXT place{};
  bool has_place = false;
  uint64_t memory = 0;  // bytes, whoever uses them at the moment
  // How many times as long as the processor it takes for a step; 0 where it is faster.
  float slowness = 0;

  bool has_own_memory() const {
    return properties.deviceType == VK_PHYSICAL_DEVICE_TYPE_DISCRETE_GPU;
  }
  bool is_software() const { return properties.deviceType == VK_PHYSICAL_DEVICE_TYPE_CPU; }
};
// Only those that can compute what the trainer needs.
std::vector<Card> find_cards();

// What Vulkan answered, as the failure of what was tried. It names the two that people and callers
// know: VK_ERROR_OUT_OF_DEVICE_MEMORY and VK_ERROR_DEVICE_LOST.
Result<> check(VkResult result, std::string_view tried);
// Whether it was the first of these.
bool is_memory_full(const torvane::Error& error);

// A card that is open for computing. One thread uses it.
class Device {
 public:
  static Result<std::unique_ptr<Device>> open(uint32_t number);
  ~Device();
  Device(const Device&) = delete;

  VkDevice handle() const { return handle_; }
  const Card& card() const { return card_; }
  const VkPhysicalDeviceLimits& limits() const { return card_.properties.limits; }
  bool has_clock() const { return limits().timestampComputeAndGraphics; }
  uint32_t queue_family() const { return queue_family_; }
  // The kinds of memory that have what is needed, best first, among those that `allowed` names bit
  // by bit.
  std::vector<uint32_t> memory_types(uint32_t allowed, VkMemoryPropertyFlags needed,
                                     VkMemoryPropertyFlags wanted) const;

  Result<> submit(VkCommandBuffer commands, VkFence done);
  // A card that doesn't end its work counts as lost.
  Result<> wait_for(VkFence fence);
  // It may still be at work: what it was given stays there until this process ends.
  bool lost() const { return lost_; }
  void wait_for_all();

  // Records, runs and waits for it.
  Result<> run(const std::function<void(VkCommandBuffer)>& record);

 private:
  explicit Device(const Card& card) : card_(card) {}

  const Card card_;
  VkDevice handle_ = nullptr;
  VkQueue queue_ = nullptr;
  uint32_t queue_family_ = 0;
  VkPhysicalDeviceMemoryProperties memory_{};
  VkCommandPool commands_ = nullptr;
  VkFence done_ = nullptr;
  bool lost_ = false;
};

// All that was written before can be read, and written again, by all that comes after.
void add_barrier(VkCommandBuffer commands);

}  // namespace trainer::card
