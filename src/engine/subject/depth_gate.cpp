/*
 * Turns a depth camera's frame into levels of the map's kind, and uses holes in such levels to
 * push wrongly near parts of a map to its far end. The gate first finds holes with a near rim,
 * then takes out the subject's window and dark pixels, shrinks what is left and only then changes
 * map and weights in place. Lower levels are nearer, and 0 means no depth. The masks `holes` and
 * `scratch` take turns as source and target, so the order of the steps matters.
 */
#include "engine/subject/depth_gate.h"

#include <algorithm>

#include "engine/filters/morphology.h"
#include "engine/subject/subject_windows.h"
#include "mat/masks.h"
#include "mat/percentiles.h"
#include "mat/regions.h"
#include "mat/rotate.h"

namespace tov {
namespace {

enum : uint8_t { kRejected = 1, kAccepted = 2, kHole = 255 };

/// Leaves the holes whose rim is near, as a mask. `far` is set within two pixels of what isn't near.
Status keepEnclosed(Plane<uint8_t> holes, Plane<const uint8_t> far) {
    const int right = holes.width - 1, bottom = holes.height - 1;
    TOV_TRY(forRegions(holes, kHole, [&](FloodFill& fill, __tag_point seed) {
        bool open = false;
        // The whole hole has to be seen before it can be judged, hence a second fill for those
        // that pass. Both labels differ from kHole, so a judged hole isn't taken for a new one.
        fill(seed, kRejected, 8, [&](int x, int y) {
            open |= x == 0 || y == 0 || x == right || y == bottom || far.at(x, y) != 0;
        });
        if (!open) fill(seed, kAccepted, 8);
    }));
    for (int y = 0; y <= bottom; ++y)
        for (int x = 0; x <= right; ++x) holes.at(x, y) = holes.at(x, y) == kAccepted ? 255 : 0;
    return Status::ok;
}

}  // namespace

Status depthCameraLevels(QcvParallelPool* pool, const DepthCamera& camera, int degree, MatSize size, int minD,
                         int numD, ImageMat& levels) {
    constexpr int kMillimetres = 0x1fff;  // the bits above say how sure the camera is
    ImageMat words;
    TOV_TRY(rotateMat(pool, degree, camera.depth, words));
    if (!matTryCreate(levels, size.height, size.width, kU8)) return Status::noMemory;
    const float toLevels = 255.0f / static_cast<float>(numD);
    for (int y = 0; y < size.height; ++y) {
        // Takes the nearest sample without smoothing, which would mix depths across a rim. The
        // product is made in 64 bits before the division.
        const auto* const row = words.row<uint16_t>(static_cast<int>(int64_t{y} * words.rows / size.height));
        for (int x = 0; x < size.width; ++x) {
            const int depth = row[int64_t{x} * words.cols / size.width] & kMillimetres;
            const float disparity = camera.depthDisparityScale * 32 / static_cast<float>(std::max(depth, 1)) +
                                    camera.depthDisparityOffset;
            // Large disparities get low levels. With numD 64, a disparity 32 above minD gives
            // 255.5 - 127.5 = 128. Anything nearer than the range is clamped to 1, as 0 is kept
            // for no depth.
            const float inRange = disparity - static_cast<float>(minD), level = 255.5f - inRange * toLevels;
            // What lies behind the range is as good as not measured: a gap shows it, and is to be opened.
            levels.row(y)[x] =
                depth && inRange >= 0.5f ? static_cast<uint8_t>(std::clamp(level, 1.0f, 255.0f)) : 0;
        }
    }
    return Status::ok;
}

Status subjectMaskDepthGate(QcvParallelPool* pool, Faces faces, Plane<const uint8_t> measured,
                            Plane<const uint8_t> luma, Plane<const uint8_t> texture, Plane<uint8_t> map,
                            Plane<uint32_t> weights) {
    constexpr int kDark = 31;
    if (faces.size() > 1) return Status::ok;
    ImageMat holes, scratch, far;
    for (ImageMat* m : {&holes, &scratch, &far})
        if (!matTryCreate(*m, map.height, map.width, kU8)) return Status::noMemory;
    const Percentiles range = mapPercentileRange(measured, 50);
    // A quarter of the way from near to far: for 40 and 200 the threshold is 80, and a rim with
    // levels above that isn't near.
    maskAboveThreshold(pool, measured, scratch.plane(), (3 * range.low + range.high) / 4);
    dilate5x5(pool, scratch.plane(), far.plane());
    maskBelowThreshold(pool, measured, holes.plane(), 1);
    // Eroding and then dilating by the same size drops specks and slits narrower than 7 pixels,
    // while larger holes keep about their size.
    erode7x7(pool, holes.plane(), scratch.plane());
    dilate7x7(pool, scratch.plane(), holes.plane());
    // Comes before the window and dark pixels are cut out: those cuts would give a hole a new
    // outline, and a part of it could pass without its true rim.
    TOV_TRY(keepEnclosed(holes.plane(), far.plane()));

    const MatRect subject = faceWindowRect({map.width, map.height}, faces);
    for (int y = 0; y < map.height; ++y)
        for (int x = 0; x < map.width; ++x) {
            const bool inside = x >= subject.x && x <= subject.x + subject.width && y >= subject.y &&
                                y <= subject.y + subject.height;
            if (inside || luma.at(x, y) < kDark) holes.row(y)[x] = 0;
        }
    // Two rounds take about four pixels off the outline, so that pixels beside the rim keep their
    // levels.
    erodeDisc5x5(pool, holes.plane(), scratch.plane());
    erodeDisc5x5(pool, scratch.plane(), holes.plane());

    const Percentiles levels = mapPercentileRange(map, 20);
    const int middle = levels.low + (levels.high - levels.low) / 2;
    for (int y = 0; y < map.height; ++y)
        for (int x = 0; x < map.width; ++x) {
            // For levels from 20 to 220 the middle is 120: inside a hole 60 becomes 220, while 150
            // is far enough and stays.
            if (!holes.row(y)[x] || map.at(x, y) >= middle) continue;
            map.at(x, y) = static_cast<uint8_t>(levels.high);
            // With texture of 30 or more the level changes but the matcher's weight stays.
            if (texture.at(x, y) < 30) weights.at(x, y) = texture.at(x, y) < 10 ? 16384 : 8192;
        }
    return Status::ok;
}

}  // namespace tov
