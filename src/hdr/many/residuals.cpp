/*
 * Stores, for each corner that was matched closely enough, how far it was found from where the
 * fitted model puts it; the other corners keep an empty entry.
 */
#include "hdr/many/residuals.h"

#include <algorithm>

namespace tov {

void keepResiduals(ShotAlignment& alignment, size_t frame, const Perspective& model) {
    constexpr int kSameLook = 44;
    alignment.residuals[frame] = {};
    for (int i = 0; i < std::min(alignment.track.count(), static_cast<int>(kMostMatches)); ++i) {
        const Feature& f = alignment.track[i];
        if (!f.foundWithin(kSameLook)) continue;
        const Perspective::Place at = model(f.x, f.y);
        // The + 1 tells a perfect match, at distance 0, from an empty entry.
        alignment.residuals[frame][static_cast<size_t>(i)] = {
            static_cast<float>(f.foundX - at.x), static_cast<float>(f.foundY - at.y), f.distance + 1};
    }
}

}  // namespace tov
