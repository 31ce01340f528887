/*
 * Replaces the depth in small gaps of the person's mask by a level of the background. fillMaskGaps
 * finds the gaps by closing the mask; GapFiller then scans lines that run across the upright body
 * and gives each run of gap pixels one level, from certain background beside it, from the run
 * itself or from a guess. Each line reads and writes only itself, so their order doesn't matter.
 */
#include <algorithm>

#include "engine/subject/face_region_steps.h"

namespace tov {
namespace {

/// A row or column of the planes.
struct Line {
    bool alongRow;
    int index;
    template <class T>
    T& at(Plane<T> plane, int i) const {
        return alongRow ? plane.at(i, index) : plane.at(index, i);
    }
};

struct GapFiller {
    Plane<const uint8_t> person, gaps, kept, edge;
    int subjectLevel, behind;
    bool keepEdge;
    const MatchedDepth& depth;

    /// Nearest level beside a run that is surely background; 0 without one.
    int background(const Line& line, int from, int step, int length) const {
        // Looking back, gaps on this line have had their turn and may serve; those ahead haven't,
        // so they are left out.
        for (int i = from; i >= 0 && i < length; i += step)
            if (line.at(person, i) == 0 && line.at(depth.map, i) != 0 && (step < 0 || line.at(gaps, i) < 255))
                return line.at(depth.map, i);
        return 0;
    }

    void fillLine(const Line& line, int first, int end, int length) const {
        for (int i = first; i < end; ++i) {
            if (line.at(gaps, i) != 255 || line.at(kept, i) != 0 || line.at(edge, i) != 0) continue;
            const int start = i;
            int farthest = 0;
            while (++i < end && line.at(gaps, i) == 255)
                farthest = std::max<int>(farthest, line.at(depth.map, i));
            const int beside =
                std::max(background(line, start - 1, -1, length), background(line, i, 1, length));
            // With no background beside the run and nothing in it beyond the subject, the level is
            // a guess and gets a low weight.
            const bool guess = beside == 0 && subjectLevel >= farthest;
            const int level = guess ? behind : std::max(beside, farthest);
            for (int k = start; k < i; ++k) {
                if (keepEdge && line.at(edge, k) == 255) continue;
                const int m = line.at(person, k);
                line.at(depth.map, k) = static_cast<uint8_t>(level);
                // A measured level weighs 16384 at a mask value of 0, 8192 at 48, and nothing from
                // 96 on.
                line.at(depth.weights, k) = guess    ? 512
                                            : m < 96 ? static_cast<uint32_t>((1572864 - 16384 * m) / 96)
                                                     : 0;
            }
        }
    }
};

}  // namespace

Status fillMaskGaps(QcvParallelPool* pool, const PeopleEvidence& e, Plane<const uint8_t> kept,
                    Plane<const uint8_t> edge, int subjectLevel, int farthest, const MatchedDepth& depth,
                    GapArea area) {
    const Plane<const uint8_t> person = e.pictures.person;
    const int w = person.width, h = person.height;
    Layer closed;
    TOV_TRY(closed.makeFrom(person));
    // Three passes reach 9 pixels, so gaps up to 18 pixels wide close.
    closed.apply(pool, dilate7x7, 3);
    closed.apply(pool, erode7x7, 3);
    const bool whole = area == GapArea::wholeImage;
    const auto margin = [whole](int side) { return whole ? 0 : side < 800 ? side / 50 : 15; };
    const int mx = margin(w), my = margin(h);
    // Reads closed only at the pixel that it then overwrites, so the gap mask can replace it in
    // place.
    closed.each([&](int x, int y) {
        const bool inside = x >= mx && x < w - mx && y >= my && y < h - my;
        return inside && person.at(x, y) < 96 && closed.at(x, y) - person.at(x, y) >= 64 ? 255 : 0;
    });

    // A third of the way from the subject to the farthest level: 60 and 180 give 100.
    const int behind = static_cast<int>(static_cast<float>(subjectLevel) +
                                        static_cast<float>(farthest - subjectLevel) / 3 + 0.5f);
    const GapFiller filler{person, closed.plane(), kept, edge, subjectLevel, std::clamp(behind, 1, 255),
                           whole,  depth};
    const Head head = e.faces[0].head;
    // Without a known direction there is no telling which lines cross the body, so nothing is
    // filled.
    if (head == Head::unknown) return Status::ok;
    const bool alongRows = head == Head::up || head == Head::down;
    for (int i = 0; i < (alongRows ? h : w); ++i)
        filler.fillLine({alongRows, i}, 0, alongRows ? w : h, alongRows ? w : h);
    return Status::ok;
}

}  // namespace tov
