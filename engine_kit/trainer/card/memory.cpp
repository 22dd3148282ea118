#include "trainer/card/memory.h"

#include <fmt/format.h>

#include <algorithm>

namespace trainer::card {
namespace {

constexpr uint64_t kPiece = 32 << 20;  // so much is copied or asked for at once

struct Kinds {
  VkMemoryPropertyFlags needed, wanted;
};
Kinds kinds_of(Place place, const Card& card) {
  constexpr VkMemoryPropertyFlags kOwn = VK_MEMORY_PROPERTY_DEVICE_LOCAL_BIT;
  constexpr VkMemoryPropertyFlags kShared =
      VK_MEMORY_PROPERTY_HOST_VISIBLE_BIT | VK_MEMORY_PROPERTY_HOST_COHERENT_BIT;
  switch (place) {
    case Place::kCard:
      // Behind a bus each step would take many times as long: then the card counts as full.
      return {card.has_own_memory() ? kOwn : 0u, kOwn};
    case Place::kUpload:
      return {kShared, kOwn};
    case Place::kReturn:
      return {kShared, VK_MEMORY_PROPERTY_HOST_CACHED_BIT};
  }
  return {};
}

}  // namespace

uint64_t obtainable_memory(Device& device, uint64_t wanted) {
  std::vector<Buffer> pieces;
  uint64_t obtained = 0;
  for (uint64_t size = kPiece; size >= kPiece / 1024 && obtained < wanted;) {
    auto piece = Buffer::make(device, size);
    if (piece) {
      pieces.push_back(*std::move(piece));
      obtained += size;
    } else {
      size /= 2;
    }
  }
  return std::min(obtained, wanted);
}

Result<Buffer> Buffer::make(Device& device, uint64_t bytes, Place place) {
  Buffer buffer;
  buffer.device_ = &device;
  buffer.bytes_ = (std::max<uint64_t>(bytes, 16) + 15) / 16 * 16;
  // Kernels see a buffer as a whole.
  if (buffer.bytes_ > device.limits().maxStorageBufferRange) {
    return std::unexpected(check(VK_ERROR_OUT_OF_DEVICE_MEMORY, "A large buffer").error());
  }
  const VkBufferCreateInfo info{
      .sType = VK_STRUCTURE_TYPE_BUFFER_CREATE_INFO,
      .size = buffer.bytes_,
      .usage = VK_BUFFER_USAGE_STORAGE_BUFFER_BIT | VK_BUFFER_USAGE_INDIRECT_BUFFER_BIT |
               VK_BUFFER_USAGE_TRANSFER_SRC_BIT | VK_BUFFER_USAGE_TRANSFER_DST_BIT};
  TRY(check(vkCreateBuffer(device.handle(), &info, nullptr, &buffer.handle_), "vkCreateBuffer"));
  VkMemoryRequirements requirements;
  vkGetBufferMemoryRequirements(device.handle(), buffer.handle_, &requirements);
  const auto [needed, wanted] = kinds_of(place, device.card());
  VkResult result = VK_ERROR_OUT_OF_DEVICE_MEMORY;
  for (const uint32_t type : device.memory_types(requirements.memoryTypeBits, needed, wanted)) {
    const VkMemoryAllocateInfo allocation{.sType = VK_STRUCTURE_TYPE_MEMORY_ALLOCATE_INFO,
                                          .allocationSize = requirements.size,
                                          .memoryTypeIndex = type};
    result = vkAllocateMemory(device.handle(), &allocation, nullptr, &buffer.memory_);
    if (result != VK_ERROR_OUT_OF_DEVICE_MEMORY) break;
  }
  TRY(check(result, "vkAllocateMemory"));
  TRY(check(vkBindBufferMemory(device.handle(), buffer.handle_, buffer.memory_, 0),
            "vkBindBufferMemory"));
  if (place != Place::kCard) {
    void* mapped;
    TRY(check(vkMapMemory(device.handle(), buffer.memory_, 0, VK_WHOLE_SIZE, 0, &mapped),
              "vkMapMemory"));
    buffer.mapped_ = static_cast<std::byte*>(mapped);
  }
  return buffer;
}

Buffer::~Buffer() {
  if (!device_ || device_->lost()) return;
  vkDestroyBuffer(device_->handle(), handle_, nullptr);
  vkFreeMemory(device_->handle(), memory_, nullptr);
}

void Buffer::swap(Buffer& other) {
  std::swap(device_, other.device_);
  std::swap(handle_, other.handle_);
  std::swap(memory_, other.memory_);
  std::swap(bytes_, other.bytes_);
  std::swap(mapped_, other.mapped_);
}

Result<> Buffer::copy(void* values, uint64_t bytes, uint64_t offset, bool to_card) const {
  if (bytes == 0) return {};
  Buffer between =
      TRY(make(*device_, std::min(bytes, kPiece), to_card ? Place::kUpload : Place::kReturn));
  for (uint64_t done = 0; done < bytes; done += kPiece) {
    std::byte* const piece = static_cast<std::byte*>(values) + done;
    const uint64_t size = std::min(bytes - done, kPiece);
    if (to_card) std::memcpy(between.mapped_, piece, size);
    TRY(device_->run([&](VkCommandBuffer commands) {
      const VkBufferCopy there{0, offset + done, size}, back{offset + done, 0, size};
      if (to_card) {
        vkCmdCopyBuffer(commands, between.handle_, handle_, 1, &there);
      } else {
        vkCmdCopyBuffer(commands, handle_, between.handle_, 1, &back);
      }
    }));
    if (!to_card) std::memcpy(piece, between.mapped_, size);
  }
  return {};
}

Result<> Buffer::clear() {
  return device_->run(
      [&](VkCommandBuffer commands) { vkCmdFillBuffer(commands, handle_, 0, VK_WHOLE_SIZE, 0); });
}

}  // namespace trainer::card
