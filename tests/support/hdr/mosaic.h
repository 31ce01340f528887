// A frame as a camera's sensor sees it.
#pragma once

#include <algorithm>
#include <cmath>
#include <vector>

#include "imgproc/image/layout.h"
#include "tovalin/types.h"

namespace tov::test {

// Turns an NV21 frame into the raw GRBG picture behind it, for tests that need sensor data with
// known contents. The constructor lays out the image over its own pixel buffer, undoes the colour
// conversion and gamma for one colour at each pixel, and stores the result through at(). light()
// then averages one colour over a rectangle.
struct Part {
    int left, top, right, bottom;
};

/// Linear light of an NV21 frame in 10 bits, over a black of 64.
struct Mosaic {
    explicit Mosaic(const __tag_PXFR_OFFSCREEN& from) {
        image.format = TOV_BAYER_GRBG;
        image.width = from.width;
        image.height = from.height;
        pixels.resize(static_cast<size_t>(layOut(image, 16)));
        placePlanes(image, pixels.data());
        const uint8_t* const chroma = from.planes[1];
        for (int y = 0; y < from.height; ++y)
            for (int x = 0; x < from.width; ++x) {
                const int i = y / 2 * from.pitches[1] + x / 2 * 2, v = chroma[i] - 128,
                          u = chroma[i + 1] - 128;
                // Even rows run green, red and odd rows blue, green, so equal parities mean green
                // and an odd x otherwise means red.
                const bool green = x % 2 == y % 2;
                const double level = from.planes[0][y * from.pitches[0] + x] + (green   ? -0.34 * u - 0.71 * v
                                                                                : x % 2 ? 1.4 * v
                                                                                        : 1.77 * u);
                // A grey of 128 gives 64 + 959 * 0.2195, stored as 274; 255 gives 1023.
                at(x, y) = static_cast<uint16_t>(64 + 959 * std::pow(std::clamp(level / 255, 0.0, 1.0), 2.2));
            }
    }
    uint16_t& at(int x, int y) const {
        return reinterpret_cast<uint16_t*>(image.planes[0] + y * image.pitches[0])[x];
    }
    /// Of one colour, by its place in the first 2 x 2 pixels.
    double light(Part p, int column, int row) const {
        double sum = 0;
        for (int y = p.top + row; y < p.bottom; y += 2)
            for (int x = p.left + column; x < p.right; x += 2) sum += at(x, y) - 64;
        // One colour fills a quarter of the pixels, hence the 4. This holds for even sides, and an
        // even left and top keep column and row on the same colour.
        return sum * 4 / ((p.right - p.left) * (p.bottom - p.top));
    }
    __tag_PXFR_OFFSCREEN image{};
    std::vector<uint8_t> pixels;
};

}  // namespace tov::test
