// Images and masks of the toolkit that release themselves, filled by functions.
#pragma once

#include <gtest/gtest.h>

#include <random>

#include "skin/toolkit/records.h"

namespace tov::test {

using skin::bytesOf;
using skin::OwnImage;
using skin::OwnPicture;

// With MSKD_BGR and MSKD_YUV444 these are simply the first, second and third byte of a pixel;
// nothing is converted.
struct Yuv {
    uint8_t y, u, v;
};

/// In any format; chroma comes from the first pixel of the ones that share it.
template <class At>
void fillPicture(OwnPicture& image, int64_t format, int width, int height, At at) {
    // Releasing first lets one picture be filled again and again in other formats. A failed ASSERT
    // below leaves only this function, so the caller goes on.
    kfvideomskd_ImgRelease(nullptr, &image);
    ASSERT_EQ(kfvideomskd_ImgCreate(nullptr, &image, format, width, height), 0);
    const auto sample = [&](int plane, int x, int y) -> uint8_t& {
        return image.plane[plane][int64_t{y} * image.pitch[plane] + x];
    };
    for (int y = 0; y < height; ++y) {
        for (int x = 0; x < width; ++x) {
            const Yuv p = at(x, y);
            // A pair needs both columns: at width 5 the last one, x = 4, gives 2 < 2, so it gets
            // luma but no chroma.
            const bool paired = x / 2 < width / 2, first = x % 2 == 0 && paired;
            const bool quarter = format == MSKD_NV21 || format == MSKD_NV12 || format == MSKD_I420;
            const int row = quarter ? y / 2 : y;
            if (format == MSKD_BGR || format == MSKD_YUV444) {
                sample(0, 3 * x, y) = p.y;
                sample(0, 3 * x + 1, y) = p.u;
                sample(0, 3 * x + 2, y) = p.v;
            } else if (format == MSKD_YUYV) {
                sample(0, 2 * x, y) = p.y;
                // The odd pixel carries the v of its left neighbour, so at() is asked twice for
                // some places and must answer the same each time.
                if (paired) sample(0, 2 * x + 1, y) = x % 2 ? at(x - 1, y).v : p.u;
            } else {
                sample(0, x, y) = p.y;
                // Formats with quarter chroma take it from the upper left pixel of each 2 by 2
                // block. At height 5, row 4 has no partner and is skipped.
                if (!first || (quarter && (y % 2 || y / 2 >= height / 2))) continue;
                if (format == MSKD_I420 || format == MSKD_I422) {
                    sample(1, x / 2, row) = p.u;
                    sample(2, x / 2, row) = p.v;
                } else {
                    sample(1, x, row) = format == MSKD_NV21 ? p.v : p.u;
                    sample(1, x + 1, row) = format == MSKD_NV21 ? p.u : p.v;
                }
            }
        }
    }
}

template <class At>
void fill(const OwnImage& image, At at) {
    const auto pixels = bytesOf(*image);
    skin::forPlacesOf(pixels, [&](int x, int y) { pixels.at(x, y) = static_cast<uint8_t>(at(x, y)); });
}

inline void fillColour(const OwnImage& image, auto at) {
    const auto pixels = skin::coloursOf(*image);
    skin::forPlacesOf(pixels, [&](int x, int y) { pixels.at(x, y) = at(x, y); });
}

class Random {
  public:
    explicit Random(unsigned seed) : engine_(seed) {}
    /// Both ends included.
    int operator()(int low, int high) { return std::uniform_int_distribution<int>(low, high)(engine_); }
    // Right and bottom are drawn independently of left and top, so empty and inverted rectangles
    // come up, as do ones outside the image.
    __tag_rect rect(int reach) {
        return {(*this)(-reach, reach), (*this)(-reach, reach), (*this)(-reach, 2 * reach),
                (*this)(-reach, 2 * reach)};
    }
    __tag_point point(int reach) { return {(*this)(-reach, reach), (*this)(-reach, reach)}; }

  private:
    std::mt19937 engine_;
};

}  // namespace tov::test
