/*
 * Passes printf-style messages to the system's log at info level; the variadic function only wraps
 * its arguments for vlogMessage().
 */
#include "nn/graph/log.h"

#include "platform/device.h"

namespace tov::nn {

void logMessage(const char* format, ...) {
    std::va_list arguments;
    va_start(arguments, format);
    vlogMessage(format, arguments);
    va_end(arguments);
}

void vlogMessage(const char* format, std::va_list arguments) {
    vsystemLog(LogLevel::info, "TovN", format, arguments);
}

}  // namespace tov::nn
