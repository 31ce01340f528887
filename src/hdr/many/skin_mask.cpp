/*
 * Builds a skin mask at the size of the reduced frames, zero where there is no skin. One path
 * takes the skin of the reference alone; the richer one keeps what the darkest frame shows as skin
 * too, then adds body and shadows and follows the darkest frame's edges. Both clear the mask, turn
 * reduced frames into NV21 images, look for faces and drop the mask when there are none. The last
 * function shifts block weights towards the reference by that mask and face count, so one of the
 * paths must have run before it.
 */
#include "tovalin/toolkit/hdr_skin.h"

#include <algorithm>

#include "hdr/frames/guided_lines.h"
#include "hdr/frames/plane_tools.h"
#include "hdr/many/context.h"
#include "hdr/masks/frame_people.h"
#include "imgproc/image/layout.h"
#include "mat/map_pixels.h"

namespace tov {
namespace {

using Image = __tag_PXFR_OFFSCREEN;

/// A reduced frame as a TOV_NV21 image.
struct Nv21 {
    Buf<ChromaPair> pairs;
    Image image{};

    Status hdrYuv444ToNV21(const KmeExpContext& c, HdrRole role) {
        const Plane<uint8_t> luma = c.reduced(role);
        pairs = Buf<ChromaPair>::alloc(int64_t{luma.width / 2} * (luma.height / 2), c.memory);
        if (!pairs) return Status::noMemory;
        const Plane<ChromaPair> vu = pairs.plane(luma.width / 2, luma.height / 2);
        hdrPlanarToSemiPlanar420(c.reduced(role, 1), c.reduced(role, 2), vu);
        // The image points into the context's luma and into `pairs`, so this object must live as
        // long as the image is used.
        image = twoPlaneAsImageNv21(luma, vu);
        return Status::ok;
    }
};

/// Those that the host knows, or what the detector finds at this scale.
Status facesOf(const KmeExpContext& c, const Image& image, int scale, bool detect, FaceList& faces,
               PlatMemHandle memory) {
    if (!detect && c.faceList && c.faceList->rects)
        faces.take(c.faceList->rects, c.faceList->orientations, c.faceList->count, 1);
    // Lack of memory stops the work; after another failure of the detector it goes on with the
    // faces in the list, maybe none.
    if (detect && hdrDetectFaces(image, scale, faces, memory) == Status::noMemory) return Status::noMemory;
    faces.keepInside(image.width, image.height);
    return Status::ok;
}

/// Leaves the context with a mask only when there are faces behind it.
void finish(KmeExpContext& c, int faces) {
    c.people.skinFaceCount = faces;
    // The tone steps take the mere presence of a mask as a sign of skin, so an empty one must not
    // stay.
    if (faces == 0) c.people.skinMask.reset();
}

Status beginMask(KmeExpContext& c, PlatMemHandle memory) {
    const Plane<uint8_t> luma = c.reduced(kReference);
    TOV_TRY(c.people.skinMask.create(luma.width, luma.height, TOV_GRAY8, memory));
    for (int y = 0; y < luma.height; ++y)
        std::fill_n(c.people.skinMask.plane().row(y), luma.width, uint8_t{0});
    return Status::ok;
}

Status maskOfReference(KmeExpContext& c, PlatMemHandle memory) {
    Nv21 frame;
    FaceList faces;
    TOV_TRY(beginMask(c, memory));
    TOV_TRY(frame.hdrYuv444ToNV21(c, kReference));
    TOV_TRY(facesOf(c, frame.image, 32, c.detectFaces != 0, faces, memory));
    if (faces.count > 0) TOV_TRY(hdrExtractSkin(frame.image, faces, c.people.skinMask.plane(), memory));
    finish(c, faces.count);
    return Status::ok;
}

Status sharedSkin(const KmeExpContext& c, PlatMemHandle memory, const Image& image, const Image& second,
                  const Image& mask, int32_t& faceCount) {
    faceCount = 0;
    FaceList faces;
    // A list with count 0 is an answer too: nobody is there, and the detector isn't run. A count
    // without rectangles is no answer.
    const bool known = c.detectFaces == 0 && c.faceList && (c.faceList->count == 0 || c.faceList->rects);
    TOV_TRY(facesOf(c, image, 16, !known, faces, memory));
    if (faces.count == 0) return Status::ok;
    const Plane<uint8_t> skin = lumaPlane(mask);
    const auto other = Buf<uint8_t>::alloc(int64_t{skin.width} * skin.height, memory);
    if (!other) return Status::noMemory;
    const Plane<uint8_t> there = other.plane(skin.width, skin.height);
    TOV_TRY(hdrExtractSkin(image, faces, skin, memory));
    TOV_TRY(hdrExtractSkin(second, faces, there, memory));
    TOV_TRY(KME_BoxBlur_Byte(c.pool, skin, 16, BoxGain::twice));
    // Both frames must show skin: 100 and 80 give 180, 200 and 100 are cut to 255, and a zero in
    // either gives 0. The body is painted after this, or the test could cut it away again.
    mapPixels(c.pool, skin, Plane<const uint8_t>(skin), Plane<const uint8_t>(there),
              [](int near, int s) { return near && s ? std::min(near + s, 255) : 0; });
    hdrPaintBody(faces.faces[0], skin);
    hdrAddShadows(c.pool, lumaPlane(image), skin);
    // Set last, so a failure on the way reports 0 faces.
    faceCount = faces.count;
    return Status::ok;
}

Status followDarkest(KmeExpContext& c) {
    const auto wrap = [](Plane<uint8_t> plane) {
        ImageMat mat;
        matWrapData(mat, plane.data, plane.width, plane.height, static_cast<int32_t>(plane.pitch), kU8);
        return mat;
    };
    const Plane<uint8_t> skin = c.people.skinMask.plane();
    ImageMat soft;
    TOV_TRY(GuidedFilter1D_HH(c.pool, wrap(c.reduced(kDarkest)), wrap(skin), {8, 1.0}, soft));
    // The filter writes to a buffer of its own, so the result is copied back row by row; the
    // pitches can differ.
    for (int y = 0; y < skin.height; ++y) std::copy_n(soft.row(y), skin.width, skin.row(y));
    return Status::ok;
}

Status richMask(KmeExpContext& c, PlatMemHandle memory) {
    Nv21 reference, darkest;
    TOV_TRY(beginMask(c, memory));
    TOV_TRY(reference.hdrYuv444ToNV21(c, kReference));
    TOV_TRY(darkest.hdrYuv444ToNV21(c, kDarkest));
    int32_t faces = 0;
    TOV_TRY(sharedSkin(c, memory, reference.image, darkest.image, *c.people.skinMask, faces));
    if (faces > 0) TOV_TRY(followDarkest(c));
    finish(c, faces);
    return Status::ok;
}

}  // namespace
}  // namespace tov

using namespace tov;

int32_t KME_GetSkinMaskRearCamera(PlatMemHandle memory, KmeExpContext* context) {
    return context ? code(maskOfReference(*context, memory)) : TOV_INVALID;
}

int32_t KME_FusionWithSkinMask(PlatMemHandle memory, KmeExpContext* context) {
    if (!context) return TOV_INVALID;
    // After a fallback no mask is made, and an existing one isn't touched.
    return context->outcome.fallbackCode != 0 ? TOV_OK : code(richMask(*context, memory));
}

// `mask` is the output: const covers the image's description, not its pixels.
int32_t GetFaceSkinMask(KmeExpContext* context, PlatMemHandle memory, void*, const Image* image,
                        const Image* second, const Image* mask, int32_t* faceCount) {
    if (!context || !image || !second || !mask || !faceCount) return TOV_INVALID;
    return code(sharedSkin(*context, memory, *image, *second, *mask, *faceCount));
}

int32_t KME_FusionHardMaskWithSkinMask(PlatMemHandle, KmeExpContext* context) {
    if (!context) return TOV_INVALID;
    const KmeExpContext& c = *context;
    if (c.people.skinFaceCount == 0 || c.blocks.frameGridRows < 4 || !c.people.skinMask) return TOV_OK;
    const Plane<uint8_t> skin = c.people.skinMask.plane();
    const uint16_t* const luma = c.blocks.blockGrid(c.frameOf(kReference));
    // The loops leave out the first cell and the last two; with 4 rows just y = 1 remains.
    for (int y = 1; y <= c.blocks.frameGridRows - 3; ++y) {
        for (int x = 1; x <= c.blocks.frameGridCols - 3; ++x) {
            // A cell covers 4 reduced pixels each way, and cell 1 starts at pixel 0. Its upper
            // left pixel speaks for the whole cell.
            const int px = 4 * (x - 1), py = 4 * (y - 1),
                      s = px < skin.width && py < skin.height ? skin.at(px, py) : 0;
            if (s == 0) continue;
            const int64_t i = int64_t{y} * c.blocks.frameGridCols + x;
            const int level = luma[i];
            int16_t& reference = c.cells.weightGrids[kReference][i];
            // Brighter blocks keep some of the darkest frame.
            const int wanted = level < 129 ? 255 : ((256 - level) * 255 + (level - 128) * s) >> 7;
            // Up to level 128 the reference takes everything. Level 192 with skin 100 gives (64 *
            // 255 + 64 * 100) >> 7 = 177, unless the reference had more already.
            reference = static_cast<int16_t>(level < 129 ? 255 : std::max<int>(wanted, reference));
            // The three weights sum to 255: with 177 for the reference, the darkest frame gets 78
            // and the brightest nothing.
            c.cells.weightGrids[kDarkest][i] = static_cast<int16_t>(255 - reference);
            c.cells.weightGrids[kBrightest][i] = 0;
        }
    }
    return TOV_OK;
}
