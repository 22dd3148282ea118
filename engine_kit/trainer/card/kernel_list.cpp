#include "trainer/card/kernel_list.h"

#include <algorithm>

namespace trainer::card {
namespace {

constexpr uint32_t kMostKernels = 1024, kMostBuffers = 8 * kMostKernels;  // of a submission
constexpr uint32_t kMostNumbers = 128;                                    // bytes

}  // namespace

Result<std::unique_ptr<KernelList>> KernelList::open(Device& device, uint32_t slice) {
  std::unique_ptr<KernelList> list(new KernelList(device, slice));
  for (Submission& submission : list->submissions_) TRY(list->make(submission));
  return list;
}

KernelList::~KernelList() {
  if (device_.lost()) return;
  const VkDevice device = device_.handle();
  device_.wait_for_all();
  for (const Submission& s : submissions_) {
    vkDestroyCommandPool(device, s.pool, nullptr);
    vkDestroyDescriptorPool(device, s.descriptors, nullptr);
    vkDestroyQueryPool(device, s.times, nullptr);
    vkDestroyFence(device, s.done, nullptr);
  }
  for (const auto& [code, kernel] : kernels_) {
    vkDestroyPipeline(device, kernel.pipeline, nullptr);
    vkDestroyPipelineLayout(device, kernel.layout, nullptr);
    vkDestroyDescriptorSetLayout(device, kernel.buffers, nullptr);
  }
}

Result<> KernelList::make(Submission& s) {
  const VkDevice device = device_.handle();
  const VkCommandPoolCreateInfo pool{.sType = VK_STRUCTURE_TYPE_COMMAND_POOL_CREATE_INFO,
                                     .queueFamilyIndex = device_.queue_family()};
  TRY(check(vkCreateCommandPool(device, &pool, nullptr, &s.pool), "vkCreateCommandPool"));
  const VkCommandBufferAllocateInfo commands{
      .sType = VK_STRUCTURE_TYPE_COMMAND_BUFFER_ALLOCATE_INFO,
      .commandPool = s.pool,
      .level = VK_COMMAND_BUFFER_LEVEL_PRIMARY,
      .commandBufferCount = 1};
  TRY(check(vkAllocateCommandBuffers(device, &commands, &s.commands), "vkAllocateCommandBuffers"));
  const VkDescriptorPoolSize size{VK_DESCRIPTOR_TYPE_STORAGE_BUFFER, kMostBuffers};
  const VkDescriptorPoolCreateInfo descriptors{
      .sType = VK_STRUCTURE_TYPE_DESCRIPTOR_POOL_CREATE_INFO,
      .maxSets = kMostKernels,
      .poolSizeCount = 1,
      .pPoolSizes = &size};
  TRY(check(vkCreateDescriptorPool(device, &descriptors, nullptr, &s.descriptors),
            "vkCreateDescriptorPool"));
  const VkQueryPoolCreateInfo times{.sType = VK_STRUCTURE_TYPE_QUERY_POOL_CREATE_INFO,
                                    .queryType = VK_QUERY_TYPE_TIMESTAMP,
                                    .queryCount = 2};
  TRY(check(vkCreateQueryPool(device, &times, nullptr, &s.times), "vkCreateQueryPool"));
  const VkFenceCreateInfo fence{.sType = VK_STRUCTURE_TYPE_FENCE_CREATE_INFO};
  return check(vkCreateFence(device, &fence, nullptr, &s.done), "vkCreateFence");
}

Result<const KernelList::Kernel*> KernelList::find(const Shader& shader, uint32_t buffers) {
  Kernel& kernel = kernels_[shader.code.data()];
  if (kernel.pipeline) return &kernel;
  const VkDevice device = device_.handle();
  std::vector<VkDescriptorSetLayoutBinding> bindings;
  for (uint32_t i = 0; i < buffers; ++i) {
    bindings.push_back({i, VK_DESCRIPTOR_TYPE_STORAGE_BUFFER, 1, VK_SHADER_STAGE_COMPUTE_BIT});
  }
  const VkDescriptorSetLayoutCreateInfo set{
      .sType = VK_STRUCTURE_TYPE_DESCRIPTOR_SET_LAYOUT_CREATE_INFO,
      .bindingCount = buffers,
      .pBindings = bindings.data()};
  TRY(check(vkCreateDescriptorSetLayout(device, &set, nullptr, &kernel.buffers),
            "vkCreateDescriptorSetLayout"));
  const VkPushConstantRange numbers{VK_SHADER_STAGE_COMPUTE_BIT, 0, kMostNumbers};
  const VkPipelineLayoutCreateInfo layout{.sType = VK_STRUCTURE_TYPE_PIPELINE_LAYOUT_CREATE_INFO,
                                          .setLayoutCount = 1,
                                          .pSetLayouts = &kernel.buffers,
                                          .pushConstantRangeCount = 1,
                                          .pPushConstantRanges = &numbers};
  TRY(check(vkCreatePipelineLayout(device, &layout, nullptr, &kernel.layout),
            "vkCreatePipelineLayout"));
  const VkShaderModuleCreateInfo code{.sType = VK_STRUCTURE_TYPE_SHADER_MODULE_CREATE_INFO,
                                      .codeSize = shader.code.size_bytes(),
                                      .pCode = shader.code.data()};
  VkShaderModule module;
  TRY(check(vkCreateShaderModule(device, &code, nullptr, &module), "vkCreateShaderModule"));
  const VkComputePipelineCreateInfo pipeline{
      .sType = VK_STRUCTURE_TYPE_COMPUTE_PIPELINE_CREATE_INFO,
      .stage = {.sType = VK_STRUCTURE_TYPE_PIPELINE_SHADER_STAGE_CREATE_INFO,
                .stage = VK_SHADER_STAGE_COMPUTE_BIT,
                .module = module,
                .pName = "main"},
      .layout = kernel.layout};
  const VkResult result =
      vkCreateComputePipelines(device, nullptr, 1, &pipeline, nullptr, &kernel.pipeline);
  vkDestroyShaderModule(device, module, nullptr);
  TRY(check(result, shader.name));
  return &kernel;
}

Result<> KernelList::wait_for(Submission& s) {
  if (!s.under_way) return {};
  s.under_way = false;
  TRY(device_.wait_for(s.done));
  uint64_t times[2];
  if (device_.has_clock() &&
      vkGetQueryPoolResults(device_.handle(), s.times, 0, 2, sizeof times, times, sizeof times[0],
                            VK_QUERY_RESULT_64_BIT) == VK_SUCCESS &&
      times[0] <= times[1]) {  // some clocks begin anew each hour
    const double seconds =
        double(times[1] - times[0]) * double(device_.limits().timestampPeriod) * 1e-9;
    seconds_ += seconds;
    // The desktop doesn't wait for a driver that needs no card.
    if (s.long_groups > 0 && !device_.card().is_software()) pace_.learn(s.long_groups, seconds);
  }
  return {};
}

Result<> KernelList::wait_for(uint64_t submitted) {
  for (Submission& s : submissions_) {
    if (s.number <= submitted && state_) state_ = wait_for(s);
  }
  return state_;
}

Result<> KernelList::begin() {
  Submission& s = current();
  TRY(wait_for(s));
  TRY(check(vkResetFences(device_.handle(), 1, &s.done), "vkResetFences"));
  TRY(check(vkResetCommandPool(device_.handle(), s.pool, 0), "vkResetCommandPool"));
  TRY(check(vkResetDescriptorPool(device_.handle(), s.descriptors, 0), "vkResetDescriptorPool"));
  const VkCommandBufferBeginInfo once{.sType = VK_STRUCTURE_TYPE_COMMAND_BUFFER_BEGIN_INFO,
                                      .flags = VK_COMMAND_BUFFER_USAGE_ONE_TIME_SUBMIT_BIT};
  TRY(check(vkBeginCommandBuffer(s.commands, &once), "vkBeginCommandBuffer"));
  if (device_.has_clock()) {
    vkCmdResetQueryPool(s.commands, s.times, 0, 2);
    vkCmdWriteTimestamp(s.commands, VK_PIPELINE_STAGE_BOTTOM_OF_PIPE_BIT, s.times, 0);
  }
  s.long_groups = 0;
  recording_ = true;
  return {};
}

bool KernelList::ready() {
  if (state_ && !recording_) state_ = begin();
  return state_.has_value();
}

void KernelList::separate() {
  if (pace_.is_slow() && recording_) submit();
  if (ready()) add_barrier(current().commands);
}

void KernelList::add(const Shader& shader, Groups groups,
                     std::initializer_list<const Buffer*> buffers,
                     std::span<const std::byte> numbers) {
  if (!ready()) return;
  const auto kernel = find(shader, uint32_t(buffers.size()));
  if (!kernel) {
    state_ = std::unexpected(kernel.error());
    return;
  }
  const VkCommandBuffer commands = current().commands;
  const VkDescriptorSetAllocateInfo allocation{
      .sType = VK_STRUCTURE_TYPE_DESCRIPTOR_SET_ALLOCATE_INFO,
      .descriptorPool = current().descriptors,
      .descriptorSetCount = 1,
      .pSetLayouts = &(*kernel)->buffers};
  VkDescriptorSet set;
  state_ = check(vkAllocateDescriptorSets(device_.handle(), &allocation, &set),
                 "vkAllocateDescriptorSets");
  if (!state_) return;
  std::vector<VkDescriptorBufferInfo> ranges;
  for (const Buffer* buffer : buffers) ranges.push_back({buffer->handle(), 0, VK_WHOLE_SIZE});
  const VkWriteDescriptorSet bindings{.sType = VK_STRUCTURE_TYPE_WRITE_DESCRIPTOR_SET,
                                      .dstSet = set,
                                      .descriptorCount = uint32_t(ranges.size()),
                                      .descriptorType = VK_DESCRIPTOR_TYPE_STORAGE_BUFFER,
                                      .pBufferInfo = ranges.data()};
  vkUpdateDescriptorSets(device_.handle(), 1, &bindings, 0, nullptr);
  vkCmdBindPipeline(commands, VK_PIPELINE_BIND_POINT_COMPUTE, (*kernel)->pipeline);
  vkCmdBindDescriptorSets(commands, VK_PIPELINE_BIND_POINT_COMPUTE, (*kernel)->layout, 0, 1, &set,
                          0, nullptr);
  if (!numbers.empty()) {
    vkCmdPushConstants(commands, (*kernel)->layout, VK_SHADER_STAGE_COMPUTE_BIT, 0,
                       uint32_t(numbers.size()), numbers.data());
  }
  if (groups.written) {
    vkCmdDispatchIndirect(commands, groups.written->handle(), 0);
  } else {
    vkCmdDispatch(commands, groups.count, 1, 1);
  }
}

void KernelList::write_bytes(const Buffer& to, std::span<const std::byte> bytes) {
  separate();
  if (!state_) return;
  vkCmdUpdateBuffer(current().commands, to.handle(), 0, bytes.size(), bytes.data());
}

void KernelList::copy(const Buffer& from, uint64_t from_offset, const Buffer& to,
                      uint64_t to_offset, uint64_t bytes) {
  separate();
  if (!state_) return;
  const VkBufferCopy range{from_offset, to_offset, bytes};
  vkCmdCopyBuffer(current().commands, from.handle(), to.handle(), 1, &range);
}

Result<> KernelList::fit(Buffer& buffer, uint64_t bytes) {
  if (buffer.bytes() >= bytes) return {};
  TRY(finish());
  buffer = {};  // before there is a new one
  buffer = TRY(Buffer::make(device_, bytes));
  return {};
}

Result<> KernelList::submit() {
  if (!state_ || !recording_) return state_;
  Submission& s = current();
  add_barrier(s.commands);
  if (device_.has_clock())
    vkCmdWriteTimestamp(s.commands, VK_PIPELINE_STAGE_BOTTOM_OF_PIPE_BIT, s.times, 1);
  recording_ = false;
  state_ = check(vkEndCommandBuffer(s.commands), "vkEndCommandBuffer");
  if (!state_) return state_;
  state_ = device_.submit(s.commands, s.done);
  s.under_way = state_.has_value();
  s.number = ++submitted_;
  current_ = (current_ + 1) % submissions_.size();
  return state_;
}

Result<> KernelList::finish() {
  Result<> submitted = submit();
  for (Submission& s : submissions_) {
    if (submitted) submitted = state_ = wait_for(s);
  }
  return submitted;
}

}  // namespace trainer::card
