#include "nn/graph/log.h"

#include <cstdio>

#include "platform/device.h"

namespace tov::nn {
namespace {

void (*logReader)(const char*) = nullptr;

}  // namespace

void logMessage(const char* format, ...) {
    std::va_list arguments;
    va_start(arguments, format);
    vlogMessage(format, arguments);
    va_end(arguments);
}

void vlogMessage(const char* format, std::va_list arguments) {
    char message[1024];  // as long as a line of the log can be
    std::vsnprintf(message, sizeof message, format, arguments);
    if (logReader) return logReader(message);
    systemLog(LogLevel::info, "TovN", "%s", message);
}

void readLog(void (*reader)(const char*)) { logReader = reader; }

}  // namespace tov::nn
