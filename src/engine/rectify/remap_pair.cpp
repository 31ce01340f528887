/*
 * Makes half-size chroma by thinning the map before the remap: each output pair takes over one
 * entry of its 2 x 2 block. The small map then goes through remapChromaFullSpansMT like any other.
 * Its entries stay luma positions, since that function halves them itself.
 */
#include "engine/rectify/remap_pair.h"

#include <algorithm>

#include "imgproc/parallel/bands.h"

namespace tov {
namespace {

/// What two rows of a map have in common with one row of chroma.
Range chromaColumns(const FrameMap& map, int y, int width) {
    const Range a = map.columns(2 * y), b = map.columns(2 * y + 1);
    if (a.empty() && b.empty()) return {};
    const int begin = a.empty() ? b.begin : b.empty() ? a.begin : std::min(a.begin, b.begin);
    // Rows valid in [3, 8) and [5, 11) give [1, 6): the outward rounding keeps chroma for blocks
    // that are only partly valid.
    return {begin / 2, std::min((std::max(a.end, b.end) + 1) / 2, width)};
}

}  // namespace

Status remapChroma420SpansMT(QcvParallelPool* pool, Plane<const ChromaPair> src, Plane<ChromaPair> dst,
                             const FrameMap& map) {
    const Buf<float> x = Buf<float>::zeroed(int64_t{dst.width} * dst.height);
    const Buf<float> y = Buf<float>::zeroed(x.size());
    const Buf<RowSpan> spans = Buf<RowSpan>::alloc(dst.height);
    if (!x || !y || !spans) return Status::noMemory;
    const Plane<float> mapX = x.plane(dst.width, dst.height), mapY = y.plane(dst.width, dst.height);
    forEachRow(pool, dst.height, [&](int r) {
        const Range columns = chromaColumns(map, r, dst.width), upper = map.columns(2 * r),
                    lower = map.columns(2 * r + 1);
        spans[r] = columns.empty()
                       ? RowSpan{}
                       : RowSpan{static_cast<int16_t>(columns.begin), static_cast<int16_t>(columns.end)};
        for (int c = columns.begin; c < columns.end; ++c) {
            const auto meets = [&](const Range& row) { return row.begin < 2 * c + 2 && row.end > 2 * c; };
            // With those rows, chroma column 1 takes the upper row, where the clamp moves 2 to 3;
            // column 4 covers 8 and 9, which only the lower row has.
            const bool useUpper = lower.empty() || meets(upper) || (!upper.empty() && !meets(lower));
            const Range& row = useUpper ? upper : lower;
            const int at = std::clamp(2 * c, row.begin, row.end - 1), line = 2 * r + (useUpper ? 0 : 1);
            mapX.at(c, r) = map.x.at(at, line);
            mapY.at(c, r) = map.y.at(at, line);
        }
    });
    // Null spans must stay null: given spans, the remap reads black beyond the frame instead of
    // mirroring it.
    remapChromaFullSpansMT(pool, src, dst, {mapX, mapY, map.spans ? spans.data() : nullptr});
    return Status::ok;
}

}  // namespace tov
