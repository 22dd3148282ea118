// Small splat models for tests.
#pragma once

#include <gtest/gtest.h>

#include <map>

#include "platform/temporary_folder.h"
#include "reconstruction/splats/ply.h"

namespace torvane::reconstruction {

class TestModel {
 public:
  static constexpr std::string_view kPlain[] = {
      "x",       "y",       "z",       "f_dc_0", "f_dc_1", "f_dc_2", "opacity",
      "scale_0", "scale_1", "scale_2", "rot_0",  "rot_1",  "rot_2",  "rot_3"};
  explicit TestModel(size_t f_rest_count = 0) : names(std::begin(kPlain), std::end(kPlain)) {
    for (size_t i = 0; i < f_rest_count; ++i) names.push_back(fmt::format("f_rest_{}", i));
  }

  // A splat without rotation; all that is not given is 0.
  TestModel& add(const std::map<std::string, float>& values) {
    for (const std::string& name : names) {
      const auto given = values.find(name);
      const float value = given != values.end() ? given->second : name == "rot_0" ? 1 : 0;
      records.append(reinterpret_cast<const char*>(&value), sizeof value);
    }
    ++count;
    return *this;
  }

  std::string header() const {
    std::string text = "ply\nformat binary_little_endian 1.0\n";
    text += fmt::format("element vertex {}\n", count);
    for (const std::string& name : names) text += "property float " + name + "\n";
    return text + "end_header\n";
  }
  std::string text() const { return header() + records; }

  std::vector<std::string> names;
  std::string records;
  uint64_t count = 0;
};

// One property of one splat in a model's bytes.
inline float value_in(std::string_view model, uint64_t splat, std::string_view name) {
  const GaussianPlyHeader header = parse_gaussian_ply_header(model).value();
  const size_t offset = header.property_offsets.find(name)->second;
  return float_at(model.data() + header.text.size() + splat * header.stride + offset);
}

class SplatTest : public testing::Test {
 protected:
  Path write(const std::string& name, std::string_view bytes) {
    EXPECT_TRUE(platform::remove_file(folder / name));
    EXPECT_TRUE(platform::write_new_file(folder / name, bytes));
    return folder / name;
  }
  platform::TemporaryFolder temporary;
  const Path folder = temporary.path();
};

}  // namespace torvane::reconstruction
