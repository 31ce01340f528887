// Colours for hosts: hue and saturation, and packed video frames scaled to BGR.
#include <algorithm>
#include <cmath>

#include "base/buf.h"
#include "base/numeric.h"
#include "imgproc/image/layout.h"
#include "mat/colour.h"
#include "tovalin/toolkit/light_tools.h"

namespace {

/// Where a pixel of the result lies in the source: the place before it, and 128ths of the way to the next.
struct Tap {
    int64_t at;
    int fraction;
};

// Maps pixel centres to pixel centres. From 4 pixels to 2, i = 1 lies at 1.5 * 2 - 0.5 = 2.5,
// which gives {2, 64}. Rounding can make the fraction a full 128. Places before the first pixel or
// from the last one on get fraction 0, so no neighbour is needed there.
Tap tapOf(int64_t i, int64_t from, int64_t to) {
    const double scale = static_cast<float>(from) / static_cast<float>(to);
    const auto place = static_cast<float>((static_cast<double>(i) + 0.5) * scale - 0.5);
    if (place < 0) return {0, 0};
    const auto at = tov::truncSat<int64_t>(place);
    if (at >= from - 1) return {from - 1, 0};
    return {at, tov::truncSat<int>((place - static_cast<float>(at)) * 128 + 0.5f)};
}

/// Two pixels of the result from one source row: luma in 128ths, chroma summed.
struct Pair {
    int luma[2], u, v;
};

// Four bytes hold two pixels with one u and one v; lumaAt is 0 if luma comes first and 1 if chroma
// does. With lumaAt = 0, pixel 3 has its luma at byte 6 and its chroma at bytes 5 and 7. Chroma is
// not interpolated.
Pair readPair(const uint8_t* row, const Tap* taps, int lumaAt) {
    Pair p{};
    for (int i = 0; i < 2; ++i) {
        const uint8_t* const luma = row + 2 * taps[i].at + lumaAt;
        // At fraction 0 the next luma is not touched, since for the last pixel it would lie beyond
        // the row.
        const int next = taps[i].fraction ? luma[2] : luma[0];
        p.luma[i] = (next - luma[0]) * taps[i].fraction + luma[0] * 128;
        const uint8_t* const chroma = row + taps[i].at / 2 * 4 + 1 - lumaAt;
        p.u += chroma[0];
        p.v += chroma[2];
    }
    return p;
}

void writePair(const Pair& a, const Pair& b, int fraction, uint8_t* bgr) {
    // Averages four samples, two from either row, whatever the fraction is.
    const int u = ((a.u + b.u + 2) >> 2) - 128, v = ((a.v + b.v + 2) >> 2) - 128;
    for (int i = 0; i < 2; ++i, bgr += 3) {
        // Both steps of 128ths make 16384ths. Adding 8192 rounds, and the mask keeps the whole
        // luma. Halfway between 100 and 101 the sum is 1654784, exactly 101 * 16384.
        const int luma = ((b.luma[i] - a.luma[i]) * fraction + a.luma[i] * 128 + 8192) & 0x3FC000;
        // The factors are 16384ths as well. Without colour, u and v are 0 and all three bytes
        // equal the luma.
        bgr[0] = tov::clampU8((luma + 29049 * u + 8192) >> 14);
        bgr[1] = tov::clampU8((luma - 5636 * u - 11698 * v + 8192) >> 14);
        bgr[2] = tov::clampU8((luma + 22987 * v + 8192) >> 14);
    }
}

/// One row of the result from two of the source, `fraction` 128ths of the way.
void Resize_Bilinear_YUY2ToBGR24_Y(const uint8_t* row, const uint8_t* next, int fraction, const Tap* columns,
                                   int lumaAt, int64_t width, uint8_t* bgr) {
    // Two pixels share their chroma, so they are written together, and the condition keeps the
    // second one's tap within the table.
    for (int64_t x = 0; x + 1 < width; x += 2)
        writePair(readPair(row, columns + x, lumaAt), readPair(next, columns + x, lumaAt), fraction,
                  bgr + 3 * x);
}

}  // namespace

namespace KNS_FOR_BOKEH {

int32_t ImageResize_BL(PlatMemHandle memory, const __tag_PXFR_OFFSCREEN* src, uint8_t* dst, int64_t dstWidth,
                       int64_t dstHeight, int64_t dstPitch) {
    if (!src || !src->planes[0] || src->width < 1 || src->height < 1 || !dst || dstWidth < 1 || dstHeight < 1)
        return TOV_INVALID;
    if (src->format != TOV_YUYV && src->format != TOV_UYVY) return TOV_UNSUPPORTED;
    const tov::WorkMemory callers(memory);
    const auto columns = tov::Buf<Tap>::alloc(dstWidth);
    if (!columns) return TOV_NO_MEMORY;
    // The columns are the same for all rows, so they are worked out once.
    for (int64_t x = 0; x < dstWidth; ++x) columns[x] = tapOf(x, src->width, dstWidth);
    const int lumaAt = src->format == TOV_UYVY;
    const int64_t pitch = withPitches(*src, *tov::layoutOf(src->format)).pitches[0];
    for (int64_t y = 0; y < dstHeight; ++y) {
        const Tap tap = tapOf(y, src->height, dstHeight);
        const uint8_t* const row = src->planes[0] + tap.at * pitch;
        // The last row has fraction 0 and stands in for its own neighbour, which keeps the reading
        // inside the picture.
        const uint8_t* const next = tap.fraction ? row + pitch : row;
        Resize_Bilinear_YUY2ToBGR24_Y(row, next, tap.fraction, columns.data(), lumaAt, dstWidth,
                                      dst + y * dstPitch);
    }
    return TOV_OK;
}

int32_t BGR2HSV(PlatMemHandle, const uint8_t* src, int64_t width, int64_t height, int64_t pitch,
                uint8_t* dst) {
    if (!src || !dst) return TOV_INVALID;
    const int columns = static_cast<int>(width), rows = static_cast<int>(height);
    // The result is written through the three-byte type of the source, so one pitch serves both.
    tov::hsvFixedPoint(nullptr, {reinterpret_cast<const tov::Bgr*>(src), columns, rows, pitch},
                       {reinterpret_cast<tov::Bgr*>(dst), columns, rows, pitch});
    return TOV_OK;
}

}  // namespace KNS_FOR_BOKEH
