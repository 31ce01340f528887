/*
 * Checks a host's picture and describes where its samples lie, without copying any. The format is
 * mapped to a public one with the same memory layout, the size is tested, and planesOf turns
 * pointers and pitches into planes. From these come the luma and chroma positions that the other
 * steps read through. The result points into the host's memory and is valid only as long as that
 * is.
 */
#include "retinex/light_image.h"

#include <algorithm>
#include <limits>

#include "imgproc/image/layout.h"

namespace tov {
namespace {

/// The public format that lies in memory alike; 0 for what is no layout. The two that are only measured take
/// as many bytes as YUYV, and have their samples in groups.
constexpr uint32_t kFormats[] = {0,        TOV_BGR888, 0,           0,        TOV_UYVY,  TOV_YUYV, TOV_YUYV,
                                 TOV_NV12, TOV_NV21,   TOV_LPI422H, TOV_I420, TOV_I422H, TOV_YUYV};
constexpr int64_t kLargest = 1 << 20;  ///< pixels in a row or column

bool goodSize(const _tag_KDL_OFFSCREEN& image) {
    if (image.width < 1 || image.height < 1 || image.width > kLargest || image.height > kLargest)
        return false;
    if (image.format == KDL_BGR24) return true;
    // KDL_Y8_PACKED keeps eight luma samples together, so only whole groups are accepted. The
    // other layouts share chroma between two pixels and need even sizes.
    const int unit = image.format == KDL_Y8_PACKED ? 8 : 2;
    return image.width % unit == 0 && image.height % 2 == 0;
}

}  // namespace

Status describe(const _tag_KDL_OFFSCREEN& image, LightImage& out) {
    // The range is tested first because the format then indexes the table.
    const uint32_t format = image.format < 0 || image.format > KDL_YYUV ? 0 : kFormats[image.format];
    if (format == 0) return refuseLight(Status::invalid, "a format isn't one of KDL_BGR24 to KDL_YYUV");
    if (!goodSize(image))
        return refuseLight(Status::invalid, "a picture of this layout can't have this size");
    const char* const badPlane = "a plane is missing, or its pitch can't be right";
    const Layout& layout = *layoutOf(format);
    const bool packed = layout.planes == 1;
    Image same{format, static_cast<int32_t>(image.width), static_cast<int32_t>(image.height), {}, {}};
    for (int i = 0; i < layout.planes; ++i) {
        const int64_t pitch = packed ? image.data.packed.pitch : image.data.planar.pitches[i];
        // Tested while still 64 bits wide, since the cast below would cut a larger pitch to a
        // wrong one.
        if (pitch < 0 || pitch > std::numeric_limits<int32_t>::max())
            return refuseLight(Status::invalid, badPlane);
        same.planes[i] = packed ? image.data.packed.pixels : image.data.planar.planes[i];
        same.pitches[i] = static_cast<int32_t>(pitch);
    }
    Plane<uint8_t> planes[4];
    if (planesOf(same, planes) != Status::ok) return refuseLight(Status::invalid, badPlane);

    // Nothing is written to out before this point, so a refused picture leaves it unchanged.
    out = {};
    out.width = same.width;
    out.height = same.height;
    out.format = image.format;
    out.chromaRows = layout.u.shiftY == 1 ? 1 : 2;
    std::copy_n(planes, out.planes.size(), out.planes.begin());
    const auto samples = [&](const Samples& s) {
        const Plane<uint8_t>& plane = planes[s.plane];
        return s ? LightSamples{plane.data + s.offset, plane.pitch, s.step, 0} : LightSamples{};
    };
    if (image.format == KDL_Y8_PACKED) {
        // Both of these layouts are listed as TOV_YUYV only for their byte count, so their
        // positions are set by hand. Here eight samples start every 16 bytes: x = 9 lies at 16 + 1
        // = 17.
        out.luma = {planes[0].data, planes[0].pitch, 16, 3};
    } else if (image.format == KDL_YYUV) {
        // Two luma samples, then u, then v: x = 3 lies at 4 + 1 = 5.
        out.luma = {planes[0].data, planes[0].pitch, 4, 1};
        out.u = {planes[0].data + 2, planes[0].pitch, 4, 0};
        out.v = {planes[0].data + 3, planes[0].pitch, 4, 0};
    } else {
        out.luma = samples(layout.y);
        out.u = samples(layout.u);
        out.v = samples(layout.v);
    }
    return Status::ok;
}

}  // namespace tov
