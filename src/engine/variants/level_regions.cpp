/*
 * Splits a map into labelled levels and clears parts of it by the size of their connected regions.
 * Labels start at 1, since 0 means erased to the functions that follow. These overwrite the label
 * planes they are given, then set the map to 0 where the labels are 0.
 */
#include "engine/variants/level_regions.h"

#include <algorithm>

#include "imgproc/parallel/bands.h"
#include "mat/regions.h"

namespace tov {

void quantizeMapLevels(QcvParallelPool* pool, Plane<const uint8_t> map, int low, int high, int count,
                       Plane<uint8_t> labels) {
    // With one level the loop below adds nothing, and every pixel gets label 1.
    const int n = std::clamp(count, 1, 9);
    uint8_t labelOf[256];
    for (int level = 0; level < 256; ++level) {
        int label = 1;
        // Each threshold reached adds 1. With low 0, high 90 and n = 3 they are 30 and 60, so
        // level 45 gets label 2 and 60 gets 3.
        for (int i = 0; i < n - 1; ++i) label += (low * (n - 1 - i) + high * (i + 1)) / n <= level;
        labelOf[level] = static_cast<uint8_t>(label);
    }
    forEachRow(pool, map.height, [&](int y) {
        const uint8_t* const from = map.row(y);
        uint8_t* const to = labels.row(y);
        for (int x = 0; x < map.width; ++x) to[x] = labelOf[from[x]];
    });
}

namespace {

/// Sets the labels of regions whose size lies in the range to 0.
Status eraseLabels(Plane<uint8_t> labels, int highest, AreaRange area, int connectivity) {
    // Two values above all labels, so `highest` may be at most 253.
    const auto kept = static_cast<uint8_t>(highest + 1), measured = static_cast<uint8_t>(highest + 2);
    FloodFill fill(labels);
    for (int y = 0; y < labels.height && fill; ++y) {
        for (int x = 0; x < labels.width && fill; ++x) {
            // Kept regions lie above `highest` and are skipped, so each region is measured once.
            if (labels.at(x, y) == 0 || labels.at(x, y) > highest) continue;
            // The size is known only after a fill, so a second one has to settle the region. Its
            // own marker keeps that fill from running on into a kept neighbour.
            const uint32_t size = fill({x, y}, measured, connectivity).area;
            fill({x, y}, size >= area.least && size <= area.most ? 0 : kept, connectivity);
        }
    }
    return fill ? Status::ok : Status::noMemory;
}

}  // namespace

Status eraseRegionsByArea(Plane<uint8_t> labels, int highest, AreaRange area, int connectivity,
                          Plane<uint8_t> map) {
    return eraseRegionsByAreaPair(labels, highest, {}, 0, area, connectivity, map);
}

// With two label planes a pixel is cleared only if both are 0 there, including places that were 0
// from the start. If a fill runs out of memory, the map is untouched but labels may already have
// changed.
Status eraseRegionsByAreaPair(Plane<uint8_t> labels1, int highest1, Plane<uint8_t> labels2, int highest2,
                              AreaRange area, int connectivity, Plane<uint8_t> map) {
    TOV_TRY(eraseLabels(labels1, highest1, area, connectivity));
    if (labels2) TOV_TRY(eraseLabels(labels2, highest2, area, connectivity));
    for (int y = 0; y < map.height; ++y)
        for (int x = 0; x < map.width; ++x)
            if (labels1.at(x, y) == 0 && (!labels2 || labels2.at(x, y) == 0)) map.at(x, y) = 0;
    return Status::ok;
}

}  // namespace tov
