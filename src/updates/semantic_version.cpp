#include "updates/semantic_version.h"

#include "base/numbers.h"
#include "base/text.h"

namespace torvane::updates {
namespace {

bool is_number(std::string_view part) {
  return part.find_first_not_of("0123456789") == std::string_view::npos;
}

std::optional<uint64_t> number(std::string_view part) {
  if (part.empty() || !is_number(part) || (part.size() > 1 && part[0] == '0')) return std::nullopt;
  return parse_number<uint64_t>(part);
}

bool is_identifier(std::string_view part) {
  constexpr std::string_view kCharacters =
      "0123456789abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ-";
  return !part.empty() && part.find_first_not_of(kCharacters) == std::string_view::npos;
}

// Cuts off what follows the mark, if it is there.
std::optional<std::string_view> take_behind(std::string_view& text, char mark) {
  const size_t at = text.find(mark);
  if (at == std::string_view::npos) return std::nullopt;
  const std::string_view behind = text.substr(at + 1);
  text = text.substr(0, at);
  return behind;
}

// Numbers come before words.
std::strong_ordering compare_parts(const std::string& a, const std::string& b) {
  if (is_number(a) != is_number(b))
    return is_number(a) ? std::strong_ordering::less : std::strong_ordering::greater;
  if (is_number(a) && a.size() != b.size()) return a.size() <=> b.size();
  return a <=> b;
}

}  // namespace

std::optional<SemanticVersion> SemanticVersion::parse(std::string_view text) {
  if (text.starts_with('v')) text.remove_prefix(1);
  const auto build = take_behind(text, '+');
  if (build && !std::ranges::all_of(split(*build, '.'), is_identifier)) return std::nullopt;
  const auto pre_release = take_behind(text, '-');
  const auto numbers = split(text, '.');
  if (numbers.size() != 3) return std::nullopt;
  const auto major = number(numbers[0]), minor = number(numbers[1]), patch = number(numbers[2]);
  if (!major || !minor || !patch) return std::nullopt;

  SemanticVersion version{.major = *major, .minor = *minor, .patch = *patch};
  if (!pre_release) return version;
  for (const std::string_view part : split(*pre_release, '.')) {
    if (!is_identifier(part) || (is_number(part) && part.size() > 1 && part[0] == '0'))
      return std::nullopt;
    version.pre_release.emplace_back(part);
  }
  return version;
}

std::strong_ordering SemanticVersion::operator<=>(const SemanticVersion& other) const {
  const auto numbers =
      std::tie(major, minor, patch) <=> std::tie(other.major, other.minor, other.patch);
  if (numbers != 0) return numbers;
  // What comes before a release is older than the release.
  if (pre_release.empty() || other.pre_release.empty())
    return pre_release.empty() <=> other.pre_release.empty();
  return std::lexicographical_compare_three_way(pre_release.begin(), pre_release.end(),
                                                other.pre_release.begin(), other.pre_release.end(),
                                                compare_parts);
}

}  // namespace torvane::updates
