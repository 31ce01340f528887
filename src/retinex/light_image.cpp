#include "retinex/light_image.h"

namespace tov {
namespace {

struct Place {
    int plane, first;
};

struct Layout {
    int planes;
    int lumaFirst, lumaStep, lumaShift;
    Place u, v;
    int chromaStep;  ///< 0: no chroma that anybody reads
    int chromaRows;
};

constexpr Layout kLayouts[] = {
    {},
    {1, 0, 0, 0, {}, {}, 0, 0},  // KDL_BGR24
    {},
    {},
    {1, 1, 2, 0, {0, 0}, {0, 2}, 4, 2},  // KDL_UYVY
    {1, 0, 2, 0, {0, 1}, {0, 3}, 4, 2},  // KDL_YUY2
    {1, 0, 16, 3, {}, {}, 0, 2},         // KDL_Y8_PACKED
    {2, 0, 1, 0, {1, 0}, {1, 1}, 2, 1},  // KDL_NV12
    {2, 0, 1, 0, {1, 1}, {1, 0}, 2, 1},  // KDL_NV21
    {2, 0, 1, 0, {1, 0}, {1, 1}, 2, 2},  // KDL_NV16
    {3, 0, 1, 0, {1, 0}, {2, 0}, 1, 1},  // KDL_I420
    {3, 0, 1, 0, {1, 0}, {2, 0}, 1, 2},  // KDL_I422
    {1, 0, 4, 1, {0, 2}, {0, 3}, 4, 2},  // KDL_YYUV
};
constexpr int64_t kLargest = 1 << 20;  ///< pixels in a row or column

bool goodSize(const _tag_KDL_OFFSCREEN& image) {
    if (image.width < 1 || image.height < 1 || image.width > kLargest || image.height > kLargest)
        return false;
    if (image.format == KDL_BGR24) return true;
    const int unit = image.format == KDL_Y8_PACKED ? 8 : 2;
    return image.width % unit == 0 && image.height % 2 == 0;
}

}  // namespace

Status describe(const _tag_KDL_OFFSCREEN& image, LightImage& out) {
    if (image.format < 0 || image.format > KDL_YYUV) return Status::invalid;
    const Layout& layout = kLayouts[image.format];
    if (layout.planes == 0 || !goodSize(image)) return Status::invalid;
    const bool packed = layout.planes == 1;
    out = {};
    out.width = static_cast<int>(image.width);
    out.height = static_cast<int>(image.height);
    out.format = image.format;
    out.chromaRows = layout.chromaRows;

    for (int i = 0; i < layout.planes; ++i) {
        Plane<uint8_t>& plane = out.planes[static_cast<size_t>(i)];
        plane.data = packed ? image.data.packed.pixels : image.data.planar.planes[i];
        plane.pitch = packed ? image.data.packed.pitch : image.data.planar.pitches[i];
        plane.width = out.width * (image.format == KDL_BGR24 ? 3 : packed ? 2 : 1);
        if (i > 0 && layout.planes == 3) plane.width /= 2;
        plane.height = i > 0 && layout.chromaRows == 1 ? out.height / 2 : out.height;
        if (!plane.data || plane.pitch < plane.width) return Status::invalid;
    }

    const auto samples = [&](Place place, int step, int shift) {
        const Plane<uint8_t>& plane = out.planes[static_cast<size_t>(place.plane)];
        return Samples{plane.data + place.first, plane.pitch, step, shift};
    };
    if (layout.lumaStep > 0) out.luma = samples({0, layout.lumaFirst}, layout.lumaStep, layout.lumaShift);
    if (layout.chromaStep > 0) {
        out.u = samples(layout.u, layout.chromaStep, 0);
        out.v = samples(layout.v, layout.chromaStep, 0);
    }
    return Status::ok;
}

}  // namespace tov
