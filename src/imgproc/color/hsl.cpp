#include <algorithm>
#include <array>
#include <cstddef>
#include <utility>

#include "base/numeric.h"
#include "tovalin/color.h"

namespace {

struct Rgb {
    int r, g, b;
};

/// 65536 / k, as far as 16 bits hold it.
constexpr auto kReciprocals = [] {
    std::array<int, 256> t{};
    t[0] = t[1] = 65535;
    for (int k = 2; k < 256; ++k) t[static_cast<size_t>(k)] = 65536 / k;
    return t;
}();

void writeHsl(Rgb p, uint8_t* out) {
    const auto [r, g, b] = p;
    const int most = std::max({r, g, b}), least = std::min({r, g, b}), range = most - least;
    const int lightness = (most + least + 1) >> 1;
    out[2] = static_cast<uint8_t>(lightness);
    if (range == 0) {
        out[0] = 170;
        out[1] = 0;
        return;
    }
    const int possible = lightness < 128 ? most + least : 510 - (most + least);
    const int saturation =
        ((255 * range + (possible >> 1)) * kReciprocals[static_cast<size_t>(possible)]) >> 16;
    const auto [offset, toward] = r > g && r >= b    ? std::pair{0, b - g}
                                  : g >= r && g >= b ? std::pair{85, r - b}
                                                     : std::pair{170, g - r};
    const int turn = ((42 * toward + (range >> 1)) * kReciprocals[static_cast<size_t>(range)]) >> 16;
    out[0] = tov::clampU8(offset - turn);
    out[1] = tov::clampU8(saturation);
}

/// pixel(x, y) gives R, G, B.
template <class Pixel>
int32_t convert(uint8_t* out, uint32_t width, uint32_t height, uint32_t pitch, Pixel pixel) {
    if (width < 3 || height < 3) return -2;
    for (uint32_t y = 0; y < height; ++y)
        for (uint32_t x = 0; x < width; ++x) writeHsl(pixel(x, y), out + size_t{y} * pitch + size_t{3} * x);
    return 0;
}

template <class T>
const T* rowAt(const T* first, uint32_t y, uint32_t pitch) {
    return reinterpret_cast<const T*>(reinterpret_cast<const uint8_t*>(first) + size_t{y} * pitch);
}

}  // namespace

int32_t qcvColorBGR888toHSL888u8(const uint8_t* src, uint8_t* dst, uint32_t height, uint32_t width,
                                 uint32_t srcPitch, uint32_t dstPitch) {
    if (!src || !dst) return -1;
    return convert(dst, width, height, dstPitch, [=](uint32_t x, uint32_t y) {
        const uint8_t* const p = rowAt(src, y, srcPitch) + size_t{3} * x;
        return Rgb{p[2], p[1], p[0]};
    });
}

int32_t qcvColorBGR565toHSL888u8(const uint16_t* src, uint8_t* dst, uint32_t height, uint32_t width,
                                 uint32_t srcPitch, uint32_t dstPitch) {
    if (!src || !dst) return -1;
    return convert(dst, width, height, dstPitch, [=](uint32_t x, uint32_t y) {
        const int word = rowAt(src, y, srcPitch)[x];
        return Rgb{word >> 11 << 3, (word >> 5 & 63) << 2, (word & 31) << 3};
    });
}

int32_t qcvColorRGB565toHSL888u8(const uint16_t* src, uint8_t* dst, uint32_t height, uint32_t width,
                                 uint32_t srcPitch, uint32_t dstPitch) {
    if (!src || !dst) return -1;
    return convert(dst, width, height, dstPitch, [=](uint32_t x, uint32_t y) {
        const int word = rowAt(src, y, srcPitch)[x];
        return Rgb{(word & 31) << 3, (word >> 5 & 63) << 2, word >> 11 << 3};
    });
}

int32_t qcvColorI420toHSL888u8(const uint8_t* luma, const uint8_t* u, const uint8_t* v, uint32_t width,
                               uint32_t height, uint8_t* dst, uint32_t lumaPitch, uint32_t chromaPitch,
                               uint32_t dstPitch) {
    if (!luma || !u || !v || !dst) return -1;
    // Whole pairs of rows and columns share their chroma; an odd last one has none.
    const uint32_t chromaWidth = std::max(width / 2, 1u), chromaHeight = std::max(height / 2, 1u);
    return convert(dst, width, height, dstPitch, [=](uint32_t x, uint32_t y) {
        const uint32_t cx = std::min(x / 2, chromaWidth - 1), cy = std::min(y / 2, chromaHeight - 1);
        const int base = 16384 * rowAt(luma, y, lumaPitch)[x] + 8192;
        const int cb = rowAt(u, cy, chromaPitch)[cx] - 128, cr = rowAt(v, cy, chromaPitch)[cx] - 128;
        const auto level = [](int value) { return int{tov::clampU8(value >> 14)}; };
        return Rgb{level(base + 22987 * cr), level(base - 5636 * cb - 11698 * cr), level(base + 29049 * cb)};
    });
}
