#include "json/record.h"

#include <algorithm>
#include <numeric>
#include <stdexcept>

#include "json/limits.h"

namespace torvane::json {

Record::Record(std::initializer_list<std::variant<Field, RecordOption>> entries) {
  for (const auto& entry : entries) {
    if (const auto* field = std::get_if<Field>(&entry)) {
      fields.push_back(*field);
    } else {
      const auto option = std::get<RecordOption>(entry);
      refuse_unknown |= option == kRefuseUnknown;
      object_only |= option == kObjectOnly;
    }
  }
  if (fields.size() > kMaximumFields) throw std::length_error("a record has too many members");
  sorted.resize(fields.size());
  std::iota(sorted.begin(), sorted.end(), 0);
  std::ranges::sort(sorted, {}, [&](size_t i) { return fields[i].key; });
}

}  // namespace torvane::json
