// What the engine has to say, in words that its users know. It goes to the system's log: a host's output is
// its own.
#pragma once

#include <cstdarg>

namespace tov::nn {

[[gnu::format(printf, 1, 2)]] void logMessage(const char* format, ...);
[[gnu::format(printf, 1, 0)]] void vlogMessage(const char* format, std::va_list arguments);

}  // namespace tov::nn
