/*
 * Finds narrow near parts, takes such a part for a wedge between two straight edges and, where
 * that fits, evens out the wedge with the part's commonest near level. ThinParts::run splits the
 * map into near and far, searches the top band and the subject's surroundings for narrow pieces of
 * a wide body, and then mends the parts one by one. The searches leave marks in label_ and boxes
 * in parts_, which mend reads together with near_. Those masks stay fixed during mending while the
 * map changes, so a later part sees what an earlier one painted.
 */
#include "engine/subject/thin_parts.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "base/buf.h"
#include "engine/filters/morphology.h"
#include "engine/subject/layer.h"
#include "engine/subject/line_fit.h"
#include "engine/subject/subject_mask.h"
#include "engine/subject/subject_windows.h"
#include "mat/masks.h"
#include "mat/percentiles.h"
#include "mat/regions.h"

namespace tov {
namespace {

// label_ has kThin for kept parts, but kNear can remain at the rim of the top band, so later tests
// ask for kThin exactly. The order counts too: a test for less than kBody takes in both 0 and
// kSmall.
enum : uint8_t { kSmall = 1, kBody = 128, kThin = 252, kNear = 255 };

bool sameSize(const ImageMat& like, ImageMat& m) { return matTryCreate(m, like.rows, like.cols, kU8); }

struct SizeRange {
    uint32_t smallest, largest;
    float leastFilling;
    bool has(const FloodStats& s) const {
        const float filling = s.filling();
        return s.area >= smallest && s.area <= largest && filling >= leastFilling && filling <= 0.8f;
    }
};

class ThinParts {
  public:
    ThinParts(QcvParallelPool* pool, const SubjectScene& scene, Plane<const uint8_t> known,
              Plane<uint8_t> map)
        : pool_(pool), scene_(scene), known_(known), map_(map) {}

    Status run(bool alongTop) {
        // Parts of one search don't overlap and have at least kSmallestPart pixels, so a 640x480
        // map holds 768 at most. Two searches share the buffer, hence twice 769. keepParts doesn't
        // check the room: a SizeRange that starts below kSmallestPart would break this.
        const int64_t mostParts = int64_t{map_.width} * map_.height / kSmallestPart + 1;
        parts_ = Buf<MatRect>::alloc(2 * mostParts);
        ImageMat scratch;
        if (!parts_ || !matTryCreate(near_, map_.height, map_.width, kU8) || !sameSize(near_, scratch) ||
            !sameSize(near_, label_))
            return Status::noMemory;
        const Percentiles range = imagePercentileRange(map_, 50);
        // Percentiles of 20 and 200 give 80, and levels below that are near.
        split_ = range.low + (range.high - range.low) / 3;
        maskBelowThreshold(pool_, map_, near_.plane(), split_);
        // Has to come before the closing below, which would turn small far specks in near_ into
        // near ones and hide them from smoothRedRegions.
        if (scene_.bodies.count == 0) TOV_TRY(smoothRedRegions());
        // Dilating before eroding closes gaps of up to four pixels in the near mask.
        applyMorph(pool_, near_, scratch, dilate5x5);
        applyMorph(pool_, near_, scratch, erode5x5);
        // The searches write to parts of label_ only, so the rest has to start at 0.
        matSetTo(label_, {});
        if (alongTop) TOV_TRY(findAlongTop());
        if (scene_.bodies.count == 0) TOV_TRY(findAroundSubject());
        for (int i = 0; i < partCount_; ++i) TOV_TRY(mend(parts_[i]));
        return Status::ok;
    }

  private:
    static constexpr int kSmallestPart = 400;

    // Without a label plane, every pixel counts as undecided.
    uint8_t known(int x, int y) const { return known_ ? known_.at(x, y) : uint8_t{kUndecided}; }
    Status smoothRedRegions();
    Status findAlongTop();
    Status findAroundSubject();
    /// Keeps the parts of a suitable size that begin inside `search`, a window of `found`, which lies at
    /// `origin` in the map.
    Status keepParts(Plane<uint8_t> found, __tag_point origin, MatRect search, const SizeRange& size);
    Status mend(const MatRect& part);
    Status fitEdges(const MatRect& part, Line (&edges)[2], bool& found);
    Status paint(const MatRect& part, const Line (&edges)[2], const MatRect& area);

    QcvParallelPool* pool_;
    const SubjectScene& scene_;
    Plane<const uint8_t> known_;  ///< SubjectLabel
    Plane<uint8_t> map_;
    ImageMat near_, label_;
    int split_ = 0;
    Buf<MatRect> parts_;
    int partCount_ = 0;
};

/// Far specks in red clothes are mismatches.
Status ThinParts::smoothRedRegions() {
    Layer smooth;
    TOV_TRY(smooth.makeFrom(map_));
    // Eroding takes the smallest and thus nearest level around a pixel, and the smaller dilation
    // takes most of that spread back. A small speck of 200 among levels of 40 becomes 40.
    smooth.apply(pool_, erode7x7);
    smooth.apply(pool_, dilate5x5);
    for (int y = 0; y < map_.height; ++y)
        for (int x = 0; x < map_.width; ++x)
            if (known(x, y) == kRedRegion && near_.row(y)[x] == 0) map_.at(x, y) = smooth.at(x, y);
    return Status::ok;
}

Status ThinParts::keepParts(Plane<uint8_t> found, __tag_point origin, MatRect search, const SizeRange& size) {
    FloodFill fill(found);
    for (int y = search.y; y < search.y + search.height; ++y)
        for (int x = search.x; x < search.x + search.width; ++x) {
            // Only the seed has to lie in `search`; the fill follows the region through all of
            // `found`. Filling with kThin also keeps the scan from meeting a region twice.
            if (found.at(x, y) != kNear) continue;
            const FloodStats s = fill({x, y}, kThin, 8);
            if (!size.has(s)) {
                // The region is kThin by now and has to be wiped, or it would pass for a kept
                // part.
                fill({x, y}, 0, 8);
                continue;
            }
            // Two pixels of margin give fitEdges the far pixels beside the part. With an origin of
            // 100, minX 10 and maxX 30 become a left of 108 and a width of 25.
            const int left = std::max(s.minX + origin.x - 2, 0), top = std::max(s.minY + origin.y - 2, 0);
            parts_[partCount_++] = {left, top, std::min(s.maxX + origin.x + 2, map_.width - 1) - left + 1,
                                    std::min(s.maxY + origin.y + 2, map_.height - 1) - top + 1};
        }
    return fill ? Status::ok : Status::noMemory;
}

Status ThinParts::findAlongTop() {
    const auto [outer, inner] = topBandRects({map_.width, map_.height}, scene_.degree);
    if (inner.width < 1 || inner.height < 1) return Status::ok;
    ImageMat bodies, opened, scratch, view;
    matWrapRoi(view, near_, outer);
    TOV_TRY(matCopyTo(view, bodies));
    if (!sameSize(bodies, scratch)) return Status::noMemory;
    // Masked pixels are taken out, so that they neither add to a body's area nor join two bodies.
    if (!scene_.segMask.empty())
        for (int y = 0; y < outer.height; ++y)
            for (int x = 0; x < outer.width; ++x)
                if (scene_.segMask.row(outer.y + y)[outer.x + x]) bodies.row(y)[x] = 0;

    const float scale = static_cast<float>(int64_t{map_.width} * map_.height) / 762048.0f;
    // The limit follows the map's area: 7200 pixels at 762048, 3600 at half of that.
    const auto large = static_cast<uint32_t>(scale * 7200 + 0.5f);
    int count = 0;
    const auto judge = [&](const FloodStats& s) {
        count += s.area > large;
        return s.area > large ? kBody : kSmall;
    };
    TOV_TRY(judgeRegions(bodies.plane(), {kNear, kSmall}, 8, judge));
    // With no large body, or with more than one, the band is left alone.
    if (count != 1) return Status::ok;

    TOV_TRY(matCopyTo(bodies, opened));
    // Opening with a reach of 3 * 3 + 1 = 10 pixels wipes out what is narrower than 21. What
    // `bodies` has and `opened` lacks is therefore narrow.
    applyMorph(pool_, opened, scratch, erode7x7, 3);
    applyMorph(pool_, opened, scratch, erode3x3);
    applyMorph(pool_, opened, scratch, dilate3x3);
    applyMorph(pool_, opened, scratch, dilate7x7, 3);
    // This is a window onto label_ itself, so what keepParts marks or wipes here is the final
    // label.
    const Plane<uint8_t> label = label_.plane().window(outer.x, outer.y, outer.width, outer.height);
    for (int y = 0; y < outer.height; ++y)
        for (int x = 0; x < outer.width; ++x)
            label.at(x, y) = bodies.row(y)[x] == kBody && opened.row(y)[x] < kBody ? kNear : 0;
    return keepParts(label, {outer.x, outer.y},
                     {inner.x - outer.x, inner.y - outer.y, inner.width, inner.height},
                     {kSmallestPart, 1000, 0.4f});
}

Status ThinParts::findAroundSubject() {
    const MatRect r = faceSearchRect({map_.width, map_.height}, scene_.faces);
    ImageMat view, body, opened, scratch;
    matWrapRoi(view, near_, r);
    if (view.empty()) return Status::ok;
    TOV_TRY(matCopyTo(view, body));
    for (int y = 0; y < r.height; ++y)
        for (int x = 0; x < r.width; ++x) {
            // Pixels already labelled as red or as an upright edge are cut away, so the body can't
            // spread through them.
            const uint8_t label = known(r.x + x, r.y + y);
            if (label == kRedRegion || label == kUprightEdge) body.row(y)[x] = 0;
        }
    // The body is whatever near thing covers the window's middle; a far middle ends the search.
    if (body.row(r.height / 2)[r.width / 2] != kNear) return Status::ok;
    if (!sameSize(body, scratch)) return Status::noMemory;
    FloodFill fill(body.plane());
    fill({r.width / 2, r.height / 2}, kBody, 8);
    if (!fill) return Status::noMemory;
    TOV_TRY(matCopyTo(body, opened));
    // Four discs of radius 4 reach 16 pixels, so stretches narrower than about 33 count as thin
    // here, against 21 along the top.
    applyMorph(pool_, opened, scratch, erodeDisc9x9, 4);
    applyMorph(pool_, opened, scratch, dilateDisc9x9, 4);
    for (int y = 0; y < r.height; ++y)
        for (int x = 0; x < r.width; ++x)
            body.row(y)[x] = body.row(y)[x] == kBody && opened.row(y)[x] == 0 ? kNear : 0;
    // Drops slivers one or two pixels wide, which the difference can leave along the body's
    // outline.
    applyMorph(pool_, body, scratch, erode3x3);
    applyMorph(pool_, body, scratch, dilate3x3);
    // A part needs a pixel in the middle four fifths: a window 300 wide is searched from 30 to
    // 269.
    const int dx = r.width / 10, dy = r.height / 10;
    TOV_TRY(keepParts(body.plane(), {r.x, r.y}, {dx, dy, r.width - 2 * dx, r.height - 2 * dy},
                      {750, 1600, 0.2f}));
    // Copies kThin alone, so marks from the top band survive and leftovers in the margin stay out.
    for (int y = 0; y < r.height; ++y)
        for (int x = 0; x < r.width; ++x)
            if (body.row(y)[x] == kThin) label_.row(r.y + y)[r.x + x] = kThin;
    return Status::ok;
}

/// Divides points by a line through their middle and one of them, so that they lie as near to it as
/// possible: an edge on each side. Returns how many lie on the first side; those on the second follow.
int divide(LinePoint* points, int count, LinePoint* sorted, int& second) {
    // Needs at least two different points, or none would give a direction, and room for `count`
    // points in `sorted`. A line through each point is measured against all of them, so the time
    // grows with the square of their number.
    LinePoint middle{0, 0};
    for (int i = 0; i < count; ++i) middle.x += points[i].x, middle.y += points[i].y;
    middle.x /= static_cast<float>(count);
    middle.y /= static_cast<float>(count);
    float least = INFINITY;
    Line best;
    for (int k = 0; k < count; ++k) {
        const float dx = points[k].x - middle.x, dy = points[k].y - middle.y;
        if (dx == 0 && dy == 0) continue;
        // Dividing by the larger of dx and dy keeps s between -1 and 1. For dx = 4 and dy = 2, s
        // is -0.5 and the line is -0.5 * x + y = 0.
        const bool flat = std::fabs(dx) > std::fabs(dy);
        const float s = flat ? -dy / dx : -dx / dy;
        Line line = flat ? Line{s, 1, 0} : Line{1, s, 0};
        float sum = 0;
        for (int j = 0; j < count; ++j)
            sum += std::fabs(line.side(points[j].x - middle.x, points[j].y - middle.y));
        // The sum turns into true distances when divided by the length of (s, 1); without that,
        // lines of different slope couldn't be compared.
        const float cost = sum / std::sqrt(s * s + 1);
        if (cost < least) least = cost, best = line;
    }
    int first = 0;
    second = 0;
    // Two rounds keep the groups in a row, as `first` is final before the second round begins.
    // Points on the line join neither group, so the two counts can add up to less than `count`.
    for (const int side : {-1, 1})
        for (int i = 0; i < count; ++i)
            if (best.side(points[i].x - middle.x, points[i].y - middle.y) * static_cast<float>(side) > 0)
                sorted[first + second] = points[i], ++(side < 0 ? first : second);
    return first;
}

/// The edges run through the far pixels that touch the part.
Status ThinParts::fitEdges(const MatRect& part, Line (&edges)[2], bool& found) {
    const int w = part.width, h = part.height;
    const Plane<const uint8_t> near = near_.plane().window(part.x, part.y, w, h);
    const Plane<const uint8_t> thin = label_.plane().window(part.x, part.y, w, h);
    const Buf<uint8_t> grown = Buf<uint8_t>::alloc(int64_t{2} * w * h);
    // Holds at most w * h points and, right behind them, their sorted copy.
    const Buf<LinePoint> points = Buf<LinePoint>::alloc(int64_t{2} * w * h);
    if (!grown || !points) return Status::noMemory;
    const Plane<uint8_t> nearGrown = grown.plane(w, 2 * h).rows(0, h),
                         thinGrown = grown.plane(w, 2 * h).rows(h, 2 * h);
    dilate3x3(nullptr, near, nearGrown);
    dilate3x3(nullptr, thin, thinGrown);
    int count = 0;
    // Such a pixel is far, touches a near one, isn't in the part and touches it. Coordinates count
    // from the part's corner, and so do the fitted lines.
    for (int y = 0; y < h; ++y)
        for (int x = 0; x < w; ++x)
            if (near.at(x, y) == 0 && nearGrown.at(x, y) == kNear && thin.at(x, y) < kThin &&
                thinGrown.at(x, y) == kThin)
                points[count++] = {static_cast<float>(x), static_cast<float>(y)};
    LinePoint* const sorted = points.data() + count;
    int second = 0;
    const int first = count < 2 ? 0 : divide(points.data(), count, sorted, second);
    found = ransacLineFit(sorted, first, edges[0]) && ransacLineFit(sorted + first, second, edges[1]);
    return Status::ok;
}

Status ThinParts::mend(const MatRect& part) {
    const int w = part.width, h = part.height;
    const Plane<const uint8_t> thin = label_.plane().window(part.x, part.y, w, h);
    Line edges[2];
    bool found;
    TOV_TRY(fitEdges(part, edges, found));
    if (!found) return Status::ok;
    // Zero means parallel edges, which have no meeting point. Otherwise Cramer's rule gives it:
    // the lines (1, 0, -10) and (0, 1, 5) meet at x = 10, y = -5.
    const float cross = edges[0].alongX * edges[1].alongY - edges[1].alongX * edges[0].alongY;
    if (cross == 0) return Status::ok;
    const float x = (edges[0].alongY * edges[1].offset - edges[1].alongY * edges[0].offset) / cross;
    const float y = (edges[0].offset * edges[1].alongX - edges[1].offset * edges[0].alongX) / cross;

    // The edges have to meet just outside.
    const float width = static_cast<float>(w), height = static_cast<float>(h);
    // Measures to the nearest side in both directions. For a part of 60x100, (10, -5) gives 10 and
    // 5 and is accepted, while (10, 5) lies inside and is refused. The negated test below refuses
    // NaN as well.
    const float fromX = std::min(std::fabs(x), std::fabs(x - width)),
                fromY = std::min(std::fabs(y), std::fabs(y - height));
    if (!(fromX < 31 && fromY < 31) || (x >= 0 && x <= width && y >= 0 && y <= height)) return Status::ok;

    // From now on, the part lies where both are positive.
    for (Line& edge : edges) {
        // The sign of a fitted line says nothing about the part, so the part's pixels vote on it;
        // a tie gives up.
        int side = 0;
        for (int py = 0; py < h; ++py)
            for (int px = 0; px < w; ++px) {
                if (thin.at(px, py) != kThin) continue;
                const float at = edge.side(static_cast<float>(px), static_cast<float>(py));
                side += (at > 0) - (at < 0);
            }
        if (side == 0) return Status::ok;
        if (side < 0) edge = {-edge.alongX, -edge.alongY, -edge.offset};
    }
    // Stretches the box along one axis to the meeting point, clipped to the map: from 100, size 60
    // and apex -5 give a start of 95 and a length of 65.
    const auto stretched = [](int from, int size, float apex, int limit, int& length) {
        const float at = static_cast<float>(from) + apex;
        const int first = apex < 0 ? static_cast<int>(std::max(at, 0.0f)) : from;
        const int end = apex > static_cast<float>(size)
                            ? static_cast<int>(std::min(at, static_cast<float>(limit - 1)))
                            : from + size;
        length = end - first;
        return first;
    };
    MatRect area;
    area.x = stretched(part.x, w, x, map_.width, area.width);
    area.y = stretched(part.y, h, y, map_.height, area.height);
    return paint(part, edges, area);
}

Status ThinParts::paint(const MatRect& part, const Line (&edges)[2], const MatRect& area) {
    ImageMat wedge, scratch;
    if (!matTryCreate(wedge, area.height, area.width, kU8) || !sameSize(wedge, scratch))
        return Status::noMemory;
    const Plane<uint8_t> map = map_.window(area.x, area.y, area.width, area.height);
    const Plane<uint8_t> thin = label_.plane().window(area.x, area.y, area.width, area.height);
    int inThin = 0, inWedge = 0, inBoth = 0, histogram[256] = {};
    for (int y = 0; y < area.height; ++y)
        for (int x = 0; x < area.width; ++x) {
            // The edges count from the part's corner, not from the area's.
            const float px = static_cast<float>(area.x - part.x + x),
                        py = static_cast<float>(area.y - part.y + y);
            const bool isWedge = edges[0].side(px, py) >= 0 && edges[1].side(px, py) >= 0;
            const bool isThin = thin.at(x, y) == kThin;
            wedge.row(y)[x] = isWedge ? 255 : 0;
            inWedge += isWedge;
            inThin += isThin;
            inBoth += isWedge && isThin;
            // Closing the near mask can let far pixels into the part, and they mustn't vote for
            // the level.
            if (isThin && map.at(x, y) < split_) ++histogram[map.at(x, y)];
        }
    const float both = static_cast<float>(inBoth);
    const int* const most = std::max_element(histogram, histogram + 256);
    // Wedge and part have to match both ways: 700 shared pixels, with 1000 in the wedge and 800 in
    // the part, give 0.7 and 0.875 and pass.
    if (both / static_cast<float>(inWedge) < 0.6f || both / static_cast<float>(inThin) < 0.85f || *most == 0)
        return Status::ok;

    const int level = static_cast<int>(most - histogram);
    // Opening the wedge cuts off its tip where that is narrower than five pixels.
    applyMorph(pool_, wedge, scratch, erode5x5);
    applyMorph(pool_, wedge, scratch, dilate5x5);
    // With a disparityRange of 64 a step is 3.98: at level 50, a far pixel becomes 50, a pixel of
    // 40 becomes 45, and one of 47 stays.
    const float step = 255.0f / static_cast<float>(scene_.disparityRange);
    for (int y = 0; y < area.height; ++y)
        for (int x = 0; x < area.width; ++x) {
            if (!wedge.row(y)[x]) continue;
            const int now = map.at(x, y);
            if (now >= split_)
                map.at(x, y) = static_cast<uint8_t>(level);
            else if (static_cast<float>(std::abs(now - level)) > step)
                map.at(x, y) = static_cast<uint8_t>((now + level) >> 1);
        }
    return Status::ok;
}

}  // namespace

Status subjectMaskDbf(QcvParallelPool* pool, const SubjectScene& scene, const RegionFlags& thinParts,
                      Plane<const uint8_t> labels, Plane<uint8_t> map) {
    // Either flag opens the search along the top; the one around the subject depends on
    // scene.bodies alone.
    return ThinParts(pool, scene, labels, map).run(thinParts.largeRegionFlag || thinParts.faceRegionFlag);
}

}  // namespace tov
