/*
 * Decides whether a depth camera's frames can guide the matching of the pair, and if so converts
 * them to what the matcher reads. depthCamValidRatio sets the usable flags first.
 * prepareDepthPrior then rectifies each usable frame through the main camera's maps, turns it,
 * unpacks its words to bytes and warps them with the main view's correction. A fit against the
 * feature matches gives the disparity offset; without one, both flags are cleared and the
 * matcher's record stays unfilled.
 */
#include "engine/depth_camera.h"

#include <algorithm>
#include <cmath>
#include <optional>
#include <utility>

#include "base/numeric.h"
#include "engine/rectify/bordered_warp.h"
#include "engine/rectify/remap.h"
#include "engine/rectify/warp.h"
#include "engine/stereo/depth_fit.h"
#include "engine/subject/face_list.h"
#include "mat/map_pixels.h"
#include "mat/rotate.h"

namespace tov {
namespace {

float longerSide(int width, int height) { return static_cast<float>(std::max(width, height)); }

/// Where in a depth camera's frame each of its rectified pixels is to be found, along one axis. Its frame
/// covers the main one; it keeps its own size, and reads the main maps at their nearest entry.
struct Axis {
    float toFrame;  // from main frame to depth frame
    int length;

    int operator()(float position) const {
        const int i = truncSat<int>(std::floor(position * toFrame + 0.5f));
        if (i >= 0 && i < length) return i;
        // Mirrors about the edge pixel without repeating it: with a length of 640, -1 reads 1 and
        // 640 reads 638. The clamp comes first because a saturated int could overflow in the
        // mirror arithmetic.
        return borderInterpolate(clampTo(i, -(1 << 28), 1 << 28), length, kBorderReflect101);
    }
};

Status depthCamRectifyPlane(const TovZvkContext& c, const ImageMat& frame, ImageMat& rectified) {
    const FrameMap map = frameMap(c.maps.mainMapX, c.maps.mainMapY, c.maps.mainMapSize);
    if (!matTryCreate(rectified, frame.rows, frame.cols, kU16)) return Status::noMemory;
    const auto nearest = [](int i, int from, int to) {
        // Rounding can reach one past the end: from 640 to 320, entry 639 gives (204480 + 320) /
        // 640 = 320, which is cut to 319. The product is taken in 64 bits.
        return std::min(static_cast<int>((int64_t{i} * to + from / 2) / from), to - 1);
    };
    const Axis column{static_cast<float>(frame.cols) / static_cast<float>(c.requestMainImage->width),
                      frame.cols};
    const Axis row{static_cast<float>(frame.rows) / static_cast<float>(c.requestMainImage->height),
                   frame.rows};
    forBands(c.bandPool, frame.rows, bands(8), [&](int first, int end, int) {
        for (int y = first; y < end; ++y) {
            const int mapY = nearest(y, frame.rows, map.x.height);
            auto* const to = rectified.row<uint16_t>(y);
            for (int x = 0; x < frame.cols; ++x) {
                const int mapX = nearest(x, frame.cols, map.x.width);
                // Words are copied, never interpolated: a depth word packs two fields, and a mean
                // of two words would mix their bits.
                to[x] = frame.row<uint16_t>(row(map.y.at(mapX, mapY)))[column(map.x.at(mapX, mapY))];
            }
        }
    });
    return Status::ok;
}

/// As the pair is turned.
constexpr auto& depthCamRotatePlane = rotateMat;

/// Makes a plane of the bytes that `of` takes from the camera's words.
template <class F>
Status unpack(const TovZvkContext& c, const ImageMat& words, F of, ImageMat& out) {
    if (!matTryCreate(out, words.rows, words.cols, kU8)) return Status::noMemory;
    mapPixels(c.bandPool, out.plane(), words.plane<const uint16_t>(), of);
    return Status::ok;
}

/// Corrects a plane of any size as the pair was.
Status warpPlaneScaled(const TovZvkContext& c, const Mat3& correction, ImageMat& plane) {
    // A default Mat3 stands for no correction, which saves the copy.
    if (correction == Mat3{}) return Status::ok;
    ImageMat before;
    TOV_TRY(matCopyTo(plane, before));
    // The correction is given in pixels of the rectified pair, while this plane keeps the depth
    // camera's resolution. On a plane half as wide as the pair, a shift of 8 columns has to become
    // 4.
    const Mat3 scaled =
        scaleHomographyPair(correction, static_cast<double>(plane.cols) / c.rectifiedMainLuma.cols,
                            static_cast<double>(plane.rows) / c.rectifiedMainLuma.rows);
    return warpGrayPlaneNearest(c.bandPool, before.plane(), plane.plane(), scaled);
}
Status warpPlanePairScaled(const TovZvkContext& c, const Mat3& correction, ImageMat& a, ImageMat& b) {
    TOV_TRY(warpPlaneScaled(c, correction, a));
    return warpPlaneScaled(c, correction, b);
}

// A depth byte counts steps of 32 millimetres: 1000 becomes 31 and the largest value, 8191,
// becomes 255. prepareDepthPrior divides its scale by the same 32, so the two must change
// together.
Status depthCamDepthStep(const TovZvkContext& c, int degree, const Mat3& correction, DepthCameraView& view) {
    ImageMat rectified, words;
    TOV_TRY(depthCamRectifyPlane(c, c.depthCam.depth, rectified));
    TOV_TRY(depthCamRotatePlane(c.bandPool, degree, rectified, words));
    // 13 bits of millimetres below 3 bits of confidence.
    TOV_TRY(unpack(
        c, words, [](uint16_t w) { return (w & 0x1fff) >> 5; }, view.depth));
    // The three confidence bits stay at the top of the byte, so a confidence of 3 becomes 96 and 7
    // becomes 224.
    TOV_TRY(unpack(
        c, words, [](uint16_t w) { return w >> 8 & 0xe0; }, view.confidence));
    return warpPlanePairScaled(c, correction, view.depth, view.confidence);
}

Status depthCamSecondStep(const TovZvkContext& c, int degree, const Mat3& correction, DepthCameraView& view) {
    ImageMat rectified, words;
    TOV_TRY(depthCamRectifyPlane(c, c.depthCam.infrared, rectified));
    TOV_TRY(depthCamRotatePlane(c.bandPool, degree, rectified, words));
    // Saturates, since a plain cast would turn 300 into 44.
    TOV_TRY(unpack(
        c, words, [](uint16_t w) { return std::min<int>(w, 255); }, view.infrared));
    return warpPlaneScaled(c, correction, view.infrared);
}

/// Turns rectangles, their last row and column included, clockwise with a frame.
void rotateRectPair(__tag_rect (&rects)[2], MatSize frame, int degree) {
    // One quarter turn per round, with the frame's sides swapped after each. In a 640 x 480 frame,
    // left 10, top 20, right 100, bottom 50 becomes left 429, top 10, right 459, bottom 100.
    for (; degree > 0; degree -= 90, std::swap(frame.width, frame.height))
        for (__tag_rect& r : rects)
            r = {frame.height - 1 - r.bottom, r.left, frame.height - 1 - r.top, r.right};
}

void findPeople(const TovZvkContext& c, int imageDegree, int degree, DepthCameraView& view) {
    WorkFaceList f = c.faces;
    // The faces are turned by imageDegree but the pair by degree, so a copy of the list is turned
    // back by the difference. Adding 360 keeps it from being negative: 0 and 90 give 270.
    zvkRotateFaceListBack(f, {c.mainLumaPlane.cols, c.mainLumaPlane.rows},
                          (imageDegree - degree + 360) % 360);
    const MatSize frame{c.rectifiedMainLuma.cols, c.rectifiedMainLuma.rows};
    for (int i = 0; i < f.faceCount; ++i) {
        __tag_rect outer;
        expandFaceRect(f.face[i], {0.25f, 0.25f, 0, 1}, 0, frame, view.people[i], outer);
    }
    view.prior.people = view.people;
    view.prior.peopleCount = f.faceCount;
}

/// Describes the planes to the matcher. `toWork` leads from pixels of the request's frame to rectified ones.
void matcherPriorFill(const TovZvkContext& c, int degree, float toWork, DepthCameraView& view) {
    // Reads the scale and offset from the context, so prepareDepthPrior has to store both first.
    const DepthCamera& d = c.depthCam;
    MatcherPriorRecord& prior = view.prior;
    prior.depthPlane = view.depth.plane();
    prior.confidencePlane = view.confidence.plane();
    if (!view.infrared.empty()) prior.secondPlane = view.infrared.plane();
    prior.depthScale = d.depthDisparityScale;
    prior.depthOffset = d.depthDisparityOffset;
    // Each quarter turn takes (x, y) to (-y, x): a baseline of (50, 0) becomes (0, 50) at 90
    // degrees and (-50, 0) at 180.
    if (d.params) {
        const auto& p = *d.params;
        prior.baselineX = p[6];
        prior.baselineY = p[7];
        // The baseline turns clockwise, as the planes do.
        for (int turn = 0; turn < degree; turn += 90)
            prior.baselineX = -std::exchange(prior.baselineY, prior.baselineX);
        prior.focal = (p[13] + p[14]) / 2 * toWork;
    }
    if (d.usageState != 2) return;
    for (int i = 0; i < 2; ++i) {
        const int32_t* const corner = d.depthMaskRects + 4 * i;
        view.regions[i] = {corner[0], corner[1], corner[2], corner[3]};
    }
    // The corners refer to the depth frame before it was turned, hence its original size here.
    rotateRectPair(view.regions, {d.depth.cols, d.depth.rows}, degree);
    prior.regionRects = view.regions;
}

}  // namespace

void depthCamValidRatio(TovZvkContext& c) {
    DepthCamera& d = c.depthCam;
    // Cleared first, so that each early return denies both frames.
    d.depthPriorUsable = d.depthSecondUsable = false;
    // The calibration test also protects prepareDepthPrior, which dereferences
    // transformedCalibration unchecked. An empty frame has to be refused here because it would
    // pass the ratio below as 0 >= 0.
    if (c.stereoMethod != 4 || d.usageState == 0 || !c.calibration || c.maps.anyAngle() || d.depth.empty())
        return;
    int64_t count = 0;
    for (int y = 0; y < d.depth.rows; ++y) {
        const auto* const row = d.depth.row<uint16_t>(y);
        count += d.depth.cols - std::count(row, row + d.depth.cols, 0);
    }
    // Compares without dividing: a 640 x 480 frame needs 30720 nonzero words.
    d.depthPriorUsable = 10 * count >= d.depth.total();
    d.depthSecondUsable =
        d.depthPriorUsable && d.infrared.rows == d.depth.rows && d.infrared.cols == d.depth.cols;
}

Status prepareDepthPrior(TovZvkContext& c, int imageDegree, int degree, const SelfCalibration& calibration,
                         DepthCameraView& view) {
    DepthCamera& d = c.depthCam;
    if (!d.depthPriorUsable) return Status::ok;
    TOV_TRY(depthCamDepthStep(c, degree, calibration.correction.main, view));
    if (d.depthSecondUsable) TOV_TRY(depthCamSecondStep(c, degree, calibration.correction.main, view));

    const CalibrationFloats& pair = *c.transformedCalibration;
    const MatSize frame{c.rectifiedMainLuma.cols, c.rectifiedMainLuma.rows};
    const float toWork = longerSide(frame.width, frame.height) /
                         longerSide(c.requestMainImage->width, c.requestMainImage->height);
    const float focal = (pair[kMainFocalX] + pair[kMainFocalY]) / 2 * toWork;
    // Disparity is focal length times baseline over depth, here per depth byte. With a focal
    // length of 1600 pixels and a baseline of 20 millimetres the scale is 1000, so byte 31 gives
    // about 32 pixels before the offset.
    d.depthDisparityScale = focal * std::hypot(pair[kTranslationX], pair[kTranslationY]) / 32;
    std::optional<float> offset;
    TOV_TRY(depthPriorCalibrate(c.bandPool, view.depth.plane(), frame, d.depthDisparityScale,
                                calibration.rectMatches.data(), calibration.rectMatchCount, offset));
    // Returns ok so that the request can go on without the prior. The view's planes are filled by
    // now but its record isn't, so depthPriorUsable must be read again after this call.
    if (!offset) {
        d.depthPriorUsable = d.depthSecondUsable = false;
        return Status::ok;
    }
    d.depthDisparityOffset = *offset;
    matcherPriorFill(c, degree, toWork, view);
    findPeople(c, imageDegree, degree, view);
    return Status::ok;
}

}  // namespace tov
