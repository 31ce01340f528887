/*
 * Corrects a matched depth map and its weights around a subject, and notes in a label plane what
 * was decided where. Low levels are near and 0 is a hole. After stray levels are cleared,
 * SubjectMask pushes an upright edge beside the person away. If no body is known it also pulls red
 * parts and thin parts around the subject nearer, and it ends with thin parts along the scene's
 * top. Each step works in a window and writes through shared views, so later steps see the levels,
 * weights and labels of earlier ones.
 */
#include "engine/subject/subject_mask.h"

#include <algorithm>

#include "engine/subject/layer.h"
#include "engine/subject/map_holes.h"
#include "engine/subject/sparse_levels.h"
#include "engine/subject/subject_windows.h"
#include "mat/box_filter.h"
#include "mat/colour.h"
#include "mat/edges.h"
#include "mat/percentiles.h"
#include "mat/regions.h"

namespace tov {
namespace {

// Weights say how firmly a level is held. Distrust is 1 rather than 0, so a doubted level still
// has a little weight.
constexpr uint32_t kDistrust = 1, kSure = 4096, kSurest = 4 * kSure;
constexpr int kRatherPerson = 129, kStructure = 13;

// Working values for the flood fills, which tell visited regions from fresh ones by value. What
// kKept and kLarge stand for changes from step to step.
enum : uint8_t { kSeen = 1, kKept = 128, kLarge = 254, kSet = 255 };

struct Levels {
    // With low 40 and high 200, middle is 120, three quarters 160 and third 93. A larger value is
    // farther away.
    explicit Levels(Plane<const uint8_t> map) {
        const Percentiles range = mapPercentileRange(map, 50);
        far = range.high;
        middle = range.low + (range.high - range.low) / 2;
        threeQuarters = range.low + 3 * (range.high - range.low) / 4;
        third = range.low + (range.high - range.low) / 3;
    }
    int far, middle, threeQuarters, third;
};

/// Calls pixel(x, y) for all of a plane.
template <class T, class Pixel>
void everywhere(Plane<T> plane, Pixel pixel) {
    for (int y = 0; y < plane.height; ++y)
        for (int x = 0; x < plane.width; ++x) pixel(x, y);
}

// Pictures and scene are held by reference and must outlive the object. The depth is a set of
// views, so changes reach the caller's planes. Levels are taken once, before the steps move any
// pixel, so that all of them share the same limits.
class SubjectMask {
  public:
    SubjectMask(QcvParallelPool* pool, const SubjectPictures& pictures, const SubjectScene& scene,
                const MatchedDepth& depth, Plane<uint8_t> labels)
        : pool_(pool),
          pictures_(pictures),
          scene_(scene),
          depth_(depth),
          labels_(labels),
          levels_(depth.map) {}

    Status run() {
        const MatSize image{depth_.map.width, depth_.map.height};
        // The edge comes first, and red regions before thin parts, because
        // keepThinPartsAroundSubject leaves out pixels that already carry one of those two labels.
        TOV_TRY(pushUprightEdgeAway());
        if (scene_.bodies.count == 0) {
            TOV_TRY(pullRedRegions(subjectWindowRect(image, scene_.faces)));
            TOV_TRY(keepThinPartsAroundSubject(faceSearchRect(image, scene_.faces)));
        }
        return keepThinPartsAlongTop(topBandRects(image, scene_.degree).inner);
    }

  private:
    Status pushUprightEdgeAway();
    Status findUprightEdge(Layer& edges, MatRect& box);
    Status pullRedRegions(const MatRect& window);
    Status keepThinPartsAroundSubject(const MatRect& window);
    Status keepThinPartsAlongTop(const MatRect& window);
    Status withoutHoles(const MatRect& window, Layer& map);
    Status keepGaps(Plane<uint8_t> candidates, const MatRect& window);
    void applyGapPlane(Plane<const uint8_t> gaps, const MatRect& window);

    QcvParallelPool* pool_;
    const SubjectPictures& pictures_;
    const SubjectScene& scene_;
    MatchedDepth depth_;
    Plane<uint8_t> labels_;
    Levels levels_;
};

/// The largest structure near the face that stands upright and isn't the person's own, with a border.
Status SubjectMask::findUprightEdge(Layer& edges, MatRect& box) {
    // A box that is still empty on return tells the caller that nothing was found.
    constexpr int kStrong = 21, kWeak = 8;
    const int width = depth_.map.width, height = depth_.map.height;
    Layer across, along;
    TOV_TRY(across.make(width, height));
    TOV_TRY(along.make(width, height));
    TOV_TRY(edges.make(width, height));
    edgeGradientThreshold(pool_, pictures_.luma, across.plane(), 3, 31);
    edgeGradientThreshold2(pool_, pictures_.luma, along.plane(), 3, 31);
    // In images turned by 90 or 270 degrees the scene's upright edges lie across, so the two
    // gradients swap roles.
    const bool upright = scene_.degree == 0 || scene_.degree == 180;
    Layer &strong = upright ? across : along, &weak = upright ? along : across;
    edges.each([&](int x, int y) {
        const bool person = !scene_.segMask.empty() && scene_.segMask.row(y)[x] >= kRatherPerson;
        return strong.at(x, y) >= kStrong && weak.at(x, y) < kWeak && !person ? kLarge : 0;
    });
    // Regions under 5 pixels become kSeen. They stay in the plane, but the search below looks for
    // kSet and passes over them.
    TOV_TRY(judgeRegions(edges.plane(), {kLarge, 2}, 8,
                         [](const FloodStats& s) -> uint8_t { return s.area >= 5 ? kSet : kSeen; }));
    // Joins broken pieces, drops narrow ones and widens the rest. A strip 3 wide grows to 5,
    // shrinks to 1 and ends 9 wide; one of 2 is gone after the erosion.
    edges.apply(pool_, dilate3x3);
    edges.apply(pool_, erode5x5);
    edges.apply(pool_, dilate5x5, 2);

    const MatRect search = faceSearchRect({width, height}, scene_.faces);
    FloodFill fill(edges.plane());
    FloodStats largest;
    __tag_point seed{};
    for (int y = search.y; y < search.y + search.height; ++y) {
        for (int x = search.x; x < search.x + search.width; ++x) {
            if (edges.at(x, y) != kSet) continue;
            // Filling with kLarge takes the region out of the search, so it is measured once. It
            // may reach beyond the search window. Of equal regions the first found wins.
            const FloodStats s = fill({x, y}, kLarge, 8);
            if (s.area > largest.area) largest = s, seed = {x, y};
        }
    }
    // The winner is filled again from its seed, now with its own label, which sets it apart from
    // the other regions.
    if (largest.area > 0) fill(seed, kUprightEdge, 8);
    if (!fill) return Status::noMemory;
    if (largest.area == 0) return Status::ok;
    // The border of 3 leaves room for the box filter of 2 that the caller runs in this box.
    const int left = std::max(largest.minX - 3, 0), top = std::max(largest.minY - 3, 0);
    box = {left, top, std::min(largest.maxX + 3, width - 1) - left + 1,
           std::min(largest.maxY + 3, height - 1) - top + 1};
    return Status::ok;
}

Status SubjectMask::pushUprightEdgeAway() {
    Layer edges, core;
    MatRect box;
    TOV_TRY(findUprightEdge(edges, box));
    if (box.width < 1) return Status::ok;
    const Plane<uint8_t> label = part(labels_, box);
    TOV_TRY(core.make(box.width, box.height));
    core.each(
        [&](int x, int y) { return edges.at(box.x + x, box.y + y) == kUprightEdge ? kUprightEdge : 0; });
    if (box.width >= 16 && box.height >= 16) {
        // Smoothing writes straight into the labels. Values below kUprightEdge are the rim, where
        // the edge's position is less certain. A box under 16 on a side is copied as it is and has
        // no rim.
        TOV_TRY(boxFilter(pool_, core.plane(), label, 2));
    } else {
        everywhere(label, [&](int x, int y) { label.at(x, y) = core.at(x, y); });
    }

    const MatchedDepth depth = depth_.window(box);
    everywhere(label, [&](int x, int y) {
        const int found = label.at(x, y);
        if (found == 0) return;
        const bool rim = found < kUprightEdge;
        uint8_t& level = depth.map.at(x, y);
        uint32_t& weight = depth.weights.at(x, y);
        // A hole takes the far level in the core, and the more careful middle level at the rim.
        if (level == 0) {
            level = static_cast<uint8_t>(rim ? levels_.middle : levels_.far);
            weight = rim ? kSure : 2 * kSure;
        } else if (level >= levels_.middle) {
            // Already far, as expected: the weight doubles, up to kSurest.
            weight = std::min(2 * weight, kSurest);
        } else if (rim) {
            // A near level at the rim may belong to the person, so it stays with half its weight:
            // 4096 becomes 2048. The floor of 1024 can raise a weak one.
            weight = std::max(weight / 2, kSure / 4);
        } else {
            // In the core a near level contradicts the edge. It moves only to three quarters of
            // the range, with a medium weight.
            level = static_cast<uint8_t>(levels_.threeQuarters);
            weight = kSure / 2;
        }
    });
    return Status::ok;
}

/// Small, or drawn out like a sleeve or a strap.
bool looksLikeRedPart(const FloodStats& s) {
    const auto width = static_cast<float>(s.maxX - s.minX), height = static_cast<float>(s.maxY - s.minY);
    // One row or one column of pixels passes at once, which also keeps the divisions below from a
    // zero.
    if (width * height == 0) return true;
    const float fill = static_cast<float>(s.area) / (width * height),
                drawn = std::max(width / height, height / width);
    // A middling area that fills little of its box is thin or branched whatever the box's shape.
    if (s.area > 180 && s.area < 1200 && fill < 0.35f) return true;
    if (s.area < 101) return false;
    // 300 pixels in a box of 60 x 12 fill 0.42 of it and are drawn out 5 to 1, so they pass. A
    // full square of 21 x 21 pixels doesn't.
    return (fill < 0.55f && drawn >= 3 && s.area < 500) || (fill < 0.7f && drawn >= 4 && s.area < 500) ||
           (drawn >= 5 && s.area < 400);
}

Status SubjectMask::pullRedRegions(const MatRect& window) {
    if (window.width < 1) return Status::ok;
    const MatchedDepth depth = depth_.window(window);
    // The qualified name reaches the free function, which the member of the same name hides. The
    // second estimate serves as the solid one here.
    return tov::pullRedRegions(
        pool_, part(pictures_.colour, window),
        {subjectHsvLimits[scene_.lowLight], levels_.middle, depth.second, !scene_.faces.empty(), kRedRegion},
        depth, part(labels_, window));
}

Status SubjectMask::withoutHoles(const MatRect& window, Layer& map) {
    // Works on a copy of the second estimate, which the steps before haven't altered. The original
    // has to keep its holes, because keepNearLevel tells by them whether there is a level to take.
    TOV_TRY(map.makeFrom(part(depth_.second, window)));
    return fillMapHoles(pool_, map.plane(), scene_.disparityRange, HoleFill::alongRows);
}

// Narrows the near pixels down in stages: those connected to the window's centre, those that a
// wide opening removes, the larger pieces among these, and at last those that a smaller opening
// removes as well. What is left goes to keepGaps.
Status SubjectMask::keepThinPartsAroundSubject(const MatRect& window) {
    if (window.width < 1) return Status::ok;
    const int w = window.width, h = window.height;
    Layer map, near, solid, thin, large;
    TOV_TRY(withoutHoles(window, map));
    TOV_TRY(near.make(w, h));
    const Plane<const uint8_t> label = part(labels_, window);
    near.each([&](int x, int y) {
        const bool decided = label.at(x, y) == kRedRegion || label.at(x, y) == kUprightEdge;
        return !decided && map.at(x, y) != 0 && map.at(x, y) < levels_.third ? kSet : 0;
    });
    FloodFill subject(near.plane());
    // If the centre isn't near, no pixel becomes kKept and the candidates stay empty.
    if (near.at(w / 2, h / 2) == kSet) subject({w / 2, h / 2}, kKept, 8);
    if (!subject) return Status::noMemory;

    TOV_TRY(solid.makeFrom(near.plane()));
    // Four rounds of a disc 9 wide reach 16 pixels each way, so what is left is the subject's bulk
    // without arms, straps and the like.
    solid.apply(pool_, erodeDisc9x9, 4);
    solid.apply(pool_, dilateDisc9x9, 4);
    TOV_TRY(thin.make(w, h));
    thin.each([&](int x, int y) { return near.at(x, y) == kKept && solid.at(x, y) == 0 ? kSet : 0; });
    FloodFill fill(thin.plane());
    // Pieces have to touch the middle three fifths of the window, rows 20 to 79 of 100, but are
    // followed beyond it. Those under 450 pixels are marked kLarge here and thereby dropped; the
    // others stay kKept.
    for (int y = h / 5; y < h - h / 5; ++y)
        for (int x = w / 5; x < w - w / 5; ++x)
            if (thin.at(x, y) == kSet && fill({x, y}, kKept, 8).area < 450) fill({x, y}, kLarge, 8);
    if (!fill) return Status::noMemory;

    TOV_TRY(large.makeFrom(near.plane()));
    // This opening reaches 9 pixels, so it spares parts that the wider one removed. Those are too
    // broad to be kept as thin.
    large.apply(pool_, erode7x7, 3);
    large.apply(pool_, dilate7x7, 3);
    large.each([&](int x, int y) {
        return near.at(x, y) == kKept && large.at(x, y) == 0 && thin.at(x, y) == kKept ? kSet : 0;
    });
    return keepGaps(large.plane(), window);
}

// Thin near parts in the band count without a link to the subject. Earlier labels aren't
// consulted, so a thin part found here replaces them.
Status SubjectMask::keepThinPartsAlongTop(const MatRect& window) {
    if (window.width < 1 || window.height < 1) return Status::ok;
    Layer map, near, solid;
    TOV_TRY(withoutHoles(window, map));
    TOV_TRY(near.make(window.width, window.height));
    near.each([&](int x, int y) { return map.at(x, y) != 0 && map.at(x, y) < levels_.third ? kSet : 0; });
    TOV_TRY(solid.makeFrom(near.plane()));
    solid.apply(pool_, erode7x7, 3);
    solid.apply(pool_, dilate7x7, 3);
    // Rewriting the layer in place works because a pixel depends on its own old value only.
    near.each([&](int x, int y) { return near.at(x, y) == kSet && solid.at(x, y) == 0 ? kSet : 0; });
    return keepGaps(near.plane(), window);
}

Status SubjectMask::keepGaps(Plane<uint8_t> candidates, const MatRect& window) {
    // Both ends are bounded: small or sparse regions are noise, while large or full ones are solid
    // things. What passes carries kThinPart afterwards, the rest 0.
    TOV_TRY(judgeRegions(candidates, {kSet, kSeen}, 8, [](const FloodStats& s) -> uint8_t {
        const float filling = s.filling();
        return s.area >= 150 && s.area <= 1050 && filling >= 0.2f && filling <= 0.8f ? kThinPart : 0;
    }));
    applyGapPlane(candidates, window);
    return Status::ok;
}

void SubjectMask::applyGapPlane(Plane<const uint8_t> gaps, const MatRect& window) {
    const MatchedDepth depth = depth_.window(window);
    const Plane<uint8_t> label = part(labels_, window);
    const Plane<const uint8_t> texture = part(pictures_.texture, window);
    everywhere(gaps, [&](int x, int y) {
        if (gaps.at(x, y) != kThinPart) return;
        label.at(x, y) = kThinPart;
        // The label is set in any case, but the depth is touched only where there is enough
        // texture for a match to mean something.
        if (texture.at(x, y) >= kStructure) keepNearLevel(depth, x, y, levels_.middle);
    });
}

}  // namespace

Status subjectMaskWithSegmentation(QcvParallelPool* pool, const SubjectPictures& pictures,
                                   const SubjectScene& scene, const MatchedDepth& depth,
                                   Plane<uint8_t> labels) {
    everywhere(labels, [&](int x, int y) { labels.at(x, y) = kUndecided; });
    // Stray levels go before SubjectMask is built, since its constructor derives the near and far
    // limits from this map.
    removeSparseLevels(depth.map, depth.second, depth.weights, scene.disparityRange);
    return SubjectMask(pool, pictures, scene, depth, labels).run();
}

// Finds red parts by colour, keeps those that stick out from solid near things and look like a
// part, and gives them the nearest level around. The planes must be of the colour window's size.
Status pullRedRegions(QcvParallelPool* pool, Plane<const Bgr> colour, const RedSearch& how,
                      const MatchedDepth& depth, Plane<uint8_t> labels) {
    constexpr uint8_t kPart = 1;
    const int width = colour.width, height = colour.height;
    ImageMat hsv;
    Layer red, near, nearest;
    if (!matTryCreate(hsv, height, width, kU8C3)) return Status::noMemory;
    TOV_TRY(red.make(width, height));
    TOV_TRY(near.make(width, height));
    TOV_TRY(nearest.make(width, height));
    hsvFixedPoint(pool, colour, hsv.plane<Bgr>());
    red.each([&](int x, int y) { return how.limits.holds(hsv.row<Bgr>(y)[x]) ? kSet : 0; });
    // Dilating by more than the erosion takes back closes small gaps and leaves the regions one
    // pixel larger on each side.
    red.apply(pool, dilate5x5);
    red.apply(pool, erode3x3);

    // Red things that belong to something near and solid are matched well enough.
    near.each([&](int x, int y) {
        const int level = how.solid.at(x, y);
        // Red pixels count as near here even without a depth, so a broad red thing survives the
        // opening as solid, while one narrower than about 13 pixels vanishes unless something near
        // adjoins it.
        return (level != 0 && level < how.middle) || red.at(x, y) == kSet ? kSet : 0;
    });
    near.apply(pool, erode7x7, 2);
    near.apply(pool, dilate7x7, 2);
    FloodFill fill(red.plane());
    // A fill starts off the solid things but takes in the whole connected region, also where it
    // runs over them. Red regions wholly on solid ground keep kSet and are ignored below.
    everywhere(red.plane(), [&](int x, int y) {
        if (red.at(x, y) != kSet || near.at(x, y) != 0) return;
        if (!looksLikeRedPart(fill({x, y}, kPart, 8))) fill({x, y}, 0, 8);
    });
    if (!fill) return Status::noMemory;

    // The erosion takes the lowest level around a pixel. Holes become 255, the farthest, or their
    // 0 would win.
    nearest.each([&](int x, int y) { return depth.second.at(x, y) == 0 ? 255 : depth.second.at(x, y); });
    nearest.apply(pool, how.face ? erode7x7 : erode5x5);
    everywhere(labels, [&](int x, int y) {
        if (red.at(x, y) != kPart) return;
        labels.at(x, y) = how.label;
        uint8_t& level = depth.map.at(x, y);
        // A near level stays and is made firm. Otherwise a near neighbour's level is taken over.
        // If neither is near, an existing level loses its weight and a hole stays a hole.
        const bool isNear = level != 0 && level < how.middle, hasNear = nearest.at(x, y) < how.middle;
        if (!isNear && hasNear) level = nearest.at(x, y);
        if (isNear || hasNear) {
            depth.weights.at(x, y) = kSurest;
        } else if (level != 0) {
            depth.weights.at(x, y) = kDistrust;
        }
    });
    return Status::ok;
}

void keepNearLevel(const MatchedDepth& depth, int x, int y, int middle) {
    uint8_t& level = depth.map.at(x, y);
    const int second = depth.second.at(x, y);
    // An existing level is never moved, just trusted if near and doubted if not. A hole takes the
    // second estimate if that is near, and otherwise stays as it is, weight included.
    if (level != 0) {
        depth.weights.at(x, y) = level < middle ? kSurest : kDistrust;
    } else if (second != 0 && second < middle) {
        level = static_cast<uint8_t>(second);
        depth.weights.at(x, y) = kSurest;
    }
}

}  // namespace tov
