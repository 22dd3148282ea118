// A neural network in an ONNX file, run on the processor by ONNX Runtime. That library is loaded
// when it is first needed, so the program starts without it.
#pragma once

#include <memory>
#include <span>
#include <string>
#include <vector>

#include "base/result.h"

namespace torvane::phone_link {

class OnnxNetwork {
 public:
  // The library by its path, or by its name where the system finds it; the first one holds for all.
  static Result<OnnxNetwork> load(const Path& library, const Path& model);

  struct Tensor {
    std::string name;
    std::vector<int64_t> shape;
    std::vector<float> values;
  };
  // Gives the values of the output with this name.
  Result<std::vector<float>> run(Tensor& input, const std::string& output) const;

 private:
  explicit OnnxNetwork(std::shared_ptr<void> session) : session_(std::move(session)) {}
  std::shared_ptr<void> session_;
};

}  // namespace torvane::phone_link
