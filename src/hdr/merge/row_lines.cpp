/*
 * Interpolates coarse grids into the weights, corrections and gains that the merge of one row
 * reads. The results lie in one band's buffers, which RowLines borrows, and haveRoom has to
 * succeed before lines are built. A line stays as it is until rebuilt, so callers can refresh it
 * on some rows and merge others from it.
 */
#include "hdr/merge/row_lines.h"

namespace tov {
namespace {

constexpr int kBlockShift = 5;

}  // namespace

bool BlockGrids::areReady() const {
    return corrections.lumaDeltaGrid && corrections.brightLumaGrid && corrections.brightUGrid &&
           corrections.brightVGrid && corrections.brightWeightGrid && weights.weightGrids[0] &&
           weights.weightGrids[1] && weights.weightGrids[2];
}

// gainLines holds four signed lines, pitch_ apart: dark luma, bright luma, then both kinds of
// bright chroma.
RowLines::RowLines(HdrBandBuffers& band, const HdrRect& rect, int frameWidth)
    : b_(band),
      x0_(rect.left),
      x1_(rect.left + rect.width),
      pitch_(correctionPitch(frameWidth)),
      corrections_(reinterpret_cast<int16_t*>(b_.gainLines.data())) {}

bool RowLines::haveRoom() const {
    return b_.runs[0] && b_.runs[1] && b_.w0 && b_.w1 && b_.w2 && b_.b && b_.group && b_.gainLines &&
           b_.gainLines.size() >= 4 * pitch_ && b_.w0.size() >= x1_;
}

// Node row r lies at pixel row 32r - 16. For y = 40, 56 >> 5 picks rows 1 and 2, and 56 & 31 goes
// 24/32 of the way down.
void RowLines::blockLine(const Buf<int16_t>& grid, int cols, int y, int16_t* line) const {
    const int16_t* const upper = grid.data() + int64_t{(y + 16) >> 5} * cols;
    NoRuns none;
    gridLine(line, x0_, x1_, NodeRows<BorderedNodes<int16_t>>{{upper}, {upper + cols}, (y + 16) & 31},
             kBlockShift, 16, none);
}

void RowLines::blockWeights(const BlockGrids& grids, int y) {
    const auto& weights = grids.weights.weightGrids;
    blockLine(weights[kReference], grids.cols, y, b_.w0.data());
    int16_t* const lines[] = {b_.w1.data(), b_.w2.data()};
    for (size_t f = 0; f < 2; ++f) {
        const int16_t* const upper = weights[f + 1].data() + int64_t{(y + 16) >> 5} * grids.cols;
        // The count has to be stored with each new list, as runs() pairs the two.
        Runs runs{b_.runs[f].data()};
        runs.open(x0_);
        gridLine(lines[f], x0_, x1_,
                 NodeRows<BorderedNodes<int16_t>>{{upper}, {upper + grids.cols}, (y + 16) & 31}, kBlockShift,
                 16, runs);
        runs.close(x1_);
        b_.runCounts[f] = runs.count;
    }
}

// Nodes lie in the middle of 8 rows, without a border: y = 14 is 2/8 of the way from row 1 to 2,
// while y = 2 clamps both to row 0.
void RowLines::fineWeights(const ShotGhosts& ghosts, ReducedSize size, int y) {
    const int below = (y + 4) >> 3;
    int16_t* const lines[] = {b_.w0.data(), b_.w1.data(), b_.w2.data()};
    for (HdrRole role : {kReference, kDarkest, kBrightest}) {
        const Plane<int16_t> map = size.plane(ghosts.deghostWeights[role]);
        const auto row = [&](int r) {
            return InnerNodes<int16_t>{map.row(std::clamp(r, 0, map.height - 1)), map.width - 1};
        };
        const NodeRows<InnerNodes<int16_t>> rows = {row(below - 1), row(below), (y + 4) & 7};
        if (role == kReference) {
            NoRuns none;
            fineGridLine(lines[role], x0_, x1_, rows, none);
            continue;
        }
        const auto f = static_cast<size_t>(role - 1);
        Runs runs{b_.runs[f].data()};
        runs.open(x0_);
        fineGridLine(lines[role], x0_, x1_, rows, runs);
        runs.close(x1_);
        b_.runCounts[f] = runs.count;
    }
}

void RowLines::corrections(const BlockGrids& grids, int y) {
    const ShotCorrections& all = grids.corrections;
    blockLine(all.lumaDeltaGrid, grids.cols, y, correction(0));
    if (!grids.correctsBright) {
        std::fill(b_.b.begin(), b_.b.end(), int16_t{0});
        return;
    }
    blockLine(all.brightWeightGrid, grids.cols, y, b_.b.data());
    brightLuma(grids, y);
    blockLine(all.brightUGrid, grids.cols, y, correction(2));
    blockLine(all.brightVGrid, grids.cols, y, correction(3));
}

void RowLines::brightLuma(const BlockGrids& grids, int y) {
    blockLine(grids.corrections.brightLumaGrid, grids.cols, y, correction(1));
}

// Kernels take whole groups, so a right edge of 1922 needs gains up to 1924.
void RowLines::gains(const ToneGains& gains, int y) {
    toneGainLine(gains, y, roundUp(x1_, kMergeGroup), b_.toneLine.data());
}
void RowLines::noGains() { std::fill(b_.toneLine.begin(), b_.toneLine.end(), uint16_t{1024}); }

}  // namespace tov
