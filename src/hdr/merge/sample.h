// Another frame where the reference has its pixels: a stretch of a row for the buffer that merge kernels
// read.
//
// The buffer has 16 elements for each group of four columns: eight of the first frame, then eight of the
// second. Eight are luma and chroma in turns, the chroma of the first pair before that of the second.
#pragma once

#include "base/numeric.h"
#include "hdr/merge/rows.h"

namespace tov {

inline constexpr int kGroupSize = 16, kFrameInGroup = 8;

/// A pixel less its place in the frame, in 1/65536. The steps are added after each group.
struct Displacement {
    int32_t x = 0, y = 0, stepX = 0, stepY = 0;

    bool isWhole() const { return ((x | y) & 0xffff) == 0 && stepX == 0 && stepY == 0; }
};

/// What may be read: columns and rows below these. At least 5 columns and 2 rows.
struct SampleLimits {
    int x, y;
};

template <class L>
struct Sampler {
    const FramePlanes& frame;
    SampleLimits limits;

    void wholePixels(int dx, int dy, int x0, int y, int x1, const FramePlanes& reference,
                     uint16_t* out) const;
    void subPixels(Displacement d, int subShift, int x0, int y, int x1, uint16_t* out) const;

  private:
    static constexpr bool kPacked = L::kPlanes == 1, kInterleaved = L::kPlanes == 2;

    /// Of the two pairs from a column on.
    void chroma(const SampleRow<const uint8_t>& row, int column, uint16_t* out) const {
        const int pair = std::clamp((column + kInterleaved) >> 1, 0, std::max((limits.x >> 1) - 2, 0));
        for (int i = 0; i < 2; ++i)
            for (int k = 0; k < 2; ++k)
                out[4 * i + 2 * k + 1] = row.chroma[static_cast<size_t>(k)][(pair + i) * L::kPair];
    }
    /// The last row of an odd height has no chroma of its own where two share it.
    int rowWithChroma(int y) const {
        return L::kChromaShift ? std::min(y, std::max((limits.y & ~1) - 1, 0)) : y;
    }
    SampleRow<const uint8_t> chromaRow(int y) const { return frame.row<L>(rowWithChroma(y)); }
};

/// Beyond the frame's edges the reference's own pixels are shown, as bright as the frame is nearby.
template <class L>
void Sampler<L>::wholePixels(int dx, int dy, int x0, int y, int x1, const FramePlanes& reference,
                             uint16_t* out) const {
    const int lastX = limits.x - kMergeGroup, lastY = limits.y - 1;
    const int ys = y - dy, row = std::clamp(ys, 0, lastY);
    const SampleRow<const uint8_t> in = frame.row<L>(row), colours = chromaRow(row);
    const uint8_t* const target = reference.row<L>(y).luma;
    const uint8_t* const beside = reference.row<L>(std::clamp(row + dy, 0, lastY)).luma;
    for (int x = x0; x < x1; x += kMergeGroup, out += kGroupSize) {
        const int xs = x - dx, column = std::clamp(xs, 0, lastX);
        chroma(colours, column, out);
        const uint8_t* luma = in.luma + column * L::kLuma;
        if (ys == row && xs == column) {
            for (int k = 0; k < kMergeGroup; ++k) out[2 * k] = luma[k * L::kLuma];
            continue;
        }
        if (kPacked) luma = in.luma + (column & ~1) * L::kLuma;
        const uint8_t* const near = beside + std::clamp(column + dx, 0, lastX) * L::kLuma;
        int brighter = 0;
        for (int k = 0; k < kMergeGroup; ++k) brighter += luma[k * L::kLuma] - near[k * L::kLuma];
        for (int k = 0; k < kMergeGroup; ++k)
            out[2 * k] = clampU8(target[(x + k) * L::kLuma] + (brighter >> 2));
    }
}

template <class L>
void Sampler<L>::subPixels(Displacement d, int subShift, int x0, int y, int x1, uint16_t* out) const {
    const int lastX = limits.x - kMergeGroup - 1, lastY = limits.y - 2;
    for (int x = x0; x < x1; x += kMergeGroup, out += kGroupSize) {
        const int px = 16 * x - (d.x >> subShift), py = 16 * y - (d.y >> subShift);
        const int column = std::clamp(px >> 4, 0, lastX), row = std::clamp(py >> 4, 0, lastY);
        const int fx = px & 15, fy = py & 15;
        const SampleRow<const uint8_t> upper = frame.row<L>(row);
        const uint8_t *const top = upper.luma + column * L::kLuma, *const bottom = top + frame.lumaPitch;
        for (int k = 0; k < kMergeGroup; ++k) {
            const int i = k * L::kLuma, next = i + L::kLuma;
            const int above = 16 * top[i] + (top[next] - top[i]) * fx;
            const int below = 16 * bottom[i] + (bottom[next] - bottom[i]) * fx;
            out[2 * k] = static_cast<uint16_t>((16 * above + (below - above) * fy) >> 8);
        }
        chroma(L::kChromaShift ? chromaRow(row) : upper, column, out);
        d.x += d.stepX;
        d.y += d.stepY;
    }
}

}  // namespace tov
