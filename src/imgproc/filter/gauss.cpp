// Gaussian filters and one level of a Gaussian pyramid.
#include <cmath>
#include <cstdint>
#include <type_traits>

#include "base/plane.h"
#include "imgproc/filter/neighbourhood.h"
#include "tovalin/toolkit/filter.h"

namespace tov {
namespace {

// Weights 1, 4, 6, 4, 1 along the stride s, so one functor serves rows and columns. The sum is at
// most 16 * 255 = 4080 and fits 16 bits. The shift truncates: a sum of 31 gives 1, where the
// pyramid code further down rounds and would give 2.
struct Binomial5 {
    static constexpr int radius = 2;
    uint8_t operator()(const uint8_t* p, ptrdiff_t s) const {
        const int sum = p[-2 * s] + p[2 * s] + 4 * (p[-s] + p[s]) + 6 * p[0];
        return static_cast<uint8_t>(static_cast<uint16_t>(sum) >> 4);
    }
};

/// Weights times 2^16 by distance from the centre.
constexpr float kGauss7[] = {22452.6328125f, 15551.6923828125f, 5164.23681640625f, 825.7536010742188f};

/// The same for the 7 x 7 window, [larger distance][smaller distance]. Not quite the product of the above.
constexpr float kGauss7x7[4][4] = {
    {7693.6875f},
    {5328.412109375f, 3690.294677734375f},
    {1770.0582275390625f, 1225.8880615234375f, 407.2307434082031f},
    {282.0355224609375f, 195.3291473388672f, 64.88687133789062f, 10.33887004852295f},
};

/// Takes the factor 2^16 out of a weighted sum; integers are rounded.
inline float unscaled(float sum, const float*) { return sum * 0x1p-16f; }
// The pointer only selects the overload. The weights add up to about 65536, so even samples of
// 65535 leave room in 32 bits for the rounding term. A sum of 98304, which stands for 1.5, becomes
// 131072 >> 16 = 2.
inline uint16_t unscaled(float sum, const uint16_t*) {
    return static_cast<uint16_t>((static_cast<uint32_t>(sum) + 32768) >> 16);
}

/// Samples of one weight are summed in the sample's own arithmetic: exactly for integers.
template <class T>
using SumOf = std::conditional_t<std::is_same_v<T, float>, float, int>;

// Adds the two samples at each distance before multiplying, which takes four products instead of
// seven. Two 16-bit samples reach 131070, which a float still holds exactly, so for integers
// rounding begins with the products. Changing the order of the additions can change the last bits
// of the result.
template <class T>
struct Gauss7 {
    static constexpr int radius = 3;
    T operator()(const T* p, ptrdiff_t s) const {
        const auto pair = [&](int d) { return static_cast<float>(SumOf<T>{p[-d * s]} + SumOf<T>{p[d * s]}); };
        float sum = pair(1) * kGauss7[1];
        sum = std::fma(static_cast<float>(p[0]), kGauss7[0], sum);
        sum = std::fma(pair(2), kGauss7[2], sum);
        sum = std::fma(pair(3), kGauss7[3], sum);
        return unscaled(sum, p);
    }
};

// Handles the 49 samples in ten groups of equal weight: the centre and nine calls of add, each
// with four or eight samples.
template <class T>
struct Gauss7x7 {
    static constexpr int radius = 3;

    /// The sum of the samples at distances a and b, in either order, times their weight. a > 0.
    template <int a, int b>
    static float add(const T* p, ptrdiff_t s, float sum) {
        using S = SumOf<T>;
        // The four samples at ±y rows and ±x columns. They are distinct only if neither distance
        // is 0.
        const auto corners = [&](ptrdiff_t y, ptrdiff_t x) {
            return S{p[-y * s - x]} + S{p[-y * s + x]} + S{p[y * s - x]} + S{p[y * s + x]};
        };
        S taps;
        // On the axes corners() would count each sample twice, so the four are named directly.
        if constexpr (b == 0) {
            taps = S{p[-a * s]} + S{p[a * s]} + S{p[-a]} + S{p[a]};
        } else if constexpr (a == b) {
            // On the diagonal, swapping the distances gives the same four samples again, so one
            // call is enough.
            taps = corners(a, a);
        } else {
            taps = corners(a, b) + corners(b, a);
        }
        // Only weights with a >= b are filled in; the rest of the table is 0, and swapped
        // arguments would silently drop their samples.
        return std::fma(static_cast<float>(taps), kGauss7x7[a][b], sum);
    }
    // The outer, mostly lighter groups come first and the centre last. As in Gauss7, the order is
    // part of the exact result.
    T operator()(const T* p, ptrdiff_t s) const {
        float sum = add<3, 2>(p, s, 0);
        sum = add<3, 3>(p, s, sum);
        sum = add<3, 1>(p, s, sum);
        sum = add<3, 0>(p, s, sum);
        sum = add<2, 2>(p, s, sum);
        sum = add<2, 1>(p, s, sum);
        sum = add<2, 0>(p, s, sum);
        sum = add<1, 1>(p, s, sum);
        sum = add<1, 0>(p, s, sum);
        return unscaled(std::fma(static_cast<float>(p[0]), kGauss7x7[0][0], sum), p);
    }
};

// Checks the arguments for the filters that run in two passes through tmp. `least` is the smallest
// width and height that the caller's kernel accepts.
template <class T, class Kernel>
int32_t filterTwice(const T* src, T* dst, T* tmp, int width, int height, int least, Kernel kernel) {
    if (!src || !dst || !tmp) return -1;
    if (width < least || height < least) return -2;
    filterSeparable(src, dst, tmp, width, height, kernel);
    return 0;
}

// Needs no tmp, as the whole window is summed for each sample. Because of the separate weight
// table, results may differ slightly from those of filterTwice.
template <class T>
int32_t filterOnce(const T* src, T* dst, int width, int height) {
    if (!src || !dst) return -1;
    if (width < 6 || height < 6) return -2;
    filterDirect(src, dst, width, height, width, width, Gauss7x7<T>{});
    return 0;
}

/// Smooths a row at every second sample. Both ends repeat the outermost sample that is taken.
void decimateRow(const uint8_t* __restrict s, int count, uint8_t* __restrict out) {
    // Samples -1 and -2 repeat s[0], so its weight is 6 + 4 + 1 = 11. The weights still add up to
    // 16, and a flat row keeps its value.
    out[0] = static_cast<uint8_t>((11 * s[0] + 4 * s[1] + s[2] + 8) >> 4);
    for (int i = 1; i < count - 1; ++i) {
        const uint8_t* const p = s + 2 * i;
        const int sum = p[-2] + p[2] + 4 * (p[-1] + p[1]) + 6 * p[0] + 8;
        out[i] = static_cast<uint8_t>(static_cast<uint16_t>(sum) >> 4);
    }
    // For widths 5 and 6 count is 3 and p is s + 4; column 5 of the wider row is never read. Needs
    // count >= 2, or p[-2] would lie before the row.
    const uint8_t* const p = s + 2 * (count - 1);
    out[count - 1] = static_cast<uint8_t>((p[-2] + 4 * p[-1] + 11 * p[0] + 8) >> 4);
}

/// The last five decimated source rows.
class DecimatedRows {
  public:
    DecimatedRows(Plane<const uint8_t> src, int width, uint8_t* room)
        : src_(src), width_(width), room_(room) {}

    // Decimates any rows up to y that are still due, in order, into a ring of five slots. A
    // returned pointer holds its row until row y + 5 is made, and older rows can't be asked for
    // again. `room` must have 5 * width bytes.
    const uint8_t* operator[](int y) {
        for (; next_ <= y; ++next_) decimateRow(src_.row(next_), width_, slot(next_));
        return slot(y);
    }

  private:
    uint8_t* slot(int y) const { return room_ + ptrdiff_t{y % 5} * width_; }

    Plane<const uint8_t> src_;
    int width_;
    uint8_t* room_;
    int next_ = 0;
};

/// out = (w0 a + w1 b + w2 c + 8) >> 4 for the edges, which miss two of the five rows.
void blendThree(const uint8_t* a, int wa, const uint8_t* b, int wb, const uint8_t* c, int wc, int count,
                uint8_t* __restrict out) {
    for (int x = 0; x < count; ++x) {
        out[x] = static_cast<uint8_t>((wa * a[x] + wb * b[x] + wc * c[x] + 8) >> 4);
    }
}

// The vertical counterpart of the inner loop of decimateRow, with the same weights and rounding.
void blendFive(const uint8_t* a, const uint8_t* b, const uint8_t* c, const uint8_t* d, const uint8_t* e,
               int count, uint8_t* __restrict out) {
    for (int x = 0; x < count; ++x) {
        const int sum = a[x] + e[x] + 4 * (b[x] + d[x]) + 6 * c[x] + 8;
        out[x] = static_cast<uint8_t>(static_cast<uint16_t>(sum) >> 4);
    }
}

}  // namespace
}  // namespace tov

using namespace tov;

int32_t qcvFilterGaussian5x5u8(const uint8_t* src, uint8_t* dst, uint8_t* tmp, int32_t width,
                               int32_t height) {
    return filterTwice(src, dst, tmp, width, height, 2, Binomial5{});
}

int32_t qcvFilterGaussian7x7f32(const float* src, float* dst, float* tmp, int32_t width, int32_t height) {
    return filterTwice(src, dst, tmp, width, height, 6, Gauss7<float>{});
}

int32_t qcvFilterGaussian7x7u16(const uint16_t* src, uint16_t* dst, uint16_t* tmp, int32_t width,
                                int32_t height) {
    return filterTwice(src, dst, tmp, width, height, 6, Gauss7<uint16_t>{});
}

int32_t qcvFilterGaussian7x7f32_2D(const float* src, float* dst, int32_t width, int32_t height) {
    return filterOnce(src, dst, width, height);
}

int32_t qcvFilterGaussian7x7u16_2D(const uint16_t* src, uint16_t* dst, int32_t width, int32_t height) {
    return filterOnce(src, dst, width, height);
}

// Halves the image in both directions, rounding odd sizes up. Rows are shrunk first and then
// blended vertically, so `scratch` needs just 5 * ((width + 1) / 2) bytes. Returns -1 for null
// pointers and -2 for a side below 5.
int32_t qcvPyrDownGauss5x5u8c1(uint8_t* scratch, const uint8_t* src, int32_t width, int32_t height,
                               int32_t srcPitch, uint8_t* dst, int32_t dstPitch) {
    if (!scratch || !src || !dst) return -1;
    if (width < 5 || height < 5) return -2;
    const int count = (width + 1) / 2, last = (height + 1) / 2 - 1;
    const Plane<uint8_t> out{dst, count, last + 1, dstPitch};
    DecimatedRows rows({src, width, height, srcPitch}, count, scratch);
    // The top edge mirrors the image, where the other three repeat their outermost samples.
    rows[2];
    // Rows -1 and -2 stand for rows 1 and 2, which doubles their weights: 6, 4 + 4 = 8 and 1 + 1 =
    // 2.
    blendThree(rows[0], 6, rows[1], 8, rows[2], 2, count, out.row(0));
    for (int y = 1; y < last; ++y) {
        const int r = 2 * y;
        // Makes the two new rows before pointers are taken, so the calls below only look up slots.
        // For y = 2 rows 5 and 6 replace rows 0 and 1, and the ring holds exactly the rows 2 to 6
        // that are blended.
        rows[r + 2];
        blendFive(rows[r - 2], rows[r - 1], rows[r], rows[r + 1], rows[r + 2], count, out.row(y));
    }
    // The ring still ends at row 2 * last. That row also stands in for the two below it, hence 6 +
    // 4 + 1 = 11. With an even height the image's final row isn't used.
    blendThree(rows[2 * last - 2], 1, rows[2 * last - 1], 4, rows[2 * last], 11, count, out.row(last));
    return 0;
}
