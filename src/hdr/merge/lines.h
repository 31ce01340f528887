// Merges one row: finds out which frames have a part where, moves them onto the reference and hands stretches
// to the kernels.
#pragma once

#include "hdr/merge/grid_line.h"
#include "hdr/merge/sample.h"
#include "hdr/shot/context.h"

namespace tov {

/// How far the other frames have moved: nodes for cells of 256 x 256 pixels, as the pre-blend leaves them.
/// Absent grids: the frame hasn't moved.
struct MotionGrids {
    const int32_t* const* x;
    const int32_t* const* y;  ///< of the first and the second frame, in 1/256 pixel
    const int32_t* const* growthX;
    const int32_t* const* growthY;  ///< for each column to the right
    int cols, lastRow;
    int row, phase;  ///< of the merged row

    static constexpr int kHalf = 128, kCell = 256;
    /// The first column of the next cell.
    static int cellEnd(int column) { return ((column + kHalf) & -kCell) + kHalf; }

    Displacement at(size_t frame, int column) const {
        if (!x[frame] || !y[frame]) return {};
        Displacement d;
        axis(x[frame], growthX[frame], column, d.x, d.stepX);
        axis(y[frame], growthY[frame], column, d.y, d.stepY);
        return d;
    }

  private:
    void axis(const int32_t* grid, const int32_t* growth, int column, int32_t& value, int32_t& step) const {
        const int col = std::min((column + kHalf) >> 8, cols - 1), across = (column + kHalf) & (kCell - 1);
        const int64_t above = int64_t{std::min(row, lastRow)} * cols + col,
                      below = int64_t{std::min(row + 1, lastRow)} * cols + col;
        const int32_t slope = growth ? growth[above] : 0, slopeBelow = growth ? growth[below] : 0;
        const int32_t top = grid[above] + slope * across, bottom = grid[below] + slopeBelow * across;
        value = kCell * top + phase * (bottom - top);
        step = kMergeGroup * (kCell * slope + phase * (slopeBelow - slope));
    }
};

/// Of a frame's weight: where it turns from zero into something and back.
struct RunList {
    const uint32_t* at;
    int32_t count;
};

/// Where every frame's pixels come from.
template <class L>
struct RowSource {
    int y, x0, x1;
    SampleLimits limits;
    MotionGrids motion;
    std::array<FramePlanes, 3> frames;  ///< by role
    uint16_t* groups;                   ///< of column 0
    bool referenceStays = true;  ///< false: it is written to meanwhile, so only its own columns may be read

    /// One of the other frames, the first or the second, for columns of one cell.
    void fetch(size_t frame, int x, int end) const {
        const Sampler<L> sampler{frames[frame + 1], limits};
        const auto group = [&](int column) {
            return groups + int64_t{column} * (kGroupSize / kMergeGroup) + frame * kFrameInGroup;
        };
        if (const int rest = (end - x) % kMergeGroup) {
            end -= rest;
            sampler.lastPixels(motion.at(frame, end), end, y, group(end));
            if (x == end) return;
        }
        const Displacement d = motion.at(frame, x);
        uint16_t* const out = group(x);
        if (d.isWhole() && (referenceStays || (d.x | d.y) == 0)) {
            sampler.wholePixels(d.x >> Displacement::kPixelShift, d.y >> Displacement::kPixelShift, x, y, end,
                                frames[kReference], out);
        } else {
            sampler.subPixels(d, x, y, end, out);
        }
    }
};

/// What the kernels of single frames are told about the group before: weights that frames without a part
/// lose. Before a row's first group there is none to fade in from.
class CarriedWeights {
  public:
    /// Begins a stretch.
    void enter(int takes) {
        for (int f = 0; f < 2; ++f)
            if (!(takes_ >> f & 1)) weights_[static_cast<size_t>(f)] = before_;
        before_ = 0;
        takes_ = takes;
        int i = 0;
        for (int f = 0; f < 2; ++f)
            if (takes >> f & 1) state_[i++] = weights_[static_cast<size_t>(f)];
    }
    void leave() {
        int i = 0;
        for (int f = 0; f < 2; ++f)
            if (takes_ >> f & 1) weights_[static_cast<size_t>(f)] = state_[i++];
    }
    uint32_t* state() { return state_; }

  private:
    int takes_ = 0;
    uint32_t before_ = kNoGroupBefore;
    std::array<uint32_t, 2> weights_{};
    uint32_t state_[3] = {};
};

/// Calls merge(takes, x, end, state) for the row's stretches from left to right, with the other frames that
/// have a part already in the group buffer. A frame whose list is empty has none.
template <class L, class Merge>
void mergeRow(const RowSource<L>& source, const std::array<RunList, 2>& runs, Merge&& merge) {
    std::array<int, 2> next = {1, 1};
    CarriedWeights weights;
    int x = source.x0, takes = 0;
    while (x < source.x1) {
        std::array<int, 2> at{};
        for (size_t f = 0; f < 2; ++f) {
            // The last entry is the row's end, and changes nothing.
            while (next[f] < runs[f].count - 1 && static_cast<int>(runs[f].at[next[f]]) <= x) {
                takes ^= 1 << f;
                ++next[f];
            }
            at[f] = next[f] < runs[f].count - 1 ? static_cast<int>(runs[f].at[next[f]]) : source.x1;
        }
        const int stretchEnd = std::min({at[0], at[1], source.x1});
        weights.enter(takes);
        while (x < stretchEnd) {
            const int end = std::min(MotionGrids::cellEnd(x), stretchEnd);
            for (size_t f = 0; f < 2; ++f)
                if (takes >> f & 1) source.fetch(f, x, end);
            merge(takes, x, end, weights.state());
            x = end;
        }
        weights.leave();
    }
}

}  // namespace tov
