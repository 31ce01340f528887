/*
 * Logs a failure as one line with its place and hands the status back, so that callers can report
 * and return in one statement.
 */
#include "nn/vector/op.h"

#include <cstdarg>
#include <cstdio>
#include <cstring>

#include "nn/graph/log.h"

namespace tov::nn::vector {

NetStatus fail(Place place, NetStatus status, const char* format, ...) {
    const size_t length = std::strlen(format);
    const char* const end = length == 0 || format[length - 1] != '\n' ? "\n" : "";
    char line[512];
    // The result is a format again, so a percent sign in the routine's name would be taken for a
    // conversion.
    std::snprintf(line, sizeof line, "%s@%d: %s%s", place.routine, place.line, format, end);
    va_list arguments;
    va_start(arguments, format);
    vlogMessage(line, arguments);
    va_end(arguments);
    return status;
}

}  // namespace tov::nn::vector
