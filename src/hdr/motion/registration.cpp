/*
 * Turns up to three frames of a caller into a registered shot. KME_PostProcessFrames does it in
 * one go: openShot checks the frames and clears the run state, takeFrame reduces and measures each
 * frame, the exposures decide on the roles, and the darkest and the brightest frame are aligned to
 * the reference. KME_Align2ImagesByOpticalFlow repeats the work for a single frame of such a shot,
 * with the roles and the reference's corners that are already in the context. Roles need the
 * exposures of all frames, and alignment needs the reference opened first.
 */
#include "hdr/motion/registration.h"

#include <algorithm>
#include <numeric>

#include "hdr/motion/align_frame.h"
#include "hdr/shot/reduce_input.h"
#include "hdr/shot/refuse_shot.h"
#include "hdr/shot/statistics.h"
#include "imgproc/image/layout.h"
#include "tovalin/toolkit/hdr_motion.h"
#include "tovalin/toolkit/hdr_steps.h"

namespace tov {
namespace {

constexpr int kSmallestSide = 64;  ///< for features to be found at an eighth of it

bool isMosaic(uint32_t format) { return format >= TOV_BAYER_RGGB && format <= TOV_BAYER_BGGR; }

/// Merges take four columns with two chroma samples of each kind, which share a row with one luma row or two.
/// A finished picture as TOV_LPI422H_VU couldn't be copied.
bool canBeMerged(uint32_t format) {
    // Mosaics pass without a look at their layout. For the others shiftX of 1 gives two chroma
    // samples for four columns, shiftY of 0 or 1 one or two luma rows for a chroma row, and luma
    // has to be the first byte.
    const Layout* const l = layoutOf(format);
    return isMosaic(format) || (l && l->u && l->bytes == 1 && l->u.shiftX == 1 && l->u.shiftY <= 1 &&
                                l->y.offset == 0 && format != TOV_LPI422H_VU);
}

/// Why frames can't be merged with the first one; null: they can.
const char* fault(const __tag_PXFR_OFFSCREEN& frame, const __tag_PXFR_OFFSCREEN& first) {
    // The first frame is also compared with itself, so its own size and planes are checked here,
    // too.
    if (frame.format != first.format) return "the frames differ in format";
    if (frame.width != first.width || frame.height != first.height) return "the frames differ in size";
    if (frame.width < kSmallestSide || frame.height < kSmallestSide)
        return "frames need 64 x 64 pixels at least";
    Plane<uint8_t> planes[4];
    if (planesOf(frame, planes) != Status::ok)
        return "a plane is missing, or its pitch shorter than its rows";
    // keepFrames notes the pitch of the first frame for the whole shot, so the others must share
    // it. Entries without a plane may differ.
    for (int p = 0; p < 4; ++p)
        if (planes[p].data && frame.pitches[p] != first.pitches[p]) return "the frames differ in pitch";
    return nullptr;
}

Status check(const __tag_PXFR_OFFSCREEN* frames, int count) {
    if (!canBeMerged(frames[0].format))
        return refuseShot(Status::unsupported, "frames of this format can't be merged");
    for (int k = 0; k < count; ++k)
        if (const char* const why = fault(frames[k], frames[0])) return refuseShot(Status::invalid, why);
    return Status::ok;
}

/// Without those that only some shots read.
bool hasTables(const KmeExpSettings& s) {
    return s.lumWeightTable && s.lumWeightTable10 && s.gammaTable8 && s.mergeWeightTable &&
           s.weightRecipTable;
}

// The descriptors are copied, and inputFrames points into that copy within the same struct. They
// have to be filled in where they stay: in a plain copy of the struct, inputFrames would still
// point into the old one.
void keepFrames(const std::array<__tag_PXFR_OFFSCREEN, kHdrRoles>& shot, int count, ShotFrames& frames) {
    frames.shot = shot;
    frames.inputFrames = frames.shot.data();
    frames.frameCount = count;
    frames.frameWidth = shot[0].width;
    frames.frameHeight = shot[0].height;
    frames.framePitch = shot[0].pitches[0];
    frames.frameFormat = shot[0].format;
    frames.bayerInput = isMosaic(shot[0].format);
}

// Blocks of 32 pixels, the last one perhaps only partly covered: a width of 1000 gives 1031 / 32 =
// 32 columns, and 34 in the grid. The sizes are set before gridCells() is asked for the number of
// cells.
Status openBlocks(int width, int height, ShotBlocks& blocks) {
    blocks.blockCols = (width + 31) / 32;
    blocks.blockRows = (height + 31) / 32;
    blocks.frameGridCols = blocks.blockCols + 2;
    blocks.frameGridRows = blocks.blockRows + 2;
    blocks.blockGrids = Buf<uint16_t>::zeroed(int64_t{kBlockGrids} * blocks.gridCells());
    return blocks.blockGrids ? Status::ok : Status::noMemory;
}

// Makes three images of each kind however many frames there are. roleOf takes the existence of
// `fused` as the sign that a shot was registered.
Status KME_InitFrameBuffers(ReducedSize size, ShotWork& work) {
    for (size_t k = 0; k < 3; ++k) {
        TOV_TRY(work.reducedFrames[k].create(size.width, size.height, TOV_I444));
        TOV_TRY(work.workImages[k].create(size.width, size.height, TOV_I444));
    }
    TOV_TRY(work.fused.create(size.width, size.height, TOV_I444));
    return work.reducedLuma16.create(size.width, size.height, TOV_SIGNED16);
}

/// Finds the reference's corners, and opens a field of motion without any.
Status openReference(Plane<const uint8_t> picture, CoarseFlow& flow, FeatureTrack& track) {
    // For a reduced picture of 500 x 375 this is (3 + 2) * (2 + 2) = 20 samples for each axis.
    // Zeros mean that nothing has moved yet.
    const int64_t samples = (int64_t{picture.width} / kFlowSpacing + 2) * (picture.height / kFlowSpacing + 2);
    for (Buf<float>& axis : flow)
        if (!(axis = Buf<float>::zeroed(samples))) return Status::noMemory;
    return track.create(picture);
}

// Gathers the histogram of the reduced frame first, since the exposure is worked out from it. The
// histogram stays in the context, under the frame's number and not its role.
double measure(KmeExpContext& c, size_t frame) {
    uint32_t* const lumas = c.exposures.frameHistograms[0][frame].data();
    KME_CalEVAndYAverageSmall(&c, c.work.reducedFrames[frame].get(), lumas, static_cast<int32_t>(frame),
                              c.lumWeightTable);
    return comparableExposure(lumas, c.lumWeightTable, static_cast<double>(c.frames.reducedSize().pixels()));
}

/// A frame as it is, before anything has moved it.
Status takeFrame(KmeExpContext& c, size_t k) {
    TOV_TRY(reduceInput(c, k));
    c.exposures.frameEvs[k] = measure(c, k);
    // In steps of 1/1024, rounded: an exposure of 1.5 is kept as 1536.
    c.exposures.frameEvQ10[k] = static_cast<int32_t>(c.exposures.frameEvs[k] * 1024 + 0.5);
    // Puts back what an earlier alignment of the same frame may have left: the whole reduced frame
    // counts again, and it isn't misaligned.
    c.alignment.flowRanges[k] = {0, 0, c.reducedWidth(), c.reducedHeight()};
    c.alignment.misaligned[k] = 0;
    return Status::ok;
}

Status alignTaken(KmeExpContext& c, HdrRole role, const HostProgress& progress) {
    const auto frame = static_cast<size_t>(c.frameOf(role));
    TOV_TRY(alignFrame(c, role, progress));
    // Renews the histogram after the alignment. The returned exposure is dropped on purpose:
    // frameEvs keeps the value of the frame as it was taken.
    measure(c, frame);
    // A frame that doesn't fit is no error: the status stays ok, and the fallback code tells later
    // stages, moveTaken among them.
    if (c.alignment.misaligned[frame]) c.outcome.fallbackCode = kCantMerge;
    return Status::ok;
}

/// Mosaics that can't be merged stay as they are.
Status moveTaken(KmeExpContext& c, HdrRole role) {
    if (!c.frames.bayerInput || c.outcome.fallbackCode) return Status::ok;
    const auto frame = static_cast<size_t>(c.frameOf(role));
    return moveMosaic(c.pool, c.frames.inputFrames[frame], c.alignment.motions[role],
                      c.alignment.flowRanges[frame], c.extent.cropBox);
}

}  // namespace

// Entries beyond `count` stay zeroed, as do all of them for a null pointer. A frame of unknown
// layout is copied as it is, for openShot to refuse.
std::array<__tag_PXFR_OFFSCREEN, kHdrRoles> pitchedFrames(const __tag_PXFR_OFFSCREEN* frames, int count) {
    std::array<__tag_PXFR_OFFSCREEN, kHdrRoles> shot{};
    for (size_t k = 0; frames && k < static_cast<size_t>(std::clamp(count, 0, kHdrRoles)); ++k) {
        const Layout* const layout = layoutOf(frames[k].format);
        shot[k] = layout ? withPitches(frames[k], *layout) : frames[k];
    }
    return shot;
}

Status openShot(KmeExpContext& context, const __tag_PXFR_OFFSCREEN* frames, int count) {
    // Copied before the run state is cleared, so the descriptors may even lie in the context
    // itself.
    const auto shot = pitchedFrames(frames, count);
    HdrRunState& run = context;
    // Clears only the part of the context that belongs to a run. The settings, with the tables
    // that hasTables looks for, are kept.
    run = {};
    TOV_TRY(check(shot.data(), count));
    if (!hasTables(context)) return refuseShot(Status::noMemory, "a table of the settings is missing");
    keepFrames(shot, count, run.frames);
    run.extent.validRect.width = shot[0].width;
    run.extent.validRect.height = shot[0].height;
    // Each table starts by mapping a value to itself, 5 to 5.
    for (auto& table : run.exposures.frameTables) std::iota(table.begin(), table.end(), uint16_t{0});
    return openBlocks(shot[0].width, shot[0].height, run.blocks);
}

HdrRole roleOf(const KmeExpContext* c, int frame) {
    // The reference goes first, so a frame that holds a second role as well still counts as the
    // reference. Without a context or a registered shot the answer is the same.
    if (!c || !c->work.fused || frame == c->exposures.evMiddleIndex) return kReference;
    return frame == c->exposures.evLargestIndex    ? kDarkest
           : frame == c->exposures.evSmallestIndex ? kBrightest
                                                   : kReference;
}

namespace {

Status registerFrames(KmeExpContext& c, const __tag_PXFR_OFFSCREEN* frames, int count,
                      KmeProgressCallback progress) {
    TOV_TRY(openShot(c, frames, count));
    // 16 MiB and 12 bytes for each pixel: 160,777,216 bytes for 4000 x 3000. The product is taken
    // in 64 bits.
    TOV_TRY(c.takeBlock((16 << 20) + 12 * int64_t{c.frames.frameWidth} * c.frames.frameHeight));
    // Built from c.memory once takeBlock has run, and before the first image is created; keep that
    // order.
    const WorkMemory shots(c.memory);
    TOV_TRY(KME_InitFrameBuffers(c.frames.reducedSize(), c.work));
    for (size_t k = 0; k < static_cast<size_t>(count); ++k) TOV_TRY(takeFrame(c, k));
    KME_CalEvIndexByExposure(&c, c.exposures.frameEvs.data(), count);
    const auto reference = static_cast<size_t>(c.exposures.evMiddleIndex);
    // The reference never goes through alignFrame, so its work image is filled by a plain copy.
    TOV_TRY(static_cast<Status>(
        KME_CopyImage_AOD(c.work.workImages[reference].get(), c.work.reducedFrames[reference].get())));
    if (count > 1) TOV_TRY(openReference(c.reduced(kReference), c.align.coarseFlow, c.alignment.track));
    for (HdrRole role : {kDarkest, kBrightest})
        if (c.frameOf(role) != c.exposures.evMiddleIndex)
            TOV_TRY(alignTaken(c, role, {c.outcome.progress, progress}));
    // A loop of its own, after both alignments: if the brightest frame turns out not to fit, the
    // darkest mosaic must not have been moved already.
    for (HdrRole role : {kDarkest, kBrightest})
        if (c.frameOf(role) != c.exposures.evMiddleIndex) TOV_TRY(moveTaken(c, role));
    return Status::ok;
}

}  // namespace
}  // namespace tov

int32_t KME_InitRefFrame(PlatMemHandle, KmeExpContext* context, const KmeImageAOD* image) {
    // Also sets the coarse field of motion back to zeros, so whatever an earlier alignment left
    // there is gone.
    if (!context || !image || !image->planes[0]) return TOV_INVALID;
    const tov::WorkMemory callers(context->memory);
    return tov::code(tov::openReference({image->planes[0], image->width, image->height, image->pitches[0]},
                                        context->align.coarseFlow, context->alignment.track));
}
int32_t KME_ResetTrackFrame(PlatMemHandle memory, KmeExpContext* context, const KmeImageAOD* image) {
    return KME_InitRefFrame(memory, context, image);
}

int32_t KME_PostProcessFrames(PlatMemHandle, KmeExpContext* context, const __tag_PXFR_OFFSCREEN* frames,
                              int64_t frameCount, KmeProgressCallback progress) {
    // Has to come first: the context is used and the count narrowed to int below.
    if (const char* const why = tov::faultOf(context, frames, frameCount, 1))
        return code(tov::refuseShot(tov::Status::invalid, why));
    KME_EXP_FreeBuffer(nullptr, context);  // with the block of a shot that was registered and never run
    const tov::WorkMemory callers(context->memory);
    return tov::code(tov::registerFrames(*context, frames, static_cast<int>(frameCount), progress));
}

int32_t KME_Align2ImagesByOpticalFlow(PlatMemHandle, KmeExpContext* context, int32_t frameIndex,
                                      KmeProgressCallback progress, void* userData) {
    const tov::HdrRole role = tov::roleOf(context, frameIndex);
    // Covers a null context, a shot that isn't registered and an unknown number as well. What gets
    // past it is the index of the darkest or brightest frame, fit for use as a subscript.
    if (role == tov::kReference) return TOV_INVALID;
    const tov::WorkMemory callers(context->memory);
    tov::Status s = tov::takeFrame(*context, static_cast<size_t>(frameIndex));
    if (s == tov::Status::ok)
        s = tov::alignTaken(*context, role, {context->outcome.progress, progress, userData});
    if (s == tov::Status::ok) s = tov::moveTaken(*context, role);
    return tov::code(s);
}
