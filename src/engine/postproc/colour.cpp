/*
 * Converts camera frames to three bytes per pixel, and such images to one gray byte per pixel. The
 * two colour passes differ in where they find a pixel's chroma and share the arithmetic of
 * yuvToRgbPixel; the gray pass expects the channel order that they write. Rows are independent, so
 * bands need no common state.
 */
#include "engine/postproc/colour.h"

#include <algorithm>

#include "imgproc/parallel/bands.h"

namespace tov {

void yuv420ToBgrMT(QcvParallelPool* pool, Plane<const uint8_t> luma, Plane<const uint8_t> chroma,
                   Plane<uint8_t> bgr) {
    forBands(pool, luma.height, bands(8), [&](int first, int end, int) {
        for (int y = first; y < end; ++y) {
            const uint8_t* const from = luma.row(y);
            // Two luma rows share a chroma row. When an odd height was rounded down for chroma,
            // the last one serves again: with 5 luma and 2 chroma rows, row 4 reads row 1 instead
            // of 2.
            const uint8_t* const vu = chroma.row(std::min(y / 2, chroma.height - 1));
            uint8_t* const to = bgr.row(y);
            const int pairs = luma.width / 2;
            for (int p = 0; p < pairs; ++p) {
                const uint8_t v = vu[2 * p], u = vu[2 * p + 1];
                uint8_t* const out = to + 6 * p;
                yuvToRgbPixel(from[2 * p], u, v, out, out + 1, out + 2);
                yuvToRgbPixel(from[2 * p + 1], u, v, out + 3, out + 4, out + 5);
            }
            if (luma.width % 2 != 0) {
                const int x = luma.width - 1;
                // At width 5 the last V is vu[4]; its U is vu[5] if the row has it, otherwise
                // vu[3]. A single column without U takes 128, which is neutral.
                const uint8_t u = x + 1 < chroma.width ? vu[x + 1] : x > 0 ? vu[x - 1] : uint8_t{128};
                yuvToRgbPixel(from[x], u, vu[x], to + 3 * x, to + 3 * x + 1, to + 3 * x + 2);
            }
        }
    });
}

void colourConvertMT(QcvParallelPool* pool, Plane<const uint8_t> luma, Plane<const uint8_t> chroma,
                     Plane<uint8_t> bgr) {
    forBands(pool, luma.height, bands(8), [&](int first, int end, int) {
        for (int y = first; y < end; ++y) {
            const uint8_t* const from = luma.row(y);
            const uint8_t* const vu = chroma.row(y);
            uint8_t* const to = bgr.row(y);
            for (int x = 0; x < luma.width; ++x) {
                yuvToRgbPixel(from[x], vu[2 * x + 1], vu[2 * x], to + 3 * x, to + 3 * x + 1, to + 3 * x + 2);
            }
        }
    });
}

void rgbToGrayMT(QcvParallelPool* pool, Plane<const uint8_t> bgr, Plane<uint8_t> gray) {
    forBands(pool, gray.height, bands(8), [&](int first, int end, int) {
        for (int y = first; y < end; ++y) {
            const uint8_t* const from = bgr.row(y);
            uint8_t* const to = gray.row(y);
            for (int x = 0; x < gray.width; ++x) {
                // The weights add up to 16384, so white stays 255 and the result needs no
                // clamping; 8192 rounds to nearest.
                const int sum = 1868 * from[3 * x] + 9617 * from[3 * x + 1] + 4899 * from[3 * x + 2];
                to[x] = static_cast<uint8_t>((sum + 8192) >> 14);
            }
        }
    });
}

}  // namespace tov
