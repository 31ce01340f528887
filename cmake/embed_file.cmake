# Writes IN as a C++ source OUT that defines tov::embedded::SYMBOL. A string literal, because compilers read
# one many times faster than a list of numbers.
file(READ ${IN} bytes HEX)
file(SIZE ${IN} size)
string(REGEX REPLACE "(..)" "\\\\x\\1" bytes "${bytes}")
file(WRITE ${OUT} "#include <cstdint>
#include <span>

namespace tov::embedded {
alignas(64) static const uint8_t data[${size} + 1] = \"${bytes}\";
extern const std::span<const uint8_t> ${SYMBOL};
constinit const std::span<const uint8_t> ${SYMBOL}(data, ${size});
}
")
