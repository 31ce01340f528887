/*
 * Labels pixels of a level map as background in three rounds that share the output plane as their
 * workspace. Each pixel first gets a label from its level, texture and person mask; then flat
 * regions are judged whole and either join the far ones or drop out; last, far regions are kept if
 * they reach outside the mask. Higher levels are farther, and 0 is a hole.
 */
#include "engine/subject/background.h"

#include <algorithm>

#include "engine/subject/face_region_steps.h"
#include "mat/regions.h"

namespace tov {
namespace {

/// The farthest level that people may have, by their mask and by their faces.
int farthestOfPeople(const PeopleEvidence& e, Plane<const uint8_t> map) {
    int nearest = 255, farthest = 0;
    for (const Face& face : e.faces) {
        const int level = faceLevel(map, face.rect);
        nearest = std::min(nearest, level);
        farthest = std::max(farthest, level);
    }
    const int limit =
        subjectLevel(map, e.pictures.person, mapPercentileRange(map, 10), e.disparityRange, nearest);
    // The faces cap the limit: with the farthest at 90 and a tolerance of 5 it is at most 100,
    // whatever the mask suggests.
    return std::min(limit, farthest + 2 * levelTolerance(e.disparityRange));
}

}  // namespace

Status findBackground(const PeopleEvidence& e, Plane<const uint8_t> map, Plane<uint8_t> background) {
    constexpr uint8_t kOther = 0, kSeen = 1, kFlat = 2, kFar = 3, kBackground = 255;
    constexpr int kStructure = 9, kPerson = 128, kSurePerson = 225;
    const Plane<const uint8_t> person = e.pictures.person;
    const int limit = farthestOfPeople(e, map);
    for (int y = 0; y < map.height; ++y) {
        for (int x = 0; x < map.width; ++x) {
            const bool far = map.at(x, y) > limit, hole = map.at(x, y) == 0 && person.at(x, y) < kSurePerson;
            const bool flat = e.texture.at(x, y) < kStructure;
            background.at(x, y) = flat && (far || hole) ? kFlat : far ? kFar : kOther;
        }
    }
    TOV_TRY(forRegions(background, kFlat, [&](FloodFill& fill, __tag_point seed) {
        uint32_t inside = 0;
        // The first fill only counts, under a label of its own; the second starts from the same
        // seed and gives the region its verdict. Of 100 pixels, 49 inside the mask make it far, 50
        // don't.
        const FloodStats surface =
            fill(seed, kSeen, 4, [&](int x, int y) { inside += person.at(x, y) >= kPerson; });
        if (fill) fill(seed, 2 * inside < surface.area ? kFar : kOther, 4);
    }));
    // Must follow the flat regions: those that became kFar are now in one piece with the far
    // pixels they touch. Afterwards only 0 and 255 are left.
    TOV_TRY(forRegions(background, kFar, [&](FloodFill& fill, __tag_point seed) {
        bool outside = false;
        fill(seed, kSeen, 4, [&](int x, int y) { outside |= person.at(x, y) == 0; });
        if (fill) fill(seed, outside ? kBackground : kOther, 4);
    }));
    return Status::ok;
}

}  // namespace tov
