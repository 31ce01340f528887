#include "hdr/align/align.h"

#include "hdr/align/features.h"
#include "hdr/align/fit_motion.h"
#include "hdr/align/match_table.h"
#include "hdr/align/warp.h"
#include "hdr/align/work_frames.h"
#include "hdr/frames/plane_tools.h"

namespace tov {
namespace {

constexpr int kSameLook = 44;  // the largest distance between descriptors of one place

/// The dark frame as bright as the bright one. Its chroma stays, and isn't copied.
Status brightenDark(const HdrFrame& dark, const HdrLevelTable& table, Yuv444& out) {
    out = dark.work;
    matRelease(out.y);
    if (!matTryCreate(out.y, dark.work.y.rows, dark.work.y.cols, kU8)) return Status::noMemory;
    for (int y = 0; y < out.y.rows; ++y) {
        const uint8_t* const from = dark.work.y.row(y);
        uint8_t* const to = out.y.row(y);
        for (int x = 0; x < out.y.cols; ++x) to[x] = table[from[x]];
    }
    return Status::ok;
}

std::optional<Perspective> fitFeatures(const FeatureTrack& track, int width, int height) {
    std::array<FrameMatch, kMostMatches> matches;
    size_t count = 0;
    for (int i = 0; i < track.count(); ++i) {
        const Feature f = track[i];
        if (f.foundWithin(kSameLook)) matches[count++] = {f.x, f.y, f.foundX, f.foundY};
    }
    return KME_RansacPerspective({matches.data(), count}, width, height);
}

/// What the dark frame doesn't show repeats the nearest pixel, in all planes: blurs and pyramids carry the
/// colour from there far into the picture.
Status moveFrame(QcvParallelPool* pool, const Yuv444& src, const Perspective& model, Yuv444& dst,
                 __tag_rect& valid) {
    Yuv444 moved;
    if (!moved.create(src.y.cols, src.y.rows)) return Status::noMemory;
    ImageMat* const planes[] = {&moved.y, &moved.u, &moved.v};
    for (ImageMat* plane : planes) matSetTo(*plane, {});
    valid = KME_AlignImage_Perspective(pool, src, moved, model);
    for (ImageMat* plane : planes) hdrFillOutsideRect(plane->plane(), valid);
    dst = std::move(moved);
    return Status::ok;
}

bool coversEnough(const __tag_rect& valid, int width, int height) {
    return 20 * (valid.right - valid.left) >= 19 * width && 20 * (valid.bottom - valid.top) >= 18 * height;
}

/// Features with what the model leaves unexplained of their motion.
void keepPoints(const FeatureTrack& track, const Perspective& model, const HdrFrames& run,
                HdrAlignment& alignment) {
    // Whoever reads these has other needs than the fit; a dark frame that came first gets the looser limit.
    const int limit = run.bright == 0 ? 29 : kSameLook;
    alignment.pointCount = track.count();
    for (int i = 0; i < track.count(); ++i) {
        const Feature f = track[i];
        const Perspective::Place at = model(f.x, f.y);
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

    const std::optional<Perspective> fitted = fitFeatures(track, run.workWidth, run.workHeight);
    if (!fitted) {
        alignment.rejected = true;
        return Status::ok;
    }
    TOV_TRY(moveFrame(run.pool, brightened, *fitted, alignment.matched, alignment.valid));
    TOV_TRY(moveFrame(run.pool, dark.work, *fitted, dark.work, alignment.valid));
    alignment.rejected = !coversEnough(alignment.valid, run.workWidth, run.workHeight);
    keepPoints(track, *fitted, run, alignment);
    hdr2FrameAnalyseFrame(dark);
    return KME_Perspective_Grid(fitted->enlarged(kHdrScale), run.width, run.height, alignment.grid);
}

}  // namespace tov
