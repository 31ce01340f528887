#include "hdr/merge/row_lines.h"

namespace tov {
namespace {

constexpr int kBlockShift = 5, kFusionShift = 3;

/// Gains of a map's cells.
struct GainNodes {
    const int16_t* row;
    const uint16_t* table;
    int last;
    int operator()(int j) const { return table[static_cast<uint16_t>(row[std::clamp(j - 1, 0, last)])]; }
};

}  // namespace

RowLines::RowLines(KmeExpContext& context, int band, const HdrRect& rect)
    : c_(context),
      b_(context.merged.bands[static_cast<size_t>(band)]),
      x0_(rect.left),
      x1_(rect.left + rect.width),
      corrections_(reinterpret_cast<int16_t*>(b_.gainLines.data())) {}

bool RowLines::isReady(bool blended) const {
    const bool grids = c_.corrections.lumaDeltaGrid && c_.corrections.brightLumaGrid &&
                       c_.corrections.brightUGrid && c_.corrections.brightVGrid &&
                       c_.corrections.brightWeightGrid && c_.cells.weightGrids[0] &&
                       c_.cells.weightGrids[1] && c_.cells.weightGrids[2];
    const bool lines = b_.runs[0] && b_.runs[1] && b_.w0 && b_.w1 && b_.w2 && b_.b && b_.group &&
                       b_.gainLines && b_.gainLines.size() >= 4 * correctionPitch(c_) && b_.w0.size() >= x1_;
    if (!blended) return grids && lines && c_.matching.mergeTable;
    return lines && c_.matching.mergeTableTone && b_.blendLines && c_.fusion.fusionGrids[8] &&
           c_.ghosts.deghostWeights[0] && c_.ghosts.deghostWeights[1] && c_.ghosts.deghostWeights[2];
}

void RowLines::blockLine(const Buf<int16_t>& grid, int y, int16_t* line) const {
    const int16_t* const upper = grid.data() + int64_t{(y + 16) >> 5} * c_.blocks.frameGridCols;
    NoRuns none;
    gridLine(line, x0_, x1_,
             NodeRows<BorderedNodes<int16_t>>{{upper}, {upper + c_.blocks.frameGridCols}, (y + 16) & 31},
             kBlockShift, 16, none);
}

void RowLines::blockWeights(int y) {
    blockLine(c_.cells.weightGrids[kReference], y, b_.w0.data());
    const int16_t* const upper[] = {
        c_.cells.weightGrids[kDarkest].data() + int64_t{(y + 16) >> 5} * c_.blocks.frameGridCols,
        c_.cells.weightGrids[kBrightest].data() + int64_t{(y + 16) >> 5} * c_.blocks.frameGridCols};
    int16_t* const lines[] = {b_.w1.data(), b_.w2.data()};
    for (size_t f = 0; f < 2; ++f) {
        Runs runs{b_.runs[f].data()};
        runs.open(x0_);
        gridLine(
            lines[f], x0_, x1_,
            NodeRows<BorderedNodes<int16_t>>{{upper[f]}, {upper[f] + c_.blocks.frameGridCols}, (y + 16) & 31},
            kBlockShift, 16, runs);
        runs.close(x1_);
        b_.runCounts[f] = runs.count;
    }
}

void RowLines::fineWeights(int y) {
    const int below = (y + 4) >> 3;
    int16_t* const lines[] = {b_.w0.data(), b_.w1.data(), b_.w2.data()};
    for (HdrRole role : {kReference, kDarkest, kBrightest}) {
        const Plane<int16_t> map = c_.atReducedSize(c_.ghosts.deghostWeights[role]);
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

void RowLines::corrections(int y) {
    blockLine(c_.corrections.lumaDeltaGrid, y, correction(0));
    if (!c_.matchSwitch) {
        std::fill(b_.b.begin(), b_.b.end(), int16_t{0});
        return;
    }
    blockLine(c_.corrections.brightWeightGrid, y, b_.b.data());
    brightLuma(y);
    blockLine(c_.corrections.brightUGrid, y, correction(2));
    blockLine(c_.corrections.brightVGrid, y, correction(3));
}

void RowLines::brightLuma(int y) {
    if (c_.matchSwitch) blockLine(c_.corrections.brightLumaGrid, y, correction(1));
}

void RowLines::gains(int y) {
    const int below = (y + 4) >> 3, width = c_.gain.toneGainMapWidth, height = c_.gain.toneGainMapHeight;
    if (!c_.gain.toneGainMap || width < 1 || height < 1) return noGains();
    const auto row = [&](int r) {
        return GainNodes{c_.gain.toneGainMap.data() + int64_t{std::clamp(r, 0, height - 1)} * width,
                         c_.tone.toneGainTable.data(), width - 1};
    };
    NoRuns none;
    gridLine(b_.toneLine.data(), x0_, x1_, NodeRows<GainNodes>{row(below - 1), row(below), (y + 4) & 7},
             kFusionShift, 4, none);
}
void RowLines::noGains() { std::fill(b_.toneLine.begin(), b_.toneLine.end(), uint16_t{1024}); }

}  // namespace tov
