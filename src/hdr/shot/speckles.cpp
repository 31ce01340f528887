/*
 * Smooths a grid of 16-bit values where single pixels stand out from their surroundings.
 * smoothSpeckles first builds a mask of bright or coloured places, to which the reference adds
 * flat areas, and looks for lone pixels inside it. The spots are joined, small groups dropped, and
 * the rest grown and blurred into weights. Only the last step writes the grid, blending it with a
 * blurred copy of itself, so a failure on the way leaves it as it was.
 */
#include "hdr/shot/speckles.h"

#include <algorithm>
#include <cstdlib>

#include "base/numeric.h"
#include "hdr/frames/plane_tools.h"
#include "hdr/masks/mask_regions.h"
#include "mat/map_pixels.h"

namespace tov {
namespace {

using Bytes = Plane<uint8_t>;

struct Mask {
    Buf<uint8_t> buffer;
    Bytes plane;

    Status create(int width, int height) {
        buffer = Buf<uint8_t>::zeroed(int64_t{width} * height);
        plane = buffer.plane(width, height);
        return buffer ? Status::ok : Status::noMemory;
    }
};

// Reads all four direct neighbours, so x and y must stay one pixel inside the plane.
int gradient(Plane<const uint8_t> luma, int x, int y) {
    return std::abs(luma.row(y - 1)[x] - luma.row(y + 1)[x]) +
           std::abs(luma.row(y)[x - 1] - luma.row(y)[x + 1]);
}

void markColourful(QcvParallelPool* pool, const ShotByRole& shot, HdrRole role, Bytes out) {
    mapPixels(pool, out, shot.reduced(role), shot.reduced(role, 1), shot.reduced(role, 2),
              [](int y, int u, int v) {
                  // A grey pixel has to be above 192, while u counts threefold: y 150, u 141, v
                  // 128 gives 150 + 39 + 6 = 195 and is marked, u 140 gives 192 and is not.
                  return y + 3 * (u - 128) + ((std::abs(u - 128) + std::abs(v - 128)) >> 1) > 192 ? 255 : 0;
              });
}

/// Adds flat areas: large ones, such as a sky, when they are bright or coloured, middling ones when bright.
Status addFlatAreas(QcvParallelPool* pool, const ShotByRole& shot, Bytes out) {
    const Plane<const uint8_t> luma = shot.reduced(kReference), colour = shot.reduced(kReference, 1);
    const int width = luma.width, height = luma.height;
    Mask edges, wide, middling, large;
    for (Mask* m : {&edges, &wide, &middling, &large}) TOV_TRY(m->create(width, height));
    for (int y = 1; y + 1 < height; ++y)
        for (int x = 1; x + 1 < width; ++x) edges.plane.row(y)[x] = gradient(luma, x, y) >= 33 ? 255 : 0;
    copyPlane<uint8_t>(pool, edges.plane, wide.plane);
    KME_Dilate_N(wide.plane, 2);
    mapPixels(pool, middling.plane, wide.plane, [](int v) { return v ? 0 : 255; });
    // Eroding and then dilating by the same amount removes strips between edges that are too
    // narrow to be an area.
    KME_Erode_N(middling.plane, 3);
    KME_Dilate_N(middling.plane, 3);

    const MaskRegions regions(middling.plane, true, 8);
    if (!regions) return Status::noMemory;
    const size_t pixels = static_cast<size_t>(width) * static_cast<size_t>(height);
    for (int r = 0; r < regions.count(); ++r) {
        const auto found = regions.pixels(r);
        for (const __tag_point& p : found) {
            // With 76800 pixels the limits are 2560 and 3840: a region of 3000 stays in middling
            // only, one of 5000 is in both masks, one of 2000 in neither.
            if (found.size() < pixels / 30) middling.plane.row(p.y)[p.x] = 0;
            if (found.size() > pixels / 20) large.plane.row(p.y)[p.x] = 255;
        }
    }
    // Grows the areas back over the margin that widening the edges took; the edge tests below keep
    // the edges themselves out.
    KME_Dilate_N(middling.plane, 4);
    KME_Dilate_N(large.plane, 2);
    KME_Erode_N(wide.plane, 2);
    forEachRow(pool, height, [&](int y) {
        for (int x = 0; x < width; ++x) {
            const int l = luma.row(y)[x];
            const bool flat = middling.plane.row(y)[x] && !edges.plane.row(y)[x] && l >= 141;
            const bool sky = large.plane.row(y)[x] && !wide.plane.row(y)[x] &&
                             l + 2 * std::abs(colour.row(y)[x] - 128) >= 97;
            if (flat || sky) out.row(y)[x] = 255;
        }
    });
    return Status::ok;
}

/// Pixels unlike all their neighbours, where those beyond are alike.
void markSpeckles(Plane<const uint8_t> luma, Plane<const uint8_t> where, Bytes out) {
    for (int y = 2; y + 2 < luma.height; ++y)
        for (int x = 2; x + 2 < luma.width; ++x) {
            const int own = luma.row(y)[x];
            const int near = std::abs(own - luma.row(y)[x - 1]) + std::abs(own - luma.row(y)[x + 1]) +
                             std::abs(own - luma.row(y - 1)[x]) + std::abs(own - luma.row(y + 1)[x]);
            const int beyond = std::abs(luma.row(y)[x - 2] - luma.row(y)[x + 2]) +
                               std::abs(luma.row(y - 2)[x] - luma.row(y + 2)[x]);
            // Four neighbours that differ by 10 give near 40, so the pixel counts while beyond is
            // under 20. An edge that runs through raises beyond and fails the test.
            out.row(y)[x] = where.row(y)[x] && near >= 17 && own <= 191 && near > 2 * beyond ? 255 : 0;
        }
}

}  // namespace

Status smoothSpeckles(QcvParallelPool* pool, const ShotByRole& shot, HdrRole role, Plane<int16_t> grid) {
    const int width = grid.width, height = grid.height;
    Mask area, speckles;
    TOV_TRY(area.create(width, height));
    TOV_TRY(speckles.create(width, height));
    markColourful(pool, shot, role, area.plane);
    if (role == kReference) TOV_TRY(addFlatAreas(pool, shot, area.plane));
    KME_Dilate_N(area.plane, 2);
    KME_Erode_N(area.plane, 2);
    markSpeckles(shot.reduced(role), area.plane, speckles.plane);
    KME_Dilate_N(speckles.plane, 3);
    KME_Erode_N(speckles.plane, 3);
    TOV_TRY(dropSmallRegions(speckles.plane, 50));
    KME_Dilate_N(speckles.plane, 2);
    TOV_TRY(KME_BoxBlur_Byte(pool, speckles.plane, 2));

    const auto blurred = Buf<int16_t>::alloc(int64_t{width} * height);
    if (!blurred) return Status::noMemory;
    const Plane<int16_t> smooth = blurred.plane(width, height);
    // The blur works in place, so it gets a copy; the blend still needs the unblurred grid.
    mapPixels(pool, smooth, grid, [](int16_t v) { return v; });
    TOV_TRY(KME_BoxBlur_Int16(pool, smooth, 8));
    mapPixels(pool, grid, grid, smooth, speckles.plane, [](int own, int mean, int n) {
        // The weights add up to 256: n 192 gives 128 to each, n 255 gives 2 to own and 254 to
        // mean. Below 129 the weight of mean would be zero or negative.
        return n < 129 ? own : ((512 - 2 * n) * own + (2 * n - 256) * mean + 128) >> 8;
    });
    return Status::ok;
}

}  // namespace tov
