// The exported bicubic resizes: a plane, NV21 and I420. Luma is interpolated, chroma copied.
#include <algorithm>

#include "imgproc/resize/arguments.h"
#include "imgproc/resize/bicubic.h"
#include "imgproc/resize/chroma.h"
#include "tovalin/toolkit/resize.h"

namespace tov {
namespace {

// Four int32_t sums make 16 bytes and a CubicPosition 8, so a destination 100 columns wide needs
// 2400 bytes.
constexpr int64_t kScratchPerColumn = 24;  // four rows of sums and the positions

bool sameSize(Plane<const uint8_t> a, Plane<uint8_t> b) { return a.width == b.width && a.height == b.height; }

// Takes the counts from `dst`, so `src` must have at least as many rows and pairs. The step
// separates neighbouring samples of one component, which lets the same loop serve interleaved and
// separate planes.
void copyChroma(const ChromaView<const uint8_t>& src, const ChromaView<uint8_t>& dst) {
    for (int r = 0; r < dst.rows; ++r) {
        for (int k = 0; k < dst.pairs; ++k) {
            dst.u[r * dst.uPitch + k * dst.step] = src.u[r * src.uPitch + k * src.step];
            dst.v[r * dst.vPitch + k * dst.step] = src.v[r * src.vPitch + k * src.step];
        }
    }
}

/// Resizes the luma and leaves its columns in the scratch block for the chroma.
int32_t resizeLuma(void* scratch, int32_t scratchBytes, Plane<const uint8_t> src, Plane<uint8_t> dst,
                   CubicColumns& columns) {
    // The same limit as kLeastCubicSide: a side of 4 is refused, one of 5 is accepted.
    if (std::min({src.width, src.height, dst.width, dst.height}) <= 4) return -2;
    // The constant is 64 bits wide, so the product can't overflow for a large width.
    if (kScratchPerColumn * dst.width > scratchBytes) return -2;
    auto* const rows = static_cast<int32_t*>(scratch);
    // The positions follow the four rows of sums. At a width of 100 the sums take bytes 0 to 1599
    // and the positions bytes 1600 to 2399.
    auto* const room = reinterpret_cast<CubicPosition*>(rows + 4 * ptrdiff_t{dst.width});
    columns = cubicColumns(src.width, {0, src.width}, dst.width, room);
    qcvResizeBicubicCore(src, {0, src.height}, dst, columns, rows, 0, dst.height);
    return 0;
}

/// Chroma comes from the sample at the luma's position, next to the left edge from one pair further in, and
/// next to the right edge from up to one further back.
void resizeChroma(const ChromaView<const uint8_t>& src, const ChromaView<uint8_t>& dst, int width,
                  const CubicColumns& columns, uint16_t* from) {
    for (int x = 0; x < width; ++x) {
        // Columns before `first` or from `last` on have taps outside the image. On the left, a
        // column at index 0 takes its chroma from column 2; on the right, one at index 99 takes it
        // from column 98.
        const int offset = x < columns.first ? 2 : x < columns.last ? 0 : -1;
        from[x] = static_cast<uint16_t>(columns.at[x].index + offset);
    }
    // Rows are picked by truncation, without interpolation. From 270 chroma rows to 180 the scale
    // is 1.5, so row 3 lands on 4.5 and takes row 4. The shifts turn chroma rows into the luma
    // rows that copyChromaRow is given, here 8 and 6.
    const float scale = static_cast<float>(src.rows) / static_cast<float>(dst.rows);
    for (int r = 0; r < dst.rows; ++r) {
        copyChromaRow(src, static_cast<int>(static_cast<float>(r) * scale) << 1, from, dst, r << 1);
    }
}

int32_t resizeYuv(void* scratch, int32_t scratchBytes, Plane<const uint8_t> srcY,
                  const ChromaView<const uint8_t>& srcChroma, Plane<uint8_t> dstY,
                  const ChromaView<uint8_t>& dstChroma) {
    if (anyNull(srcY.data, srcChroma.u, srcChroma.v, dstY.data, dstChroma.u, dstChroma.v)) return -1;
    // Copying needs no scratch block, which is why a null `scratch` is refused only after this.
    if (sameSize(srcY, dstY)) {
        copyPlane(srcY, dstY);
        copyChroma(srcChroma, dstChroma);
        return 0;
    }
    if (!scratch) return -1;
    CubicColumns columns;
    const int32_t result = resizeLuma(scratch, scratchBytes, srcY, dstY, columns);
    // `columns` is filled only when the luma succeeded. The chroma columns then overwrite the
    // start of the scratch block, where the sums are no longer needed. At 2 bytes for each column
    // they end well before the positions, which start at 16 bytes for each column and are still
    // being read.
    if (result == 0) {
        resizeChroma(srcChroma, dstChroma, dstY.width, columns, static_cast<uint16_t*>(scratch));
    }
    return result;
}

// Byte is deduced from the pointer, so one helper makes both the read-only source and the writable
// destination.
template <class Byte>
Plane<Byte> plane(Byte* data, uint32_t width, uint32_t height, uint32_t pitch) {
    return {data, static_cast<int>(width), static_cast<int>(height), static_cast<ptrdiff_t>(pitch)};
}

}  // namespace
}  // namespace tov

using namespace tov;

// Returns 0 on success, -1 for a null pointer and -2 for sides of 4 or less or too small a scratch
// block. When the sizes are equal, `scratch` may be null and its size doesn't matter.
int32_t qcvResizeSingleComponentBicubicu8(void* scratch, int32_t scratchBytes, const uint8_t* src,
                                          uint32_t srcWidth, uint32_t srcHeight, uint32_t srcPitch,
                                          uint8_t* dst, uint32_t dstWidth, uint32_t dstHeight,
                                          uint32_t dstPitch) {
    if (anyNull(src, dst)) return -1;
    const Plane<const uint8_t> from = plane(src, srcWidth, srcHeight, srcPitch);
    const Plane<uint8_t> to = plane(dst, dstWidth, dstHeight, dstPitch);
    if (sameSize(from, to)) {
        copyPlane(from, to);
        return 0;
    }
    if (!scratch) return -1;
    CubicColumns columns;
    return resizeLuma(scratch, scratchBytes, from, to, columns);
}

int32_t qcvResizeNV21Bicubicu8(void* scratch, int32_t scratchBytes, const uint8_t* srcY, uint32_t srcYPitch,
                               const uint8_t* srcVU, uint32_t srcVUPitch, uint32_t srcWidth,
                               uint32_t srcHeight, uint8_t* dstY, uint32_t dstYPitch, uint8_t* dstVU,
                               uint32_t dstVUPitch, uint32_t dstWidth, uint32_t dstHeight) {
    // Tested before vuPairs makes a U and a V pointer out of each of these, since resizeYuv sees
    // only the results. The luma pointers are left to resizeYuv.
    if (anyNull(srcVU, dstVU)) return -1;
    const Plane<const uint8_t> from = plane(srcY, srcWidth, srcHeight, srcYPitch);
    const Plane<uint8_t> to = plane(dstY, dstWidth, dstHeight, dstYPitch);
    return resizeYuv(scratch, scratchBytes, from, vuPairs(srcVU, srcVUPitch, from.width, from.height, 1), to,
                     vuPairs(dstVU, dstVUPitch, to.width, to.height, 1));
}

// U and V have pitches of their own, on both sides. The results are those of the NV21 variant: 0,
// -1 for null pointers, -2 for sizes or scratch that don't suffice.
int32_t qcvResizeI420Bicubicu8(void* scratch, int32_t scratchBytes, const uint8_t* srcY, uint32_t srcYPitch,
                               const uint8_t* srcU, uint32_t srcUPitch, const uint8_t* srcV,
                               uint32_t srcVPitch, uint32_t srcWidth, uint32_t srcHeight, uint8_t* dstY,
                               uint32_t dstYPitch, uint8_t* dstU, uint32_t dstUPitch, uint8_t* dstV,
                               uint32_t dstVPitch, uint32_t dstWidth, uint32_t dstHeight) {
    const Plane<const uint8_t> from = plane(srcY, srcWidth, srcHeight, srcYPitch);
    const Plane<uint8_t> to = plane(dstY, dstWidth, dstHeight, dstYPitch);
    return resizeYuv(scratch, scratchBytes, from,
                     uvPlanes(srcU, srcUPitch, srcV, srcVPitch, from.width, from.height, 1), to,
                     uvPlanes(dstU, dstUPitch, dstV, dstVPitch, to.width, to.height, 1));
}
