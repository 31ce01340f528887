/*
 * Turns the planes of a depth camera into per-pixel masks and weights that tell where the depth
 * has steps, where it is smooth and where glare spoils it. Each function creates its own output
 * and returns Status::noMemory when that fails. The disc filters read one 8-bit plane and write
 * another, so they run in pairs, and the second pass leaves the result in the plane that is handed
 * back.
 */
#include "engine/stereo/prior_planes.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>

#include "engine/filters/domain_transform.h"
#include "engine/filters/morphology.h"
#include "mat/map_pixels.h"
#include "mat/regions.h"

namespace tov {
namespace {

bool createLike(ImageMat& mat, Plane<const uint8_t> plane, uint32_t type = kU8) {
    return matTryCreate(mat, plane.height, plane.width, type);
}

/// Marks the surfaces on which there are pixels of 255: what can be reached from them, also across corners,
/// at nearly their depth.
Status markSurfaces(Plane<const uint8_t> depth, Plane<uint8_t> marks) {
    constexpr uint8_t kMarked = 128;
    return forRegions(marks, 255, [&](FloodFill& fill, __tag_point seed) {
        const int level = depth.at(seed.x, seed.y);
        // Neighbours are compared with the seed, not with each other, so a surface can't creep
        // along a slope: a seed of 80 takes in 77 to 83. Pixels without depth don't join, and
        // marked ones aren't visited again.
        const auto joins = [&](uint8_t mark, int x, int y) {
            const int other = depth.at(x, y);
            return mark != kMarked && other != 0 && std::abs(other - level) <= 3;
        };
        fill.where(seed, kMarked, 8, joins, [](int, int) {});
    });
}

}  // namespace

Status priorEdgeMask(QcvParallelPool* pool, Plane<const uint8_t> depth, int threshold, ImageMat& edges) {
    ImageMat steps;
    if (!createLike(steps, depth) || !createLike(edges, depth)) return Status::noMemory;
    forBands(pool, depth.height, bands(8), [&](int first, int end, int) {
        for (int y = first; y < end; ++y) {
            const uint8_t* const row = depth.row(y);
            // The last row is its own lower neighbour, as the last column is its own right one:
            // the step is 0 and nothing outside the plane is read.
            const uint8_t* const below = depth.row(std::min(y + 1, depth.height - 1));
            uint8_t* const out = edges.row(y);
            const auto isEdge = [&](int x, int right) {
                const int dx = row[right] - row[x], dy = below[x] - row[x];
                // With a threshold of 25, steps of 3 and 4 are just enough: 9 + 16 = 25.
                return static_cast<uint8_t>(dx * dx + dy * dy >= threshold ? 255 : 0);
            };
            const int last = depth.width - 1;
            for (int x = 0; x < last; ++x) out[x] = isEdge(x, x + 1);
            out[last] = isEdge(last, last);
        }
    });
    dilateDisc9x9(pool, edges.plane(), steps.plane());
    dilateDisc9x9(pool, steps.plane(), edges.plane());
    return Status::ok;
}

Status priorSmoothnessWeight(QcvParallelPool* pool, Plane<const uint8_t> depth, const ImageMat& guide,
                             ImageMat& weight) {
    // The variance is a small difference of large numbers: means of whole levels would drown it.
    ImageMat mean, square;
    if (!createLike(mean, depth, kF32) || !createLike(square, depth, kF32) || !createLike(weight, depth))
        return Status::noMemory;
    const auto means = mean.plane<float>(), squares = square.plane<float>();
    mapPixels(pool, means, depth, [](uint8_t d) { return d; });
    mapPixels(pool, squares, depth, [](uint8_t d) { return d * d; });
    // Both means need the same settings, or their difference would not be a variance.
    TOV_TRY(domainTransformSmoothEx(pool, guide, mean, 1, 12, 6));
    TOV_TRY(domainTransformSmoothEx(pool, guide, square, 1, 12, 6));
    mapPixels(pool, weight.plane(), means, squares, [](float m, float s) {
        // A variance of 0 gives 256, capped to 255; one of 100 gives 94.
        return static_cast<int>(std::min(std::exp((m * m - s) / 100) * 256 + 0.5f, 255.0f));
    });
    // Pixels without depth went into the means as 0, which also lowers the weight beside holes.
    mapPixels(pool, weight.plane(), weight.plane(), depth, [](uint8_t w, uint8_t d) { return d ? w : 0; });
    return Status::ok;
}

Status secondMapOcclusionMask(QcvParallelPool* pool, Plane<const uint8_t> depth,
                              Plane<const uint8_t> infrared, Plane<const uint8_t> confidence,
                              ImageMat& usable) {
    ImageMat other;
    if (!createLike(other, depth) || !createLike(usable, depth)) return Status::noMemory;
    const auto marks = usable.plane(), scratch = other.plane();
    mapPixels(pool, marks, infrared, confidence,
              [](uint8_t i, uint8_t c) { return i == 255 && c <= 63 ? 255 : 0; });
    // Only large patches start a surface.
    erodeDisc9x9(pool, marks, scratch);
    // Erosion wipes out narrow patches; the two dilations give the others about their old size
    // back.
    erodeDisc9x9(pool, scratch, marks);
    dilateDisc9x9(pool, marks, scratch);
    dilateDisc9x9(pool, scratch, marks);

    TOV_TRY(markSurfaces(depth, marks));
    // Widening, then narrowing, closes small gaps in the marked surfaces.
    dilateDisc7x7(pool, marks, scratch);
    erodeDisc7x7(pool, scratch, marks);
    // Turns marks of 128 into 127 and the rest, 0, into 255.
    mapPixels(pool, marks, marks, [](uint8_t m) { return 255 - m; });
    return Status::ok;
}

}  // namespace tov
