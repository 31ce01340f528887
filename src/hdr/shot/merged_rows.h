// Where the merge leaves its result: rows of 14-bit samples, chroma around 8192, in the order of the frames'
// own layout. With two result images even and odd rows lie apart, and rows start at the left edge of
// `mergeRect`.
#pragma once

#include "hdr/shot/context.h"
#include "imgproc/image/layout.h"

namespace tov {

struct MergedRow {
    uint16_t* luma = nullptr;  ///< packed layouts: everything
    std::array<uint16_t*, 2> chroma{};
};

/// Of pixel row `y`. Chroma is that of the pixel rows that share it.
inline MergedRow mergedRow(const ShotMerged& merged, const HdrRect& mergeRect, const Layout& layout, int y) {
    const bool split = merged.mergedOddRows != nullptr, packed = layout.planes == 1;
    const int64_t lumaPitch = int64_t{merged.mergedLumaPitch} * (packed ? 2 : 1);
    const int left = split ? mergeRect.left : 0;
    const auto at = [=](uint16_t* even, uint16_t* odd, int row, int64_t pitch, int offset) -> uint16_t* {
        if (!even) return nullptr;
        return split ? (row % 2 ? odd : even) + row / 2 * pitch + offset : even + row * pitch;
    };
    MergedRow r;
    r.luma = at(merged.mergedEvenRows, merged.mergedOddRows, y, lumaPitch, left * (packed ? 2 : 1));
    if (packed) return r;
    const bool pairs = layout.planes == 2;
    const int64_t pitch = int64_t{merged.mergedLumaPitch} / 2 * layout.u.step;
    for (size_t i = 0; i < static_cast<size_t>(layout.planes) - 1; ++i)
        r.chroma[i] = at(merged.mergedEvenChroma[i], merged.mergedOddChroma[i], layout.u.row(y), pitch,
                         pairs ? left : left / 2);
    return r;
}

}  // namespace tov
