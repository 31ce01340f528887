// Small passes over whole depth maps that no stage calls. Smaller levels are nearer, 0 is no level.
#pragma once

#include "engine/context/context.h"

namespace tov {

/// Brings one half nearer toward the picture's side: its levels fall by k times the way from the middle to
/// the edge, with k = gain (h - l) / (a (b + 255 - l) / 255 - a (b + 255 - h) / 255) and l, h the ends of the
/// map's range. Nearer than `floor` nothing gets. Without a slope (a = 0) the map stays.
struct Fade {
    int a, b, floor;
    float gain;
};
void fadeRightHalf(Plane<uint8_t> map, const Fade& fade);
void fadeLeftHalf(Plane<uint8_t> map, const Fade& fade);

/// Fills near patches of at most 144 pixels, and holes of that size, with the mean of the far levels close
/// to them, or with `far` without any. The nearer two thirds of the range from `near` to `far` count as near.
Status fillSmallNearHoles(QcvParallelPool* pool, Plane<uint8_t> map, int far, int near);

/// The nearest of the levels that most pixels of each rectangle have; 255 without rectangles.
int minModeLevelInRects(Plane<const uint8_t> map, const RectListView& rects);

}  // namespace tov
