// Another frame where the reference has its pixels: a stretch of a row for the buffer that merge kernels
// read.
//
// The buffer has 16 elements for each group of four columns: eight of the first frame, then eight of the
// second. Eight are luma and chroma in turns, the chroma of the first pair before that of the second.
#pragma once

#include "base/numeric.h"
#include "base/vec.h"
#include "hdr/merge/rows.h"

namespace tov {

inline constexpr int kGroupSize = 16, kFrameInGroup = 8;

/// A pixel less its place in the frame, in 1/65536. The steps are added after each group.
struct Displacement {
    int32_t x = 0, y = 0, stepX = 0, stepY = 0;
    static constexpr int kPixelShift = 16, kSixteenthShift = 12;

    bool isWhole() const { return ((x | y) & 0xffff) == 0 && stepX == 0 && stepY == 0; }
};

namespace detail {

/// Four pixels and the four below them.
inline u16x8 twoRows(const uint8_t* upper, int64_t pitch) {
    const Vec<uint32_t, 2> both = {load<uint32_t>(upper), load<uint32_t>(upper + pitch)};
    return convert<u16x8>(reinterpret_cast<Vec<uint8_t, 8>>(both));
}

/// Four pixels 1/16 fx and fy of the way to their neighbours, with a 0 after each.
inline void storeBetween(const uint8_t* pixels, int64_t pitch, int fx, int fy, uint16_t* out) {
    constexpr u16x8 kUpper = {16, 16, 16, 16}, kDown = {65535, 65535, 65535, 65535, 1, 1, 1, 1};
    const u16x8 vertical = kUpper + kDown * static_cast<uint16_t>(fy);
    const u16x8 sum = twoRows(pixels, pitch) * (vertical * static_cast<uint16_t>(16 - fx)) +
                      twoRows(pixels + 1, pitch) * (vertical * static_cast<uint16_t>(fx));
    const u16x8 both = (sum + __builtin_shufflevector(sum, sum, 4, 5, 6, 7, 0, 1, 2, 3)) >> 8;
    store(out, u16x8(__builtin_shufflevector(both, u16x8{}, 0, 8, 1, 9, 2, 10, 3, 11)));
}

}  // namespace detail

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
    void subPixels(Displacement d, int x0, int y, int x1, uint16_t* out) const;
    /// What a row has beside its whole groups. Every sample is looked for by itself, as groups of four end
    /// there.
    void lastPixels(Displacement d, int x, int y, uint16_t* out) const;

  private:
    static constexpr bool kPacked = L::kPlanes == 1, kInterleaved = L::kPlanes == 2;

    /// Of the two pairs from a column on.
    void chroma(const SampleRow<const uint8_t>& row, int column, uint16_t* out) const {
        const int pair = std::clamp((column + kInterleaved) >> 1, 0, std::max((limits.x >> 1) - 2, 0));
        for (int i = 0; i < 2; ++i)
            for (int k = 0; k < 2; ++k)
                out[4 * i + 2 * k + 1] = row.chroma[static_cast<size_t>(k)][(pair + i) * L::kPair];
    }
};

/// Beyond the frame's edges the reference's own pixels are shown, as bright as the frame is nearby.
template <class L>
void Sampler<L>::wholePixels(int dx, int dy, int x0, int y, int x1, const FramePlanes& reference,
                             uint16_t* out) const {
    const int lastX = limits.x - kMergeGroup, lastY = limits.y - 1;
    const int ys = y - dy, row = std::clamp(ys, 0, lastY);
    const SampleRow<const uint8_t> in = frame.row<L>(row, limits.y);
    const uint8_t* const target = reference.row<L>(y).luma;
    const uint8_t* const beside = reference.row<L>(std::clamp(row + dy, 0, lastY)).luma;
    for (int x = x0; x < x1; x += kMergeGroup, out += kGroupSize) {
        const int xs = x - dx, column = std::clamp(xs, 0, lastX);
        chroma(in, column, out);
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
void Sampler<L>::subPixels(Displacement d, int x0, int y, int x1, uint16_t* out) const {
    const int lastX = limits.x - kMergeGroup - 1, lastY = limits.y - 2;
    for (int x = x0; x < x1; x += kMergeGroup, out += kGroupSize) {
        const int px = 16 * x - (d.x >> Displacement::kSixteenthShift),
                  py = 16 * y - (d.y >> Displacement::kSixteenthShift);
        const int column = std::clamp(px >> 4, 0, lastX), row = std::clamp(py >> 4, 0, lastY);
        const int fx = px & 15, fy = py & 15;
        const SampleRow<const uint8_t> upper = frame.row<L>(row, limits.y);
        const uint8_t *const top = upper.luma + column * L::kLuma, *const bottom = top + frame.lumaPitch;
        if constexpr (L::kLuma == 1) {
            detail::storeBetween(top, frame.lumaPitch, fx, fy, out);
        } else {
            for (int k = 0; k < kMergeGroup; ++k) {
                const int i = k * L::kLuma, next = i + L::kLuma;
                const int above = (16 - fx) * top[i] + fx * top[next],
                          below = (16 - fx) * bottom[i] + fx * bottom[next];
                out[2 * k] = static_cast<uint16_t>(((16 - fy) * above + fy * below) >> 8);
            }
        }
        chroma(upper, column, out);
        d.x += d.stepX;
        d.y += d.stepY;
    }
}

template <class L>
void Sampler<L>::lastPixels(Displacement d, int x, int y, uint16_t* out) const {
    const int px = 16 * x - (d.x >> Displacement::kSixteenthShift),
              py = 16 * y - (d.y >> Displacement::kSixteenthShift), fx = px & 15, fy = py & 15;
    const auto rowAt = [&](int r) { return std::clamp(r, 0, limits.y - 1); };
    const uint8_t *const top = frame.row<L>(rowAt(py >> 4)).luma, *const bottom =
                                                                      frame.row<L>(rowAt((py >> 4) + 1)).luma;
    const SampleRow<const uint8_t> colours = frame.row<L>(rowAt(py >> 4), limits.y);
    for (int k = 0; k < kMergeGroup; ++k) {
        const auto at = [&](const uint8_t* row, int i) {
            return row[std::clamp((px >> 4) + k + i, 0, limits.x - 1) * L::kLuma];
        };
        const int above = (16 - fx) * at(top, 0) + fx * at(top, 1),
                  below = (16 - fx) * at(bottom, 0) + fx * at(bottom, 1);
        out[2 * k] = static_cast<uint16_t>(((16 - fy) * above + fy * below) >> 8);
        const int pair =
            std::clamp(((px >> 4) + (k & 2) + kInterleaved) >> 1, 0, std::max((limits.x >> 1) - 1, 0));
        out[2 * k + 1] = static_cast<uint16_t>(colours.chroma[static_cast<size_t>(k & 1)][pair * L::kPair]);
    }
}

}  // namespace tov
