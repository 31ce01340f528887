/*
 * Turns the fusion grids, with cells of 8 x 8 samples, into lines of corrections for one row of
 * the picture. `build` interpolates a frame's luma and, if wanted, its chroma, and `corrections`
 * hands out pointers to those lines in the order in which the frames store chroma. For the first
 * frame `followGuide` comes after `build`: it rewrites that luma line together with the samples it
 * belongs to.
 */
#include "hdr/merge/corrected_rows.h"

#include "hdr/shot/chroma_order.h"

namespace tov {
namespace {

/// Lines after the nine corrections: of the guide, the second one in 32 bits.
constexpr size_t kSlopeLine = 9, kOffsetLine = 10;

// A format without a known layout counts as U first.
bool isUFirst(uint32_t format) {
    const Layout* const layout = layoutOf(format);
    return !layout || storesUFirst(*layout);
}

bool isPlain(const std::array<uint16_t, 256>& levels) {
    int changed = 0;
    for (int i = 0; i < 256; ++i) changed |= levels[static_cast<size_t>(i)] ^ i;
    return changed == 0;
}

}  // namespace

LevelFusion::LevelFusion(const ShotFusion& shotFusion, const ShotFrames& frames, bool contrast)
    : fusion(shotFusion),
      height(frames.frameHeight),
      firstIsU(isUFirst(frames.frameFormat)),
      addsContrast(contrast),
      keepsReference(isPlain(shotFusion.refGammaTable)) {}

// The cap leaves a node row below for `fill`, which reads two. Row 10 lies 6/8 of the way from
// node row 1 to 2.
FusionLines::FusionLines(const LevelFusion& levels, int16_t* lines, int y, bool chroma)
    : fusion_(levels.fusion),
      lines_(lines),
      chroma_(chroma),
      firstIsU_(levels.firstIsU),
      row_(std::min((y + 4) >> 3, fusion_.gridHeight)),
      phase_((y + 4) & 7) {}

template <bool isFine, class T, class Line>
void FusionLines::fill(const Buf<T>& grid, int x, int end, Line* to) const {
    const int stride = fusion_.gridWidth + 2;
    const T* const upper = grid.data() + int64_t{row_} * stride;
    const NodeRows<FusionNodes<T>> rows = {{upper, stride - 1}, {upper + stride, stride - 1}, phase_};
    NoRuns none;
    if constexpr (isFine) {
        fineGridLine(to, x, end, rows, none);
    } else {
        gridLine(to, x, end, rows, 3, 4, none);
    }
}

void FusionLines::build(size_t frame, int x, int end) const {
    fill<true>(fusion_.fusionGrids[frame], x, end, line(frame));
    if (!chroma_) return;
    fill<true>(fusion_.fusionGrids[3 + frame], x, end, line(3 + frame));
    fill<true>(fusion_.fusionGrids[6 + frame], x, end, line(6 + frame));
}

// `groups` counts from column 0. Call it once for a column, as a second call would send the sample
// through the table again.
void FusionLines::followGuide(int x, int end, uint16_t* groups) const {
    int16_t *const delta = line(1), *const slope = line(kSlopeLine);
    auto* const offset = reinterpret_cast<int32_t*>(line(kOffsetLine));
    const bool guided = fusion_.guideSlope && fusion_.guideOffset;
    if (guided) {
        fill<false>(fusion_.guideSlope, x, end, slope);
        fill<false>(fusion_.guideOffset, x, end, offset);
    }
    const std::array<uint16_t, 256> levels =
        fusion_.darkGammaTable;  // nothing that is written can be this copy
    // From 225 on, d moves towards level + 256 - seen, which lifts `seen` beyond 255. At 240 both
    // sides count 16 of 32, so d = 0 and seen = 240 give 128.
    for (int i = x; i < end; ++i) {
        uint16_t& sample = groups[int64_t{i >> 2} * kGroupSize + 2 * (i & 3)];
        const int level = sample, seen = levels[sample];
        int d = guided ? (offset[i] + level * slope[i] + 512) >> 10 : delta[i];
        // White is what it is.
        if (level >= 225) d = (d * (256 - level) + (level + 256 - seen) * (level - 224) + 16) >> 5;
        delta[i] = static_cast<int16_t>(d);
        sample = static_cast<uint16_t>(seen);
    }
}

LevelCorrections FusionLines::corrections() const {
    const size_t first = firstIsU_ ? 3 : 6, second = 9 - first;
    return {{line(0), line(1), line(2)},
            {{{line(first), line(first + 1), line(first + 2)},
              {line(second), line(second + 1), line(second + 2)}}}};
}

}  // namespace tov
