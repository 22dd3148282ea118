// What COLMAP 4.2 says: one line of its log for each event, on standard error.
#pragma once

#include <string>
#include <string_view>

namespace colmap {

enum class Severity { kInfo, kWarning, kError };

void log(Severity severity, std::string_view text);

// Says what 3.8 says in 4.2's words, and leaves out what 4.2 keeps to itself.
class Translator {
 public:
  void operator()(std::string_view line);

 private:
  bool in_heading_ = false;
};

}  // namespace colmap
