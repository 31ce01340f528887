/*
 * Runs the alignment of one pair of exposures. Features of the bright frame are looked up in a
 * brightened copy of the dark one, because they are compared at like brightness, and a motion is
 * fitted to the matches. That motion then moves both the brightened copy and the dark working
 * frame, and the enlarged motion becomes the grid for full-size frames.
 */
#include "hdr/align/align.h"

#include "hdr/align/common_motion.h"
#include "hdr/align/frame_motion.h"
#include "hdr/align/match_table.h"
#include "hdr/align/work_frames.h"

namespace tov {
namespace {

/// The dark frame as bright as the bright one. Its chroma stays, and isn't copied.
Status brightenDark(const HdrFrame& dark, const HdrLevelTable& table, Yuv444& out) {
    out = dark.work;
    // The assignment above took over the dark frame's luma as well; it is let go first, so that
    // the new levels get memory of their own.
    matRelease(out.y);
    if (!matTryCreate(out.y, dark.work.y.rows, dark.work.y.cols, kU8)) return Status::noMemory;
    for (int y = 0; y < out.y.rows; ++y) {
        const uint8_t* const from = dark.work.y.row(y);
        uint8_t* const to = out.y.row(y);
        for (int x = 0; x < out.y.cols; ++x) to[x] = table[from[x]];
    }
    return Status::ok;
}

Status bringOnto(QcvParallelPool* pool, const Yuv444& src, const Perspective& model, Yuv444& dst,
                 __tag_rect& valid) {
    // The result is built apart from `dst`, because `src` and `dst` may be the same picture, as
    // with the dark working frame in hdrAlign.
    Yuv444 moved;
    if (!moved.create(src.y.cols, src.y.rows)) return Status::noMemory;
    for (ImageMat* plane : {&moved.y, &moved.u, &moved.v}) matSetTo(*plane, {});
    valid = moveFrame(pool, src, model, moved);
    dst = std::move(moved);
    return Status::ok;
}

/// Features with what the model leaves unexplained of their motion.
void keepPoints(const FeatureTrack& track, const Perspective& model, const HdrFrames& run,
                HdrAlignment& alignment) {
    // Whoever reads these has other needs than the fit; a dark frame that came first gets the looser limit.
    const int limit = run.bright == 0 ? 29 : kSameLook;
    // Lost features are kept too, so that point i belongs to feature i of the track.
    alignment.pointCount = track.count();
    for (int i = 0; i < track.count(); ++i) {
        const Feature f = track[i];
        const Perspective::Place at = model(f.x, f.y);
        // Found place minus modelled place: a feature found at (103, 51) that the model puts at
        // (102.5, 51) leaves (0.5, 0).
        alignment.points[static_cast<size_t>(i)] = {f.x, f.y, static_cast<float>(f.foundX - at.x),
                                                    static_cast<float>(f.foundY - at.y),
                                                    f.foundWithin(limit)};
    }
}

}  // namespace

Status hdrAlign(HdrFrames& run, HdrAlignment& alignment) {
    alignment.rejected = false;
    alignment.pointCount = 0;
    TOV_TRY(hdrOpenFrames(run));
    HdrFrame& dark = run.darkFrame();
    const HdrFrame& bright = run.brightFrame();
    FeatureTrack track;
    TOV_TRY(track.create(bright.work.y.plane()));
    alignment.matchTable = matchBrightness(dark.histogram, bright.histogram, run.workWidth * run.workHeight);
    Yuv444 brightened;
    TOV_TRY(brightenDark(dark, alignment.matchTable, brightened));
    TOV_TRY(track.match(run.pool, brightened.y.plane()));

    const CornerMatches corners = matchedCorners(track);
    const std::optional<Perspective> fitted =
        KME_RansacPerspective(corners.all(), run.workWidth, run.workHeight);
    // Without a model the run ends as a success: the dark working frame stays unmoved, and no grid
    // or points are written.
    if (!fitted) {
        alignment.rejected = true;
        return Status::ok;
    }
    const Perspective motion = simplestMotion(corners.all(), fitted);
    TOV_TRY(bringOnto(run.pool, brightened, motion, alignment.matched, alignment.valid));
    TOV_TRY(bringOnto(run.pool, dark.work, motion, dark.work, alignment.valid));
    alignment.rejected = !coversEnough(alignment.valid, run.workWidth, run.workHeight);
    keepPoints(track, motion, run, alignment);
    // Has to follow the move, which has replaced the working picture of `dark`.
    hdr2FrameAnalyseFrame(dark);
    // The motion was fitted in working pixels, so it is enlarged to those of the inputs. A run
    // rejected for poor cover gets its grid as well.
    return KME_Perspective_Grid(motion.enlarged(kHdrScale), run.width, run.height, alignment.grid);
}

}  // namespace tov
