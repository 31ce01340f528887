// Luma and chroma to colour and back, in 1/16384 fixed point, and other small work on colour planes.
#pragma once

#include "base/numeric.h"
#include "base/plane.h"
#include "base/status.h"
#include "tovalin/parallel.h"

namespace tov {

/// One pixel of colour from its luma and chroma, with u and v around 0 and halves rounded up:
///     b = y + 29049 u / 2^14,   g = y - (5636 u + 11698 v) / 2^14,   r = y + 22987 v / 2^14
/// Each factor is split into 128 a + b and the division into two by 128. That changes no result and keeps
/// every number in 16 bits, so that loops run on twice as many pixels at once.
inline Bgr yuvPixelToBgr(int y, int u, int v) {
    u -= 128;
    v -= 128;
    const int b = (226 * u + (121 * u >> 7) + 64) >> 7;
    const int g = (-44 * u - 91 * v + ((-4 * u - 50 * v) >> 7) + 64) >> 7;
    const int r = (179 * v + (75 * v >> 7) + 64) >> 7;
    return {clampU8(y + b), clampU8(y + g), clampU8(y + r)};
}

inline uint8_t lumaOf(Bgr p) {
    return static_cast<uint8_t>((1868 * p.b + 9617 * p.g + 4899 * p.r + 8192) >> 14);
}

/// Colour from luma and chroma of the same size, one V, U pair for every pixel.
void convertYuvToBgr(QcvParallelPool* pool, Plane<const uint8_t> luma, Plane<const ChromaPair> vu,
                     Plane<Bgr> dst);
inline constexpr auto& convertYuvToBgrV2 = convertYuvToBgr;
/// Rows `first` to `end` only, on the calling thread.
inline void convertYuvToBgrRows(Plane<const uint8_t> luma, Plane<const ChromaPair> vu, Plane<Bgr> dst,
                                int first, int end) {
    convertYuvToBgr(nullptr, luma.rows(first, end), vu.rows(first, end), dst.rows(first, end));
}
/// The same for pairs stored as U, V.
void convertYuvUvToBgr(QcvParallelPool* pool, Plane<const uint8_t> luma, Plane<const ChromaPair> uv,
                       Plane<Bgr> dst);

/// Colour from 4:2:0; an odd last row or column stays as it is.
void convertNv21ToBgrQ14(QcvParallelPool* pool, Plane<const uint8_t> luma, Plane<const ChromaPair> vu,
                         Plane<Bgr> dst);
/// 4:2:0 from colour, with the mean chroma of each 2 x 2 block.
void convertBgrToNv21Q14(QcvParallelPool* pool, Plane<const Bgr> src, Plane<uint8_t> luma,
                         Plane<ChromaPair> vu);

/// Between whole images of one size: packed colour (TOV_BGR888 or TOV_RGB888, as the name says) and TOV_NV21.
/// The arithmetic is coarser than above. On the way to colour, an odd last row or column stays as it is.
/// Invalid, with nothing written, for other images.
Status convertBgrToNv21Banded(QcvParallelPool* pool, const __tag_PXFR_OFFSCREEN& src,
                              const __tag_PXFR_OFFSCREEN& dst);
Status convertRgbToNv21Banded(QcvParallelPool* pool, const __tag_PXFR_OFFSCREEN& src,
                              const __tag_PXFR_OFFSCREEN& dst);
Status convertNv21ToBgrBanded(QcvParallelPool* pool, const __tag_PXFR_OFFSCREEN& src,
                              const __tag_PXFR_OFFSCREEN& dst);
Status convertNv21ToRgbBanded(QcvParallelPool* pool, const __tag_PXFR_OFFSCREEN& src,
                              const __tag_PXFR_OFFSCREEN& dst);

void convertBgrToYuvFullChroma(QcvParallelPool* pool, Plane<const Bgr> src, Plane<uint8_t> luma,
                               Plane<ChromaPair> vu);

/// Exchanges the two bytes of every pair in place: V, U to U, V and back.
void swapChromaPairs(QcvParallelPool* pool, Plane<ChromaPair> plane);

/// Hue in steps of two degrees (0 to 179), saturation and value, in the places of b, g and r. Grey has hue 0.
void hsvFixedPoint(QcvParallelPool* pool, Plane<const Bgr> src, Plane<Bgr> dst);

}  // namespace tov
