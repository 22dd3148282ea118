#include "reconstruction/splats/block_stream.h"

#include <condition_variable>

#include "base/threads.h"

namespace torvane::reconstruction {
namespace {

constexpr size_t kBlocks = 24;  // in memory

class BlockStream {
 public:
  BlockStream(uint64_t count, const CancelToken& cancel, const BlockStep& make,
              const BlockStep& take)
      : count_(count), cancel_(cancel), make_(make), take_(take) {}

  Result<> run() {
    const size_t makers = std::clamp<size_t>(std::thread::hardware_concurrency(), 2, 9) - 1;
    const size_t threads = 1 + std::min<uint64_t>(makers, count_);
    return parallel_for(
        threads, cancel_, [&](size_t i) { return i == 0 ? take_all() : make_all(); }, threads);
  }

 private:
  struct Slot {
    std::string block;
    bool ready = false;
  };

  // Ends the other threads' work, too, unless this thread's part has gone well.
  struct Part {
    BlockStream& stream;
    bool done = false;
    ~Part() {
      if (done) return;
      std::lock_guard lock(stream.mutex_);
      stream.stopped_ = true;
      stream.made_.notify_all();
      stream.room_.notify_all();
    }
  };

  Result<> take_all() {
    Part part{*this};
    while (taken_ < count_) {
      Slot& slot = slots_[taken_ % kBlocks];
      std::unique_lock lock(mutex_);
      made_.wait(lock, [&] { return stopped_ || slot.ready; });
      if (stopped_) return {};  // whoever failed says why
      lock.unlock();
      TRY(cancel_.check());
      TRY(take_(taken_, slot.block));
      lock.lock();
      slot.ready = false;
      // Makers are woken when there is something to do for all of them.
      if (++taken_ % (kBlocks / 2) == 0) room_.notify_all();
    }
    part.done = true;
    return {};
  }

  Result<> make_all() {
    Part part{*this};
    while (const auto index = next_to_make()) {
      TRY(cancel_.check());
      Slot& slot = slots_[*index % kBlocks];
      TRY(make_(*index, slot.block));
      std::lock_guard lock(mutex_);
      slot.ready = true;
      made_.notify_one();
    }
    part.done = true;
    return {};
  }

  // Waits for room; empty when there is nothing more to do.
  std::optional<uint64_t> next_to_make() {
    std::unique_lock lock(mutex_);
    room_.wait(lock, [&] { return stopped_ || begun_ == count_ || begun_ < taken_ + kBlocks; });
    if (stopped_ || begun_ == count_) return std::nullopt;
    return begun_++;
  }

  const uint64_t count_;
  const CancelToken& cancel_;
  const BlockStep& make_;
  const BlockStep& take_;

  std::mutex mutex_;
  std::condition_variable made_, room_;
  std::array<Slot, kBlocks> slots_;
  uint64_t begun_ = 0, taken_ = 0;
  bool stopped_ = false;
};

}  // namespace

Result<> stream_blocks(uint64_t count, const CancelToken& cancel, const BlockStep& make,
                       const BlockStep& take) {
  return BlockStream(count, cancel, make, take).run();
}

}  // namespace torvane::reconstruction
