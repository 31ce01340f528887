// The same picture in rows without gaps, every plane in a block that ends with its last sample: an address
// sanitizer sees whoever goes beyond it.
#pragma once

#include <algorithm>
#include <vector>

#include "imgproc/image/layout.h"

namespace tov::test {

struct TightImage {
    explicit TightImage(const Image& from) : image{from.format, from.width, from.height, {}, {}} {
        Plane<uint8_t> source[4];
        if (planesOf(from, source) != Status::ok) return;
        for (size_t p = 0; p < 4 && source[p]; ++p) {
            for (int y = 0; y < source[p].height; ++y)
                planes[p].insert(planes[p].end(), source[p].row(y), source[p].row(y) + source[p].width);
            planes[p].shrink_to_fit();
            image.planes[p] = planes[p].data();
        }
    }

    TightImage(const TightImage&) = delete;
    TightImage(TightImage&&) = default;

    std::vector<uint8_t> planes[4];
    Image image;  ///< all pitches are 0
};

}  // namespace tov::test
