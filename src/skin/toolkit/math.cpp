// Tables are computed when the library is loaded. What is printed with six digits in their rules is rounded
// so here, because callers compare results with thresholds that were tuned on such tables.
#include "tovalin/toolkit/skin_math.h"

#include <array>
#include <bit>
#include <cmath>
#include <cstdlib>
#include <limits>

#include "base/numeric.h"

namespace {

// Single precision on purpose of the callers below: angles arrive as float and are turned into
// degrees in float arithmetic.
constexpr float kPi = 3.1415927f;
constexpr double kLn2 = 0.693147;
constexpr int kRightAngle = 360;  ///< in quarter degrees

double sixDigits(double x) { return std::round(x * 1e6) / 1e6; }

// Exponentials and logarithms are split into a coarse and a fine table. `expFraction` holds
// e^(i/4096) and `expFine` e^(i/1048576), so 256 fine steps make one coarse step. `log` holds ln(1
// + i/4096), and `logFine` does the same in steps 1024 times smaller. The extra last entry serves
// arguments that reach the end of the range exactly.
struct Tables {
    std::array<uint16_t, kRightAngle + 1> sine, cosine;  ///< in 1/1024
    std::array<double, 4097> expFraction, log;
    std::array<double, 257> expFine;
    std::array<double, 89> expWhole;
    std::array<double, 1025> logFine;

    Tables() {
        for (size_t i = 0; i < sine.size(); ++i) {
            const double angle = static_cast<double>(i) / 4 * M_PI / 180;
            // The cast cuts the fraction off: 45 degrees gives 724.08 and is stored as 724.
            sine[i] = static_cast<uint16_t>(std::sin(angle) * 1024);
            cosine[i] = static_cast<uint16_t>(std::cos(angle) * 1024);
        }
        const auto singleExp = [](size_t i, float unit) {
            return sixDigits(std::exp(static_cast<float>(i) / unit));
        };
        for (size_t i = 0; i < expFraction.size(); ++i) expFraction[i] = singleExp(i, 4096.0f);
        for (size_t i = 0; i < expFine.size(); ++i) expFine[i] = singleExp(i, 1048576.0f);
        // Whole powers keep their full precision, since six decimals are meant for values near 1.
        // The last entry is e^88, which is why FEXP stops below 89.
        for (size_t i = 0; i < expWhole.size(); ++i) expWhole[i] = std::exp(static_cast<float>(i));
        for (size_t i = 0; i < log.size(); ++i) log[i] = sixDigits(std::log1p(static_cast<double>(i) / 4096));
        for (size_t i = 0; i < logFine.size(); ++i)
            logFine[i] = sixDigits(std::log1p(static_cast<double>(i) / 4194304));
    }
};

const Tables& tables() {
    // Built during the first call; C++ makes other threads that arrive meanwhile wait until it is
    // complete.
    static const Tables t;
    return t;
}

/// A sine within the first right angle.
int sineAt(float degrees) {
    // Adding 0.5 picks the nearest quarter degree: 30.2 becomes 121.3, so entry 121, which is
    // 30.25 degrees. `degrees` must lie in 0 to 90, or the index leaves the table.
    return tables().sine[static_cast<size_t>(static_cast<double>(degrees * 4) + 0.5)];
}

}  // namespace

// Whole part of the square root, found one binary digit at a time from powers of four. For 10, the
// step with 4 leaves 6 and root 4, then the step with 1 takes 5 away and makes the root 3.
uint32_t LSQRT(uint32_t x) {
    uint32_t root = 0;
    for (uint32_t bit = 1u << 30; bit != 0; bit >>= 2) {
        if (x >= root + bit) {
            x -= root + bit;
            root = root / 2 + bit;
        } else {
            root /= 2;
        }
    }
    return root;
}

float FSQRT(float x) {
    // Shifting the bits halves the exponent, which gives one estimate of 1/sqrt(x) and one of
    // sqrt(x). The mean of x * inverse and root is then refined by three Newton steps. `x` must
    // not be negative; for 0 each step just halves y, so a tiny positive number comes back.
    const uint32_t half = std::bit_cast<uint32_t>(x) >> 1;
    const float inverse = std::bit_cast<float>(0x5F3759DFu - half),
                root = std::bit_cast<float>(half + 0x1FBCF800u);
    float y = 0.5f * std::fma(x, inverse, root);
    for (int i = 0; i < 3; ++i) y = (y + x / y) * 0.5f;
    return y;
}

float FSIN(float angle) {
    if (!std::isfinite(angle)) return 0;
    float d = angle * 180 / kPi;
    if (std::fabs(d) > 1e6f) d = std::fmod(d, 360.0f);  // else so many small steps end nowhere
    while (d > 360) d -= 360;
    while (d < 0) d += 360;
    // The multiples of 90 degrees are answered exactly; the others are mirrored into the first
    // quadrant. So 200 degrees becomes -sineAt(20), which is -350/1024.
    if (d == 0 || d == 180) return 0;
    if (d == 90) return 1;
    if (d == 270) return -1;
    const int sine = d <= 90    ? sineAt(d)
                     : d <= 180 ? sineAt(180 - d)
                     : d <= 270 ? -sineAt(d - 180)
                                : -sineAt(360 - d);
    return static_cast<float>(sine) * (1.0f / 1024);
}

float FCOS(float angle) {
    const float s = FSIN(angle), c = FSQRT(std::fma(-s, s, 1.0f));
    // The root has lost the sign, so it is taken from the angle in whole degrees. Cosine is even,
    // hence the absolute value: -120.7 degrees counts as 120 and gives -c.
    const int64_t degrees = std::llabs(tov::truncSat<int64_t>(angle * 180 / kPi)) % 360;
    return degrees >= 91 && degrees <= 269 ? -c : c;
}

float FACOS(float x) {
    const auto& cosine = tables().cosine;
    const int v = tov::truncSat<int>(static_cast<double>(std::fabs(x) * 1024) + 0.5);
    // The table falls; its last entry takes no part.
    size_t low = 0, high = kRightAngle - 1;
    // Halves the range until `low` and `high` are neighbours around v, or both stand on an equal
    // entry. Values of |x| above 1 end at entry 0, and x = 0 ends at entry 359, which is 89.75
    // degrees.
    while (high > low + 1) {
        const size_t middle = (low + high) / 2;
        (v >= cosine[middle] ? high : low) = middle;
        if (v == cosine[middle]) low = high = middle;
    }
    const size_t nearest = cosine[low] - v > v - cosine[high] ? high : low;
    const float degrees = static_cast<float>(nearest) * 0.25f;
    return (x < 0 ? 180 - degrees : degrees) * kPi / 180;
}

float FATAN(float x) {
    // Uses cos(atan x) = 1 / sqrt(1 + x * x). That is never negative, so the sign of x has to be
    // put back afterwards.
    const float angle = FACOS(1 / FSQRT(std::fma(x, x, 1.0f)));
    return x < 0 ? -angle : angle;
}

float FEXP(float x) {
    if (x < -88) return 0;
    const float size = std::fabs(x);
    // Written as a negation so that NaN, which fails every comparison, is caught here and doesn't
    // reach the casts to int.
    if (!(size < 89)) return std::isnan(x) ? x : std::numeric_limits<float>::infinity();
    const Tables& t = tables();
    const bool small = size <= 1;
    // For 2.3 this gives whole 2, i 1228 and j 204, and the three table values are multiplied.
    // Exactly 1 counts as small and uses the last entry of `expFraction`.
    const int whole = small ? 0 : static_cast<int>(size);
    const float rest = size - static_cast<float>(whole), scaled = rest * 4096;
    const int i = static_cast<int>(scaled);
    const int j = static_cast<int>(small ? scaled * 256 : rest * 1048576) - 256 * i;
    const double r = t.expWhole[static_cast<size_t>(whole)] * t.expFraction[static_cast<size_t>(i)] *
                     t.expFine[static_cast<size_t>(j)];
    return x < 0 ? 1 / static_cast<float>(r) : static_cast<float>(r);
}

float LLOG(int64_t n) {
    if (n < 2) return 0;
    // The smallest k with n <= 2^(k + 1); the mantissa then has 13 bits.
    const int k = 63 - std::countl_zero(static_cast<uint64_t>(n - 1)), bits = k + 1;
    // Scales n to 4096 up to 8192. For n = 8, k is 2 and the mantissa 8192, so the last table
    // entry adds the third ln 2.
    const int64_t mantissa = bits > 12 ? n >> (bits - 13) : n << (13 - bits);
    return static_cast<float>(k * kLn2 + tables().log[static_cast<size_t>(mantissa - 4096)]);
}

float FLOG(float x) {
    if (!(x > 0)) return std::isnan(x) ? x : std::numeric_limits<float>::lowest();
    if (std::isinf(x)) return x;
    int k = 0;
    float m = x;  // x / 2^k: up to 2 for large x, from 1 on for small ones
    for (; x >= 1 && m > 2; ++k) m /= 2;
    for (; x < 1 && m < 1; --k) m *= 2;
    m -= 1;
    const float u = m * 4096;
    // The remainder is divided by the mantissa because ln(a + d) is about ln(a) + d/a. For 1.1, i
    // is 409 and j is 558.
    const int i = static_cast<int>(u), j = static_cast<int>((u - static_cast<float>(i)) * 1024 / (m + 1));
    return static_cast<float>(k * kLn2 + tables().log[static_cast<size_t>(i)] +
                              tables().logFine[static_cast<size_t>(j)]);
}

float FPOW(float x, float y) {
    // Tested before y, so 0 to the power of 0 is 0 here, as is 0 to a negative power.
    if (x == 0) return 0;
    if (y == 0) return 1;
    if (x > 0) return FEXP(y * FLOG(x));
    // A negative base has no real logarithm, so y is cut to a whole number and the power is built
    // by repeated squaring: (-2)^3 multiplies -2 by 4.
    uint64_t n = static_cast<uint64_t>(std::llabs(tov::truncSat<int64_t>(std::fabs(y))));
    float base = y < 0 ? 1 / x : x, result = 1;
    for (; n != 0; n >>= 1, base *= base)
        if (n & 1) result *= base;
    return result;
}

int64_t RANDOM(uint32_t* seed) {
    uint32_t s = *seed;
    // Each step uses the upper bits of the state, as the low ones repeat soon. Three steps give 11
    // + 10 + 10 bits, so the result fits 31 bits; seed 0 yields 1012484. The order of the calls
    // fixes the sequence.
    const auto next = [&](uint32_t mask) { return (s = s * 1103515245u + 12345u) >> 16 & mask; };
    const uint32_t high = next(0x7FF), middle = next(0x3FF), low = next(0x3FF);
    *seed = s;
    return high << 20 | middle << 10 | low;
}
