#include "reconstruction/splats/block_stream.h"

#include <condition_variable>

#include "base/threads.h"

namespace torvane::reconstruction {
namespace {

constexpr size_t kBlocks = 24;  // in memory
constexpr size_t kMostThreads = 9;

class BlockStream {
 public:
  BlockStream(uint64_t count, const CancelToken& cancel, const BlockStep& make,
              const BlockStep& take)
      : count_(count), cancel_(cancel), make_(make), take_(take) {}

  // However many threads the system gives, one is enough.
  Result<> run() {
    return parallel_for(std::min<uint64_t>(count_, kMostThreads), cancel_,
                        [&](size_t) { return work(); });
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
      stream.room_.notify_all();
    }
  };

  Result<> work() {
    Part part{*this};
    while (const auto index = next_to_make()) {
      TRY(cancel_.check());
      Slot& slot = slots_[*index % kBlocks];
      TRY(make_(*index, slot.block));
      std::unique_lock lock(mutex_);
      slot.ready = true;
      TRY(take_ready(lock));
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

  // Unless another thread is at it; that one will see the new block.
  Result<> take_ready(std::unique_lock<std::mutex>& lock) {
    while (!taking_ && !stopped_ && slots_[taken_ % kBlocks].ready) {
      taking_ = true;
      lock.unlock();
      TRY(cancel_.check());
      TRY(take_(taken_, slots_[taken_ % kBlocks].block));
      lock.lock();
      taking_ = false;
      slots_[taken_ % kBlocks].ready = false;
      // Those that wait are woken when there is something to do for all of them.
      if (++taken_ % (kBlocks / 2) == 0) room_.notify_all();
    }
    return {};
  }

  const uint64_t count_;
  const CancelToken& cancel_;
  const BlockStep& make_;
  const BlockStep& take_;

  std::mutex mutex_;
  std::condition_variable room_;
  std::array<Slot, kBlocks> slots_;
  uint64_t begun_ = 0, taken_ = 0;
  bool taking_ = false, stopped_ = false;
};

}  // namespace

Result<> stream_blocks(uint64_t count, const CancelToken& cancel, const BlockStep& make,
                       const BlockStep& take) {
  return BlockStream(count, cancel, make, take).run();
}

}  // namespace torvane::reconstruction
