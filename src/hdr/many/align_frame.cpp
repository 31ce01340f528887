// Brings the other frames' reduced copies onto the reference's.
#include <algorithm>

#include "engine/mat/image_mat.h"
#include "hdr/align/fit_motion.h"
#include "hdr/align/warp.h"
#include "hdr/frames/plane_tools.h"
#include "hdr/many/registration.h"
#include "hdr/many/residuals.h"
#include "tovalin/hdr_steps.h"

namespace tov {
namespace {

constexpr int kSameLook = 44;  ///< the largest distance between descriptors of one place

// The planes point into the image's own memory, so writing through the view changes the image, and
// the view must not outlive it.
Yuv444 view(const OwnedImage& image) {
    Yuv444 planes;
    ImageMat* const mats[] = {&planes.y, &planes.u, &planes.v};
    for (int p = 0; p < 3; ++p)
        matWrapData(*mats[p], image->planes[p], image->width, image->height, image->pitches[p], kU8);
    return planes;
}

/// The frame with the reference's brightness, so that features look alike.
Status matchLuma(const KmeExpContext& c, size_t frame, const OwnedImage& out) {
    uint8_t table[256];
    const auto& histograms = c.frameHistograms[0];
    KME_GetMatchTableY(table, histograms[frame].data(),
                       histograms[static_cast<size_t>(c.evMiddleIndex)].data(), out->width * out->height, 0,
                       0);
    // The lookup below works in place on `out`, so the luma is copied first and the reduced frame
    // keeps its own brightness for the later move.
    TOV_TRY(static_cast<Status>(KME_CopyImage_AOD(out.get(), c.reducedFrames[frame].get())));
    const Plane<uint8_t> luma = out.plane();
    for (int y = 0; y < luma.height; ++y)
        std::transform(luma.row(y), luma.row(y) + luma.width, luma.row(y),
                       [&](uint8_t v) { return table[v]; });
    return Status::ok;
}

// An empty `motion` with `Status::ok` means that no model was found, which the caller must check
// apart from errors.
Status findMotion(KmeExpContext& c, Plane<const uint8_t> picture, std::optional<Perspective>& motion) {
    FeatureTrack& track = c.track;
    TOV_TRY(track.match(c.pool, picture));
    std::array<FrameMatch, kMostMatches> matches;
    size_t count = 0;
    // Only accepted features count towards `kMostMatches`, so rejected ones take no room from
    // later ones.
    for (int i = 0; i < track.count() && count < matches.size(); ++i)
        if (const Feature f = track[i]; f.foundWithin(kSameLook))
            matches[count++] = {f.x, f.y, f.foundX, f.foundY};
    motion = KME_RansacPerspective({matches.data(), count}, picture.width, picture.height);
    return Status::ok;
}

/// What the frame doesn't show repeats the nearest pixel.
Status move(KmeExpContext& c, OwnedImage& image, const Perspective& model, __tag_rect& valid) {
    OwnedImage moved;
    TOV_TRY(moved.create(image->width, image->height, image->format, c.memory));
    Yuv444 to = view(moved);
    valid = KME_AlignImage_Perspective(c.pool, view(image), to, model);
    // `view` gives all three planes the image's full size, so one rectangle serves luma and
    // chroma.
    for (int p : {0, 1, 2}) hdrFillOutsideRect(moved.plane(p), valid);
    image = std::move(moved);
    return Status::ok;
}

// Whole-number form of 95% of the width and 90% of the height. A 640 x 480 copy passes from 608
// columns (20 * 608 = 19 * 640) and 432 rows.
bool coversEnough(const __tag_rect& r, int width, int height) {
    return 20 * (r.right - r.left) >= 19 * width && 20 * (r.bottom - r.top) >= 18 * height;
}

// The model was fitted on reduced copies, so it is enlarged by `kHdrScale` before the grid is laid
// over the full frame.
Status keepGrid(KmeExpContext& c, HdrRole role, const Perspective& model) {
    HdrWarpGrid grid;
    TOV_TRY(KME_Perspective_Grid(model.enlarged(kHdrScale), c.frameWidth, c.frameHeight, grid));
    c.localGridCols = grid.x.cols;
    c.localGridRows = grid.x.rows;
    // Rows are packed without padding, so node (x, y) lies at `y * cols + x`, whatever the pitch
    // of the source.
    const auto copy = [&](const ImageMat& from, Buf<int32_t>& to) {
        to = Buf<int32_t>::alloc(int64_t{from.cols} * from.rows, c.memory);
        if (!to) return Status::noMemory;
        for (int y = 0; y < from.rows; ++y)
            std::copy_n(from.row<int32_t>(y), from.cols, to.data() + int64_t{y} * from.cols);
        return Status::ok;
    };
    TOV_TRY(copy(grid.x, c.localDxGrids[role]));
    return copy(grid.y, c.localDyGrids[role]);
}

}  // namespace

// The motion is fitted on the brightness-matched copy, then the same model moves that copy and the
// untouched one, so both stay in register. Without a model nothing is moved and the frame is only
// marked, which isn't an error.
Status alignReduced(KmeExpContext& c, HdrRole role) {
    const auto frame = static_cast<size_t>(c.frameOf(role));
    TOV_TRY(matchLuma(c, frame, c.workImages[frame]));
    std::optional<Perspective> model;
    TOV_TRY(findMotion(c, c.workImages[frame].plane(), model));
    __tag_rect& valid = c.flowRanges[frame];
    if (model) {
        TOV_TRY(move(c, c.workImages[frame], *model, valid));
        TOV_TRY(move(c, c.reducedFrames[frame], *model, valid));
        TOV_TRY(keepGrid(c, role, *model));
        keepResiduals(c, frame, *model);
    }
    // `valid` is read only when there is a model, since otherwise this call hasn't set it.
    if (!model || !coversEnough(valid, c.reducedWidth(), c.reducedHeight())) c.misaligned[frame] = 1;
    return Status::ok;
}

}  // namespace tov
