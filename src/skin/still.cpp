// Skin in single pictures: of given faces, and by colour alone.
#include <algorithm>

#include "skin/engine.h"
#include "skin/face_region.h"
#include "skin/toolkit/colours.h"
#include "skin/toolkit/likelihood.h"
#include "tovalin/toolkit/skin_geometry.h"
#include "tovalin/toolkit/skin_images.h"
#include "tovalin/toolkit/skin_matting.h"

namespace {

using namespace tov::skin;
using tov::Buf;
using tov::truncSat;

/// A face in the coordinates of the image that was cut out and shrunk.
struct PlacedFace : MskdFaceFeat {
    // Owns the memory behind `points`, so the face has to live until the matting has read it.
    Buf<__tag_point> own;

    // Moves face i into the cut picture: each coordinate loses the region's corner and is divided
    // by the scale. With a corner at 100 and a scale of 2, a left edge of 140 becomes 20. Points
    // get another half before they are truncated, which rounds them, while edges are cut off: 145
    // gives 22 as an edge and 23 as a point.
    int32_t place(PlatMemHandle memory, const MskdFaceInfo& faces, int64_t i, const FacePart& part) {
        const auto at = [&](int32_t c, int32_t corner, float half) {
            return truncSat<int32_t>(static_cast<float>(c - corner) / part.scale + half);
        };
        const __tag_rect &r = faces.rects[i], &region = part.region;
        rect = {at(r.left, region.left, 0), at(r.top, region.top, 0), at(r.right, region.left, 0),
                at(r.bottom, region.top, 0)};
        angle = faces.angles[i];
        // A face may come without points, because the list has none or because its own entry is
        // null; both end as a count of 0 and a null pointer.
        count = faces.points && faces.points[i].points ? faces.points[i].count : 0;
        points = nullptr;
        if (count < 1) return 0;
        own = Buf<__tag_point>::alloc(count, memory);
        if (!own) return MSKD_NO_MEMORY;
        points = own.data();
        const auto inside = [&](__tag_point p) -> __tag_point {
            return {within(p.x, part.picture.width), within(p.y, part.picture.height)};
        };
        for (int64_t k = 0; k < count; ++k) {
            const __tag_point p = faces.points[i].points[k];
            points[k] = inside({at(p.x, region.left, 0.5f), at(p.y, region.top, 0.5f)});
        }
        const __tag_point a = inside({rect.left, rect.top}), b = inside({rect.right, rect.bottom});
        rect = {a.x, a.y, b.x, b.y};
        return 0;
    }
};

// Finds the skin of face i in a cut-out of its own and pastes the result into the shared mask. The
// cut comes first, since place() needs its region and scale, and `found` must be as large as its
// picture.
int32_t addFace(PlatMemHandle memory, const MskdImg& image, const MskdFaceInfo& faces, int64_t i,
                const MskdMsk& mask) {
    const int64_t angle = faces.angles[i], size = faceSize(faces.rects[i], angle);
    if (size < 1) return MSKD_BAD_BLOCK;
    // This one ratio, taken from the widths, serves both directions below.
    const float ratio = static_cast<float>(image.width) / static_cast<float>(mask.width);
    FacePart part(memory);
    MSKD_TRY(part.cut(image, faces.rects[i], angle, size, ratio, {.tolerance = 15}));
    const OwnImage found(memory, part.picture.width, part.picture.height);
    if (!found) return MSKD_NO_MEMORY;
    PlacedFace face{};
    MSKD_TRY(face.place(memory, faces, i, part));
    MSKD_TRY(kfvideomskd_Facematting_Img(memory, &part.picture, &face, found.get(), 0));
    // Edges are rounded to whole mask pixels: at a ratio of 4, 101 gives 25 and 102 gives 26.
    const auto inMask = [=](int32_t c) { return truncSat<int32_t>(static_cast<float>(c) / ratio + 0.5); };
    const __tag_rect& r = part.region;
    KSE_PasteFaceMask(*found, {inMask(r.left), inMask(r.top), inMask(r.right), inMask(r.bottom)},
                      bytesOf(mask), 10);
    return 0;
}

/// The image as YUYV, as large as the mask.
int32_t shrinkTo(PlatMemHandle memory, const MskdImg& image, const MskdMsk& mask, MskdImg& out) {
    // Shrinks in the image's own format and converts afterwards, so that the conversion handles no
    // more pixels than the mask has. `small` ends with this call, whereas `out` is left to the
    // caller.
    OwnPicture small(memory);
    MSKD_TRY(kfvideomskd_ImgCreate(memory, &small, image.format, mask.width, mask.height));
    // This call takes whole factors and the division drops the remainder: an image 1000 wide and a
    // mask 333 wide give 3.
    if (image.format == MSKD_I420) {
        MSKD_TRY(kfvideomskd_ImgZoomOut_SimpleIntegr(memory, &image, &small, image.width / mask.width,
                                                     image.height / mask.height));
    } else {
        MSKD_TRY(kfvideomskd_ImgZoomOut_Simple(memory, &image, &small));
    }
    MSKD_TRY(kfvideomskd_ImgCreate(memory, &out, MSKD_YUYV, mask.width, mask.height));
    return kfvideomskd_ImgTrans(&small, &out);
}

}  // namespace

int64_t KSE_Image_SkinExtract(KseEngine* engine, const MskdImg* given, const MskdFaceInfo* faces,
                              MskdMsk* mask) {
    if (!faces || !faces->rects) return refuse(MSKD_NULL, "there is no list of faces");
    if (faces->count < 1) return refuse(MSKD_NO_FACE, "the list of faces is empty");
    if (!engine || !given || !mask) return refuse(MSKD_NULL, kMissing);
    MskdImg image;
    MSKD_TRY(openImage(*given, image));
    // A mask without pixels gets its size and memory from the engine; one that brings its own has
    // to fit the image.
    if (!mask->data) {
        const MaskSize size = maskSizeFor(*faces, image.width, image.height);
        MSKD_TRY(engine->give(*mask, size.width, size.height));
    } else if (!fits(*mask, image)) {
        return refuse(MSKD_BAD_MASK, kOtherMask);
    }
    // Cleared once, before the loop, because the faces share the mask; clearing it later would
    // wipe out those already pasted.
    clearPixels(kfvideomskd_MyMaskToMyImg(mask));
    // The adjustment works on a copy, which leaves the caller's list as it was.
    OwnFaces adjusted(engine->memory);
    MSKD_TRY(kfvideomskd_FaceinfoCpy(engine->memory, faces, &adjusted));
    MSKD_TRY(kfvideomskd_FaceinfoAdjust(&adjusted, image.width, image.height));
    for (int64_t i = 0; i < adjusted.count; ++i)
        MSKD_TRY(endOfFace(addFace(engine->memory, image, adjusted, i, *mask)));
    return 0;
}

int64_t KSE_Image_AllSkinExtract(KseEngine* engine, const MskdImg* given, MskdMsk* mask) {
    if (!engine || !given || !mask) return refuse(MSKD_NULL, kMissing);
    MskdImg image;
    MSKD_TRY(openImage(*given, image));
    if (!mask->data) {
        // Finds the smallest whole divisor that brings the area down to 262144 pixels. For 1920 x
        // 1080, 2 leaves 518400 and 3 leaves 230400, so the mask becomes 640 x 360.
        int64_t n = 1;
        while (int64_t{image.width} * image.height / (n * n) > 262144) ++n;
        // A long, thin image could divide to 0, hence the least size of 1.
        MSKD_TRY(engine->give(*mask, std::max<int64_t>(image.width / n, 1),
                              std::max<int64_t>(image.height / n, 1)));
    } else if (!fits(*mask, image)) {
        return refuse(MSKD_BAD_MASK, kOtherMask);
    } else if (mask->pitch != tov::roundUp(mask->width, 4)) {
        return refuse(MSKD_BAD_MASK, "the mask's pitch isn't its width, rounded up to a multiple of 4");
    }
    clearPixels(kfvideomskd_MyMaskToMyImg(mask));
    OwnPicture small(engine->memory);
    MSKD_TRY(shrinkTo(engine->memory, image, *mask, small));
    const uint8_t* const table = tov::kseSkinLikelihoodTable();
    const auto out = bytesOf(*mask);
    // `small` has the mask's size, so a place in one is the same place in the other.
    forColours(small, [&](int x, int y, Colour p) { out.at(x, y) = tov::skinAt(table, p.a, p.b, p.c); });
    return 0;
}
