// What a front needs to stand before the program that does the work: nobody who starts, interrupts
// or waits for the front can tell the two apart.
#pragma once

#include <functional>
#include <string>
#include <string_view>
#include <vector>

namespace front {

using Arguments = std::vector<std::string>;

// The program takes this process over.
[[noreturn]] void become(const std::string& program, const Arguments& arguments);

// Runs the program and waits for it; it ends with us, and gets the signals that we get. With a line
// function, all that it writes goes there instead of to our own output. Returns how it ended, as
// waitpid() tells it.
int run(const std::string& program, const Arguments& arguments,
        const std::function<void(std::string_view line)>& line = nullptr);

// Ends this process the way the program ended.
[[noreturn]] void end_like(int wait_status);

}  // namespace front
