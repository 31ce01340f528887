/*
 * Finds the skin of people in the reduced frames and lets it steer the fusion. One path takes the
 * skin from the reference alone; the other keeps what the reference and the darkest frame both
 * show, then adds the body and shadows and follows the edges of the picture. Both leave a mask and
 * a face count in the context's people, and without faces the mask is dropped. The last entry
 * point reads these two and shifts block weights to the reference, so a mask must have been made
 * before it has any effect.
 */
#include "tovalin/toolkit/hdr_skin.h"

#include <algorithm>

#include "hdr/frames/guided_lines.h"
#include "hdr/frames/plane_tools.h"
#include "hdr/masks/frame_people.h"
#include "hdr/shot/context.h"
#include "hdr/shot/steps.h"
#include "imgproc/image/layout.h"
#include "mat/map_pixels.h"

namespace tov {
namespace {

using Image = __tag_PXFR_OFFSCREEN;

/// A reduced frame as a TOV_NV21 image.
struct Nv21 {
    // Holds the interleaved colours that image refers to, so the struct has to live as long as
    // image is used. The luma still belongs to the reduced frame.
    Buf<ChromaPair> pairs;
    Image image{};

    Status hdrYuv444ToNV21(const ShotByRole& shot, HdrRole role) {
        const OwnedImage& frame = shot.work.reducedFrames[shot.frameOf(role)];
        const Plane<uint8_t> luma = frame.plane();  // records can't say that it is only read
        // One pair serves 2 by 2 pixels; an odd last column or row gets none.
        pairs = Buf<ChromaPair>::alloc(int64_t{luma.width / 2} * (luma.height / 2));
        if (!pairs) return Status::noMemory;
        const Plane<ChromaPair> vu = pairs.plane(luma.width / 2, luma.height / 2);
        hdrPlanarToSemiPlanar420(frame.plane(1), frame.plane(2), vu);
        image = twoPlaneAsImageNv21(luma, vu);
        return Status::ok;
    }
};

/// Those that the host knows, or what the detector finds at this scale.
Status facesOf(const _tag_TOV_HDR_FACEINFO* known, const Image& image, int scale, bool detect,
               FaceList& faces) {
    if (!detect && known && known->rects) faces.take(known->rects, known->orientations, known->count, 1);
    // Other failures of the detector do not end the run: it goes on with the faces in the list, if
    // there are any.
    if (detect && hdrDetectFaces(image, scale, faces) == Status::noMemory) return Status::noMemory;
    faces.keepInside(image.width, image.height);
    return Status::ok;
}

/// Leaves the run with a mask only when there are faces behind it.
void finish(ShotPeople& people, int faces) {
    people.skinFaceCount = faces;
    // Without this, later steps would find a mask that nothing has filled.
    if (faces == 0) people.skinMask.reset();
}

Status beginMask(Plane<const uint8_t> reference, ShotPeople& people) {
    return people.skinMask.create(reference.width, reference.height, TOV_GRAY8);
}

Status sharedSkin(QcvParallelPool* pool, const KmeExpSettings& host, const Image& image, const Image& second,
                  const Image& mask, int32_t& faceCount) {
    // Set first and filled in at the very end, so the caller sees 0 after any failure.
    faceCount = 0;
    FaceList faces;
    // An empty list from the host is an answer too: no faces, and no detector run. A list that
    // claims faces but has no rectangles is not, and the detector takes over.
    const bool known =
        host.detectFaces == 0 && host.faceList && (host.faceList->count == 0 || host.faceList->rects);
    TOV_TRY(facesOf(host.faceList, image, 16, !known, faces));
    if (faces.count == 0) return Status::ok;
    const Plane<uint8_t> skin = lumaPlane(mask);
    const auto other = Buf<uint8_t>::alloc(int64_t{skin.width} * skin.height);
    if (!other) return Status::noMemory;
    const Plane<uint8_t> there = other.plane(skin.width, skin.height);
    TOV_TRY(hdrExtractSkin(image, faces, skin));
    TOV_TRY(hdrExtractSkin(second, faces, there));
    // Just the first mask is blurred. The second one then cuts it off wherever it has no skin
    // itself.
    TOV_TRY(KME_BoxBlur_Byte(pool, skin, 16, BoxGain::twice));
    // Both frames must agree: 100 and 180 are capped at 255, while 0 and 200 give 0.
    mapPixels(pool, skin, Plane<const uint8_t>(skin), Plane<const uint8_t>(there),
              [](int near, int s) { return near && s ? std::min(near + s, 255) : 0; });
    // The body is painted for the first face alone, which exists because an empty list has
    // returned above.
    hdrPaintBody(faces.faces[0], skin);
    hdrAddShadows(pool, lumaPlane(image), skin);
    faceCount = faces.count;
    return Status::ok;
}

// Smooths the mask along the edges of the guide. The result arrives in soft and is copied back, so
// the mask keeps its own buffer.
Status followEdges(QcvParallelPool* pool, Plane<uint8_t> guide, Plane<uint8_t> skin) {
    const auto wrap = [](Plane<uint8_t> plane) {
        ImageMat mat;
        matWrapData(mat, plane.data, plane.width, plane.height, static_cast<int32_t>(plane.pitch), kU8);
        return mat;
    };
    ImageMat soft;
    TOV_TRY(GuidedFilter1D_HH(pool, wrap(guide), wrap(skin), {8, 1.0}, soft));
    copyPlane(soft.plane(), skin);
    return Status::ok;
}

Status richMask(QcvParallelPool* pool, const KmeExpSettings& host, const ShotByRole& shot,
                ShotPeople& people) {
    Nv21 reference, darkest;
    TOV_TRY(beginMask(shot.reduced(kReference), people));
    TOV_TRY(reference.hdrYuv444ToNV21(shot, kReference));
    TOV_TRY(darkest.hdrYuv444ToNV21(shot, kDarkest));
    int32_t faces = 0;
    TOV_TRY(sharedSkin(pool, host, reference.image, darkest.image, *people.skinMask, faces));
    // The darkest frame is the guide here, although the mask has the size of the reference; the
    // reduced frames must therefore be equally large.
    if (faces > 0)
        TOV_TRY(followEdges(pool, shot.work.reducedFrames[shot.frameOf(kDarkest)].plane(),
                            people.skinMask.plane()));
    finish(people, faces);
    return Status::ok;
}

}  // namespace

Status maskOfReference(const KmeExpSettings& host, const ShotByRole& shot, ShotPeople& people) {
    Nv21 frame;
    FaceList faces;
    TOV_TRY(beginMask(shot.reduced(kReference), people));
    TOV_TRY(frame.hdrYuv444ToNV21(shot, kReference));
    // Unlike sharedSkin(), this does not turn to the detector when the host gave no list; it then
    // ends without a mask.
    TOV_TRY(facesOf(host.faceList, frame.image, 32, host.detectFaces != 0, faces));
    if (faces.count > 0) TOV_TRY(hdrExtractSkin(frame.image, faces, people.skinMask.plane()));
    finish(people, faces.count);
    return Status::ok;
}

}  // namespace tov

using namespace tov;

int32_t KME_GetSkinMaskRearCamera(PlatMemHandle memory, KmeExpContext* context) {
    if (!context || !context->work.fused) return TOV_NO_MEMORY;
    const WorkMemory callers(memory);
    return code(maskOfReference(*context, context->byRole(), context->people));
}

int32_t KME_FusionWithSkinMask(PlatMemHandle memory, KmeExpContext* context) {
    if (!context) return TOV_NO_MEMORY;
    // A shot that falls back to one frame has nothing to mask, which is no error, so this comes
    // before the test of the fused image.
    if (context->outcome.fallbackCode != 0) return TOV_OK;
    if (!context->work.fused) return TOV_NO_MEMORY;
    const WorkMemory callers(memory);
    return code(richMask(context->pool, *context, context->byRole(), context->people));
}

// Works on the caller's images and mask and leaves the mask in the context alone. If no face is
// found, the mask is not written and faceCount is 0.
int32_t GetFaceSkinMask(KmeExpContext* context, PlatMemHandle memory, void*, const Image* image,
                        const Image* second, const Image* mask, int32_t* faceCount) {
    if (!context || !image || !second || !mask || !faceCount) return TOV_INVALID;
    const WorkMemory callers(memory);
    return code(sharedSkin(context->pool, *context, *image, *second, *mask, *faceCount));
}

int32_t KME_FusionHardMaskWithSkinMask(PlatMemHandle, KmeExpContext* context) {
    if (!context) return TOV_INVALID;
    const ShotPeople& people = context->people;
    const ShotBlocks& blocks = context->blocks;
    const auto& weights = context->cells.deghostGrids;
    if (people.skinFaceCount == 0 || !people.skinMask || !weights[0] || blocks.frameGridRows < 4)
        return TOV_OK;
    const Plane<const uint8_t> skin = people.skinMask.plane();
    const uint16_t* const luma = blocks.blockGrid(context->frameOf(kReference));
    // Leaves out the first row and column of blocks and the last two.
    for (int y = 1; y <= blocks.frameGridRows - 3; ++y) {
        for (int x = 1; x <= blocks.frameGridCols - 3; ++x) {
            // Block 1 looks at mask pixel 0, block 5 at pixel 16. Blocks beyond the mask count as
            // having no skin.
            const int px = 4 * (x - 1), py = 4 * (y - 1),
                      s = px < skin.width && py < skin.height ? skin.at(px, py) : 0;
            if (s == 0) continue;
            const int64_t i = int64_t{y} * blocks.frameGridCols + x;
            const int level = luma[i];
            // Up to level 128 the reference takes the whole 255. Above that its share falls
            // towards the skin value: level 192 with s = 100 gives (64 * 255 + 64 * 100) >> 7 =
            // 177, which leaves 78 for the darkest frame. A reference weight that is already
            // higher stays, and full skin of 255 gives 255 at every level up to 256.
            int16_t& reference = weights[kReference][i];
            // Brighter blocks keep some of the darkest frame.
            const int wanted = level < 129 ? 255 : ((256 - level) * 255 + (level - 128) * s) >> 7;
            reference = static_cast<int16_t>(level < 129 ? 255 : std::max<int>(wanted, reference));
            weights[kDarkest][i] = static_cast<int16_t>(255 - reference);
            weights[kBrightest][i] = 0;
        }
    }
    return TOV_OK;
}
