// What Android offers a library about itself: the system log and the system properties. On other
// systems the log goes nowhere and every property is empty.
#pragma once

#include <string>

namespace tov {

enum class LogLevel { debug = 3, info = 4, warning = 5, error = 6 };

__attribute__((format(printf, 3, 4))) void systemLog(LogLevel level, const char* tag, const char* format,
                                                     ...);

/// The property's value, or an empty text when it isn't set.
std::string systemProperty(const char* name);

}  // namespace tov
