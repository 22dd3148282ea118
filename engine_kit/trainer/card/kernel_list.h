// What a card is to compute, one kernel after another.
#pragma once

#include <array>
#include <initializer_list>
#include <map>

#include "trainer/card/memory.h"
#include "trainer/card/pace.h"

namespace trainer::card {

// A .comp file as glslc has compiled it; the generated shaders.h has one for each.
struct Shader {
  const char* name;
  std::span<const uint32_t> code;
};

// How many groups of threads run: a number, or what an earlier kernel has written (x, y, z).
struct Groups {
  uint32_t count = 0;
  const Buffer* written = nullptr;

  Groups(uint32_t count) : count(count) {}
  Groups(const Buffer& written) : written(&written) {}
};
inline uint32_t groups_for(uint64_t items, uint32_t per_group = 256) {
  return uint32_t((items + per_group - 1) / per_group);
}

// Records kernels and hands them to the card. The processor goes on meanwhile, and waits only when
// it is several lists ahead. The first failure ends all that comes after and is told by submit()
// and finish(). Buffers must live until the work is finished.
class KernelList {
 public:
  // So many groups of what may take long run at a time, until measured times tell better.
  static Result<std::unique_ptr<KernelList>> open(Device& device, uint32_t slice = 1024);
  ~KernelList();
  KernelList(const KernelList&) = delete;

  // Bindings 0, 1, 2... are the buffers in their order; `numbers` are the push constants. Begins
  // when all before it has ended.
  void run(const Shader& shader, Groups groups, std::initializer_list<const Buffer*> buffers) {
    separate();
    add(shader, groups, buffers, {});
  }
  template <class Numbers>
  void run(const Shader& shader, Groups groups, std::initializer_list<const Buffer*> buffers,
           const Numbers& numbers) {
    separate();
    run_beside(shader, groups, buffers, numbers);
  }
  // What comes after begins when all before has ended.
  void separate();
  // At the same time as the one before it: neither needs what the other writes.
  template <class Numbers>
  void run_beside(const Shader& shader, Groups groups, std::initializer_list<const Buffer*> buffers,
                  const Numbers& numbers) {
    static_assert(std::is_trivially_copyable_v<Numbers> && sizeof(Numbers) <= 128);
    add(shader, groups, buffers, std::as_bytes(std::span(&numbers, 1)));
  }

  // For what may take long. The first of the numbers is that of the first group, so that a slow
  // card does some at a time, and the desktop isn't held up.
  template <class Numbers = std::array<uint32_t, 1>>
  void run_long(const Shader& shader, uint32_t groups, std::initializer_list<const Buffer*> buffers,
                Numbers numbers = {}) {
    const uint32_t slice = pace_.groups();
    const bool whole = groups <= slice;
    if (!whole) submit();
    for (uint32_t first = 0; first < groups; first += slice) {
      const uint32_t count = std::min(slice, groups - first);
      numbers[0] = first;
      run(shader, count, buffers, numbers);
      current().long_groups += count;
      if (!whole) submit();
    }
  }

  // A record of up to 64 KiB.
  template <class T>
  void write(const Buffer& to, const T& value) {
    static_assert(std::is_trivially_copyable_v<T> && sizeof(T) % 4 == 0);
    write_bytes(to, std::as_bytes(std::span(&value, 1)));
  }
  void copy(const Buffer& from, uint64_t from_offset, const Buffer& to, uint64_t to_offset,
            uint64_t bytes);
  // Replaces a buffer that is too small, which waits for all work. What it held is lost.
  Result<> fit(Buffer& buffer, uint64_t bytes);

  // Hands over what was recorded since the last time.
  Result<> submit();
  // Hands it over and waits for everything.
  Result<> finish();
  // All that was handed over so far has this number, or a lower one.
  uint64_t submitted() const { return submitted_; }
  Result<> wait_for(uint64_t submitted);
  // What has ended took the card so long; 0 where it has no clock.
  double seconds() const { return seconds_; }

 private:
  struct Kernel {
    VkDescriptorSetLayout buffers = nullptr;
    VkPipelineLayout layout = nullptr;
    VkPipeline pipeline = nullptr;
  };
  // One of those that can be under way at the same time.
  struct Submission {
    VkCommandPool pool = nullptr;
    VkCommandBuffer commands = nullptr;
    VkDescriptorPool descriptors = nullptr;
    VkQueryPool times = nullptr;
    VkFence done = nullptr;
    uint64_t number = 0;
    uint32_t long_groups = 0;  // of run_long()
    bool under_way = false;
  };

  KernelList(Device& device, uint32_t slice) : device_(device), pace_(slice) {}
  void add(const Shader& shader, Groups groups, std::initializer_list<const Buffer*> buffers,
           std::span<const std::byte> numbers);
  void write_bytes(const Buffer& to, std::span<const std::byte> bytes);
  Result<> make(Submission& submission);
  Result<> begin();
  Result<> wait_for(Submission& submission);
  Result<const Kernel*> find(const Shader& shader, uint32_t buffers);
  // Whether commands can be recorded: nothing has failed yet.
  bool ready();
  Submission& current() { return submissions_[current_]; }

  Device& device_;
  std::map<const uint32_t*, Kernel> kernels_;
  std::array<Submission, 4> submissions_;
  size_t current_ = 0;
  bool recording_ = false;
  Result<> state_;  // the first failure
  uint64_t submitted_ = 0;
  double seconds_ = 0;
  Pace pace_;
};

}  // namespace trainer::card
