/*
 * Scales 8-bit planes with a cubic kernel, one band of destination rows at a time on a task pool.
 * Equal sizes are copied and exact doubling has its own path, which widens source rows into a
 * RowCache and then fills the rows between them. The other sizes go through resizeBicubicPart,
 * which works out the column positions once and lets the bands share them. Sizes are checked and
 * memory is allocated before the bands start, and each band works in its own slice of the row
 * buffer.
 */
#include "imgproc/resize/bicubic_2x.h"

#include <algorithm>
#include <cstring>

#include "base/buf.h"
#include "base/numeric.h"
#include "imgproc/parallel/bands.h"
#include "imgproc/resize/bicubic.h"
#include "imgproc/resize/row_cache.h"

namespace tov {
namespace {

/// The cubic kernel halfway between b and c.
uint8_t between(int a, int b, int c, int d) { return clampU8((9 * (b + c) - a - d + 8) >> 4); }

/// Doubles a row of `count` samples; both ends repeat their outermost sample.
void upsampleRow2x(const uint8_t* __restrict src, int count, uint8_t* __restrict out) {
    // Indices beyond either end fall back on the outermost sample: with a count of 5, -1 reads
    // sample 0 and 6 reads sample 4.
    const auto at = [&](int k) { return src[std::clamp(k, 0, count - 1)]; };
    const auto edge = [&](int k) {
        out[2 * k] = src[k];
        out[2 * k + 1] = between(at(k - 1), at(k), at(k + 1), at(k + 2));
    };
    edge(0);
    // The taps k - 1 to k + 2 stay inside the row here, so no clamping is needed. With a count of
    // 5 the loop does 1 and 2, and edge() does 0, 3 and 4.
    for (int k = 1; k < count - 2; ++k) {
        out[2 * k] = src[k];
        out[2 * k + 1] = between(src[k - 1], src[k], src[k + 1], src[k + 2]);
    }
    edge(count - 2);
    edge(count - 1);
}

/// Destination rows [first, end) of an image that doubles; `first` is even. `rows` holds four of them.
void resizeBicubic2xBand(Plane<const uint8_t> src, Plane<uint8_t> dst, uint8_t* rows, int first, int end) {
    // Widened rows are already rounded and clamped to bytes, so the vertical step below starts
    // from rounded values.
    const auto upsample = [&](const uint8_t* row, uint8_t* out) { upsampleRow2x(row, src.width, out); };
    RowCache cache(src, dst.width, rows, upsample);
    // Each pass writes rows y and y + 1, so an odd `end` would write one row past the band.
    for (int y = first; y < end; y += 2) {
        const int k = y / 2;
        const uint8_t *const a = cache[k - 1], *const b = cache[k], *const c = cache[k + 1],
                             *const d = cache[k + 2];
        // For y = 6, k is 3: row 6 is the widened source row 3, and row 7 lies between rows 3 and
        // 4, computed from rows 2 to 5.
        std::memcpy(dst.row(y), b, static_cast<size_t>(dst.width));
        uint8_t* __restrict const out = dst.row(y + 1);
        for (int x = 0; x < dst.width; ++x) out[x] = between(a[x], b[x], c[x], d[x]);
    }
}

bool tooSmall(Plane<const uint8_t> src, Plane<uint8_t> dst) {
    return std::min({src.width, src.height, dst.width, dst.height}) < kLeastCubicSide;
}

bool copiedWhenEqual(Plane<const uint8_t> src, Plane<uint8_t> dst) {
    if (src.width != dst.width || src.height != dst.height) return false;
    copyPlane(src, dst);
    return true;
}

constexpr BandRule kBands = evenBands(8);

}  // namespace

Status resizeBicubic(QcvParallelPool* pool, Plane<const uint8_t> src, Plane<uint8_t> dst,
                     PlatMemHandle memory) {
    // Comes before the check for small sides, so that equal sizes succeed even below
    // kLeastCubicSide.
    if (copiedWhenEqual(src, dst)) return Status::ok;
    if (dst.width != 2 * src.width || dst.height != 2 * src.height) {
        return resizeBicubicGeneric(pool, src, dst, memory);
    }
    if (tooSmall(src, dst)) return Status::invalid;
    const int64_t perBand = 4 * int64_t{dst.width};
    const Buf<uint8_t> rows = Buf<uint8_t>::alloc(kBands.count * perBand, memory);
    if (!rows) return Status::noMemory;
    forBands(pool, dst.height, kBands, [&](int first, int end, int band) {
        resizeBicubic2xBand(src, dst, rows.data() + band * perBand, first, end);
    });
    return Status::ok;
}

Status resizeBicubicGeneric(QcvParallelPool* pool, Plane<const uint8_t> src, Plane<uint8_t> dst,
                            PlatMemHandle memory) {
    return resizeBicubicPart(pool, src, {0, 0, src.width, src.height}, dst, memory);
}

Status resizeBicubicPart(QcvParallelPool* pool, Plane<const uint8_t> src, const __tag_rect& part,
                         Plane<uint8_t> dst, PlatMemHandle memory) {
    if (part.left < 0 || part.top < 0 || part.right > src.width || part.bottom > src.height ||
        part.left >= part.right || part.top >= part.bottom)
        return Status::invalid;
    // Serves for the sizes and the plain copy. The core gets the whole `src`, because its taps may
    // reach beyond the part.
    const Plane<const uint8_t> inside =
        src.window(part.left, part.top, part.right - part.left, part.bottom - part.top);
    if (copiedWhenEqual(inside, dst)) return Status::ok;
    // The part itself must be large enough: four columns out of a wide image are invalid, too.
    if (tooSmall(inside, dst)) return Status::invalid;
    const int64_t perBand = 4 * int64_t{dst.width};
    const Buf<CubicPosition> positions = Buf<CubicPosition>::alloc(dst.width, memory);
    const Buf<int32_t> rows = Buf<int32_t>::alloc(kBands.count * perBand, memory);
    if (!positions || !rows) return Status::noMemory;
    const CubicColumns columns =
        cubicColumns(src.width, {part.left, inside.width}, dst.width, positions.data());
    forBands(pool, dst.height, kBands, [&](int first, int end, int band) {
        qcvResizeBicubicCore(src, {part.top, inside.height}, dst, columns, rows.data() + band * perBand,
                             first, end);
    });
    return Status::ok;
}

}  // namespace tov
