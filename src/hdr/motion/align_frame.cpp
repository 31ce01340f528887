#include "hdr/motion/align_frame.h"

#include <algorithm>
#include <cstdlib>

#include "hdr/align/warp.h"
#include "hdr/align/warp_rows.h"
#include "hdr/frames/plane_tools.h"
#include "hdr/many/residuals.h"
#include "hdr/motion/common_motion.h"
#include "hdr/motion/frame_light.h"
#include "hdr/motion/registration.h"
#include "mat/image_mat.h"
#include "mat/map_pixels.h"
#include "tovalin/toolkit/hdr_motion.h"

namespace tov {
namespace {

constexpr int kSameLook = 44;  ///< the largest distance between descriptors of one place
constexpr int kFewestFeatures = 3, kTooFewFeatures = 23;

Yuv444 view(const OwnedImage& image) {
    Yuv444 planes;
    ImageMat* const mats[] = {&planes.y, &planes.u, &planes.v};
    for (int p = 0; p < 3; ++p)
        matWrapData(*mats[p], image->planes[p], image->width, image->height, image->pitches[p], kU8);
    return planes;
}

/// The frame with the reference's brightness, so that features look alike.
Status matchLuma(KmeExpContext& c, HdrRole role, const OwnedImage& out) {
    const auto frame = static_cast<size_t>(c.frameOf(role));
    matchLevels(c, role);
    const auto& table = c.align.toReference[role];
    TOV_TRY(static_cast<Status>(KME_CopyImage_AOD(out.get(), c.work.reducedFrames[frame].get())));
    const Plane<uint8_t> luma = out.plane();
    for (int y = 0; y < luma.height; ++y)
        std::transform(luma.row(y), luma.row(y) + luma.width, luma.row(y),
                       [&](uint8_t v) { return table[v]; });
    return Status::ok;
}

struct Matches {
    std::array<FrameMatch, kMostMatches> at;
    size_t count = 0;
};

Status findFeatures(KmeExpContext& c, Plane<const uint8_t> picture, Matches& matches) {
    TOV_TRY(c.alignment.track.match(c.pool, picture));
    for (int i = 0; i < c.alignment.track.count() && matches.count < kMostMatches; ++i) {
        const Feature f = c.alignment.track[i];
        if (!f.foundWithin(kSameLook)) continue;
        matches.at[matches.count++] = {f.x, f.y, f.foundX, f.foundY};
    }
    return Status::ok;
}

/// What the frame doesn't show repeats the nearest pixel.
Status move(KmeExpContext& c, OwnedImage& image, const Perspective& model, __tag_rect& valid) {
    OwnedImage moved;
    TOV_TRY(moved.create(image->width, image->height, image->format, c.memory));
    Yuv444 to = view(moved);
    valid = KME_AlignImage_Perspective(c.pool, view(image), to, model);
    for (int p : {0, 1, 2}) hdrFillOutsideRect(moved.plane(p), valid);
    image = std::move(moved);
    return Status::ok;
}

bool coversEnough(const __tag_rect& r, int width, int height) {
    return 20 * (r.right - r.left) >= 19 * width && 20 * (r.bottom - r.top) >= 18 * height;
}

Status keepGrid(KmeExpContext& c, HdrRole role, const Perspective& model) {
    HdrWarpGrid grid;
    TOV_TRY(KME_Perspective_Grid(model.enlarged(kHdrScale), c.frames.frameWidth, c.frames.frameHeight, grid));
    c.shifts.localGridCols = grid.x.cols;
    c.shifts.localGridRows = grid.x.rows;
    const auto copy = [&](const ImageMat& from, Buf<int32_t>& to) {
        to = Buf<int32_t>::alloc(int64_t{from.cols} * from.rows, c.memory);
        if (!to) return Status::noMemory;
        for (int y = 0; y < from.rows; ++y)
            std::copy_n(from.row<int32_t>(y), from.cols, to.data() + int64_t{y} * from.cols);
        return Status::ok;
    };
    TOV_TRY(copy(grid.x, c.shifts.localDxGrids[role]));
    return copy(grid.y, c.shifts.localDyGrids[role]);
}

MotionRest restOf(const FrameMatch& m, const Perspective& model) {
    const Perspective::Place at = model(m.x, m.y);
    return {m.x, m.y, static_cast<float>(m.toX - at.x), static_cast<float>(m.toY - at.y)};
}

}  // namespace

Status alignFrame(KmeExpContext& c, HdrRole role, KmeProgressCallback progress, void* userData) {
    const auto frame = static_cast<size_t>(c.frameOf(role));
    TOV_TRY(matchLuma(c, role, c.work.workImages[frame]));
    if (c.alignment.track.count() < kFewestFeatures) {
        c.outcome.fallbackCode = kTooFewFeatures;
        return Status::ok;
    }
    Matches matches;
    TOV_TRY(findFeatures(c, c.work.workImages[frame].plane(), matches));
    const std::optional<Perspective> model =
        commonMotion({matches.at.data(), matches.count}, c.reducedWidth(), c.reducedHeight());
    if (!model) {
        c.alignment.misaligned[frame] = 1;
        return Status::ok;
    }
    c.alignment.motions[role] = *model;
    __tag_rect& valid = c.alignment.flowRanges[frame];
    TOV_TRY(move(c, c.work.workImages[frame], *model, valid));
    TOV_TRY(move(c, c.work.reducedFrames[frame], *model, valid));
    TOV_TRY(keepGrid(c, role, *model));
    keepResiduals(c.alignment, frame, *model);
    if (!coversEnough(valid, c.reducedWidth(), c.reducedHeight())) {
        c.alignment.misaligned[frame] = 1;
        return Status::ok;
    }
    if (c.frames.bayerInput) return Status::ok;  // mosaics have no luma to compare
    TOV_TRY(checkMiddle(c, role, nullptr));
    std::array<MotionRest, kMostMatches> rests;
    for (size_t i = 0; i < matches.count; ++i) rests[i] = restOf(matches.at[i], *model);
    return refineOffsets(c, role, {rests.data(), matches.count}, progress, userData);
}

Status moveMosaic(KmeExpContext& c, HdrRole role) {
    const auto index = static_cast<size_t>(c.frameOf(role));
    const __tag_rect& valid = c.alignment.flowRanges[index];
    constexpr int kRim = 1;  // reduced pixels
    const __tag_rect part{kHdrScale * (valid.left + kRim), kHdrScale * (valid.top + kRim),
                          kHdrScale * (valid.right - kRim), kHdrScale * (valid.bottom - kRim)};
    WarpPair p;
    p.width = c.frames.frameWidth;
    p.height = c.frames.frameHeight;
    TOV_TRY(planesOf(c.frames.inputFrames[index], p.to));
    const Plane<uint8_t>& mosaic = p.to[0];
    const auto before = Buf<uint8_t>::alloc(int64_t{mosaic.width} * mosaic.height, c.memory);
    if (!before) return Status::noMemory;
    p.from[0] = before.plane(mosaic.width, mosaic.height);
    mapPixels(c.pool, p.from[0], Plane<const uint8_t>(mosaic), [](uint8_t v) { return v; });

    const Perspective model = c.alignment.motions[role].enlarged(kHdrScale);
    (void)forCells(
        c.pool, {p.width, p.height}, cellBits(std::max(p.width, p.height)), part,
        [&](WarpCell& cell) { KME_MapCellCorners(model, cell); },
        [&](const MovedRow& row) { KME_WarpCell_Bayer16(p, row); });
    __tag_rect& all = c.extent.cropBox;
    if (all.right == 0) all = part;
    all = {std::max(all.left, part.left), std::max(all.top, part.top), std::min(all.right, part.right),
           std::min(all.bottom, part.bottom)};
    return Status::ok;
}

}  // namespace tov

using namespace tov;

int32_t KME_LocalAlignThumb(PlatMemHandle, KmeExpContext* context, int32_t frameIndex, const __tag_rect* face,
                            KmeProgressCallback, void*) {
    const HdrRole role = roleOf(context, frameIndex);
    return role == kReference ? TOV_INVALID : code(checkMiddle(*context, role, face));
}

int32_t KME_FreeOpticalFlowMemory(PlatMemHandle, KmeExpContext* context) {
    if (!context) return TOV_INVALID;
    context->alignment.track = {};
    context->align.coarseFlow = {};
    return TOV_OK;
}
