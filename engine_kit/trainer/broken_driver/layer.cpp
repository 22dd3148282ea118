// For tests: a Vulkan layer with which graphics cards fail on purpose. BROKEN_DRIVER is the path of
// a file that says how:
//
//   crash, hang    when a program looks for cards
//   late           all work takes longer than anybody waits
//   memory N       the card's memory is full at the Nth piece of work
//   lost N         the card is gone then
//
// The last two happen once: they remove the file.
#include <unistd.h>
#include <vulkan/vk_layer.h>
#include <vulkan/vulkan.h>

#include <atomic>
#include <cstdio>
#include <cstdlib>
#include <fstream>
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
PFN_vkQueueSubmit submit = nullptr;
PFN_vkWaitForFences wait_for_fences = nullptr;

VkResult submit_or_fail(VkQueue queue, uint32_t count, const VkSubmitInfo* work, VkFence fence) {
  static const Fault fault = read_fault();
  static std::atomic<int> done = 0;
  if (fault.work == 0 || ++done != fault.work) return submit(queue, count, work, fence);
  std::remove(std::getenv("BROKEN_DRIVER"));
  // The card's memory is meant: some drivers say it like this.
  return fault.kind == "lost" ? VK_ERROR_DEVICE_LOST : VK_ERROR_OUT_OF_HOST_MEMORY;
}

VkResult wait_or_fail(VkDevice device, uint32_t count, const VkFence* fences, VkBool32 all,
                      uint64_t limit) {
  static const bool late = read_fault().kind == "late";
  return late ? VK_TIMEOUT : wait_for_fences(device, count, fences, all, limit);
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
  return create(info, memory, instance);
}

VkResult create_device(VkPhysicalDevice card, const VkDeviceCreateInfo* info,
                       const VkAllocationCallbacks* memory, VkDevice* device) {
  auto& link =
      find_link<VkLayerDeviceCreateInfo>(info->pNext, VK_STRUCTURE_TYPE_LOADER_DEVICE_CREATE_INFO);
  const auto find = link.u.pLayerInfo->pfnNextGetInstanceProcAddr;
  find_for_device = link.u.pLayerInfo->pfnNextGetDeviceProcAddr;
  link.u.pLayerInfo = link.u.pLayerInfo->pNext;
  const auto create = reinterpret_cast<PFN_vkCreateDevice>(find(nullptr, "vkCreateDevice"));
  const VkResult result = create(card, info, memory, device);
  if (result == VK_SUCCESS) {
    submit = reinterpret_cast<PFN_vkQueueSubmit>(find_for_device(*device, "vkQueueSubmit"));
    wait_for_fences =
        reinterpret_cast<PFN_vkWaitForFences>(find_for_device(*device, "vkWaitForFences"));
  }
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
