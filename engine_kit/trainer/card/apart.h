// A graphics card's driver can crash, or never answer. Asked in a process of its own, it takes
// nothing else away.
#pragma once

#include <chrono>
#include <expected>
#include <functional>
#include <string>

namespace trainer::card {

enum class Silence { kCrashed, kNoAnswer };

// What `work` returns. It runs in a copy of this process, which may not have other threads yet.
std::expected<std::string, Silence> ask_apart(const std::function<std::string()>& work,
                                              std::chrono::milliseconds patience);

}  // namespace trainer::card
