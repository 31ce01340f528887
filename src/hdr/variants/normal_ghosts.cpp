/*
 * Clears from a ghost mask the pixels that lie near normal regions. Both masks are split into
 * regions, and the normal ones are numbered in a label map. Each ghost then counts its pixels per
 * label, and where one region holds more than a third of them, the ghost loses its pixels inside
 * that region's box.
 */
#include <algorithm>

#include "hdr/masks/mask_regions.h"
#include "tovalin/toolkit/hdr_ghosts.h"

namespace tov {
namespace {

using Region = std::span<const __tag_point>;

// Needs at least one point. Right and bottom are inclusive, as the test in clearShared expects.
__tag_rect boxAround(Region region) {
    __tag_rect box = {region[0].x, region[0].y, region[0].x, region[0].y};
    for (const auto [x, y] : region)
        box = {std::min(box.left, x), std::min(box.top, y), std::max(box.right, x), std::max(box.bottom, y)};
    return box;
}

Status clearShared(Plane<const uint8_t> normal, Plane<uint8_t> ghosts) {
    const MaskRegions regions(normal, true, 8), others(ghosts, true, 8);
    const auto labels = Buf<int32_t>::zeroed(int64_t{normal.width} * normal.height);
    const auto shared = Buf<int32_t>::alloc(regions.count() + 1);
    if (!regions || !others || !labels || !shared) return Status::noMemory;
    const Plane<int32_t> label = labels.plane(normal.width, normal.height);
    // Labels start at 1 because 0 means no region; the counters therefore have one extra entry.
    for (int i = 0; i < regions.count(); ++i)
        for (const auto [x, y] : regions.pixels(i)) label.at(x, y) = i + 1;
    for (int j = 0; j < others.count(); ++j) {
        const Region ghost = others.pixels(j);
        std::fill(shared.begin(), shared.end(), 0);
        for (const auto [x, y] : ghost) ++shared[label.at(x, y)];
        for (int i = 0; i < regions.count(); ++i) {
            // For a ghost of 30 pixels, 10 shared ones are not enough (30 <= 30) but 11 are (33 >
            // 30). The counts come from the labels, so clearing pixels for one region doesn't
            // change the decision for the next.
            if (3 * int64_t{shared[i + 1]} <= static_cast<int64_t>(ghost.size())) continue;
            const __tag_rect box = boxAround(regions.pixels(i));
            for (const auto [x, y] : ghost)
                if (x >= box.left && x <= box.right && y >= box.top && y <= box.bottom) ghosts.at(x, y) = 0;
        }
    }
    return Status::ok;
}

}  // namespace
}  // namespace tov

int32_t RefineGhostSetAsNormal(PlatMemHandle memory, const uint8_t* normal, uint8_t* ghosts, int32_t width,
                               int32_t height) {
    if (!normal || !ghosts || width < 1 || height < 1) return TOV_INVALID;
    const tov::WorkMemory callers(memory);
    return tov::code(tov::clearShared({normal, width, height, width}, {ghosts, width, height, width}));
}
