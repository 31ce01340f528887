/*
 * Replaces the fusion of several frames by a single one. It picks the frame from a histogram and
 * the scene mode, then overwrites the weights, masks, grids and shifts in the context so that the
 * later steps take everything from that frame and leave its levels and places alone. Last it
 * reduces the picked input afresh and copies the result into the fused image, in that order, since
 * the copy reads what the reduction writes.
 */
#include "hdr/shot/one_frame.h"

#include <algorithm>
#include <numeric>

#include "hdr/shot/reduce_input.h"
#include "tovalin/toolkit/hdr_images.h"

namespace tov {
namespace {

/// The brightest frame, unless it is mostly white.
HdrRole onlyFrame(const HdrHistogram& histogram, int mode) {
    const double all = std::accumulate(histogram.begin(), histogram.end(), 0.0);
    const double white = std::accumulate(histogram.begin() + 186, histogram.end(), 0.0);
    // Exactly half white is already too much, and an empty histogram (0 < 0) isn't usable either;
    // both give the reference.
    const bool usable = white < 0.5 * all;
    return usable && (mode == 0 || mode == 5 || mode == 9 || mode == 8) ? kBrightest : kReference;
}

template <class T>
void setAll(const Buf<T>& b, int value) {
    std::fill(b.begin(), b.end(), static_cast<T>(value));
}

/// All weight goes to it, for every step that follows.
void weighOnly(HdrRole only, ShotBlockWeights& cells, ShotGhosts& ghosts, ShotPremasks& masks) {
    for (size_t k = 0; k < 3; ++k) {
        setAll(cells.deghostGrids[k], k == only ? 255 : 0);
        setAll(ghosts.deghostWeights[k], k == only ? 255 : 0);
    }
    // Only the brightest or the reference can be picked, so the highlights mask has no owner and
    // stays empty.
    setAll(masks.premaskBright, 0);
    setAll(masks.premaskDark, only == kBrightest ? 255 : 0);
    setAll(masks.premaskMid, only == kReference ? 255 : 0);
}

/// Its levels and places stay as they are.
void changeNothing(ShotFusion& fusion, ShotCorrections& corrections, ShotShifts& shifts) {
    // 256 is the neutral value of these grids: `drawGrids` subtracts it to get the shift.
    for (size_t i = 0; i < fusion.fusionGrids.size(); ++i) setAll(fusion.fusionGrids[i], i < 3 ? 256 : 0);
    std::iota(fusion.refGammaTable.begin(), fusion.refGammaTable.end(), uint16_t{0});
    fusion.darkGammaTable = fusion.refGammaTable;
    setAll(corrections.lumaDeltaGrid, 0);
    for (size_t k = 0; k < 3; ++k) {
        setAll(shifts.localDxGrids[k], 0);
        setAll(shifts.localDyGrids[k], 0);
    }
}

}  // namespace

Status showOneFrame(KmeExpContext& c) {
    // Without these grids nothing is changed, and `fallbackCode` keeps its value.
    if (!c.cells.deghostGrids[0]) return Status::ok;
    const HdrRole only = onlyFrame(c.byRole().lumas(kBrightest), c.sceneSubMode);
    weighOnly(only, c.cells, c.ghosts, c.premasks);
    changeNothing(c.fusion, c.corrections, c.shifts);
    c.alignment.alignOffsets = {};

    const auto index = static_cast<size_t>(c.frameOf(only));
    // The alignment had moved its copy.
    TOV_TRY(reduceInput(c, index));
    TOV_TRY(static_cast<Status>(KME_CopyImage_AOD(c.work.fused.get(), c.work.reducedFrames[index].get())));
    c.outcome.moreTone += 20;
    c.outcome.fallbackCode = 0;
    return Status::ok;
}

}  // namespace tov
