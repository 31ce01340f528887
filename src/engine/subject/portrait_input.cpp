/*
 * Prepares the picture for the portrait segmentation, runs it, and judges a mask. portraitRegion
 * picks the part of the work image that holds the people; preparePortraitSegInput cuts it from the
 * frame, scales it to the size the engine asks for and turns it upright by the first face.
 * runSegmentationTask fills run.mask from that input, so it has to come after. That mask covers
 * run.rect, which is in work coordinates, and is turned like the input, whereas faintMaskNearFace
 * needs one that lies like the work image.
 */
#include "engine/subject/portrait_input.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "base/numeric.h"
#include "engine/filters/morphology.h"
#include "engine/subject/face_list.h"
#include "engine/subject/layer.h"
#include "mat/colour.h"
#include "mat/image_desc.h"
#include "mat/resize.h"
#include "mat/rotate.h"
#include "mat/scale.h"
#include "segmentation/status.h"

namespace tov {
namespace {

/// All bodies with a face, with a tenth around each; the whole image without any.
__tag_rect bodiesWithFaces(const WorkFaceList& people, MatSize work) {
    // Starts inside out, so that the first body with a face sets all four sides. If none does, the
    // check at the end returns the whole image.
    __tag_rect all{work.width, work.height, 0, 0};
    for (int i = 0; i < people.bodyCount; ++i) {
        if (people.bodyFaceIndex[i] < 0) continue;
        const __tag_rect& r = people.bodyRect[i];
        const int margin =
            static_cast<int>(0.1f * static_cast<float>(std::max(r.right - r.left, r.bottom - r.top)));
        all = {std::min(all.left, std::max(r.left - margin, 0)),
               std::min(all.top, std::max(r.top - margin, 0)),
               std::max(all.right, std::min(r.right + margin, work.width)),
               std::max(all.bottom, std::min(r.bottom + margin, work.height))};
    }
    return all.left < all.right && all.top < all.bottom ? all : __tag_rect{0, 0, work.width, work.height};
}

/// Regions that overlap the bodies, or are hardly apart from them.
bool belongsTo(const __tag_rect& bodies, const __tag_rect& region) {
    // Gaps along each axis, negative where the two overlap. With bodies 400 pixels long, a region
    // 15 pixels away belongs to them (0.0375), but one 20 away doesn't.
    const int dx = std::max(region.left - bodies.right, bodies.left - region.right),
              dy = std::max(region.top - bodies.bottom, bodies.top - region.bottom);
    if (dx < 0 && dy < 0) return areaOf(region) > 0;
    const int size = std::max(bodies.right - bodies.left, bodies.bottom - bodies.top);
    return static_cast<float>(std::max({dx, dy, 0})) / static_cast<float>(size) < 0.05f;
}

/// A side close to the image's edge moves onto it: people there go on beyond it.
__tag_rect snapped(const __tag_rect& r, MatSize work) {
    constexpr int kClose = 8;
    // In a width of 640, a left side of 5 becomes 0 and a right side of 633 becomes 640, while 8
    // and 632 stay. Sides beyond the image are brought back too.
    const auto low = [](int side, int size) { return side >= kClose && side < size ? side : 0; };
    const auto high = [](int side, int size) { return side >= 1 && side <= size - kClose ? side : size; };
    return {low(r.left, work.width), low(r.top, work.height), high(r.right, work.width),
            high(r.bottom, work.height)};
}

}  // namespace

__tag_rect portraitRegion(const WorkFaceList& people, MatSize work) {
    // With more faces than bodies, some face has no body to go by, so nothing is cut away.
    if (people.bodyCount < 1 || people.faceCount > people.bodyCount) return {0, 0, work.width, work.height};
    const __tag_rect bodies = bodiesWithFaces(people, work);
    __tag_rect all = bodies;
    const auto times = [](float factor, int side) {
        return truncSat<int>(factor * static_cast<float>(side));
    };
    for (int i = 0; i < people.extraCount; ++i) {
        const __tag_rect& e = people.extraRect[i];
        // Compares with the bodies alone, not with the growing result, so one extra region can't
        // draw in the next.
        if (!belongsTo(bodies, e)) continue;
        // The factors act on coordinates, so the margin depends on the position: a left side of
        // 500 goes to 450, one of 50 to 45. What passes the image's edge is brought back by
        // snapped.
        all = {std::min(times(0.9f, e.left), all.left), std::min(times(0.9f, e.top), all.top),
               std::max(times(1.1f, e.right), all.right), std::max(times(1.1f, e.bottom), all.bottom)};
    }
    return snapped(all, work);
}

Status PortraitRun::findEngine(const TovZvkContext& context) {
    engine = context.segEngine;
    if (engine) return Status::ok;
    const int32_t status = KSEG_Init(nullptr, context.segModelId, &own_);
    // own_ keeps the engine created here apart from one borrowed from the context.
    engine = own_;
    return statusOf(status);
}

Status preparePortraitSegInput(const TovZvkContext& context, QcvParallelPool* pool, PortraitRun& run) {
    const __tag_PXFR_OFFSCREEN& frame = *context.requestMainImage;
    const MatSize work{context.workWidth, context.workHeight};
    run.rect = portraitRegion(context.faces, work);
    TOV_TRY(run.findEngine(context));
    int32_t width = 0, height = 0, channels = 0;
    // The engine has to be there by now, because it tells the size of input and mask.
    TOV_TRY(statusOf(KSEG_GetSegWHC(run.engine, &width, &height, &channels)));

    // Half the frame's size is plenty for the network, and as large as the chroma.
    const int halfWidth = frame.width / 2, halfHeight = frame.height / 2;
    ImageMat half, luma, chroma, colour;
    if (!matTryCreate(half, halfHeight, halfWidth, kU8) || !matTryCreate(luma, height, width, kU8) ||
        !matTryCreate(chroma, height, width, kU8C2) || !matTryCreate(colour, height, width, kU8C3) ||
        !matTryCreate(run.mask, height, width, kU8) || !matTryCreate(run.input, height, width, kU8C3))
        return Status::noMemory;
    downscale2xAverage(pool, lumaPlane(frame), half.plane());

    const float sx = static_cast<float>(halfWidth) / static_cast<float>(work.width),
                sy = static_cast<float>(halfHeight) / static_cast<float>(work.height);
    const auto at = [](int side, float scale) {
        return static_cast<int>(static_cast<float>(side) * scale + 0.5f);
    };
    // The halved luma and the chroma have one size, so the same window cuts the same part from
    // both.
    const int left = at(run.rect.left, sx), top = at(run.rect.top, sy);
    const int w = std::min(at(run.rect.right, sx), halfWidth) - left,
              h = std::min(at(run.rect.bottom, sy), halfHeight) - top;
    if (w < 1 || h < 1) return Status::invalid;
    TOV_TRY(resizeArea8(pool, half.plane().window(left, top, w, h), luma.plane()));
    TOV_TRY(resizeAreaC2(pool, chromaPlane(frame).window(left, top, w, h), chroma.plane<ChromaPair>()));
    const auto convert = frame.format == TOV_NV12 ? convertYuvUvToBgr : convertYuvToBgr;
    convert(pool, luma.plane(), chroma.plane<ChromaPair>(), colour.plane<Bgr>());
    // The mask will come out turned the same way. Without a face the picture stays as it is.
    const int turn = context.faces.faceCount > 0 ? uprightTurn(context.faces.face[0].head) : 0;
    // Networks take squares, so a quarter turn fits.
    return rotatePlane24(pool, turn, colour.plane<Bgr>(), run.input.plane<Bgr>());
}

Status runSegmentationTask(PortraitRun& run) {
    // The engine gets bare pointers, so both mats need the size that it reported.
    return statusOf(KSEG_DoSegment(run.engine, run.input.data, run.mask.data));
}

Status faintMaskNearFace(QcvParallelPool* pool, Plane<const uint8_t> mask, Faces faces,
                         const __tag_rect& maskRect, MatSize work, bool& faint) {
    faint = false;
    const int w = maskRect.right - maskRect.left, h = maskRect.bottom - maskRect.top;
    if (faces.size() != 1 || w < 1 || h < 1) return Status::ok;
    // A steep curve around the middle: 128 stays 128, while 96 drops to 30.
    std::array<uint8_t, 256> sharp;
    for (int i = 0; i < 256; ++i)
        sharp[static_cast<size_t>(i)] =
            static_cast<uint8_t>(255 / (1 + std::exp(-(16.0 * i - 2048) / 255)) + 0.5);
    Layer sure;
    TOV_TRY(sure.make(mask.width, mask.height));
    sure.each([&](int x, int y) { return sharp[mask.at(x, y)]; });
    sure.apply(pool, dilate5x5);

    __tag_rect around, outer;
    expandFaceRect(faces[0], {0.6f, 0.6f, 0.8f, 0}, 4, work, around, outer);
    // From work coordinates to cells of the mask: in a rect that starts at 100 and is 400 wide, a
    // side at 300 lands on 200 * 256 / 400 = 128 of 256 cells.
    const auto place = [](int side, int from, int size, int cells) {
        return truncSat<int>(static_cast<float>(side - from) * static_cast<float>(cells) /
                             static_cast<float>(size));
    };
    const int left = std::max(place(around.left, maskRect.left, w, mask.width), 0),
              top = std::max(place(around.top, maskRect.top, h, mask.height), 0);
    const int right = std::min(place(around.right, maskRect.left, w, mask.width), mask.width - 1),
              bottom = std::min(place(around.bottom, maskRect.top, h, mask.height), mask.height - 1);
    // Counts weak values, 33 to 127, that have no value of 128 or more within 2 pixels, so the
    // soft rim of a firm mask doesn't count. Four such pixels are enough.
    int count = 0;
    for (int y = top; y < bottom; ++y)
        for (int x = left; x < right; ++x) count += sure.at(x, y) < 128 && mask.at(x, y) > 32;
    faint = count > 3;
    return Status::ok;
}

}  // namespace tov
