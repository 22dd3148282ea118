// The digest of a 256 MB file that is in memory already, against the openssl program.
#include <benchmark/benchmark.h>

#include <cstdlib>

#include "base/sha256.h"
#include "platform/temporary_folder.h"

namespace torvane {
namespace {

constexpr size_t kSize = 256 << 20;

class File : public benchmark::Fixture {
 public:
  File() { (void)platform::write_new_file(path, std::string(kSize, 'x')); }
  platform::TemporaryFolder folder;
  const Path path = folder.path() / "file";
};

BENCHMARK_DEFINE_F(File, sha256_file)(benchmark::State& run) {
  for (auto _ : run) benchmark::DoNotOptimize(sha256_file(path));
  run.SetBytesProcessed(static_cast<int64_t>(run.iterations() * kSize));
}
BENCHMARK_DEFINE_F(File, openssl_program)(benchmark::State& run) {
  const std::string command = "openssl dgst -sha256 " + path.native() + " >/dev/null";
  for (auto _ : run)
    if (std::system(command.c_str()) != 0) run.SkipWithError("openssl failed");
  run.SetBytesProcessed(static_cast<int64_t>(run.iterations() * kSize));
}
BENCHMARK_REGISTER_F(File, sha256_file)->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK_REGISTER_F(File, openssl_program)->Unit(benchmark::kMillisecond)->UseRealTime();

}  // namespace
}  // namespace torvane
