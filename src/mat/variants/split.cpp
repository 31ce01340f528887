/*
 * Copies every second or third byte of each source row into a plane of its own, one task per row.
 * The matrix versions pass no pool; deinterleavePlanes views its pairs as bytes and hands on the
 * caller's pool.
 */
#include "mat/variants/split.h"

#include <array>

#include "imgproc/parallel/bands.h"

namespace tov {
namespace {

template <size_t Channels>
void split(QcvParallelPool* pool, Plane<const uint8_t> src, const std::array<Plane<uint8_t>, Channels>& to) {
    // The source is counted in bytes, the outputs in pixels: 1920 bytes of 3 channels are 640
    // pixels.
    const int width = src.width / static_cast<int>(Channels);
    forEachRow(pool, src.height, [&](int y) {
        for (size_t c = 0; c < Channels; ++c) {
            const uint8_t* const in = src.row(y) + c;
            // __restrict promises the compiler that this row overlaps no source row.
            uint8_t* __restrict const out = to[c].row(y);
            for (int x = 0; x < width; ++x) out[x] = in[static_cast<int>(Channels) * x];
        }
    });
}

}  // namespace

void matSplit2(const ImageMat& src, ImageMat planes[2]) {
    split<2>(nullptr, src.plane(), {planes[0].plane(), planes[1].plane()});
}
void matSplit3(const ImageMat& src, ImageMat planes[3]) {
    split<3>(nullptr, src.plane(), {planes[0].plane(), planes[1].plane(), planes[2].plane()});
}

void deinterleavePlanes(QcvParallelPool* pool, Plane<const ChromaPair> src, Plane<uint8_t> first,
                        Plane<uint8_t> second) {
    split<2>(pool, src.as<const uint8_t>(), {first, second});
}

}  // namespace tov
