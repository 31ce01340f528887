/*
 * Resizes float maps and 8 bit images by separate routes. The float route clears the destination,
 * then takes bilinear samples or adds up one tent per source value, and the ratio of the widths
 * alone decides which. The two image routes read through one helper that repeats the border
 * pixels, so neighbours past an edge need no special case. Arguments are checked before the first
 * write, so a refused call leaves the destination as it was.
 */
#include "bodies/resize.h"

#include <algorithm>
#include <cmath>

#include "base/numeric.h"

namespace {

struct FloatPlane {
    const float* data;
    int32_t width, height;
    float at(int64_t x, int64_t y) const { return data[y * width + x]; }
};

// Lines up pixel centres: stepX * (x - shift) equals stepX * (x + 0.5) - 0.5, so with a step of 2
// the outputs 0 and 1 read at 0.5 and 2.5. The shift comes from stepX and serves the rows too.
void sample(const FloatPlane& from, float* to, int32_t width, int32_t height, float stepX, float stepY) {
    const float shift = (1 / stepX - 1) / 2;
    for (int y = 0; y < height; ++y) {
        const float fy = stepY * (static_cast<float>(y) - shift), top = std::floor(fy), dy = fy - top;
        for (int x = 0; x < width; ++x) {
            const float fx = stepX * (static_cast<float>(x) - shift), left = std::floor(fx), dx = fx - left;
            const int32_t x0 = tov::truncSat<int32_t>(left), y0 = tov::truncSat<int32_t>(top);
            // The right and lower neighbours must exist as well. A skipped pixel keeps the 0 that
            // the caller filled in.
            if (x0 < 0 || y0 < 0 || x0 >= from.width - 1 || y0 >= from.height - 1) continue;
            to[int64_t{y} * width + x] =
                (1 - dy) * (1 - dx) * from.at(x0, y0) + (1 - dy) * dx * from.at(x0 + 1, y0) +
                dy * (1 - dx) * from.at(x0, y0 + 1) + dy * dx * from.at(x0 + 1, y0 + 1);
        }
    }
}

// Sizes the tent in spread(), so resize_img_float_hbd must refuse larger factors before it calls
// that.
constexpr int kMostTimes = 10;

void spread(const FloatPlane& from, float* to, int32_t width, int32_t height, int times, double stepX,
            double stepY) {
    float tent[2 * kMostTimes][2 * kMostTimes];
    // For times = 2 this gives 0.5, 1.5, 1.5, 0.5, which a stepX of 0.5 turns into 0.25, 0.75,
    // 0.75, 0.25. Neighbouring tents start 2 columns apart, so away from the border 0.75 and 0.25
    // meet in a column and sum to 1.
    const auto side = [times](int k) { return k < times ? k + 0.5 : 2 * times - k - 0.5; };
    for (int i = 0; i < 2 * times; ++i)
        for (int j = 0; j < 2 * times; ++j)
            tent[i][j] = static_cast<float>(side(i) * side(j) * stepX * stepY);
    for (int y = 0; y < from.height; ++y)
        for (int x = 0; x < from.width; ++x)
            for (int i = 0; i < 2 * times; ++i)
                for (int j = 0; j < 2 * times; ++j) {
                    const int64_t column = int64_t{x} * times - times / 2 + j,
                                  row = int64_t{y} * times - times / 2 + i;
                    if (column >= 0 && column < width && row >= 0 && row < height)
                        to[row * width + column] += from.at(x, y) * tent[i][j];
                }
}

int32_t bytesOf(uint32_t format) {
    return format == TOV_GRAY8 ? 1 : format == TOV_BGR888 || format == TOV_RGB888 ? 3 : 0;
}

bool usable(const __tag_PXFR_OFFSCREEN& image) {
    return image.planes[0] && image.width > 0 && image.height > 0;
}

const uint8_t* pixel(const __tag_PXFR_OFFSCREEN& image, int64_t x, int64_t y, int32_t bytes) {
    return image.planes[0] + std::clamp<int64_t>(y, 0, image.height - 1) * image.pitches[0] +
           std::clamp<int64_t>(x, 0, image.width - 1) * bytes;
}

}  // namespace

int32_t resize_img_float_hbd(const float* source, float* destination, int32_t sourceWidth,
                             int32_t sourceHeight, int32_t width, int32_t height) {
    if (!source || !destination || sourceWidth < 1 || sourceHeight < 1 || width < 1 || height < 1)
        return TOV_INVALID;
    const FloatPlane from{source, sourceWidth, sourceHeight};
    const float stepX = static_cast<float>(sourceWidth) / static_cast<float>(width),
                stepY = static_cast<float>(sourceHeight) / static_cast<float>(height);
    const int32_t times = std::max(tov::truncSat<int32_t>(1 / stepX), 1);
    if (stepX <= 1 && times > kMostTimes) return TOV_INVALID;
    std::fill_n(destination, int64_t{width} * height, 0.0f);
    // Equal widths go to spread() too, with times = 1, so the result is then a blend of neighbours
    // and not a copy.
    if (stepX > 1)
        sample(from, destination, width, height, stepX, stepY);
    else
        spread(from, destination, width, height, times, stepX, stepY);
    return TOV_OK;
}

int32_t resize_img_double_hbd(const __tag_PXFR_OFFSCREEN* source, const __tag_PXFR_OFFSCREEN* destination) {
    const __tag_PXFR_OFFSCREEN &from = *source, &to = *destination;
    const int32_t bytes = bytesOf(from.format);
    if (!usable(from) || !usable(to) || to.width != 2 * int64_t{from.width} ||
        to.height != 2 * int64_t{from.height})
        return TOV_INVALID;
    if (!bytes || to.format != from.format) return TOV_UNSUPPORTED;
    for (int y = 0; y < to.height; ++y) {
        for (int x = 0; x < to.width; ++x) {
            // Odd x gives the source column to copy, even x the left one of the two to mix: x = 1,
            // 2, 3 give 0, 0, 1. x = 0 gives -1, which pixel() clamps.
            const int x0 = (x + 1) / 2 - 1, y0 = (y + 1) / 2 - 1;
            uint8_t* const out = to.planes[0] + int64_t{y} * to.pitches[0] + int64_t{x} * bytes;
            for (int c = 0; c < bytes; ++c) {
                const auto at = [&](int dx, int dy) { return pixel(from, x0 + dx, y0 + dy, bytes)[c]; };
                const int mean = (at(0, 0) + at(1, 0) + at(0, 1) + at(1, 1) + 2) / 4;
                out[c] = x % 2 && y % 2 ? at(0, 0) : static_cast<uint8_t>(mean);
            }
        }
    }
    return TOV_OK;
}

int32_t resize_img_bilinear_hbd(const __tag_PXFR_OFFSCREEN* source, const __tag_PXFR_OFFSCREEN* destination) {
    const __tag_PXFR_OFFSCREEN &from = *source, &to = *destination;
    if (!usable(from) || !usable(to)) return TOV_INVALID;
    if (from.format != TOV_GRAY8 || to.format != TOV_GRAY8) return TOV_UNSUPPORTED;
    // Steps have 16 fraction bits, of which dx and dy keep the upper ten. From 100 to 200 columns
    // the step is 32768, so x = 3 gives 98304: column 1 and dx = 512, halfway to column 2.
    const int64_t stepX = (int64_t{from.width} << 16) / to.width,
                  stepY = (int64_t{from.height} << 16) / to.height;
    for (int y = 0; y < to.height; ++y) {
        const int64_t fy = stepY * y, dy = fy >> 6 & 1023;
        for (int x = 0; x < to.width; ++x) {
            const int64_t fx = stepX * x, dx = fx >> 6 & 1023;
            const auto row = [&](int64_t r) {
                return *pixel(from, fx >> 16, r, 1) * (1024 - dx) + *pixel(from, (fx >> 16) + 1, r, 1) * dx;
            };
            const int64_t sum = row(fy >> 16) * (1024 - dy) + row((fy >> 16) + 1) * dy;
            // The weights of both directions scale the sum by 1024 * 1024, or 2^20; adding half of
            // that rounds to nearest.
            to.planes[0][int64_t{y} * to.pitches[0] + x] = static_cast<uint8_t>((sum + (1 << 19)) >> 20);
        }
    }
    return TOV_OK;
}
