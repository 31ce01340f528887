/*
 * Describes matrices and planes as image descriptors, allocates new images and copies images plane
 * by plane. The describing functions hand on pointers and pitches as they are, so a descriptor
 * shares the pixels of its source without counting as a reference to them. Both public copies end
 * in copyRect, which checks sizes, formats and rectangles before it writes anything and then uses
 * the format's Layout to turn pixel coordinates into byte positions in each plane.
 */
#include "mat/image_desc.h"

namespace tov {
namespace {

void copyBytes(const uint8_t* from, ptrdiff_t fromPitch, uint8_t* to, ptrdiff_t toPitch, int bytes,
               int rows) {
    for (int y = 0; y < rows; ++y) {
        PlatMemCpy(to + y * toPitch, from + y * fromPitch, bytes);
    }
}

bool inside(const __tag_rect& r, const __tag_PXFR_OFFSCREEN& i) {
    // Right and bottom are exclusive: in an image of 8 x 8, {0, 0, 8, 8} passes and {0, 0, 9, 8}
    // doesn't. Empty rectangles pass, too.
    return r.left >= 0 && r.top >= 0 && r.left <= r.right && r.top <= r.bottom && r.right <= i.width &&
           r.bottom <= i.height;
}

Status copyRect(const __tag_PXFR_OFFSCREEN& src, const __tag_rect& from, const __tag_PXFR_OFFSCREEN& dst,
                const __tag_rect& to) {
    const int width = from.right - from.left, height = from.bottom - from.top;
    if (src.width != dst.width || src.height != dst.height || src.format != dst.format ||
        to.right - to.left != width || to.bottom - to.top != height || !inside(from, src) ||
        !inside(to, dst)) {
        return Status::invalid;
    }
    Plane<uint8_t> in[4], out[4];
    TOV_TRY(planesOf(src, in));
    TOV_TRY(planesOf(dst, out));
    const Layout& layout = *layoutOf(src.format);
    for (int p = 0; p < layout.planes; ++p) {
        const Samples& s = layout.in(p);
        // Formats are equal by now, so one layout serves both sides. The byte count comes from the
        // width and not from a pitch, which leaves the padding of the target's rows as it was.
        copyBytes(in[p].row(s.row(from.top)) + s.column(from.left) - s.offset, in[p].pitch,
                  out[p].row(s.row(to.top)) + s.column(to.left) - s.offset, out[p].pitch,
                  s.column(width) - s.offset, s.row(height));
    }
    return Status::ok;
}

}  // namespace

// The matrix's type isn't looked at; the caller has to pass one with a byte per pixel.
__tag_PXFR_OFFSCREEN matAsGrayImage(const ImageMat& m) {
    return {TOV_GRAY8, m.cols, m.rows, {m.data}, {m.step}};
}
__tag_PXFR_OFFSCREEN matAsColorImage(const ImageMat& m) {
    return {TOV_BGR888, m.cols, m.rows, {m.data}, {m.step}};
}

__tag_PXFR_OFFSCREEN rawAsGrayImage(Plane<uint8_t> p) {
    return {TOV_GRAY8, p.width, p.height, {p.data}, {static_cast<int32_t>(p.pitch)}};
}

// Width and height come from the luma alone, whatever size `vu` has.
__tag_PXFR_OFFSCREEN twoPlaneAsImageNv21(Plane<uint8_t> luma, Plane<ChromaPair> vu) {
    return {TOV_NV21,
            luma.width,
            luma.height,
            {luma.data, reinterpret_cast<uint8_t*>(vu.data)},
            {static_cast<int32_t>(luma.pitch), static_cast<int32_t>(vu.pitch)}};
}

__tag_PXFR_OFFSCREEN twoPlaneAsImage899(Plane<uint8_t> luma, Plane<ChromaPair> vu) {
    __tag_PXFR_OFFSCREEN image = twoPlaneAsImageNv21(luma, vu);
    image.format = TOV_LPI444_VU;
    return image;
}

Status imageRecordAlloc(PlatMemHandle memory, int width, int height, uint32_t format,
                        __tag_PXFR_OFFSCREEN& image) {
    image.format = format;
    image.width = width;
    image.height = height;
    const bool known = format == TOV_NV12 || format == TOV_NV21 || format == TOV_I420 || format == TOV_YV12 ||
                       format == TOV_GRAY8;
    // Format and size are set by now, but the plane pointers and pitches still hold what the
    // caller left in them.
    if (!known) return Status::ok;
    if (width < 1 || height < 1) return Status::invalid;
    // The chroma pitches must be final before placePlanes runs. Example: 10 columns of I420 have a
    // luma pitch of 12, so each chroma row gets 6 bytes for its 5 samples.
    const int32_t size = layOut(image, 4);
    // Who reads such images takes half the luma's pitch for that of both chroma planes.
    if (image.pitches[2]) image.pitches[1] = image.pitches[2] = image.pitches[0] / 2;
    auto* const block = static_cast<uint8_t*>(size > 0 ? PlatMemAlloc(memory, size) : nullptr);
    if (!block) return Status::noMemory;
    placePlanes(image, block);
    return Status::ok;
}

Status copyNvImage(const __tag_PXFR_OFFSCREEN& src, const __tag_PXFR_OFFSCREEN& dst) {
    // copyRect insists on equal sizes, so the source's rectangle serves the target as well.
    const __tag_rect whole{0, 0, src.width, src.height};
    return copyRect(src, whole, dst, whole);
}

Status copyNvImageRect(const __tag_PXFR_OFFSCREEN& src, const __tag_rect& from,
                       const __tag_PXFR_OFFSCREEN& dst, const __tag_rect& to) {
    const Layout* const layout = layoutOf(src.format);
    return layout && layout->r ? Status::unsupported : copyRect(src, from, dst, to);
}

}  // namespace tov
