// A scene that no single exposure can show: the room's left half lies in deep shadow, its right one in the
// sun.
#pragma once

#include <algorithm>
#include <cmath>

#include "support/hdr/many_frames.h"

namespace tov::test {

/// Something chequered that stands in the shadow. In every frame it has gone on by `step` pixels.
struct Walker {
    int x = 0, y = 0, width = 0, height = 0, step = 0;
};

/// Of the room's own light, and where the sun begins.
struct Sunlight {
    double shadow = 0.12, sun = 5, from = 0.5;
};

inline ManyFrames sunlitRoom(int width, int height, const std::vector<scene::Exposure>& exposures,
                             const Walker& walker = {}, const Sunlight& light = {}) {
    const auto lit = [&](double by) {
        auto all = exposures;
        for (scene::Exposure& e : all) e.light *= by;
        return ManyFrames(width, height, all);
    };
    ManyFrames frames = lit(light.shadow);
    const ManyFrames sun = lit(light.sun);
    for (size_t k = 0; k < frames.frames.size(); ++k) {
        const __tag_PXFR_OFFSCREEN &to = frames.frames[k], &from = sun.frames[k];
        const int edge = static_cast<int>(width * light.from + exposures[k].dx) & ~1;
        for (int y = 0; y < height; ++y) {
            std::copy_n(from.planes[0] + y * from.pitches[0] + edge, width - edge,
                        to.planes[0] + y * to.pitches[0] + edge);
            if (y % 2 == 0)
                std::copy_n(from.planes[1] + y / 2 * from.pitches[1] + edge, width - edge,
                            to.planes[1] + y / 2 * to.pitches[1] + edge);
        }
        for (int y = walker.y; y < walker.y + walker.height; ++y)
            for (int i = 0; i < walker.width; ++i) {
                const int x = walker.x + i + static_cast<int>(k) * walker.step;
                const double level = (i / 15 + y / 15) % 2 ? 0.58 : 0.35;
                const double seen = 0.3 * std::pow(level, 2.2) * exposures[k].light;
                to.planes[0][y * to.pitches[0] + x] =
                    static_cast<uint8_t>(255 * std::min(std::pow(seen, 1 / 2.2), 1.0));
                to.planes[1][y / 2 * to.pitches[1] + x / 2 * 2] = 150;
                to.planes[1][y / 2 * to.pitches[1] + x / 2 * 2 + 1] = 110;
            }
    }
    return frames;
}

}  // namespace tov::test
