/*
 * Registers a reduced frame to the reference, and moves full-size mosaics by the motion found for
 * their reduced frames. alignFrame gives a copy of the frame the reference's brightness, finds the
 * corners again in that copy, fits one perspective to them and warps both the copy and the reduced
 * frame. The motion, offset grids, residuals and visible range stay in the context for later
 * steps. A frame that can't be used is reported through misaligned or the fallback code while the
 * status remains ok; an error status means that a step itself failed.
 */
#include "hdr/motion/align_frame.h"

#include <algorithm>
#include <cstdlib>

#include "hdr/align/common_motion.h"
#include "hdr/align/frame_motion.h"
#include "hdr/align/warp_rows.h"
#include "hdr/motion/match_levels.h"
#include "hdr/motion/registration.h"
#include "mat/map_pixels.h"
#include "tovalin/toolkit/hdr_motion.h"

namespace tov {
namespace {

// The first is the least number of features that alignFrame goes on with, the second the fallback
// code it sets when there are fewer.
constexpr int kFewestFeatures = 3, kTooFewFeatures = 23;

// The mats refer to the image's own planes, so the image has to outlive them. All three get the
// full width and height, which rules out images with subsampled chroma.
Yuv444 view(const OwnedImage& image) {
    Yuv444 planes;
    ImageMat* const mats[] = {&planes.y, &planes.u, &planes.v};
    for (int p = 0; p < 3; ++p)
        matWrapData(*mats[p], image->planes[p], image->width, image->height, image->pitches[p], kU8);
    return planes;
}

/// The frame with the reference's brightness, so that features look alike.
Status matchLuma(const OwnedImage& frame, const HdrLevelTable& toReference, const OwnedImage& out) {
    // Only the copy's luma goes through the table, so the frame itself keeps its levels for later
    // steps.
    TOV_TRY(static_cast<Status>(KME_CopyImage_AOD(out.get(), frame.get())));
    const Plane<uint8_t> luma = out.plane();
    for (int y = 0; y < luma.height; ++y)
        std::transform(luma.row(y), luma.row(y) + luma.width, luma.row(y),
                       [&](uint8_t v) { return toReference[v]; });
    return Status::ok;
}

// The warp needs its source intact while it writes, so it fills a new image that then replaces the
// old one. If that can't be created, the old one stays.
Status move(QcvParallelPool* pool, const Perspective& model, OwnedImage& image, __tag_rect& shown) {
    OwnedImage moved;
    TOV_TRY(moved.create(image->width, image->height, image->format));
    Yuv444 to = view(moved);
    shown = moveFrame(pool, view(image), model, to);
    image = std::move(moved);
    return Status::ok;
}

// The model was fitted to reduced frames and is enlarged first, so that the grid suits frames of
// full size. The counts of columns and rows are kept once for all roles.
Status keepGrid(const Perspective& model, const ShotFrames& frames, HdrRole role, ShotShifts& shifts) {
    HdrWarpGrid grid;
    TOV_TRY(KME_Perspective_Grid(model.enlarged(kHdrScale), frames.frameWidth, frames.frameHeight, grid));
    shifts.localGridCols = grid.x.cols;
    shifts.localGridRows = grid.x.rows;
    const auto copy = [&](const ImageMat& from, Buf<int32_t>& to) {
        to = Buf<int32_t>::alloc(int64_t{from.cols} * from.rows);
        if (!to) return Status::noMemory;
        // Copied row by row, because the stored grid has no gaps between rows, whatever the pitch
        // of the mat.
        for (int y = 0; y < from.rows; ++y)
            std::copy_n(from.row<int32_t>(y), from.cols, to.data() + int64_t{y} * from.cols);
        return Status::ok;
    };
    TOV_TRY(copy(grid.x, shifts.localDxGrids[role]));
    return copy(grid.y, shifts.localDyGrids[role]);
}

/// What is left of the corners' motion, for the search for ghosts.
void keepResiduals(const FeatureTrack& track, const Perspective& model,
                   std::array<HdrResidual, kMostMatches>& residuals) {
    residuals = {};
    for (int i = 0; i < std::min(track.count(), static_cast<int>(kMostMatches)); ++i) {
        const Feature f = track[i];
        if (!f.foundWithin(kSameLook)) continue;
        const Perspective::Place at = model(f.x, f.y);
        // The added 1 tells a corner found at distance 0 from the cleared entries of those that
        // were skipped.
        residuals[static_cast<size_t>(i)] = {static_cast<float>(f.foundX - at.x),
                                             static_cast<float>(f.foundY - at.y), f.distance + 1};
    }
}

// If the model sends a corner to x = 101.5 and it was found at 102, dx is 0.5.
MotionRest restOf(const FrameMatch& m, const Perspective& model) {
    const Perspective::Place at = model(m.x, m.y);
    return {m.x, m.y, static_cast<float>(m.toX - at.x), static_cast<float>(m.toY - at.y)};
}

}  // namespace

Status alignFrame(KmeExpContext& c, HdrRole role, const HostProgress& progress) {
    const auto frame = static_cast<size_t>(c.frameOf(role));
    OwnedImage &reduced = c.work.reducedFrames[frame], &matched = c.work.workImages[frame];
    FeatureTrack& track = c.alignment.track;
    c.align.toReference[role] = matchLevels(c.exposures, role);
    TOV_TRY(matchLuma(reduced, c.align.toReference[role], matched));
    if (track.count() < kFewestFeatures) {
        c.outcome.fallbackCode = kTooFewFeatures;
        return Status::ok;
    }
    TOV_TRY(track.match(c.pool, matched.plane()));
    const CornerMatches corners = matchedCorners(track);
    const std::optional<Perspective> model = commonMotion(corners.all(), c.reducedWidth(), c.reducedHeight());
    if (!model) {
        c.alignment.misaligned[frame] = 1;
        return Status::ok;
    }
    c.alignment.motions[role] = *model;
    __tag_rect& shown = c.alignment.flowRanges[frame];
    // Each warp replaces its image, so a second run for the same role would start from a reduced
    // frame that has already been moved.
    TOV_TRY(move(c.pool, *model, matched, shown));
    TOV_TRY(move(c.pool, *model, reduced, shown));
    // Grids and residuals are stored before the coverage is tested, so a frame that is marked
    // below has them as well.
    TOV_TRY(keepGrid(*model, c.frames, role, c.shifts));
    keepResiduals(track, *model, c.alignment.residuals[frame]);
    if (!coversEnough(shown, c.reducedWidth(), c.reducedHeight())) {
        c.alignment.misaligned[frame] = 1;
        return Status::ok;
    }
    if (c.frames.bayerInput) return Status::ok;  // mosaics have no luma to compare
    // A mark set here doesn't end the function: the offsets are still refined by day.
    TOV_TRY(checkMiddle(c.byRole(), role, nullptr, c.align, c.alignment.misaligned[frame]));
    if (!c.atNight()) {  // noise would mislead it
        std::array<MotionRest, kMostMatches> rests;
        // Only the first corners.count entries are set, and the span passed on ends there.
        for (size_t i = 0; i < corners.count; ++i) rests[i] = restOf(corners.at[i], *model);
        TOV_TRY(refineOffsets(registeredLuma(c.frames, c.exposures), role, {rests.data(), corners.count},
                              c.align, c.shifts));
    }
    (void)progress.report();
    return Status::ok;
}

Status moveMosaic(QcvParallelPool* pool, const __tag_PXFR_OFFSCREEN& image, const Perspective& motion,
                  const __tag_rect& shown, __tag_rect& cropBox) {
    constexpr int kRim = 1;  // reduced pixels
    // The rim comes off before scaling, so it is kHdrScale full-size pixels wide on each side.
    const __tag_rect part{kHdrScale * (shown.left + kRim), kHdrScale * (shown.top + kRim),
                          kHdrScale * (shown.right - kRim), kHdrScale * (shown.bottom - kRim)};
    WarpPair p;
    p.width = image.width;
    p.height = image.height;
    TOV_TRY(planesOf(image, p.to));
    const Plane<uint8_t>& mosaic = p.to[0];
    // The mosaic is overwritten in its own buffer, so the warp reads from this copy.
    const auto before = Buf<uint8_t>::alloc(int64_t{mosaic.width} * mosaic.height);
    if (!before) return Status::noMemory;
    p.from[0] = before.plane(mosaic.width, mosaic.height);
    copyPlane<uint8_t>(pool, Plane<const uint8_t>(mosaic), p.from[0]);

    const Perspective model = motion.enlarged(kHdrScale);
    (void)forCells(
        pool, {p.width, p.height}, cellBits(std::max(p.width, p.height)), part,
        [&](WarpCell& cell) { KME_MapCellCorners(model, cell); },
        [&](const MovedRow& row) { KME_WarpCell_Bayer16(p, row); });
    // A right edge of 0 stands for a box that isn't set yet. Later frames can only shrink it: 10
    // to 990 and 20 to 1000 leave 20 to 990.
    if (cropBox.right == 0) cropBox = part;
    cropBox = {std::max(cropBox.left, part.left), std::max(cropBox.top, part.top),
               std::min(cropBox.right, part.right), std::min(cropBox.bottom, part.bottom)};
    return Status::ok;
}

}  // namespace tov

using namespace tov;

int32_t KME_LocalAlignThumb(PlatMemHandle, KmeExpContext* context, int32_t frameIndex, const __tag_rect* face,
                            KmeProgressCallback, void*) {
    const HdrRole role = roleOf(context, frameIndex);
    // The reference has no other frame to be checked against, so its index is refused.
    if (role == kReference) return TOV_INVALID;
    const WorkMemory callers(context->memory);
    return code(checkMiddle(context->byRole(), role, face, context->align,
                            context->alignment.misaligned[static_cast<size_t>(frameIndex)]));
}

int32_t KME_FreeOpticalFlowMemory(PlatMemHandle, KmeExpContext* context) {
    if (!context) return TOV_INVALID;
    context->alignment.track = {};
    context->align.coarseFlow = {};
    return TOV_OK;
}
