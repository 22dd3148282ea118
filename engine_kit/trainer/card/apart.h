// A graphics card's driver can crash, or never answer. Asked in a process of its own, it takes
// nothing else away.
#pragma once

#include <chrono>
#include <expected>
#include <functional>
#include <string>
#include <vector>

namespace trainer::card {

enum class Silence { kCrashed, kNoAnswer };

// What each work returns. All run at the same time in copies of this process, which may not have
// other threads yet.
using Work = std::function<std::string()>;
using Answer = std::expected<std::string, Silence>;
std::vector<Answer> ask_apart(const std::vector<Work>& works, std::chrono::milliseconds patience);

}  // namespace trainer::card
