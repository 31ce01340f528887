/*
 * Builds the lookup tables between encoded pixel values and 12-bit linear light, and those of
 * reciprocals, falling ratios and bit counts. A constexpr function yields the entry at each index
 * and the TIMES macros list the calls, so the tables are constants that need no set-up at run
 * time.
 */
#include "hdr/frames/light_tables.h"

namespace {

/// For x from 0 to 1. Newton's steps come down from 1 until rounding stops them.
constexpr double root(double x, int n) {
    // From 1, exact steps never pass below the root, so one that no longer falls marks the end. x
    // has to be above 0; the callers pass at least 0.003.
    for (double y = 1;;) {
        double power = 1;
        for (int i = 1; i < n; ++i) power *= y;
        const double next = ((n - 1) * y + x / power) / n;
        if (next >= y) return y;
        y = next;
    }
}
constexpr double power(double x, int n) {
    double y = 1;
    for (int i = 0; i < n; ++i) y *= x;
    return y;
}

constexpr double decode(double x) {
    return x <= 0.04045 ? x / 12.92 : power(root((x + 0.055) / 1.055, 5), 12);  // to the power of 2.4
}
constexpr double encode(double x) {
    return x <= 0.0031308 ? x * 12.92 : 1.055 * power(root(x, 12), 5) - 0.055;
}

template <int last>
constexpr uint16_t light(int i) {
    return static_cast<uint16_t>(4095 * decode(static_cast<double>(i) / last) + 0.5);
}
constexpr uint8_t level(int i) {
    // Level 10 becomes light 12, as 4095 * 10 / 255 / 12.92 = 12.43; back again, 255 * 12.92 * 12
    // / 4095 = 9.65 rounds to 10.
    return static_cast<uint8_t>(255 * encode(static_cast<double>(i) / 4095) + 0.5);
}
// Index 15 stands for the divisor 0 and gets 0 instead. Index 14 gives -65536, and 254 gives 65536
// / 239 = 274.
constexpr int32_t reciprocal(int i) { return i == 15 ? 0 : 65536 / (i - 15); }
constexpr uint16_t ratio(int i) {
    constexpr double kStep = 0.98449643760940;  // exp(-1/64)
    // Stays at 256 up to index 128, then falls by a factor of e every 64 entries: index 192 gives
    // 94.
    return static_cast<uint16_t>(256 * power(kStep, i > 128 ? i - 128 : 0) + 0.5);
}
constexpr uint8_t bits(int i) { return static_cast<uint8_t>(__builtin_popcount(static_cast<unsigned>(i))); }

}  // namespace

// A plain array can only be filled entry by entry.
#define TIMES4(f, i) f(i), f((i) + 1), f((i) + 2), f((i) + 3)
#define TIMES16(f, i) TIMES4(f, i), TIMES4(f, (i) + 4), TIMES4(f, (i) + 8), TIMES4(f, (i) + 12)
#define TIMES64(f, i) TIMES16(f, i), TIMES16(f, (i) + 16), TIMES16(f, (i) + 32), TIMES16(f, (i) + 48)
#define TIMES256(f, i) TIMES64(f, i), TIMES64(f, (i) + 64), TIMES64(f, (i) + 128), TIMES64(f, (i) + 192)
#define TIMES1024(f, i) TIMES256(f, i), TIMES256(f, (i) + 256), TIMES256(f, (i) + 512), TIMES256(f, (i) + 768)
#define TIMES4096(f) TIMES1024(f, 0), TIMES1024(f, 1024), TIMES1024(f, 2048), TIMES1024(f, 3072)

const uint16_t KME_Degamma_Table[256] = {TIMES256(light<255>, 0)};
const uint16_t Test_Degamma_Table[256] = {TIMES256(light<255>, 0)};
const uint16_t KME_Degamma_Table10[1024] = {TIMES1024(light<1023>, 0)};
const uint16_t KME_Degamma_Table12[4096] = {TIMES4096(light<4095>)};
const uint8_t KME_Gamma_Table8[4096] = {TIMES4096(level)};
// 255 entries are 3 * 64 + 3 * 16 + 3 * 4 + 3. A missing one would leave a 0 at the end without an
// error.
const int32_t KME_1Y_16[255] = {TIMES64(reciprocal, 0),   TIMES64(reciprocal, 64),  TIMES64(reciprocal, 128),
                                TIMES16(reciprocal, 192), TIMES16(reciprocal, 208), TIMES16(reciprocal, 224),
                                TIMES4(reciprocal, 240),  TIMES4(reciprocal, 244),  TIMES4(reciprocal, 248),
                                reciprocal(252),          reciprocal(253),          reciprocal(254)};
const uint16_t KME_Ratio_Table[256] = {TIMES256(ratio, 0)};
const uint8_t KME_Bit_Table[256] = {TIMES256(bits, 0)};
