#define VOLK_IMPLEMENTATION
#include "trainer/card/device.h"

#include <fmt/format.h>

#include <algorithm>
#include <bit>
#include <optional>
#include <utility>

namespace trainer::card {
namespace {

constexpr uint64_t kLongest = 30'000'000'000;  // nanoseconds for one submission

// Null where there is no driver. It stays open until the program ends, as drivers like it best.
VkInstance open_instance() {
  static const VkInstance instance = [] {
    VkInstance created = nullptr;
    if (volkInitialize() != VK_SUCCESS) return created;
    const VkApplicationInfo application{.sType = VK_STRUCTURE_TYPE_APPLICATION_INFO,
                                        .apiVersion = VK_API_VERSION_1_1};
    const VkInstanceCreateInfo info{.sType = VK_STRUCTURE_TYPE_INSTANCE_CREATE_INFO,
                                    .pApplicationInfo = &application};
    if (vkCreateInstance(&info, nullptr, &created) == VK_SUCCESS) volkLoadInstance(created);
    return created;
  }();
  return instance;
}

// A queue that only computes leaves the desktop's alone.
std::optional<uint32_t> find_queue_family(VkPhysicalDevice card) {
  uint32_t count = 0;
  vkGetPhysicalDeviceQueueFamilyProperties(card, &count, nullptr);
  std::vector<VkQueueFamilyProperties> families(count);
  vkGetPhysicalDeviceQueueFamilyProperties(card, &count, families.data());
  std::optional<uint32_t> found;
  for (uint32_t i = 0; i < count; ++i) {
    const VkQueueFlags flags = families[i].queueFlags;
    if (!(flags & VK_QUEUE_COMPUTE_BIT)) continue;
    if (!(flags & VK_QUEUE_GRAPHICS_BIT)) return i;
    if (!found) found = i;
  }
  return found;
}

bool can_train(VkPhysicalDevice card) {
  VkPhysicalDeviceProperties properties;
  vkGetPhysicalDeviceProperties(card, &properties);
  const VkPhysicalDeviceLimits& limits = properties.limits;
  return properties.apiVersion >= VK_API_VERSION_1_1 && find_queue_family(card) &&
         limits.maxComputeWorkGroupInvocations >= 256 &&
         limits.maxPerStageDescriptorStorageBuffers >= 16;
}

std::vector<std::string> extensions_of(VkPhysicalDevice handle) {
  uint32_t count = 0;
  vkEnumerateDeviceExtensionProperties(handle, nullptr, &count, nullptr);
  std::vector<VkExtensionProperties> extensions(count);
  vkEnumerateDeviceExtensionProperties(handle, nullptr, &count, extensions.data());
  std::vector<std::string> names;
  for (const auto& extension : extensions) names.emplace_back(extension.extensionName);
  return names;
}

Card describe(uint32_t number, VkPhysicalDevice handle) {
  Card card{.number = number, .handle = handle};
  VkPhysicalDeviceProperties2 properties{.sType = VK_STRUCTURE_TYPE_PHYSICAL_DEVICE_PROPERTIES_2};
  VkPhysicalDeviceMemoryProperties2 memory{
      .sType = VK_STRUCTURE_TYPE_PHYSICAL_DEVICE_MEMORY_PROPERTIES_2};
  card.driver.sType = VK_STRUCTURE_TYPE_PHYSICAL_DEVICE_DRIVER_PROPERTIES;
  card.place.sType = VK_STRUCTURE_TYPE_PHYSICAL_DEVICE_PCI_BUS_INFO_PROPERTIES_EXT;
  // Not every driver knows them.
  const auto extensions = extensions_of(handle);
  const auto ask = [&](const char* extension, auto& more) {
    if (std::ranges::find(extensions, extension) == extensions.end()) return false;
    more.pNext = std::exchange(properties.pNext, &more);
    return true;
  };
  ask(VK_KHR_DRIVER_PROPERTIES_EXTENSION_NAME, card.driver);
  card.has_place = ask(VK_EXT_PCI_BUS_INFO_EXTENSION_NAME, card.place);
  vkGetPhysicalDeviceProperties2(handle, &properties);
  vkGetPhysicalDeviceMemoryProperties2(handle, &memory);
  card.properties = properties.properties;
  for (uint32_t i = 0; i < memory.memoryProperties.memoryHeapCount; ++i) {
    const VkMemoryHeap& heap = memory.memoryProperties.memoryHeaps[i];
    if (heap.flags & VK_MEMORY_HEAP_DEVICE_LOCAL_BIT)
      card.memory = std::max(card.memory, heap.size);
  }
  return card;
}

}  // namespace

std::vector<Card> find_cards() {
  std::vector<Card> cards;
  const VkInstance instance = open_instance();
  if (!instance) return cards;
  uint32_t count = 0;
  vkEnumeratePhysicalDevices(instance, &count, nullptr);
  std::vector<VkPhysicalDevice> handles(count);
  vkEnumeratePhysicalDevices(instance, &count, handles.data());
  handles.resize(count);
  for (uint32_t i = 0; i < handles.size(); ++i) {
    if (can_train(handles[i])) cards.push_back(describe(i, handles[i]));
  }
  return cards;
}

Result<> check(VkResult result, std::string_view tried) {
  if (result == VK_SUCCESS) return {};
  const std::string answer = result == VK_ERROR_OUT_OF_DEVICE_MEMORY
                                 ? "VK_ERROR_OUT_OF_DEVICE_MEMORY"
                             : result == VK_ERROR_DEVICE_LOST ? "VK_ERROR_DEVICE_LOST"
                                                              : fmt::format("{}", int(result));
  return std::unexpected(torvane::Error::message(fmt::format("{} failed: {}", tried, answer))
                             .with_context("vulkan=" + answer));
}

bool is_memory_full(const torvane::Error& error) {
  return error.context_value("vulkan") == "VK_ERROR_OUT_OF_DEVICE_MEMORY";
}

Result<std::unique_ptr<Device>> Device::open(uint32_t number) {
  const std::vector<Card> cards = find_cards();
  const auto found = std::ranges::find(cards, number, &Card::number);
  if (found == cards.end()) return torvane::fail(fmt::format("There is no card {}", number));
  const Card& card = *found;
  std::unique_ptr<Device> device(new Device(card));
  device->queue_family_ = find_queue_family(card.handle).value_or(0);
  const float priority = 0;
  const VkDeviceQueueCreateInfo queue{.sType = VK_STRUCTURE_TYPE_DEVICE_QUEUE_CREATE_INFO,
                                      .queueFamilyIndex = device->queue_family_,
                                      .queueCount = 1,
                                      .pQueuePriorities = &priority};
  const VkDeviceCreateInfo info{.sType = VK_STRUCTURE_TYPE_DEVICE_CREATE_INFO,
                                .queueCreateInfoCount = 1,
                                .pQueueCreateInfos = &queue};
  TRY(check(vkCreateDevice(card.handle, &info, nullptr, &device->handle_), "vkCreateDevice"));
  vkGetDeviceQueue(device->handle_, device->queue_family_, 0, &device->queue_);
  vkGetPhysicalDeviceMemoryProperties(card.handle, &device->memory_);
  const VkCommandPoolCreateInfo pool{.sType = VK_STRUCTURE_TYPE_COMMAND_POOL_CREATE_INFO,
                                     .flags = VK_COMMAND_POOL_CREATE_TRANSIENT_BIT,
                                     .queueFamilyIndex = device->queue_family_};
  TRY(check(vkCreateCommandPool(device->handle_, &pool, nullptr, &device->commands_),
            "vkCreateCommandPool"));
  const VkFenceCreateInfo fence{.sType = VK_STRUCTURE_TYPE_FENCE_CREATE_INFO};
  TRY(check(vkCreateFence(device->handle_, &fence, nullptr, &device->done_), "vkCreateFence"));
  return device;
}

Device::~Device() {
  if (!handle_ || lost_) return;
  wait_for_all();
  vkDestroyFence(handle_, done_, nullptr);
  vkDestroyCommandPool(handle_, commands_, nullptr);
  vkDestroyDevice(handle_, nullptr);
}

std::vector<uint32_t> Device::memory_types(uint32_t allowed, VkMemoryPropertyFlags needed,
                                           VkMemoryPropertyFlags wanted) const {
  const auto flags = [&](uint32_t type) { return memory_.memoryTypes[type].propertyFlags; };
  std::vector<uint32_t> types;
  for (uint32_t i = 0; i < memory_.memoryTypeCount; ++i) {
    // Some need a feature that is off.
    if (flags(i) & VK_MEMORY_PROPERTY_DEVICE_COHERENT_BIT_AMD) continue;
    if ((allowed >> i & 1) && (flags(i) & needed) == needed) types.push_back(i);
  }
  std::ranges::stable_sort(types, std::greater(),
                           [&](uint32_t type) { return std::popcount(flags(type) & wanted); });
  return types;
}

Result<> Device::submit(VkCommandBuffer commands, VkFence done) {
  const VkSubmitInfo submission{.sType = VK_STRUCTURE_TYPE_SUBMIT_INFO,
                                .commandBufferCount = 1,
                                .pCommandBuffers = &commands};
  VkResult result = vkQueueSubmit(queue_, 1, &submission, done);
  // What AMD's driver says when the card has no room for all that the work needs.
  if (result == VK_ERROR_OUT_OF_HOST_MEMORY) result = VK_ERROR_OUT_OF_DEVICE_MEMORY;
  return check(result, "vkQueueSubmit");
}

Result<> Device::wait_for(VkFence fence) {
  // A driver that computes on the processor is as slow as that is busy.
  const uint64_t longest = card_.is_software() ? UINT64_MAX : kLongest;
  VkResult result = vkWaitForFences(handle_, 1, &fence, VK_TRUE, longest);
  if (result == VK_TIMEOUT) result = VK_ERROR_DEVICE_LOST;
  if (result != VK_SUCCESS) lost_ = true;
  return check(result, "vkWaitForFences");
}

void Device::wait_for_all() { vkDeviceWaitIdle(handle_); }

Result<> Device::run(const std::function<void(VkCommandBuffer)>& record) {
  const VkCommandBufferAllocateInfo allocation{
      .sType = VK_STRUCTURE_TYPE_COMMAND_BUFFER_ALLOCATE_INFO,
      .commandPool = commands_,
      .level = VK_COMMAND_BUFFER_LEVEL_PRIMARY,
      .commandBufferCount = 1};
  VkCommandBuffer commands;
  TRY(check(vkAllocateCommandBuffers(handle_, &allocation, &commands), "vkAllocateCommandBuffers"));
  const VkCommandBufferBeginInfo once{.sType = VK_STRUCTURE_TYPE_COMMAND_BUFFER_BEGIN_INFO,
                                      .flags = VK_COMMAND_BUFFER_USAGE_ONE_TIME_SUBMIT_BIT};
  vkBeginCommandBuffer(commands, &once);
  add_barrier(commands);
  record(commands);
  add_barrier(commands);
  TRY(check(vkEndCommandBuffer(commands), "vkEndCommandBuffer"));
  TRY(check(vkResetFences(handle_, 1, &done_), "vkResetFences"));
  TRY(submit(commands, done_));
  TRY(wait_for(done_));
  vkFreeCommandBuffers(handle_, commands_, 1, &commands);
  return {};
}

void add_barrier(VkCommandBuffer commands) {
  const VkMemoryBarrier barrier{
      .sType = VK_STRUCTURE_TYPE_MEMORY_BARRIER,
      .srcAccessMask = VK_ACCESS_SHADER_WRITE_BIT | VK_ACCESS_TRANSFER_WRITE_BIT,
      .dstAccessMask = VK_ACCESS_SHADER_READ_BIT | VK_ACCESS_SHADER_WRITE_BIT |
                       VK_ACCESS_TRANSFER_READ_BIT | VK_ACCESS_TRANSFER_WRITE_BIT |
                       VK_ACCESS_INDIRECT_COMMAND_READ_BIT | VK_ACCESS_HOST_READ_BIT};
  constexpr VkPipelineStageFlags kWork =
      VK_PIPELINE_STAGE_COMPUTE_SHADER_BIT | VK_PIPELINE_STAGE_TRANSFER_BIT;
  vkCmdPipelineBarrier(commands, kWork,
                       kWork | VK_PIPELINE_STAGE_DRAW_INDIRECT_BIT | VK_PIPELINE_STAGE_HOST_BIT, 0,
                       1, &barrier, 0, nullptr, 0, nullptr);
}

}  // namespace trainer::card
