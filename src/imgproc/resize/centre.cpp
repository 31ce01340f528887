// The resizes that map pixel centres: planes, NV21 and I420.
#include <cstring>

#include "imgproc/resize/arguments.h"
#include "imgproc/resize/bilinear.h"
#include "imgproc/resize/chroma.h"
#include "tovalin/toolkit/resize.h"

namespace tov {
namespace {

/// The samplers resize luma and call afterRow for each row; the layouts below say what comes with it.
struct Bilinear {
    // Fills the rows [first, end) and reports each to afterRow with the source row at or above it
    // and the source columns, from which the chroma is picked.
    template <class AfterRow>
    static void run(Plane<const uint8_t> src, Plane<uint8_t> dst, void* block, int first, int end, bool fused,
                    AfterRow&& afterRow) {
        // Takes 8 bytes for each column: the source column, its weight and two resampled rows, 2
        // bytes each. The layouts' bytesPerColumn must not fall below that.
        const BilinearScratch scratch(block, dst.width, 1);
        // Needed for exact halving as well: halveRowPair doesn't read the columns, but afterRow
        // does.
        scratch.fillColumns(dst.width, CentreAxis(src.width, dst.width, fused));
        // At exactly half the size each destination centre falls in the middle of four source
        // pixels, so their plain average does. Pixels 10, 11, 20 and 22 sum to 63 and give 15,
        // rounded down.
        if (src.width == 2 * dst.width && src.height == 2 * dst.height) {
            for (int y = first; y < end; ++y) {
                halveRowPair(src.row(2 * y), src.row(2 * y + 1), dst.width, dst.row(y));
                afterRow(y, 2 * y, scratch.first);
            }
            return;
        }
        // The row axis gets false whatever `fused` says; that flag concerns the columns alone. The
        // lambda adds the columns, which resizeBilinearRows doesn't pass on.
        resizeBilinearRows<PlaneSamples>(src, dst, scratch, first, end,
                                         CentreAxis(src.height, dst.height, false),
                                         [&](int y, int sourceY) { afterRow(y, sourceY, scratch.first); });
    }
};

// Each entry of `columns` must lie inside the source row, as nothing is checked here.
void qcvResizeNearestRow(const uint8_t* __restrict src, const uint16_t* __restrict columns, int width,
                         uint8_t* __restrict out) {
    for (int x = 0; x < width; ++x) out[x] = src[columns[x]];
}

struct Nearest {
    // The weight belongs to the second neighbour, in 1/256, so a tie goes to that one: first 7
    // with weight 127 picks 7, with weight 128 it picks 8.
    static int pick(Tap tap) { return tap.weight < 128 ? tap.first : tap.first + 1; }

    template <class AfterRow>
    static void run(Plane<const uint8_t> src, Plane<uint8_t> dst, void* block, int first, int end, bool fused,
                    AfterRow&& afterRow) {
        const BilinearScratch scratch(block, dst.width, 1);
        scratch.fillColumns(dst.width, CentreAxis(src.width, dst.width, fused));
        // Nothing is resampled here, so the room for a resampled row can hold the picked columns.
        // They can't replace scratch.first, which the chroma still needs unrounded.
        uint16_t* const nearest = scratch.upper;
        for (int x = 0; x < dst.width; ++x) {
            nearest[x] = static_cast<uint16_t>(pick({scratch.first[x], scratch.weight[x]}));
        }
        const CentreAxis rows(src.height, dst.height, false);
        // Matches no source row, so the first row of a range is built from the source. Copying it
        // from the row above would read a row outside the range, which another call may not have
        // written yet.
        int previous = -1;
        for (int y = first; y < end; ++y) {
            const Tap tap = rows(y);
            const uint8_t* const from = src.row(pick(tap));
            uint8_t* const to = dst.row(y);
            // When enlarging, neighbouring rows often pick the same source row, and the finished
            // row above is copied. At twice the height, rows 2 and 3 lie at 0.75 and 1.25 and both
            // pick source row 1.
            if (pick(tap) == previous) {
                std::memcpy(to, dst.row(y - 1), static_cast<size_t>(dst.width));
            } else {
                qcvResizeNearestRow(from, nearest, dst.width, to);
            }
            previous = pick(tap);
            // Chroma follows the row at or above the position, not the picked one. In the example
            // above, row 2 takes its luma from source row 1 but reports row 0.
            afterRow(y, tap.first, scratch.first);
        }
    }
};

/// One plane, nothing else.
struct Gray {
    static constexpr int bytesPerColumn = 10;
    static constexpr bool fused = true;

    static bool complete(const __tag_PXFR_OFFSCREEN& image) { return image.planes[0]; }

    // Has the constructor and call of WithChroma's Copier, so the samplers can call afterRow
    // without asking whether there is chroma.
    struct Copier {
        Copier(const __tag_PXFR_OFFSCREEN&, const __tag_PXFR_OFFSCREEN&) {}
        void operator()(int, int, const uint16_t*) const {}
    };
};

// Layout is the class deriving from this one and supplies chroma(). It is still incomplete when
// this base is instantiated, which works because the bodies of Copier's members are instantiated
// only on use.
template <class Layout, uint32_t Format>
struct WithChroma {
    static constexpr int bytesPerColumn = 12;
    static constexpr bool fused = false;

    struct Copier {
        // The result of layoutOf is dereferenced untested, so Format must be one that it knows.
        Copier(const __tag_PXFR_OFFSCREEN& from, const __tag_PXFR_OFFSCREEN& to)
            : src(Layout::chroma(withPitches(from, *layoutOf(Format)))),
              dst(Layout::chroma(withPitches(to, *layoutOf(Format)))) {}
        // Called after each luma row, with both rows counted in luma rows. The chroma is copied
        // whichever sampler made the luma, so even the bilinear resizes don't interpolate it.
        void operator()(int y, int sourceY, const uint16_t* columns) const {
            copyChromaRow(src, sourceY, columns, dst, y);
        }
        ChromaView<const uint8_t> src;
        ChromaView<uint8_t> dst;
    };
};

// Needs two planes; the U and V views both come from planes[1] and share its pitch.
struct Nv21 : WithChroma<Nv21, TOV_NV21> {
    static bool complete(const __tag_PXFR_OFFSCREEN& image) { return image.planes[0] && image.planes[1]; }
    static ChromaView<uint8_t> chroma(const __tag_PXFR_OFFSCREEN& image) {
        return vuPairs(image.planes[1], image.pitches[1], image.width, image.height, 1);
    }
};

// Needs three planes, U in planes[1] and V in planes[2], each with its own pitch.
struct I420 : WithChroma<I420, TOV_I420> {
    static bool complete(const __tag_PXFR_OFFSCREEN& image) {
        return image.planes[0] && image.planes[1] && image.planes[2];
    }
    static ChromaView<uint8_t> chroma(const __tag_PXFR_OFFSCREEN& image) {
        return uvPlanes(image.planes[1], image.pitches[1], image.planes[2], image.pitches[2], image.width,
                        image.height, 1);
    }
};

// Returns 0 when done or when there is nothing to do, -1 for missing images, planes or scratch,
// and -2 for too small a scratch block, rows outside the destination or a source that doesn't fit.
template <class Sampler, class Layout>
int32_t resizeRows(void* scratch, int32_t scratchBytes, const __tag_PXFR_OFFSCREEN* src,
                   const __tag_PXFR_OFFSCREEN* dst, int first, int end) {
    // The null test has to come first, as complete() reads through the pointers.
    if (anyNull(scratch, src, dst) || !Layout::complete(*src) || !Layout::complete(*dst)) return -1;
    // Computed in 64 bits. A gray destination 640 columns wide needs 6400 bytes, one with chroma
    // 7680, however few rows are asked for.
    if (Layout::bytesPerColumn * int64_t{dst->width} > scratchBytes) return -2;
    // An empty range succeeds before its bounds and the source size are looked at: rows 5 to 5
    // give 0 even in an image of three rows.
    if (dst->width < 1 || first >= end) return 0;
    if (first < 0 || end > dst->height || !sourceFits(src->width, src->height)) return -2;
    // Positions derive from the sizes of the whole images, not of the range, so ranges done in
    // separate calls fit together. Calls that run at the same time need a scratch block each,
    // since every call fills its own columns.
    Sampler::run(lumaPlane(*src), lumaPlane(*dst), scratch, first, end, Layout::fused,
                 typename Layout::Copier(*src, *dst));
    return 0;
}

template <class Sampler, class Layout>
int32_t resizeAll(void* scratch, int32_t scratchBytes, const __tag_PXFR_OFFSCREEN* src,
                  const __tag_PXFR_OFFSCREEN* dst) {
    // A null `dst` gives an empty range here, and resizeRows still answers -1, because it tests
    // the pointers before the range.
    return resizeRows<Sampler, Layout>(scratch, scratchBytes, src, dst, 0, dst ? dst->height : 0);
}

// The image type holds writable pointers, hence the cast; pixels of a source are only read. Planes
// and pitches after the first are zero.
__tag_PXFR_OFFSCREEN grayImage(const uint8_t* pixels, int32_t width, int32_t height, int32_t pitch) {
    return {TOV_GRAY8, width, height, {const_cast<uint8_t*>(pixels)}, {pitch}};
}

}  // namespace
}  // namespace tov

using namespace tov;

int32_t qcvResizeSingleComponentNearest(void* scratch, int32_t scratchBytes, const uint8_t* src,
                                        int32_t srcWidth, int32_t srcHeight, int32_t srcPitch, uint8_t* dst,
                                        int32_t dstWidth, int32_t dstHeight, int32_t dstPitch) {
    const __tag_PXFR_OFFSCREEN from = grayImage(src, srcWidth, srcHeight, srcPitch);
    const __tag_PXFR_OFFSCREEN to = grayImage(dst, dstWidth, dstHeight, dstPitch);
    return resizeAll<Nearest, Gray>(scratch, scratchBytes, &from, &to);
}

int32_t qcvResizeSingleComponentBilinear(void* scratch, int32_t scratchBytes, const uint8_t* src,
                                         int32_t srcWidth, int32_t srcHeight, int32_t srcPitch, uint8_t* dst,
                                         int32_t dstWidth, int32_t dstHeight, int32_t dstPitch) {
    const __tag_PXFR_OFFSCREEN from = grayImage(src, srcWidth, srcHeight, srcPitch);
    const __tag_PXFR_OFFSCREEN to = grayImage(dst, dstWidth, dstHeight, dstPitch);
    return resizeAll<Bilinear, Gray>(scratch, scratchBytes, &from, &to);
}

// `src` and `dst` describe whole images, and the rows from startRow up to but not including endRow
// are counted from the top of `dst`.
int32_t qcvResizeSingleComponentNearestByRows(void* scratch, int32_t scratchBytes,
                                              const __tag_PXFR_OFFSCREEN* src, __tag_PXFR_OFFSCREEN* dst,
                                              int32_t startRow, int32_t endRow) {
    return resizeRows<Nearest, Gray>(scratch, scratchBytes, src, dst, startRow, endRow);
}

int32_t qcvResizeSingleComponentBilinearByRows(void* scratch, int32_t scratchBytes,
                                               const __tag_PXFR_OFFSCREEN* src, __tag_PXFR_OFFSCREEN* dst,
                                               int32_t startRow, int32_t endRow) {
    return resizeRows<Bilinear, Gray>(scratch, scratchBytes, src, dst, startRow, endRow);
}

int32_t qcvResizeNV21Nearest(void* scratch, int32_t scratchBytes, const __tag_PXFR_OFFSCREEN* src,
                             __tag_PXFR_OFFSCREEN* dst) {
    return resizeAll<Nearest, Nv21>(scratch, scratchBytes, src, dst);
}

int32_t qcvResizeNV21Bilinear(void* scratch, int32_t scratchBytes, const __tag_PXFR_OFFSCREEN* src,
                              __tag_PXFR_OFFSCREEN* dst) {
    return resizeAll<Bilinear, Nv21>(scratch, scratchBytes, src, dst);
}

int32_t qcvResizeNV21NearestByRows(void* scratch, int32_t scratchBytes, const __tag_PXFR_OFFSCREEN* src,
                                   __tag_PXFR_OFFSCREEN* dst, int32_t startRow, int32_t endRow) {
    return resizeRows<Nearest, Nv21>(scratch, scratchBytes, src, dst, startRow, endRow);
}

// Writes the chroma belonging to the range along with its luma, so no separate call for the chroma
// is needed.
int32_t qcvResizeNV21BilinearByRows(void* scratch, int32_t scratchBytes, const __tag_PXFR_OFFSCREEN* src,
                                    __tag_PXFR_OFFSCREEN* dst, int32_t startRow, int32_t endRow) {
    return resizeRows<Bilinear, Nv21>(scratch, scratchBytes, src, dst, startRow, endRow);
}

int32_t qcvResizeI420Bilinear(void* scratch, int32_t scratchBytes, const __tag_PXFR_OFFSCREEN* src,
                              __tag_PXFR_OFFSCREEN* dst) {
    return resizeAll<Bilinear, I420>(scratch, scratchBytes, src, dst);
}
