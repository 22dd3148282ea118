// For tests of record tables: what a text becomes when it is read and written again.
//
//   check_record<VideoInfo>({{"{}", "missing field `duration`"}, ...});
#pragma once

#include <gtest/gtest.h>

#include "json/json.h"

namespace torvane::json {

// The compact text, or the error's text.
template <class T>
std::string read_and_written(std::string_view text) {
  auto value = read<T>(text);
  if (!value) return value.error().detail();
  auto written = compact_text(*value);
  return written ? *written : written.error().detail();
}

struct RecordCase {
  // What begins with a letter is the beginning of an error, everything else the whole text.
  std::string text, expected;
};

template <class T>
void check_record(const std::vector<RecordCase>& cases) {
  for (const RecordCase& c : cases) {
    const std::string result = read_and_written<T>(c.text);
    const bool error = c.expected.empty() || std::isalpha(c.expected[0]);
    EXPECT_EQ(error ? result.substr(0, c.expected.size()) : result, c.expected) << c.text;
  }
}

}  // namespace torvane::json
