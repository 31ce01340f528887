#include "base/buf.h"
#include "engine/mat/colour.h"
#include "engine/mat/map_pixels.h"

namespace tov {
namespace {

using Image = __tag_PXFR_OFFSCREEN;

struct Views {
    Plane<Bgr> packed;
    Plane<uint8_t> luma;
    Plane<ChromaPair> chroma;

    Views(const Image& colour, const Image& nv21)
        : packed{reinterpret_cast<Bgr*>(colour.planes[0]), colour.width, colour.height, colour.pitches[0]},
          luma{nv21.planes[0], nv21.width, nv21.height, nv21.pitches[0]},
          chroma{reinterpret_cast<ChromaPair*>(nv21.planes[1]), nv21.width / 2, nv21.height / 2,
                 nv21.pitches[1]} {}
};

bool fit(const Image& colour, uint32_t format, const Image& nv21) {
    return colour.format == format && nv21.format == TOV_NV21 && colour.width == nv21.width &&
           colour.height == nv21.height && colour.planes[0] && nv21.planes[0] && nv21.planes[1];
}

void swapRedBlue(QcvParallelPool* pool, Plane<const Bgr> src, Plane<Bgr> dst) {
    mapPixels(pool, dst, src, [](Bgr p) { return Bgr{p.r, p.g, p.b}; });
}

}  // namespace

Status convertBgrToNv21Banded(QcvParallelPool* pool, const Image& src, const Image& dst) {
    if (!fit(src, TOV_BGR888, dst)) return Status::invalid;
    const Views v(src, dst);
    convertBgrToNv21Q14(pool, v.packed, v.luma, v.chroma);
    return Status::ok;
}

Status convertRgbToNv21Banded(QcvParallelPool* pool, const Image& src, const Image& dst) {
    if (!fit(src, TOV_RGB888, dst)) return Status::invalid;
    const Views v(src, dst);
    const Buf<Bgr> swapped = Buf<Bgr>::alloc(int64_t{src.width} * src.height);
    if (!swapped) return Status::noMemory;
    const Plane<Bgr> bgr = swapped.plane(src.width, src.height);
    swapRedBlue(pool, v.packed, bgr);
    convertBgrToNv21Q14(pool, bgr, v.luma, v.chroma);
    return Status::ok;
}

Status convertNv21ToBgrBanded(QcvParallelPool* pool, const Image& src, const Image& dst) {
    if (!fit(dst, TOV_BGR888, src)) return Status::invalid;
    const Views v(dst, src);
    convertNv21ToBgrQ14(pool, v.luma, v.chroma, v.packed);
    return Status::ok;
}

Status convertNv21ToRgbBanded(QcvParallelPool* pool, const Image& src, const Image& dst) {
    if (!fit(dst, TOV_RGB888, src)) return Status::invalid;
    const Views v(dst, src);
    convertNv21ToBgrQ14(pool, v.luma, v.chroma, v.packed);
    swapRedBlue(pool, v.packed, v.packed);
    return Status::ok;
}

}  // namespace tov
