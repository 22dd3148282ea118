// For tests: a Vulkan layer with which graphics cards fail on purpose. BROKEN_DRIVER is the path of
// a file that says how:
//
//   crash, hang    when a program looks for cards
//   closed         the card is there, but can't be opened
//   full           the card's memory is full
//   little N       it has only N kB
//   late           all work takes longer than anybody waits
//   slow           the card's clock says that everything takes an hour
//   memory N       the card's memory is full at the Nth piece of work
//   lost N         the card is gone then
//   cleared N      its memory is empty then, as after a sleep
//
// The last three happen once: they remove the file. With BROKEN_DRIVER_CARD the driver that
// computes on the processor passes for a graphics card, and for a fast one unless it is slow.
#include <unistd.h>
#include <vulkan/vk_layer.h>
#include <vulkan/vulkan.h>

#include <atomic>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <fstream>
#include <map>
#include <string>
#include <string_view>

namespace {

struct Fault {
  std::string kind;
  int work = 0;
};
Fault read_fault() {
  Fault fault;
  if (const char* path = std::getenv("BROKEN_DRIVER"))
    std::ifstream(path) >> fault.kind >> fault.work;
  return fault;
}

PFN_vkGetInstanceProcAddr find_for_instance = nullptr;  // in the next layer, or the driver
PFN_vkGetDeviceProcAddr find_for_device = nullptr;
VkDevice this_device = nullptr;
// Of the next layer; later the loader would give our own.
PFN_vkGetPhysicalDeviceProperties get_properties = nullptr;
PFN_vkGetPhysicalDeviceProperties2 get_all_properties = nullptr;
PFN_vkGetPhysicalDeviceMemoryProperties2 get_memory = nullptr;

template <class Function>
Function next(const char* name) {
  return reinterpret_cast<Function>(find_for_device(this_device, name));
}

const bool passes_for_card = std::getenv("BROKEN_DRIVER_CARD");

void show_as_card(VkPhysicalDeviceProperties& properties) {
  if (!passes_for_card) return;
  properties.deviceType = VK_PHYSICAL_DEVICE_TYPE_DISCRETE_GPU;
  std::strcpy(properties.deviceName, "Test card");
}
void describe(VkPhysicalDevice card, VkPhysicalDeviceProperties* properties) {
  get_properties(card, properties);
  show_as_card(*properties);
}
void describe_all(VkPhysicalDevice card, VkPhysicalDeviceProperties2* properties) {
  get_all_properties(card, properties);
  show_as_card(properties->properties);
}

void describe_memory(VkPhysicalDevice card, VkPhysicalDeviceMemoryProperties2* memory) {
  get_memory(card, memory);
  const Fault fault = read_fault();
  if (fault.kind == "little")
    memory->memoryProperties.memoryHeaps[0].size = VkDeviceSize(fault.work) * 1000;
}

std::map<VkDeviceMemory, VkDeviceSize> allocated;

VkResult allocate(VkDevice device, const VkMemoryAllocateInfo* info,
                  const VkAllocationCallbacks* callbacks, VkDeviceMemory* memory) {
  const Fault fault = read_fault();
  VkDeviceSize used = info->allocationSize;
  for (const auto& [memory, size] : allocated) used += size;
  if (fault.kind == "full" || (fault.kind == "little" && used > VkDeviceSize(fault.work) * 1000))
    return VK_ERROR_OUT_OF_DEVICE_MEMORY;
  const VkResult result =
      next<PFN_vkAllocateMemory>("vkAllocateMemory")(device, info, callbacks, memory);
  if (result == VK_SUCCESS) allocated[*memory] = info->allocationSize;
  return result;
}
void free_memory(VkDevice device, VkDeviceMemory memory, const VkAllocationCallbacks* callbacks) {
  allocated.erase(memory);
  next<PFN_vkFreeMemory>("vkFreeMemory")(device, memory, callbacks);
}

// This driver's memory is the processor's.
void clear_memory() {
  next<PFN_vkDeviceWaitIdle>("vkDeviceWaitIdle")(this_device);
  for (const auto& [memory, size] : allocated) {
    void* bytes = nullptr;
    next<PFN_vkMapMemory>("vkMapMemory")(this_device, memory, 0, VK_WHOLE_SIZE, 0, &bytes);
    std::memset(bytes, 0, size);
  }
}

VkResult submit_or_fail(VkQueue queue, uint32_t count, const VkSubmitInfo* work, VkFence fence) {
  const auto submit = next<PFN_vkQueueSubmit>("vkQueueSubmit");
  static const Fault fault = read_fault();
  static std::atomic<int> done = 0;
  if (fault.work == 0 || fault.kind == "little" || ++done != fault.work)
    return submit(queue, count, work, fence);
  std::remove(std::getenv("BROKEN_DRIVER"));
  if (fault.kind == "cleared") {
    clear_memory();
    return submit(queue, count, work, fence);
  }
  // The card's memory is meant: some drivers say it like this.
  return fault.kind == "lost" ? VK_ERROR_DEVICE_LOST : VK_ERROR_OUT_OF_HOST_MEMORY;
}

VkResult wait_or_fail(VkDevice device, uint32_t count, const VkFence* fences, VkBool32 all,
                      uint64_t limit) {
  static const bool late = read_fault().kind == "late";
  if (passes_for_card) limit = UINT64_MAX;  // it is as slow as the processor is busy
  return late ? VK_TIMEOUT
              : next<PFN_vkWaitForFences>("vkWaitForFences")(device, count, fences, all, limit);
}

VkResult read_clock(VkDevice device, VkQueryPool pool, uint32_t first, uint32_t count, size_t bytes,
                    void* data, VkDeviceSize stride, VkQueryResultFlags flags) {
  const VkResult result = next<PFN_vkGetQueryPoolResults>("vkGetQueryPoolResults")(
      device, pool, first, count, bytes, data, stride, flags);
  constexpr uint64_t kHour = 3'600'000'000'000;
  auto* times = static_cast<uint64_t*>(data);
  const bool slow = read_fault().kind == "slow";
  if ((slow || passes_for_card) && count == 2) times[1] = times[0] + (slow ? kHour : 1);
  return result;
}

// The link to the next layer among what the loader hands over.
template <class Link>
Link& find_link(const void* next, VkStructureType type) {
  auto* link = static_cast<Link*>(const_cast<void*>(next));
  while (link->sType != type || link->function != VK_LAYER_LINK_INFO) {
    link = static_cast<Link*>(const_cast<void*>(link->pNext));
  }
  return *link;
}

VkResult create_instance(const VkInstanceCreateInfo* info, const VkAllocationCallbacks* memory,
                         VkInstance* instance) {
  const Fault fault = read_fault();
  if (fault.kind == "crash") std::abort();
  while (fault.kind == "hang") pause();
  auto& link = find_link<VkLayerInstanceCreateInfo>(info->pNext,
                                                    VK_STRUCTURE_TYPE_LOADER_INSTANCE_CREATE_INFO);
  find_for_instance = link.u.pLayerInfo->pfnNextGetInstanceProcAddr;
  link.u.pLayerInfo = link.u.pLayerInfo->pNext;
  const auto create =
      reinterpret_cast<PFN_vkCreateInstance>(find_for_instance(nullptr, "vkCreateInstance"));
  const VkResult result = create(info, memory, instance);
  if (result != VK_SUCCESS) return result;
  const auto find = [&](auto& function, const char* name) {
    function = reinterpret_cast<std::remove_reference_t<decltype(function)>>(
        find_for_instance(*instance, name));
  };
  find(get_properties, "vkGetPhysicalDeviceProperties");
  find(get_all_properties, "vkGetPhysicalDeviceProperties2");
  find(get_memory, "vkGetPhysicalDeviceMemoryProperties2");
  return VK_SUCCESS;
}

VkResult create_device(VkPhysicalDevice card, const VkDeviceCreateInfo* info,
                       const VkAllocationCallbacks* memory, VkDevice* device) {
  if (read_fault().kind == "closed") return VK_ERROR_INITIALIZATION_FAILED;
  auto& link =
      find_link<VkLayerDeviceCreateInfo>(info->pNext, VK_STRUCTURE_TYPE_LOADER_DEVICE_CREATE_INFO);
  const auto find = link.u.pLayerInfo->pfnNextGetInstanceProcAddr;
  find_for_device = link.u.pLayerInfo->pfnNextGetDeviceProcAddr;
  link.u.pLayerInfo = link.u.pLayerInfo->pNext;
  const auto create = reinterpret_cast<PFN_vkCreateDevice>(find(nullptr, "vkCreateDevice"));
  const VkResult result = create(card, info, memory, device);
  if (result == VK_SUCCESS) this_device = *device;
  return result;
}

PFN_vkVoidFunction find_ours(std::string_view name);

PFN_vkVoidFunction for_device(VkDevice device, const char* name) {
  const auto ours = find_ours(name);
  return ours ? ours : find_for_device(device, name);
}
PFN_vkVoidFunction for_instance(VkInstance instance, const char* name) {
  const auto ours = find_ours(name);
  return ours ? ours : find_for_instance(instance, name);
}

PFN_vkVoidFunction find_ours(std::string_view name) {
  const auto given = [](auto* function) { return reinterpret_cast<PFN_vkVoidFunction>(function); };
  if (name == "vkGetInstanceProcAddr") return given(for_instance);
  if (name == "vkGetDeviceProcAddr") return given(for_device);
  if (name == "vkCreateInstance") return given(create_instance);
  if (name == "vkCreateDevice") return given(create_device);
  if (name == "vkQueueSubmit") return given(submit_or_fail);
  if (name == "vkWaitForFences") return given(wait_or_fail);
  if (name == "vkGetPhysicalDeviceProperties") return given(describe);
  if (name == "vkGetPhysicalDeviceProperties2") return given(describe_all);
  if (name == "vkGetPhysicalDeviceMemoryProperties2") return given(describe_memory);
  if (name == "vkAllocateMemory") return given(allocate);
  if (name == "vkFreeMemory") return given(free_memory);
  if (name == "vkGetQueryPoolResults") return given(read_clock);
  return nullptr;
}

}  // namespace

// What the loader calls first.
extern "C" __attribute__((visibility("default"))) VkResult vkNegotiateLoaderLayerInterfaceVersion(
    VkNegotiateLayerInterface* versions) {
  versions->loaderLayerInterfaceVersion = 2;
  versions->pfnGetInstanceProcAddr = for_instance;
  versions->pfnGetDeviceProcAddr = for_device;
  versions->pfnGetPhysicalDeviceProcAddr = nullptr;
  return VK_SUCCESS;
}
