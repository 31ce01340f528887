/*
 * Finds which pixels around a face may belong to the subject although the mask leaves them out,
 * and adjusts depth and weights to match. Levels grow with distance, and 0 is none. The bound from
 * subjectLevel is what labelCandidates takes as near, and its labels tell doubtCandidates whose
 * weights to lower. fadeSide comes after the solver and compares its map with the earlier one.
 * Planes of one call are read at the same coordinates, so they need one size.
 */
#include "engine/subject/face_region_steps.h"

#include <algorithm>
#include <cmath>

#include "base/buf.h"
#include "mat/regions.h"

namespace tov {
namespace {

constexpr int kSurePerson = 220;

}  // namespace

int subjectLevel(Plane<const uint8_t> map, Plane<const uint8_t> person, Percentiles range, int disparityRange,
                 int reference) {
    int64_t histogram[256] = {}, count = 0;
    for (int y = 0; y < map.height; ++y)
        for (int x = 0; x < map.width; ++x)
            if (map.at(x, y) != 0 && person.at(x, y) >= kSurePerson) ++histogram[map.at(x, y)], ++count;
    // Walks down from level 255 until more than a twentieth of the counted pixels lie at or beyond
    // own. Of 1000 pixels, the 51st stops it. Without any, own ends at 0 and the margin decides.
    int own = 255;  // all but a twentieth of the person is as near
    for (int64_t sum = histogram[255]; own > 0 && sum <= (50 * count + 500) / 1000; sum += histogram[--own]) {
    }
    // The map's span in matching levels, of which about a sixth, but at least one level, becomes
    // the margin. A range of 20 to 219 with a disparityRange of 64 gives 50.2, then 8.7, and a
    // margin of 35.
    const float levels = static_cast<float>((range.high + 1 - range.low) * disparityRange) / 255;
    const float margin =
        std::ceil(255 * std::max((levels + 2) / 6, 1.0f) / static_cast<float>(disparityRange));
    return std::max(own, static_cast<int>(margin) + reference);
}

Status solidParts(QcvParallelPool* pool, Plane<const uint8_t> mask, Layer& solid) {
    TOV_TRY(solid.makeFrom(mask));
    // Closing comes first, so that a small gap doesn't split a thick part. The erosions then take
    // 3 pixels from each side: a width of 6 vanishes, while 7 leaves one pixel to grow back.
    solid.apply(pool, dilate3x3);
    solid.apply(pool, erode3x3);
    solid.apply(pool, erode5x5);
    solid.apply(pool, erode3x3);
    solid.apply(pool, dilate5x5);
    solid.apply(pool, dilate3x3);
    return Status::ok;
}

Status labelCandidates(QcvParallelPool* pool, Plane<const uint8_t> map, Plane<const uint8_t> person,
                       int subjectLevel, const Face& face, Plane<uint8_t> labels, const CandidateRule& rule) {
    constexpr uint8_t kCandidate = 255, kOwn = 254, kReached = 128;
    Layer near, solid, reach;
    TOV_TRY(near.make(map.width, map.height));
    TOV_TRY(reach.make(map.width, map.height));
    const auto isNear = [&](int x, int y) { return map.at(x, y) != 0 && map.at(x, y) <= subjectLevel; };
    // At 254 the person still supports candidates beside it in the filters, while the exact 255
    // tells candidates apart below.
    const uint8_t own = rule.personIsSolid ? kOwn : 0;
    near.each([&](int x, int y) {
        return !isNear(x, y) ? 0 : person.at(x, y) < rule.outside ? kCandidate : own;
    });
    reach.each([&](int x, int y) { return isNear(x, y) || person.at(x, y) >= rule.connects ? 255 : 0; });
    TOV_TRY(solidParts(pool, near.plane(), solid));

    FloodFill fill(reach.plane());
    const __tag_rect& r = face.rect;
    fill({r.left + (r.right - r.left) / 2, r.top + (r.bottom - r.top) / 2}, kReached, 8);
    if (!fill) return Status::noMemory;
    for (int y = 0; y < map.height; ++y) {
        for (int x = 0; x < map.width; ++x) {
            if (near.at(x, y) != kCandidate) continue;
            const bool connected = reach.at(x, y) == kReached, thick = solid.at(x, y) != 0;
            labels.at(x, y) = connected ? (thick ? kFaceSolid : kFaceThin) : (thick ? kFarSolid : kFarThin);
        }
    }
    return Status::ok;
}

void doubtCandidates(const PeopleEvidence& e, Plane<const uint8_t> labels, Plane<const uint8_t> edge,
                     Plane<uint32_t> weights) {
    for (int y = 0; y < labels.height; ++y) {
        for (int x = 0; x < labels.width; ++x) {
            if (edge.at(x, y) != 0) continue;
            const int texture = e.texture.at(x, y);
            uint32_t& weight = weights.at(x, y);
            // With the default rule, candidates have a person value below 128, so the factor stays
            // under 1: 64 halves the weight, 0 removes it.
            if (texture <= 15 && labels.at(x, y) == kFaceThin) {
                weight = weight * e.pictures.person.at(x, y) >> 7;
            } else if (texture <= 11 && labels.at(x, y) == kFaceSolid) {
                weight = weight * static_cast<uint32_t>(std::max(texture - 4, 0)) >> 3;
            }
        }
    }
}

void fadeSide(Plane<const uint8_t> person, Plane<const uint8_t> before, Head head, int reference,
              int disparityRange, Plane<uint8_t> map) {
    const int w = map.width, half = w / 2;
    if (half < 1) return;
    int first = w, last = -1;
    for (int y = 0; y < map.height; ++y)
        for (int x = 0; x < w; ++x)
            if (person.at(x, y) == 255) first = std::min(first, x), last = std::max(last, x);
    const bool fadesRight = head == Head::left;
    // Goes on only when the person reaches into the outer third of the fading side and its middle
    // lies in that half. With w = 300 and fadesRight, last must exceed 200 and first + last 300.
    if (last < 0 ||
        (fadesRight ? last <= 2 * w / 3 || first + last <= w : first >= w / 3 || first + last >= w))
        return;

    // By how much the solver has brought people nearer, column by column.
    const int most = 765 / disparityRange, least = -std::max(255 / (2 * disparityRange), 3);
    const Buf<uint8_t> changes = Buf<uint8_t>::alloc(w);
    if (!changes) return;
    for (int x = 0; x < w; ++x) {
        int64_t sum = 0, count = 0;
        for (int y = 0; y < map.height; ++y) {
            const int change = before.at(x, y) - map.at(x, y);
            // Leaves out jumps, which would distort the mean. With a disparityRange of 64, changes
            // from -3 to 10 pass, and the negative ones count as 0.
            if (person.at(x, y) < 251 || change < least || change >= most) continue;
            sum += std::max(change, 0);
            ++count;
        }
        changes[x] = static_cast<uint8_t>(count ? sum / count : 0);
    }
    const int rise = imagePercentileRange(changes.plane(w, 1), 10).high;

    for (int y = 0; y < map.height; ++y) {
        for (int x = fadesRight ? half : 0; x < (fadesRight ? w : half); ++x) {
            uint8_t& level = map.at(x, y);
            if (level != before.at(x, y) || person.at(x, y) > 195 || level <= reference) continue;
            const int away = fadesRight ? x - half : half - x;
            // The drop grows towards the border, up to about rise. With half = 100 and rise = 6, a
            // pixel 50 columns away drops by 350 / 100 = 3. It stops at reference, so nothing
            // comes in front of the face.
            level = static_cast<uint8_t>(std::max(level - (half / 2 + rise * away) / half, reference));
        }
    }
}

}  // namespace tov
