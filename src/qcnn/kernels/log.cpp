#include "qcnn/kernels/log.h"

#include <cstdarg>
#include <cstdio>

#include "platform/device.h"

namespace tov {
namespace {

void (*logReader)(const char*) = nullptr;

}  // namespace

void logQcnn(const char* format, ...) {
    char message[1024];  // as long as a line of the log can be
    std::va_list arguments;
    va_start(arguments, format);
    std::vsnprintf(message, sizeof message, format, arguments);
    va_end(arguments);
    if (logReader) return logReader(message);
    systemLog(LogLevel::info, "QCNN:", "%s", message);
}

void readQcnnLog(void (*reader)(const char*)) { logReader = reader; }

}  // namespace tov
