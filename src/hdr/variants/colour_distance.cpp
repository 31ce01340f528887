// Distances that grow where colours change: one sweep down the picture and one back up find all short ways.
#include <algorithm>
#include <cstdlib>

#include "base/buf.h"
#include "tovalin/toolkit/hdr_regions.h"

using namespace tov;

namespace {

// Finds for each pixel a low-cost way to a zero pixel of a mask, where a step costs more the more
// the colour changes. KME_HDT_main pads both masks and the picture with a border of one pixel,
// lets Make_distance price the eight steps from each inner pixel, and runs hdt once per mask over
// the same prices. The border spares the sweeps all bounds checks. Its distances stay at this
// constant, which is far above the price of a step and still leaves room to add one in 32 bits.
constexpr int32_t kUnreached = 0xa0000;

/// The places of the eight neighbours in a picture of this width, row by row.
struct Neighbours {
    // The first four places lie before the pixel in memory, the last four after it. hdt picks a
    // half by its first index, and Make_distance stores its prices in the same order, so the order
    // must not change.
    ptrdiff_t at[8];
    explicit Neighbours(ptrdiff_t width)
        : at{-width - 1, -width, -width + 1, -1, 1, width - 1, width, width + 1} {}
};

}  // namespace

// The result is at least 1 even for equal colours, so a way through a flat area still grows with
// its length.
int32_t EuclideanDistance_v(const uint8_t* a, const uint8_t* b, int32_t n) {
    if (n == 3) {  // as far apart as in red, green or blue, whichever is most
        const int y = a[0] - b[0], u = a[1] - b[1], v = a[2] - b[2];
        // The bytes count as luma and two chroma values, and the factors are scaled by 256. With y
        // = 10 and u = v = 0 all three sums are 2980, which gives 11 + 1 = 12.
        const int red = 298 * y + 409 * v, green = 298 * y - 100 * u - 208 * v, blue = 298 * y + 516 * u;
        return (std::max({std::abs(red), std::abs(green), std::abs(blue)}) >> 8) + 1;
    }
    int32_t sum = 1;
    for (int32_t i = 0; i < n; ++i) sum += std::abs(a[i] - b[i]);
    return sum;
}

// Expects rows without gaps in src. The result has width + 2 by height + 2 pixels and belongs to
// the caller.
uint8_t* MakeNewImg(PlatMemHandle memory, const uint8_t* src, int32_t width, int32_t height,
                    int32_t bytesPerPixel, uint8_t fill) {
    if (!src || width < 0 || height < 0 || bytesPerPixel < 1) return nullptr;
    const int64_t row = int64_t{width} * bytesPerPixel, pitch = row + 2 * bytesPerPixel;
    Buf<uint8_t> padded = Buf<uint8_t>::alloc(pitch * (int64_t{height} + 2), memory);
    if (!padded) return nullptr;
    std::fill(padded.begin(), padded.end(), fill);
    for (int64_t y = 0; y < height; ++y) {
        std::copy_n(src + y * row, row, padded.data() + (y + 1) * pitch + bytesPerPixel);
    }
    return padded.release();
}

// Weaves three planes of full size into three bytes per pixel, with the same border as MakeNewImg.
// The pitch of the first plane, or the width if that is 0, serves all three.
uint8_t* MakeNewImgPlane(PlatMemHandle memory, const __tag_PXFR_OFFSCREEN* image, uint8_t fill) {
    if (!image || !image->planes[0] || !image->planes[1] || !image->planes[2]) return nullptr;
    if (image->width < 0 || image->height < 0) return nullptr;
    const int64_t width = image->width, pitch = 3 * width + 6;
    const int64_t sourcePitch = image->pitches[0] ? image->pitches[0] : width;
    Buf<uint8_t> padded = Buf<uint8_t>::alloc(pitch * (int64_t{image->height} + 2), memory);
    if (!padded) return nullptr;
    std::fill(padded.begin(), padded.end(), fill);
    for (int64_t y = 0; y < image->height; ++y) {
        uint8_t* out = padded.data() + (y + 1) * pitch + 3;
        for (int64_t x = 0; x < width; ++x) {
            for (int p = 0; p < 3; ++p) *out++ = image->planes[p][y * sourcePitch + x];
        }
    }
    return padded.release();
}

int32_t* Make_distance(PlatMemHandle memory, const uint8_t* image, int32_t width, int32_t height,
                       int32_t channels) {
    if (!image || width < 0 || height < 0) return nullptr;
    Buf<int32_t> weights = Buf<int32_t>::zeroed(int64_t{8} * width * height, memory);
    if (!weights) return nullptr;
    const Neighbours neighbours(width);
    // Only inner pixels have eight neighbours inside the picture. The prices of the border stay
    // zero, and hdt never reads them.
    for (int32_t y = 1; y < height - 1; ++y) {
        for (int32_t x = 1; x < width - 1; ++x) {
            const int64_t at = int64_t{y} * width + x;
            for (int k = 0; k < 8; ++k) {
                weights[8 * at + k] = EuclideanDistance_v(
                    image + at * channels, image + (at + neighbours.at[k]) * channels, channels);
            }
        }
    }
    return weights.release();
}

// Zero bytes in seeds are where distances start; without one in the inner part, all distances stay
// kUnreached. In a flat picture each step costs 1, also a diagonal one, so a pixel five columns
// from the nearest zero gets 5.
void hdt(int32_t* out, const uint8_t* seeds, const int32_t* weights, int32_t width, int32_t height) {
    if (width < 0 || height < 0) return;
    std::fill_n(out, int64_t{width} * height, kUnreached);
    const Neighbours neighbours(width);
    const auto shorten = [&](int64_t at, int first) {
        int32_t best = out[at];
        for (int k = first; k < first + 4; ++k)
            best = std::min(best, out[at + neighbours.at[k]] + weights[8 * at + k]);
        out[at] = best;
    };
    for (int64_t y = 1; y < height - 1; ++y) {
        for (int64_t at = y * width + 1; at < (y + 1) * width - 1; ++at) {
            if (seeds[at]) {
                shorten(at, 0);
            } else {
                out[at] = 0;
            }
        }
    }
    // The way back runs in exactly the opposite order, so that the four later neighbours are final
    // for this sweep when a pixel reads them.
    for (int64_t y = height - 2; y >= 1; --y) {
        for (int64_t at = (y + 1) * width - 2; at > y * width; --at) shorten(at, 4);
    }
    // Drops the border by moving the inner rows to the front, without gaps. Each row moves towards
    // the start, so going up in y overwrites nothing that is still to be read.
    for (int64_t y = 1; width > 2 && y < height - 1; ++y) {
        std::copy_n(out + y * width + 1, width - 2, out + (y - 1) * (width - 2));
    }
}

int32_t KME_HDT_main(PlatMemHandle memory, const __tag_PXFR_OFFSCREEN* image, const uint8_t* maskA,
                     const uint8_t* maskB, int32_t** outA, int32_t** outB) {
    if (!image || !maskA || !maskB || !outA || !outB) return TOV_FAILED;
    const int32_t width = image->width + 2, height = image->height + 2;
    uint8_t* const seeds[] = {MakeNewImg(memory, maskA, image->width, image->height, 1, 0),
                              MakeNewImg(memory, maskB, image->width, image->height, 1, 0)};
    uint8_t* const colours = MakeNewImgPlane(memory, image, 0);
    int32_t* const weights = colours ? Make_distance(memory, colours, width, height, 3) : nullptr;
    PlatMemFree(memory, colours);
    Buf<int32_t> maps[2];
    for (Buf<int32_t>& map : maps) map = Buf<int32_t>::alloc(int64_t{width} * height, memory);
    // A failure of any step ends up here, so both outcomes free the helpers on one path, and outA
    // and outB are written only on success.
    const bool complete = seeds[0] && seeds[1] && weights && maps[0] && maps[1];
    for (int i = 0; complete && i < 2; ++i) hdt(maps[i].data(), seeds[i], weights, width, height);
    for (uint8_t* padded : seeds) PlatMemFree(memory, padded);
    PlatMemFree(memory, weights);
    if (!complete) return TOV_FAILED;
    *outA = maps[0].release();
    *outB = maps[1].release();
    return TOV_OK;
}
