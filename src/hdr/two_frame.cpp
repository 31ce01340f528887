#include "hdr/two_frame.h"

#include <algorithm>
#include <memory>

#include "hdr/align/align.h"
#include "hdr/fusion/fusion.h"
#include "hdr/masks/masks.h"
#include "imgproc/image/image.h"
#include "imgproc/parallel/stage_task.h"

namespace tov {
namespace {

using Image = __tag_PXFR_OFFSCREEN;

struct StopPool {
    void operator()(QcvParallelPool* pool) const { qcvParallelUninit(pool); }
};
using Pool = std::unique_ptr<QcvParallelPool, StopPool>;

/// What the warp grid leaves of the frame, in whole chroma samples.
__tag_rect coveredPart(const HdrWarpGrid& grid, int width, int height) {
    const auto shiftsX = grid.x.plane<const int32_t>(), shiftsY = grid.y.plane<const int32_t>();
    const int lastCol = shiftsX.width - 1, lastRow = shiftsX.height - 1;
    __tag_rect r{0, 0, 0, 0};
    for (int row = 0; row <= lastRow; ++row) {
        r.left = std::max(r.left, shiftsX.at(0, row));
        r.right = std::min(r.right, shiftsX.at(lastCol, row));
    }
    for (int col = 0; col <= lastCol; ++col) {
        r.top = std::max(r.top, shiftsY.at(col, 0));
        r.bottom = std::min(r.bottom, shiftsY.at(col, lastRow));
    }
    return {(r.left + 1) & ~1, (r.top + 1) & ~1, (width + r.right) & ~1, (height + r.bottom) & ~1};
}

/// Everything after the alignment. What doesn't need each other runs side by side.
Status fuse(TwoFrameRun& run, QcvParallelPool* stages, const Image& output) {
    StageTask warping(stages, [&] {
        return hdrWarpDark(run.pool, *run.darkFrame().input, run.alignment.grid, run.warped);
    });
    StageTask skin(stages, [&] { return hdrFindSkin(run, run.people); });
    TOV_TRY(hdrPrepareLuma(run, run.alignment, run.masks));
    TOV_TRY(skin.join());
    TOV_TRY(hdr2FrameBuildMasks(run, run.alignment, run.people, run.masks));
    TOV_TRY(hdrFuseLuma(run, run.people, run.masks, run.fusion));
    StageTask chroma(stages, [&] { return hdrFuseChroma(run, run.masks, run.fusion); });
    TOV_TRY(hdrFitModels(run, run.fusion));
    TOV_TRY(chroma.join());
    TOV_TRY(warping.join());
    return hdrCompose(run, run.warped, run.fusion, output);
}

/// Fuses at the frames' size and fits the result into an output of another one, as if it were the only frame.
Status fuseAndFit(TwoFrameRun& run, QcvParallelPool* stages, const Image& output) {
    const Image& bright = *run.brightFrame().input;
    if (output.width == run.width && output.height == run.height) return fuse(run, stages, output);
    Image fused{};
    fused.format = bright.format;
    fused.width = run.width;
    fused.height = run.height;
    if (!PxfrOffscreenUtils::AllocPxfrOffScreen(&fused, 0)) return Status::noMemory;
    Status status = fuse(run, stages, fused);
    if (status == Status::ok) status = hdrBrightOnly(run.pool, fused, output);
    PlatMemFree(nullptr, fused.planes[0]);
    return status;
}

}  // namespace

Status KHDR2Frame_Run(const Image* frames, const __tag_KHDR_Param& param, const _tag_TOV_HDR_FACEINFO& faces,
                      const Image& output, __tag_rect& crop) {
    const Pool bandPool(qcvParallelInit(nullptr, 4)), stagePool(qcvParallelInit(nullptr, 2));
    TwoFrameRun run;
    run.pool = bandPool.get();
    run.setSize(frames[0].width, frames[0].height);
    run.param = param;
    run.callerFaces = faces;
    for (size_t i = 0; i < 2; ++i) run.frames[i].input = &frames[i];
    crop = {0, 0, run.width, run.height};

    TOV_TRY(hdrAlign(run, run.alignment));
    if (run.alignment.rejected) return hdrBrightOnly(run.pool, *run.brightFrame().input, output);
    const __tag_rect covered = coveredPart(run.alignment.grid, run.width, run.height);
    TOV_TRY(fuseAndFit(run, stagePool.get(), output));
    crop = covered;
    return Status::ok;
}

}  // namespace tov
