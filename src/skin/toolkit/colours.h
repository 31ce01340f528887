// The colours of an image one by one, whatever its format.
#pragma once

#include "skin/toolkit/records.h"

namespace tov::skin {

struct Colour {
    int a, b, c;  ///< Y, U, V or B, G, R
};

/// Calls pixel(x, y, colour) for a rectangle inside the image. Of YUYV images whole pairs are taken, from the
/// one that the left edge cuts.
template <class Pixel>
void forColours(const MskdImg& image, __tag_rect r, Pixel pixel) {
    for (int y = r.top; y < r.bottom; ++y) {
        const uint8_t* const row = image.plane[0] + int64_t{y} * image.pitch[0];
        if (image.format == MSKD_YUYV) {
            const int begin = r.left & ~1, end = begin + ((r.right - begin) & ~1);
            for (int x = begin; x < end; ++x) {
                const uint8_t* const pair = row + 2 * (x & ~1);
                pixel(x, y, Colour{row[2 * x], pair[1], pair[3]});
            }
        } else {
            for (int x = r.left; x < r.right; ++x)
                pixel(x, y, Colour{row[3 * x], row[3 * x + 1], row[3 * x + 2]});
        }
    }
}
template <class Pixel>
void forColours(const MskdImg& image, Pixel pixel) {
    forColours(image, {0, 0, image.width, image.height}, pixel);
}

constexpr int64_t squared(int64_t x) { return x * x; }

/// The counter of a colour in a histogram.
inline int64_t binOf(Colour p, int64_t bins0, int64_t bins1, int64_t bins2) {
    return ((p.a * bins0 >> 8) * bins1 + (p.b * bins1 >> 8)) * bins2 + (p.c * bins2 >> 8);
}

/// Means and variances of three components. `each(f)` calls f(colour) for everything selected, `divide(sum,
/// count)` rounds. Returns the number of colours; without any the model stays as it is.
template <class Each, class Divide>
int64_t fitModel(int64_t* model, Each each, Divide divide) {
    int64_t count = 0, sum[3] = {}, spread[3] = {}, mean[3];
    each([&](Colour p) {
        ++count;
        sum[0] += p.a;
        sum[1] += p.b;
        sum[2] += p.c;
    });
    if (count == 0) return 0;
    for (int i = 0; i < 3; ++i) mean[i] = divide(sum[i], count);
    each([&](Colour p) {
        spread[0] += squared(p.a - mean[0]);
        spread[1] += squared(p.b - mean[1]);
        spread[2] += squared(p.c - mean[2]);
    });
    for (int i = 0; i < 3; ++i) {
        model[i] = mean[i];
        model[3 + i] = divide(spread[i], count);
    }
    return count;
}

/// Variances are rounded down, and smooth skin comes out as 0. Something has to resemble it all the same.
inline void allowSmoothness(int64_t* model) {
    for (int i = 3; i < 6; ++i) model[i] = std::max<int64_t>(model[i], 1);
}

}  // namespace tov::skin
