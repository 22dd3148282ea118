#include "base/time.h"

#include <fmt/format.h>

#include <ctime>

#include "base/numbers.h"

namespace torvane {
namespace {

using std::chrono::days;
using std::chrono::nanoseconds;
using std::chrono::seconds;

// Reads digits and fixed characters from the front of a text; after the first mismatch all fails.
class Scanner {
 public:
  explicit Scanner(std::string_view text) : text_(text) {}

  int digits(size_t count) {
    int value = 0;
    for (size_t i = 0; i < count; ++i) {
      if (text_.size() <= i || text_[i] < '0' || text_[i] > '9') return failed_ = true, 0;
      value = value * 10 + (text_[i] - '0');
    }
    text_.remove_prefix(count);
    return value;
  }
  bool accept(std::string_view any_of) {
    if (text_.empty() || any_of.find(text_[0]) == std::string_view::npos) return false;
    text_.remove_prefix(1);
    return true;
  }
  void expect(std::string_view any_of) { failed_ |= !accept(any_of); }
  // Digits after the point, as nanoseconds; more than nine are cut.
  int64_t fraction() {
    int64_t value = 0;
    int count = 0;
    for (; !text_.empty() && text_[0] >= '0' && text_[0] <= '9'; text_.remove_prefix(1), ++count)
      if (count < 9) value = value * 10 + (text_[0] - '0');
    failed_ |= count == 0;
    for (; count < 9; ++count) value *= 10;
    return value;
  }
  bool complete() const { return !failed_ && text_.empty(); }

 private:
  std::string_view text_;
  bool failed_ = false;
};

}  // namespace

Time now() { return std::chrono::system_clock::now(); }

std::optional<Time> parse_time(std::string_view text) {
  Scanner scan(text);
  const int year = scan.digits(4);
  scan.expect("-");
  const unsigned month = scan.digits(2);
  scan.expect("-");
  const unsigned day = scan.digits(2);
  scan.expect("Tt ");
  const int hour = scan.digits(2);
  scan.expect(":");
  const int minute = scan.digits(2);
  scan.expect(":");
  const int second = scan.digits(2);
  const int64_t fraction = scan.accept(".") ? scan.fraction() : 0;
  int offset = 0;
  if (!scan.accept("Zz")) {
    const bool west = scan.accept("-");
    if (!west) scan.expect("+");
    const int hours = scan.digits(2);
    scan.expect(":");
    const int minutes = scan.digits(2);
    if (hours > 23 || minutes > 59) return std::nullopt;
    offset = (hours * 60 + minutes) * (west ? -60 : 60);
  }
  const std::chrono::year_month_day date{std::chrono::year(year), std::chrono::month(month),
                                         std::chrono::day(day)};
  if (!scan.complete() || !date.ok() || hour > 23 || minute > 59 || second > 60)
    return std::nullopt;
  const std::chrono::sys_seconds time =
      std::chrono::sys_days(date) + seconds(hour * 3600 + minute * 60 + second - offset);
  // 64 bits of nanoseconds reach from 1677 to 2262.
  if (time <= std::chrono::ceil<seconds>(Time::min()) ||
      time >= std::chrono::floor<seconds>(Time::max()))
    return std::nullopt;
  return time + nanoseconds(fraction);
}

std::string time_text(Time time) {
  const auto day = std::chrono::floor<days>(time);
  const std::chrono::year_month_day date(day);
  const std::chrono::hh_mm_ss clock(time - day);
  std::string text =
      fmt::format("{:04}-{:02}-{:02}T{:02}:{:02}:{:02}", int(date.year()), unsigned(date.month()),
                  unsigned(date.day()), clock.hours().count(), clock.minutes().count(),
                  clock.seconds().count());
  const int64_t fraction = clock.subseconds().count();
  if (fraction % 1'000'000 != 0) {
    text += fraction % 1000 == 0 ? fmt::format(".{:06}", fraction / 1000)
                                 : fmt::format(".{:09}", fraction);
  } else if (fraction != 0) {
    text += fmt::format(".{:03}", fraction / 1'000'000);
  }
  return text + 'Z';
}

std::string local_time_name(Time time, char separator) {
  const std::time_t clock = std::chrono::floor<seconds>(time).time_since_epoch().count();
  std::tm local = {};
  localtime_r(&clock, &local);
  return fmt::format("{:04}{:02}{:02}{}{:02}{:02}{:02}", local.tm_year + 1900, local.tm_mon + 1,
                     local.tm_mday, separator, local.tm_hour, local.tm_min, local.tm_sec);
}

uint64_t milliseconds_since(std::chrono::steady_clock::time_point start) {
  const auto passed = std::chrono::steady_clock::now() - start;
  return std::chrono::duration_cast<std::chrono::milliseconds>(passed).count();
}

}  // namespace torvane
