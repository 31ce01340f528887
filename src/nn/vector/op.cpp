#include "nn/vector/op.h"

#include <cstdarg>
#include <cstring>

namespace tov::nn::vector {

NetStatus fail(Place place, NetStatus status, const char* format, ...) {
    std::printf("%s@%d: ", place.routine, place.line);
    va_list arguments;
    va_start(arguments, format);
    std::vprintf(format, arguments);
    va_end(arguments);
    const size_t length = std::strlen(format);
    if (length == 0 || format[length - 1] != '\n') std::putchar('\n');
    return status;
}

}  // namespace tov::nn::vector
