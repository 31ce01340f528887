// An image of random pixels whose rows follow each other without gaps, described with and without pitches.
#pragma once

#include <cstdint>
#include <random>
#include <vector>

#include "imgproc/image/layout.h"

namespace tov::test {

struct GaplessImage {
    GaplessImage(uint32_t format, int width, int height, unsigned seed)
        : image{format, width, height, {}, {}}, pixels(static_cast<size_t>(layOut(image, 1))) {
        placePlanes(image, pixels.data());
        std::mt19937 random(seed);
        for (uint8_t& p : pixels) p = static_cast<uint8_t>(random());
    }
    GaplessImage(const GaplessImage&) = delete;
    GaplessImage& operator=(const GaplessImage&) = delete;

    Image withoutPitches() const {
        return {image.format,
                image.width,
                image.height,
                {image.planes[0], image.planes[1], image.planes[2], image.planes[3]},
                {}};
    }

    Image image;
    std::vector<uint8_t> pixels;
};

/// What `operation(source, destination)` writes must not depend on how gapless rows are described.
template <class Operation>
bool takesPitchZero(uint32_t from, int width, int height, uint32_t to, int toWidth, int toHeight,
                    const Operation& operation) {
    const GaplessImage source(from, width, height, 1), named(to, toWidth, toHeight, 2),
        unnamed(to, toWidth, toHeight, 2);
    Image in = source.image, out = named.image;
    const bool done = operation(&in, &out) == 0;
    in = source.withoutPitches();
    out = unnamed.withoutPitches();
    return done && operation(&in, &out) == 0 && named.pixels == unnamed.pixels &&
           named.pixels != GaplessImage(to, toWidth, toHeight, 2).pixels;
}

}  // namespace tov::test
