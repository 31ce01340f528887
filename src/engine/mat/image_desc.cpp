/*
 * Describes pixel buffers as image records and copies rectangles between them. The wrapping
 * helpers point a record at pixels held elsewhere, while imageRecordAlloc takes one new block and
 * cuts it into planes. A copy checks sizes, formats, rectangles and plane pointers first and then
 * moves one plane after another, row by row, so a refused copy leaves the target as it was.
 */
#include "engine/mat/image_desc.h"

#include <algorithm>
#include <iterator>

namespace tov {
namespace {

/// Plane 0 has `bytes` for each pixel. Chroma: planes of pairs or of single samples, halved as the shifts
/// say.
struct Layout {
    uint32_t format;
    int bytes;
    int chromaPlanes;
    bool pairs;
    int rowShift;
};
constexpr Layout kLayouts[] = {
    {TOV_BGR888, 3, 0, false, 0}, {TOV_RGB888, 3, 0, false, 0}, {TOV_YUYV, 2, 0, false, 0},
    {0x503, 2, 0, false, 0},      {TOV_I420, 1, 2, false, 1},   {TOV_I422H, 1, 2, false, 0},
    {TOV_GRAY8, 1, 0, false, 0},  {0x710, 4, 0, false, 0},      {TOV_NV12, 1, 1, true, 1},
    {TOV_NV21, 1, 1, true, 1},    {0x803, 1, 1, true, 0},       {0x804, 1, 1, true, 0},
};

const Layout* layoutOf(uint32_t format) {
    const auto* l = std::find_if(std::begin(kLayouts), std::end(kLayouts),
                                 [&](const Layout& x) { return x.format == format; });
    return l == std::end(kLayouts) ? nullptr : l;
}

void copyBytes(const uint8_t* from, int fromPitch, uint8_t* to, int toPitch, int bytes, int rows) {
    for (int y = 0; y < rows; ++y) {
        // The offset is widened before multiplying, so large images don't overflow int. Bytes
        // between the end of a row and its pitch stay untouched.
        PlatMemCpy(to + static_cast<ptrdiff_t>(y) * toPitch, from + static_cast<ptrdiff_t>(y) * fromPitch,
                   bytes);
    }
}

// Right and bottom are exclusive, so they may equal the image size; an empty rectangle passes too.
bool inside(const __tag_rect& r, const __tag_PXFR_OFFSCREEN& i) {
    return r.left >= 0 && r.top >= 0 && r.left <= r.right && r.top <= r.bottom && r.right <= i.width &&
           r.bottom <= i.height;
}

}  // namespace

// The record borrows the mat's pixels and must not outlive them; planes not listed become null.
__tag_PXFR_OFFSCREEN matAsGrayImage(const ImageMat& m) {
    return {TOV_GRAY8, m.cols, m.rows, {m.data}, {m.step}};
}
__tag_PXFR_OFFSCREEN matAsColorImage(const ImageMat& m) {
    return {TOV_BGR888, m.cols, m.rows, {m.data}, {m.step}};
}

__tag_PXFR_OFFSCREEN rawAsGrayImage(Plane<uint8_t> p) {
    return {TOV_GRAY8, p.width, p.height, {p.data}, {static_cast<int32_t>(p.pitch)}};
}

__tag_PXFR_OFFSCREEN twoPlaneAsImageNv21(Plane<uint8_t> luma, Plane<ChromaPair> vu) {
    return {TOV_NV21,
            luma.width,
            luma.height,
            {luma.data, reinterpret_cast<uint8_t*>(vu.data)},
            {static_cast<int32_t>(luma.pitch), static_cast<int32_t>(vu.pitch)}};
}

// Format and size are written before any check, so they are set even on failure. A format that is
// neither gray nor one of the four chroma formats tested here gets just these fields and ok, its
// planes left as they were.
Status imageRecordAlloc(PlatMemHandle memory, int width, int height, uint32_t format,
                        __tag_PXFR_OFFSCREEN& image) {
    image.format = format;
    image.width = width;
    image.height = height;
    const bool pairs = format == TOV_NV12 || format == TOV_NV21,
               planes = format == TOV_I420 || format == TOV_YV12;
    if (!pairs && !planes && format != TOV_GRAY8) return Status::ok;
    if (width < 1 || height < 1) return Status::invalid;

    // Pitches round up to a multiple of 4, so half a pitch is whole, and an odd height keeps its
    // last chroma row. For 5 x 5, pitch is 8 and chromaRows 3: 64 bytes, with chroma at 40 and,
    // for separate planes, the third plane at 52.
    const int64_t pitch = (int64_t{width} + 3) / 4 * 4, chromaRows = (int64_t{height} + 1) / 2;
    const int64_t size = pitch * (format == TOV_GRAY8 ? height : height + chromaRows);
    auto* const block = static_cast<uint8_t*>(PlatMemAlloc(memory, size));
    if (!block) return Status::noMemory;
    const int32_t rowBytes = static_cast<int32_t>(pitch);
    image.planes[0] = block;
    image.pitches[0] = rowBytes;
    if (pairs) {
        image.planes[1] = block + pitch * height;
        image.pitches[1] = rowBytes;
    } else if (planes) {
        image.planes[1] = block + pitch * height;
        image.planes[2] = image.planes[1] + pitch / 2 * chromaRows;
        image.pitches[1] = image.pitches[2] = rowBytes / 2;
    }
    return Status::ok;
}

Status copyNvImage(const __tag_PXFR_OFFSCREEN& src, const __tag_PXFR_OFFSCREEN& dst) {
    const __tag_rect whole{0, 0, src.width, src.height};
    return copyNvImageRect(src, whole, dst, whole);
}

Status copyNvImageRect(const __tag_PXFR_OFFSCREEN& src, const __tag_rect& from,
                       const __tag_PXFR_OFFSCREEN& dst, const __tag_rect& to) {
    const int width = from.right - from.left, height = from.bottom - from.top;
    if (src.width != dst.width || src.height != dst.height || src.format != dst.format ||
        to.right - to.left != width || to.bottom - to.top != height || !inside(from, src) ||
        !inside(to, dst)) {
        return Status::invalid;
    }
    const Layout* const l = layoutOf(src.format);
    if (!l) return Status::unsupported;
    for (int p = 0; p <= l->chromaPlanes; ++p)
        if (!src.planes[p] || !dst.planes[p]) return Status::invalid;
    const auto copy = [&](int p, int columnShift, int rowShift, int bytes) {
        // A pair takes as many bytes as the two pixels that share it; an odd last pixel has none.
        const bool pairs = l->pairs && p > 0;
        const auto at = [&](const __tag_PXFR_OFFSCREEN& i, const __tag_rect& r) {
            // A pair starts at an even byte, so an odd left edge moves back by one: left 5 starts
            // at byte 4. For single samples at half width it is 5 >> 1 = 2.
            const int column = pairs ? r.left & ~1 : r.left >> columnShift;
            return i.planes[p] + static_cast<ptrdiff_t>(r.top >> rowShift) * i.pitches[p] + column * bytes;
        };
        const int columns = pairs ? width & ~1 : width >> columnShift;
        copyBytes(at(src, from), src.pitches[p], at(dst, to), dst.pitches[p], columns * bytes,
                  height >> rowShift);
    };
    copy(0, 0, 0, l->bytes);
    // Paired planes need no column shift, as they have as many bytes in a row as pixels.
    for (int p = 1; p <= l->chromaPlanes; ++p) copy(p, l->pairs ? 0 : 1, l->rowShift, 1);
    return Status::ok;
}

}  // namespace tov
