/*
 * Calculates the floating point conversions piece by piece, first the whole piece in single
 * precision and then its tail once more with fused operations. The second pass overwrites results
 * of the first, so their order matters. Regrouping the sums or changing their precision can alter
 * single output bytes.
 */
#include "imgproc/color/exact.h"

#include <algorithm>
#include <cmath>

#include "base/numeric.h"

namespace tov {
namespace {

uint8_t byte(int x) { return static_cast<uint8_t>(x); }

void yuvOfLastPixel(PackedPixels pixels, int x, Piece& yuv) {
    const uint32_t word = pixels.at(x);
    const double r = pixels.red(word), g = pixels.green(word), b = pixels.blue(word);
    const auto sum = [=](double wr, double wg, double wb) {
        return std::fma(wb, b, std::fma(wr, r, wg * g));
    };
    // Narrowing to float before the cut lets a sum a hair below 255 become 255 rather than 254.
    yuv.a[x] = byte(static_cast<int>(static_cast<float>(sum(0.299, 0.587, 0.114))));
    if (x % 2) return;
    // The cast cuts towards zero before 128 is added. The sums stay within -127.5 and 127.5, so
    // the results run from 1 to 255 and need no clamp.
    yuv.b[x / 2] = byte(static_cast<int>(sum(-0.1687, -0.3313, 0.5)) + 128);
    yuv.c[x / 2] = byte(static_cast<int>(sum(0.5, -0.4187, -0.0813)) + 128);
}

void findChroma(PackedPixels pixels, int samples, Piece& yuv) {
    uint8_t* __restrict const u = yuv.b, * __restrict const v = yuv.c;
    for (int i = 0; i < samples; ++i) {
        const uint32_t word = pixels.at(2 * i);
        const auto r = static_cast<float>(pixels.red(word)), g = static_cast<float>(pixels.green(word)),
                   b = static_cast<float>(pixels.blue(word));
        u[i] = byte(static_cast<int>((-0.1687f * r + -0.3313f * g) + 0.5f * b) + 128);
        v[i] = byte(static_cast<int>((0.5f * r + -0.4187f * g) + -0.0813f * b) + 128);
    }
}

/// Towards minus infinity, for |x| < 256 that is whole or at least 1/1000 away from it.
int16_t floorOf(float x) { return static_cast<int16_t>(static_cast<int>(x + 256) - 256); }

}  // namespace

void toYuvExact(PackedPixels pixels, int count, int body, bool chroma, Piece& yuv) {
    uint8_t* __restrict const luma = yuv.a;
    for (int x = 0; x < count; ++x) {
        const uint32_t word = pixels.at(x);
        const auto r = static_cast<float>(pixels.red(word)), g = static_cast<float>(pixels.green(word)),
                   b = static_cast<float>(pixels.blue(word));
        luma[x] = byte(static_cast<int>((0.299f * r + 0.587f * g) + 0.114f * b));
    }
    if (chroma) findChroma(pixels, (count + 1) / 2, yuv);
    // `body` may lie before this piece, hence the max. Chroma of even pixels is rewritten too,
    // even if `chroma` is false.
    for (int x = std::max(body, 0); x < count; ++x) yuvOfLastPixel(pixels, x, yuv);
}

void toColorExact(const Piece& yuv, int count, int body, Piece& rgb) {
    const int samples = (count + 1) / 2;
    int16_t red[kPiece / 2], blue[kPiece / 2], wide[kPiece];
    float green[kPiece / 2], wideGreen[kPiece];
    for (int i = 0; i < samples; ++i) {
        const auto u = static_cast<float>(yuv.b[i] - 128), v = static_cast<float>(yuv.c[i] - 128);
        // Red and blue can be rounded before luma is added, because luma is whole: v = 50 gives
        // 70.1, so 70, and luma 100 then gives 170.
        red[i] = floorOf(1.402f * v);
        green[i] = -0.714f * v + -0.344f * u;
        blue[i] = floorOf(1.772f * u);
    }
    const auto add = [&](const int16_t* tint, uint8_t* __restrict out) {
        twice(tint, samples, wide);
        for (int x = 0; x < count; ++x)
            out[x] = byte(std::clamp<int16_t>(static_cast<int16_t>(yuv.a[x] + wide[x]), 0, 255));
    };
    add(red, rgb.a);
    add(blue, rgb.c);
    // Green stays in floating point: where its weights give a whole number, luma decides how it is rounded.
    twice(green, samples, wideGreen);
    for (int x = 0; x < count; ++x) rgb.b[x] = clampU8(static_cast<int>(wideGreen[x] + yuv.a[x]));
    for (int x = std::max(body, 0); x < count; ++x) {
        const float y = yuv.a[x];
        const auto u = static_cast<float>(yuv.b[x / 2] - 128), v = static_cast<float>(yuv.c[x / 2] - 128);
        // Only green is done again for the tail. The nested fma rounds after each addition but not
        // after the products, which can tip a result near a whole number.
        rgb.b[x] = clampU8(static_cast<int>(std::fma(u, -0.344f, std::fma(v, -0.714f, y))));
    }
}

}  // namespace tov
