// What Android offers a library about itself: the system log and the system properties. On other
// systems the log goes nowhere and every property is empty. A host's own output stays its own.
#pragma once

#include <cstdarg>
#include <string>

namespace tov {

enum class LogLevel { debug = 3, info = 4, warning = 5, error = 6 };

[[gnu::format(printf, 3, 4)]] void systemLog(LogLevel level, const char* tag, const char* format, ...);
[[gnu::format(printf, 3, 0)]] void vsystemLog(LogLevel level, const char* tag, const char* format,
                                              std::va_list arguments);

/// Takes messages in place of the system; for tests, and before anything runs. Null gives them back.
void readSystemLog(void (*reader)(const char* message));

/// The property's value, or an empty text when it isn't set.
std::string systemProperty(const char* name);

}  // namespace tov
