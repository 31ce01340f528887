#include "hdr/many/residuals.h"

#include <algorithm>

namespace tov {

void keepResiduals(KmeExpContext& c, size_t frame, const Perspective& model) {
    constexpr int kSameLook = 44;
    c.alignment.residuals[frame] = {};
    for (int i = 0; i < std::min(c.alignment.track.count(), static_cast<int>(kMostMatches)); ++i) {
        const Feature& f = c.alignment.track[i];
        if (!f.foundWithin(kSameLook)) continue;
        const Perspective::Place at = model(f.x, f.y);
        c.alignment.residuals[frame][static_cast<size_t>(i)] = {
            static_cast<float>(f.foundX - at.x), static_cast<float>(f.foundY - at.y), f.distance + 1};
    }
}

}  // namespace tov
