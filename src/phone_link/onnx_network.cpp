#include "phone_link/onnx_network.h"

#include <algorithm>
#include <mutex>
#include <thread>

#include "platform/shared_library.h"

namespace torvane::phone_link {
namespace {

// Where functions stand in the table that the library gives. Their places never change.
enum Function : size_t {
  kGetErrorMessage = 2,
  kCreateEnv = 3,
  kCreateSession = 7,
  kRun = 9,
  kCreateSessionOptions = 10,
  kDisableMemPattern = 17,
  kSetIntraOpNumThreads = 24,
  kCreateTensorWithData = 49,
  kGetTensorMutableData = 51,
  kGetTensorElementType = 60,
  kGetTensorShapeElementCount = 64,
  kGetTensorTypeAndShape = 65,
  kCreateCpuMemoryInfo = 69,
  kReleaseStatus = 93,
  kReleaseMemoryInfo = 94,
  kReleaseSession = 95,
  kReleaseValue = 96,
  kReleaseTensorTypeAndShapeInfo = 99,
  kReleaseSessionOptions = 100,
};
constexpr int kFloat = 1;    // of element types
constexpr int kWarning = 2;  // of log levels
constexpr int kArenaAllocator = 1;
constexpr int kDefaultMemory = 0;

using Object = std::shared_ptr<void>;

class Runtime {
 public:
  // Of this process; made once, by the first library that can be loaded.
  static Result<const Runtime*> get(const Path& library) {
    static std::mutex mutex;
    static std::optional<Runtime> runtime;
    std::lock_guard lock(mutex);
    if (!runtime) {
      Runtime made(TRY(load_functions(library)));
      TRY(made.call(kCreateEnv, kWarning, "torvane", &made.environment_));
      runtime = made;
    }
    return &*runtime;
  }

  // Each argument has the type that the library declares.
  template <class... Arguments>
  Result<> call(Function function, Arguments... arguments) const {
    using Call = void* (*)(Arguments...);
    void* const status = reinterpret_cast<Call>(functions_[function])(arguments...);
    if (!status) return {};
    using Message = const char* (*)(void*);
    std::string text = reinterpret_cast<Message>(functions_[kGetErrorMessage])(status);
    release(kReleaseStatus, status);
    return fail(std::move(text));
  }

  // The last argument is where the library puts what it makes.
  template <class... Arguments>
  Result<Object> make(Function function, Function end, Arguments... arguments) const {
    void* made = nullptr;
    TRY(call(function, arguments..., &made));
    return Object(made, [this, end](void* object) { release(end, object); });
  }

  void* environment() const { return environment_; }

 private:
  using Functions = void* const*;
  explicit Runtime(Functions functions) : functions_(functions) {}

  static Result<Functions> load_functions(const Path& library) {
    struct Base {
      Functions (*functions)(uint32_t version);
      const char* (*version)();
    };
    const auto base =
        reinterpret_cast<const Base* (*)()>(platform::library_function(library, "OrtGetApiBase"));
    const Functions functions = base ? base()->functions(1) : nullptr;
    if (functions) return functions;
    return fail(
        "没有安装 ONNX Runtime，无法移除背景。请将 libonnxruntime.so.1 放入引擎文件夹中的 "
        "onnxruntime 文件夹。");
  }

  void release(Function end, void* object) const {
    reinterpret_cast<void (*)(void*)>(functions_[end])(object);
  }

  Functions functions_;
  void* environment_ = nullptr;
};

int thread_count() {
  constexpr unsigned kMost = 8, kWhenUnknown = 4;
  const unsigned processors = std::thread::hardware_concurrency();
  return static_cast<int>(processors == 0 ? kWhenUnknown : std::min(processors, kMost));
}

// The first library that was loaded.
Result<const Runtime*> runtime() { return Runtime::get({}); }

}  // namespace

Result<OnnxNetwork> OnnxNetwork::load(const Path& library, const Path& model) {
  const Runtime& onnx = *TRY(Runtime::get(library));
  const Object options = TRY(onnx.make(kCreateSessionOptions, kReleaseSessionOptions));
  TRY(onnx.call(kSetIntraOpNumThreads, options.get(), thread_count()));
  TRY(onnx.call(kDisableMemPattern, options.get()));
  return OnnxNetwork(TRY(onnx.make(kCreateSession, kReleaseSession, onnx.environment(),
                                   model.c_str(), options.get())));
}

Result<std::vector<float>> OnnxNetwork::run(Tensor& input, const std::string& output) const {
  const Runtime& onnx = *TRY(runtime());
  const Object memory =
      TRY(onnx.make(kCreateCpuMemoryInfo, kReleaseMemoryInfo, kArenaAllocator, kDefaultMemory));
  const Object given = TRY(onnx.make(kCreateTensorWithData, kReleaseValue, memory.get(),
                                     input.values.data(), input.values.size() * sizeof(float),
                                     input.shape.data(), input.shape.size(), kFloat));
  const char* const input_name = input.name.c_str();
  const char* const output_name = output.c_str();
  void* const inputs = given.get();
  const Object found =
      TRY(onnx.make(kRun, kReleaseValue, session_.get(), static_cast<void*>(nullptr), &input_name,
                    &inputs, size_t{1}, &output_name, size_t{1}));

  const Object shape =
      TRY(onnx.make(kGetTensorTypeAndShape, kReleaseTensorTypeAndShapeInfo, found.get()));
  int type = 0;
  size_t count = 0;
  const float* values = nullptr;
  TRY(onnx.call(kGetTensorElementType, shape.get(), &type));
  TRY(onnx.call(kGetTensorShapeElementCount, shape.get(), &count));
  TRY(onnx.call(kGetTensorMutableData, found.get(), &values));
  if (type != kFloat) return fail("Unexpected model output type " + std::to_string(type));
  return std::vector(values, values + count);
}

}  // namespace torvane::phone_link
