// Two frames of one scene, taken with different exposures, become one with the shadows of the bright frame
// and the highlights of the dark one.
#include <algorithm>
#include <memory>

#include "base/work_memory.h"
#include "hdr/align/align.h"
#include "hdr/fusion/fusion.h"
#include "hdr/hdr_engine.h"
#include "hdr/masks/masks.h"
#include "imgproc/parallel/stage_task.h"
#include "mat/image_desc.h"

namespace tov {
namespace {

using Image = __tag_PXFR_OFFSCREEN;

// unique_ptr calls this only for a pool that isn't null, so a pool that failed to start needs no
// test here.
struct StopPool {
    void operator()(QcvParallelPool* pool) const { qcvParallelUninit(pool); }
};
using Pool = std::unique_ptr<QcvParallelPool, StopPool>;

/// What the warp grid leaves of the frame, in whole chroma samples.
__tag_rect coveredPart(const HdrWarpGrid& grid, int width, int height) {
    const auto shiftsX = grid.x.plane<const int32_t>(), shiftsY = grid.y.plane<const int32_t>();
    const int lastCol = shiftsX.width - 1, lastRow = shiftsX.height - 1;
    // All four start at zero, so sides only move inwards: left and top can't fall below zero and
    // right and bottom can't rise above it, even where the shifts point outwards.
    __tag_rect r{0, 0, 0, 0};
    for (int row = 0; row <= lastRow; ++row) {
        r.left = std::max(r.left, shiftsX.at(0, row));
        r.right = std::min(r.right, shiftsX.at(lastCol, row));
    }
    for (int col = 0; col <= lastCol; ++col) {
        r.top = std::max(r.top, shiftsY.at(col, 0));
        r.bottom = std::min(r.bottom, shiftsY.at(col, lastRow));
    }
    // Rounds inwards to even numbers: a left of 3 becomes 4, and with a width of 4000 a right of
    // -5 gives 3995 and then 3994.
    return {(r.left + 1) & ~1, (r.top + 1) & ~1, (width + r.right) & ~1, (height + r.bottom) & ~1};
}

/// Everything after the alignment. What doesn't need each other runs side by side.
Status fuse(TwoFrameRun& run, QcvParallelPool* stages, const Image& output) {
    // No stage before hdrCompose is handed run.warped, so this task may overlap them all and is
    // joined last.
    StageTask warping(stages, [&] {
        return hdrWarpDark(run.pool, *run.darkFrame().input, run.alignment.grid, run.warped);
    });
    StageTask skin(stages, [&] { return hdrFindSkin(run, run.people); });
    TOV_TRY(hdrPrepareLuma(run, run.alignment, run.masks));
    // The masks take run.people, so the skin must be complete here. Its join also keeps the tasks
    // in flight to two at most, as chroma starts only afterwards.
    TOV_TRY(skin.join());
    TOV_TRY(hdr2FrameBuildMasks(run, run.alignment, run.people, run.masks));
    TOV_TRY(hdrFuseLuma(run, run.people, run.masks, run.fusion));
    // Shares run.fusion with hdrFitModels, which runs meanwhile: neither may touch a part of it
    // that the other writes.
    StageTask chroma(stages, [&] { return hdrFuseChroma(run, run.masks, run.fusion); });
    TOV_TRY(hdrFitModels(run, run.fusion));
    TOV_TRY(chroma.join());
    TOV_TRY(warping.join());
    if (output.width == run.width && output.height == run.height)
        return hdrCompose(run, run.warped, run.fusion, output);
    // An output of another size gets its part as if the fused picture were the only frame.
    Image fused = twoPlaneAsImageNv21(run.warped.luma.plane(), run.warped.chroma.plane<ChromaPair>());
    // The view was made as NV21. With the input's format, NV12 frames keep their own order of U
    // and V.
    fused.format = run.brightFrame().input->format;
    // The view lies on the planes of run.warped, so hdrCompose reads and writes the same memory
    // here, and the warped dark frame is gone afterwards.
    TOV_TRY(hdrCompose(run, run.warped, run.fusion, fused));
    return hdrBrightOnly(run.pool, fused, output);
}

/// Sides that the stages can work with, and all pixels there.
bool fits(const Image& image) {
    Plane<uint8_t> planes[4];
    return image.width >= 16 && image.height >= 16 && planesOf(image, planes) == Status::ok;
}

// Both frames must agree in format and size. The output may differ in size, which fuse() handles
// with a second step.
bool fit(const Image* frames, const Image& output) {
    return fits(frames[0]) && fits(frames[1]) && fits(output) && frames[1].format == frames[0].format &&
           frames[1].width == frames[0].width && frames[1].height == frames[0].height;
}

Status fuseFrames(const KhdrHandle& engine, const Image* frames, const __tag_KHDR_Param& param,
                  const Image& output, __tag_rect& crop) {
    const PlatMemHandle memory = WorkMemory::current();
    // Declared before run, so they outlive it: run.pool is a bare pointer to the first. Stages run
    // on the second and split their work on the first.
    const Pool bandPool(qcvParallelInit(memory, 4)), stagePool(qcvParallelInit(memory, 2));
    TwoFrameRun run;
    run.pool = bandPool.get();
    run.setSize(frames[0].width, frames[0].height);
    run.param = param;
    run.callerFaces = engine.faces;
    for (size_t i = 0; i < 2; ++i) run.frames[i].input = &frames[i];
    // Stands for a rejected alignment and for failures from here on; only a finished fusion
    // narrows it.
    crop = {0, 0, run.width, run.height};

    TOV_TRY(hdrAlign(run, run.alignment));
    if (run.alignment.rejected) {
        const Image& bright = *run.brightFrame().input;
        return bright.format == TOV_NV21 ? hdrBrightOnly(run.pool, bright, output) : Status::unsupported;
    }
    const __tag_rect covered = coveredPart(run.alignment.grid, run.width, run.height);
    TOV_TRY(fuse(run, stagePool.get(), output));
    crop = covered;
    return Status::ok;
}

}  // namespace
}  // namespace tov

using namespace tov;

int32_t KHDR2Frame_Run(PlatMemHandle memory, KhdrHandle* engine, const __tag_PXFR_OFFSCREEN* frames,
                       int32_t frameCount, __tag_PXFR_OFFSCREEN* output, const __tag_KHDR_Param* param,
                       KhdrProgressCallback, void*) {
    if (!isEngine(engine)) return kHdrBadHandle;
    if (!frames || !output || !param || frameCount != 2) return TOV_INVALID;
    if (frames[0].format != TOV_NV12 && frames[0].format != TOV_NV21) return kHdrBadFormat;
    if (!fit(frames, *output)) return TOV_INVALID;
    // Makes the caller's memory the one that WorkMemory::current() returns in fuseFrames(), so it
    // has to live until that call is over.
    const WorkMemory callers(memory);
    return code(fuseFrames(*engine, frames, *param, *output, engine->crop));
}
