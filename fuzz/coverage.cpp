// gcc calls a function at every branch target, where clang's libFuzzer wants a counter for each.
// This is the one in terms of the other.
#include <cstddef>
#include <cstdint>

extern "C" void __sanitizer_cov_8bit_counters_init(uint8_t* begin, uint8_t* end);

namespace {

constexpr size_t kCounters = 1 << 16;
uint8_t counters[kCounters];

[[gnu::constructor, gnu::no_sanitize_coverage]] void announce() {
  __sanitizer_cov_8bit_counters_init(counters, counters + kCounters);
}

}  // namespace

extern "C" {

// libFuzzer has this one too, but only to say that it can't use it.
[[gnu::no_sanitize_coverage]] void __sanitizer_cov_trace_pc() {
  const auto place = reinterpret_cast<uintptr_t>(__builtin_return_address(0));
  ++counters[(place ^ place >> 16) % kCounters];
}

[[gnu::no_sanitize_coverage]] void __sanitizer_cov_trace_cmpf(float, float) {}
[[gnu::no_sanitize_coverage]] void __sanitizer_cov_trace_cmpd(double, double) {}

}  // extern "C"
