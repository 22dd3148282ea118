// A text with places for what changes from time to time: "{count} pictures". A place without a name
// is called by its number, from 0.
#pragma once

#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace torvane::wording {

class Template {
 public:
  using Values = std::map<std::string, std::string>;  // by the names of the places

  explicit Template(std::string_view text);

  // What stands in the places of a text that was made from this one.
  std::optional<Values> match(std::string_view text) const;
  std::string filled(const Values& values) const;

  // No place has a name.
  bool is_positional() const;
  // How much of it never changes.
  size_t literal_size() const;
  // Otherwise it would match almost anything.
  bool has_words() const;

 private:
  std::vector<std::string> literals_;  // what stands between the places: one more than these
  std::vector<std::string> names_;
};

}  // namespace torvane::wording
