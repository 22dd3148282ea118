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

// An expected text that begins with a letter is the beginning of an error. Everything else is what
// is written; the white space of an expected object doesn't count.
struct RecordCase {
  std::string_view text, expected;
};

template <class T>
void check_record(const std::vector<RecordCase>& cases) {
  for (const RecordCase& c : cases) {
    const std::string result = read_and_written<T>(c.text);
    if (c.expected.starts_with('{')) {
      EXPECT_EQ(result, read_and_written<Value>(c.expected)) << c.text;
    } else if (!c.expected.empty() && std::isalpha(c.expected[0])) {
      EXPECT_EQ(result.substr(0, c.expected.size()), c.expected) << c.text;
    } else {
      EXPECT_EQ(result, c.expected) << c.text;
    }
  }
}

}  // namespace torvane::json
