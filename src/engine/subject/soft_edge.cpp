/*
 * Finds a soft band just outside the people in the network's mask, where the network was
 * undecided, and writes it into the working image near the first face. Reach and smoothing follow
 * the mask's size and the largest face. Without a mask, or with a rectangle that doesn't fit, the
 * target stays as it was.
 */
#include <algorithm>

#include "engine/subject/face_list.h"
#include "engine/subject/face_region_steps.h"
#include "mat/box_filter.h"
#include "mat/masks.h"
#include "mat/resize.h"

namespace tov {

Status findSoftEdge(QcvParallelPool* pool, const PeopleEvidence& e, Plane<uint8_t> edge) {
    const Plane<const uint8_t> mask = e.netMask;
    const __tag_rect& r = e.netMaskRect;
    const bool inside = r.left >= 0 && r.top >= 0 && r.left < r.right && r.top < r.bottom &&
                        r.right <= edge.width && r.bottom <= edge.height;
    if (!mask || !inside) return Status::ok;

    // A short side of 120 gives 6 and then 3 for small; from 190 on the cap of 10 holds.
    const int reach = static_cast<int>(std::min(0.05 * std::min(mask.width, mask.height) + 0.5, 10.0));
    const int small = reach < 4 ? 1 : reach / 2;
    int face = 0;
    for (const Face& f : e.faces)
        face = std::max({face, f.rect.right - f.rect.left, f.rect.bottom - f.rect.top});
    // With a reach of 10, a face of 200 in an image 1000 long gives a share of 0.6 and a radius of
    // 6.
    const float share = std::clamp(
        3 * static_cast<float>(face) / static_cast<float>(std::max(edge.width, edge.height)), 0.4f, 1.0f);
    const int radius = std::max(static_cast<int>(static_cast<float>(reach) * share + 0.5f), 1);

    // What lies just outside of sure people, as far as the mask was undecided there.
    Layer faint, spread;
    TOV_TRY(faint.make(mask.width, mask.height));
    TOV_TRY(spread.make(mask.width, mask.height));
    faint.each([&](int x, int y) { return mask.at(x, y) < 128 ? mask.at(x, y) : 0; });
    TOV_TRY(boxFilter(pool, faint.plane(), spread.plane(), radius));
    maskAboveThreshold(pool, spread.plane(), spread.plane(),
                       static_cast<int>(static_cast<float>(small + reach) / (2 * share)));
    // Sure people are cut out after the first smoothing has spread into them; the second softens
    // that cut.
    spread.each([&](int x, int y) { return mask.at(x, y) >= 197 ? 0 : spread.at(x, y); });
    TOV_TRY(boxFilter(pool, spread.plane(), faint.plane(), small));
    TOV_TRY(
        resizeBilinear(pool, faint.plane(), edge.window(r.left, r.top, r.right - r.left, r.bottom - r.top)));

    // The list must hold a face. Only the outer rectangle is used.
    __tag_rect inner, area;
    expandFaceRect(e.faces[0], {0.6f, 0.6f, 0.6f, 0.6f}, 31, {edge.width, edge.height}, inner, area);
    for (int y = 0; y < edge.height; ++y)
        for (int x = 0; x < edge.width; ++x)
            if (x < area.left || x >= area.right || y < area.top || y >= area.bottom) edge.at(x, y) = 0;
    return Status::ok;
}

}  // namespace tov
