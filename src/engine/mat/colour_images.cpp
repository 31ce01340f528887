// Whole colour pictures to NV21 and back, in 1/64 and 1/32: coarser than the conversions in colour.cpp, and
// the arithmetic that callers of this library know from its pictures.
#include <algorithm>

#include "engine/mat/colour.h"
#include "engine/mat/image_desc.h"
#include "imgproc/parallel/bands.h"

namespace tov {
namespace {

constexpr int kChunk = 512;  ///< pixels that stay in the cache between two loops; even

/// A packed colour image as it lies in memory. With `RedFirst`, the bytes called b are red and those called r
/// are blue.
Plane<Bgr> packedPlane(const __tag_PXFR_OFFSCREEN& i) {
    return {reinterpret_cast<Bgr*>(i.planes[0]), i.width, i.height, i.pitches[0]};
}

template <bool RedFirst>
uint8_t coarseLuma(Bgr p) {
    const int blue = RedFirst ? p.r : p.b, red = RedFirst ? p.b : p.r;
    return static_cast<uint8_t>((19 * red + 38 * p.g + 7 * blue) >> 6);
}

template <bool RedFirst>
void lumaRow(const Bgr* src, int width, uint8_t* __restrict luma) {
    for (int x = 0; x < width; ++x) luma[x] = coarseLuma<RedFirst>(src[x]);
}

/// The chroma of every other pixel. It is worked out for all of them: vectors do that faster than they skip.
template <bool RedFirst>
void chromaRow(const Bgr* src, int pairs, ChromaPair* __restrict vu) {
    uint8_t v[kChunk], u[kChunk];
    for (int k0 = 0; k0 < pairs; k0 += kChunk / 2, src += kChunk) {
        const int count = std::min(kChunk / 2, pairs - k0);
        for (int x = 0; x < 2 * count; ++x) {
            const int y = coarseLuma<RedFirst>(src[x]);
            const int blue = RedFirst ? src[x].r : src[x].b, red = RedFirst ? src[x].b : src[x].r;
            v[x] = clampU8(((red - y) * 91 >> 7) + 128);
            u[x] = clampU8(((blue - y) * 9 >> 4) + 128);
        }
        for (int k = 0; k < count; ++k) vu[k0 + k] = {v[2 * k], u[2 * k]};
    }
}

/// What chroma adds to the luma of two pixels side by side. The two byte orders have always been rounded
/// differently.
template <bool RedFirst>
struct Tints {
    int16_t b[kChunk], g[kChunk], r[kChunk];

    Tints(const ChromaPair* vu, int pairs) {
        constexpr int half = RedFirst ? 0 : 16;
        for (int k = 0; k < pairs; ++k) {
            const int v = vu[k].v - 128, u = vu[k].u - 128;
            const int blue = (57 * u + half) >> 5, red = (45 * v + half) >> 5;
            const int green = RedFirst ? -((23 * v >> 5) + (11 * u >> 5)) : (half - 11 * u - 23 * v) >> 5;
            b[2 * k] = b[2 * k + 1] = static_cast<int16_t>(RedFirst ? red : blue);
            g[2 * k] = g[2 * k + 1] = static_cast<int16_t>(green);
            r[2 * k] = r[2 * k + 1] = static_cast<int16_t>(RedFirst ? blue : red);
        }
    }

    void paint(const uint8_t* luma, int width, Bgr* __restrict out) const {
        for (int x = 0; x < width; ++x) {
            out[x] = {clampU8(luma[x] + b[x]), clampU8(luma[x] + g[x]), clampU8(luma[x] + r[x])};
        }
    }
};

bool alike(const __tag_PXFR_OFFSCREEN& packed, uint32_t format, const __tag_PXFR_OFFSCREEN& nv21) {
    return packed.format == format && nv21.format == TOV_NV21 && packed.width == nv21.width &&
           packed.height == nv21.height && packed.width >= 2 && packed.height >= 2 && packed.planes[0] &&
           nv21.planes[0] && nv21.planes[1];
}

template <bool RedFirst>
Status toNv21(QcvParallelPool* pool, const __tag_PXFR_OFFSCREEN& src, const __tag_PXFR_OFFSCREEN& dst) {
    if (!alike(src, RedFirst ? TOV_RGB888 : TOV_BGR888, dst)) return Status::invalid;
    const Plane<const Bgr> from = packedPlane(src);
    const Plane<uint8_t> luma = lumaPlane(dst);
    const Plane<ChromaPair> vu = chromaPlane(dst);
    forBands(pool, luma.height, evenBands(8), [=](int first, int end, int) {
        for (int y = first; y < end; ++y) {
            lumaRow<RedFirst>(from.row(y), luma.width, luma.row(y));
            if (y % 2 == 0 && y / 2 < vu.height) chromaRow<RedFirst>(from.row(y), vu.width, vu.row(y / 2));
        }
    });
    return Status::ok;
}

template <bool RedFirst>
Status fromNv21(QcvParallelPool* pool, const __tag_PXFR_OFFSCREEN& src, const __tag_PXFR_OFFSCREEN& dst) {
    if (!alike(dst, RedFirst ? TOV_RGB888 : TOV_BGR888, src)) return Status::invalid;
    const Plane<const uint8_t> luma = lumaPlane(src);
    const Plane<const ChromaPair> vu = chromaPlane(src);
    const Plane<Bgr> to = packedPlane(dst);
    forBands(pool, vu.height, bands(8), [=](int first, int end, int) {
        for (int y = first; y < end; ++y) {
            for (int k = 0; k < vu.width; k += kChunk / 2) {
                const int pairs = std::min(kChunk / 2, vu.width - k);
                const Tints<RedFirst> tints(vu.row(y) + k, pairs);
                for (const int row : {2 * y, 2 * y + 1})
                    tints.paint(luma.row(row) + 2 * k, 2 * pairs, to.row(row) + 2 * k);
            }
        }
    });
    return Status::ok;
}

}  // namespace

Status convertBgrToNv21Banded(QcvParallelPool* pool, const __tag_PXFR_OFFSCREEN& src,
                              const __tag_PXFR_OFFSCREEN& dst) {
    return toNv21<false>(pool, src, dst);
}
Status convertRgbToNv21Banded(QcvParallelPool* pool, const __tag_PXFR_OFFSCREEN& src,
                              const __tag_PXFR_OFFSCREEN& dst) {
    return toNv21<true>(pool, src, dst);
}
Status convertNv21ToBgrBanded(QcvParallelPool* pool, const __tag_PXFR_OFFSCREEN& src,
                              const __tag_PXFR_OFFSCREEN& dst) {
    return fromNv21<false>(pool, src, dst);
}
Status convertNv21ToRgbBanded(QcvParallelPool* pool, const __tag_PXFR_OFFSCREEN& src,
                              const __tag_PXFR_OFFSCREEN& dst) {
    return fromNv21<true>(pool, src, dst);
}

}  // namespace tov
