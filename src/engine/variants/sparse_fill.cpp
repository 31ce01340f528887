/*
 * Fills sparse 8-bit maps in place and writes a confidence for what it fills. The segment fills
 * group the known values by label in Segments, let a fit function turn each group into one
 * Surface, and then paint that surface over the segment, known pixels included. Samples are copied
 * and surfaces finished before the first pixel is written, so painting can't disturb the fits. The
 * guided fill needs no segments: it reads from a copy of the map and takes a median around each
 * gap, so a filled value never feeds another gap.
 */
#include "engine/variants/sparse_fill.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstring>

#include "base/buf.h"
#include "base/numeric.h"
#include "calib/svd.h"

namespace tov {
namespace {

struct Sample {
    int32_t x, y;
    uint8_t value;
};

/// The values of a map, one segment after the other.
class Segments {
  public:
    Status build(Plane<const int32_t> labels, int last, Plane<const uint8_t> map) {
        // One entry per label plus a closing one, because the end of label `last` is read from
        // first_[last + 1].
        first_ = Buf<int32_t>::zeroed(int64_t{last} + 2);
        if (!first_) return Status::noMemory;
        const auto forSamples = [&](auto use) {
            for (int y = 0; y < map.height; ++y) {
                for (int x = 0; x < map.width; ++x) {
                    const int32_t label = labels.at(x, y);
                    if (map.at(x, y) != 0 && label >= 0 && label <= last)
                        use(label, Sample{x, y, map.at(x, y)});
                }
            }
        };
        // Counts go one slot too high on purpose: the running sum then turns first_[i] into the
        // start of label i. Counts of 2, 0 and 3 give 0, 2, 2, 5, so label 1 is empty with equal
        // begin and end.
        forSamples([&](int32_t label, const Sample&) { ++first_[label + 1]; });
        for (int i = 0; i <= last; ++i) first_[i + 1] += first_[i];
        samples_ = Buf<Sample>::alloc(first_[last + 1]);
        const Buf<int32_t> next = Buf<int32_t>::alloc(int64_t{last} + 1);
        if (!samples_ || !next) return Status::noMemory;
        // The write positions move while samples are placed, so they need their own copy; begin()
        // and end() rely on first_ staying as it is.
        std::copy_n(first_.data(), last + 1, next.data());
        // This pass uses the same filter as the counting pass, so each label gets exactly the room
        // that was counted for it.
        forSamples([&](int32_t label, const Sample& s) { samples_[next[label]++] = s; });
        return Status::ok;
    }
    const Sample* begin(int label) const { return samples_.data() + first_[label]; }
    const Sample* end(int label) const { return samples_.data() + first_[label + 1]; }
    int count(int label) const { return first_[label + 1] - first_[label]; }

  private:
    Buf<int32_t> first_;
    Buf<Sample> samples_;
};

/// value(x, y) = (e - a x - b y) / c, and how far the samples lie off it. Nothing when c is 0.
struct Surface {
    // c = 0, the default, marks a label without a surface. The variance is in squared map values.
    double a = 0, b = 0, c = 0, e = 0, variance = 0;

    // Divides by c, so callers test it first. Adding 0.5 before truncation rounds to the nearest
    // value: 14.6 becomes 15.
    uint8_t at(int x, int y) const { return clampU8(truncSat<int>((e - a * x - b * y) / c + 0.5)); }
};

struct Centre {
    double x = 0, y = 0, value = 0;
};
// Needs at least one sample, since it divides by their number; both fits return before this call
// when they have too few.
Centre centreOf(const Sample* begin, const Sample* end) {
    Centre m;
    const double part = 1.0 / static_cast<double>(end - begin);
    for (const Sample* s = begin; s != end; ++s) {
        m.x += s->x * part;
        m.y += s->y * part;
        m.value += s->value * part;
    }
    return m;
}

// A level is a plane with a = b = 0 and c = 1, so at() gives the rounded mean everywhere. Values
// 10 and 20 give e = 15 and variance 25.
Surface levelThrough(const Sample* begin, const Sample* end) {
    if (begin == end) return {};
    const double mean = centreOf(begin, end).value;
    Surface s{0, 0, 1, mean, 0};
    for (const Sample* i = begin; i != end; ++i) s.variance += std::pow(i->value - mean, 2);
    s.variance /= static_cast<double>(end - begin);
    return s;
}

/// The normal is the direction in which the samples vary least.
Surface planeThrough(const Sample* begin, const Sample* end) {
    if (end - begin < 3) return {};
    const Centre m = centreOf(begin, end);
    double scatter[9] = {}, w[3], v[9], work[3];
    for (const Sample* i = begin; i != end; ++i) {
        const double d[] = {i->x - m.x, i->y - m.y, i->value - m.value};
        // Sums the products of all pairs of coordinates into a 3 x 3 matrix by rows: k = 5 is row
        // 1, column 2, the product of y and value.
        for (int k = 0; k < 9; ++k) scatter[k] += d[k / 3] * d[k % 3];
    }
    decompose(scatter, 3, 3, w, v, work);
    // The limit is relative to the largest spread, so it doesn't depend on the segment's size. The
    // negated comparison also rejects NaN.
    if (!(w[1] > 1e-9 * w[0])) return {};  // a line lies in many planes
    // The third column of v is the direction that belongs to the smallest entry of w.
    Surface s{v[2], v[5], v[8], 0, 0};
    // A plane that stands upright over the picture has no single value per pixel. Samples in row 5
    // at x = 1, 2, 3 with values 10, 30, 20 give the plane y = 5, whose c is 0.
    if (!(std::fabs(s.c) > 1e-9)) return {};
    // Puts the plane through the centre of the samples. If the normal points the other way, e
    // changes its sign along with a, b and c, and at() gives the same.
    s.e = s.a * m.x + s.b * m.y + s.c * m.value;
    // Measured against the rounded and clamped values that at() paints, not against the exact
    // plane.
    for (const Sample* i = begin; i != end; ++i) s.variance += std::pow(i->value - s.at(i->x, i->y), 2);
    s.variance /= static_cast<double>(end - begin);
    return s;
}

template <class Fit>
Status fillSegments(Plane<const int32_t> labels, int last, Plane<uint8_t> map, Plane<int32_t> confidence,
                    Fit fit) {
    if (last < 0) return Status::invalid;
    Segments segments;
    TOV_TRY(segments.build(labels, last, map));
    const Buf<Surface> surfaces = Buf<Surface>::alloc(int64_t{last} + 1);
    if (!surfaces) return Status::noMemory;
    // The buffer isn't zeroed, so each label must get a surface here, if only the empty one with c
    // = 0.
    for (int i = 0; i <= last; ++i) surfaces[i] = fit(segments.begin(i), segments.end(i));
    for (int y = 0; y < map.height; ++y) {
        for (int x = 0; x < map.width; ++x) {
            const int32_t label = labels.at(x, y);
            // Skipped pixels keep what both planes held before, so the confidence there is the
            // caller's.
            if (label < 0 || label > last || surfaces[label].c == 0) continue;
            // Has to be read before the next line overwrites the pixel.
            const bool known = map.at(x, y) != 0;
            map.at(x, y) = surfaces[label].at(x, y);
            confidence.at(x, y) = kFullConfidence;
            if (known) continue;
            double nearness = 0;
            for (const Sample* s = segments.begin(label); s != segments.end(label); ++s) {
                // A gap is never one of the samples, so the squared distance is at least 1 and the
                // division is defined.
                nearness += 1 / (std::pow(s->x - x, 2) + std::pow(s->y - y, 2));
            }
            // A single sample two pixels to the side with variance 0 gives 16384 / 4 = 4096; with
            // variance 1 it would be 1506. Many close samples exceed full confidence and are
            // capped below.
            const double certain = kFullConfidence * nearness * std::exp(-surfaces[label].variance);
            confidence.at(x, y) = std::min(truncSat<int32_t>(certain), kFullConfidence);
        }
    }
    return Status::ok;
}

/// The neighbours that may speak for a gap, and how much alike their guide pixels are.
struct Neighbours {
    // The window spans 20 x 20 pixels, so 400 entries are enough and add() needs no bounds check.
    static constexpr int kReach = 10, kMost = 4 * kReach * kReach;
    std::array<uint8_t, kMost> values;
    std::array<float, kMost> weights;
    int count = 0;

    void add(uint8_t value, int guideStep) {
        const float weight = std::exp(static_cast<float>(-std::abs(guideStep)) / 10);
        // Guide differences up to 16 pass, as exp(-1.6) is about 0.202; 17 gives 0.183 and is
        // dropped.
        if (!(weight > 0.2f)) return;
        values[static_cast<size_t>(count)] = value;
        weights[static_cast<size_t>(count++)] = weight;
    }

    uint8_t median() const {
        // Sorts a copy, because values[i] and weights[i] must stay paired for confidenceIn(). The
        // weights have no say in the median, and of an even count the upper middle is taken: the
        // third of four. Needs a count above 0.
        std::array<uint8_t, kMost> sorted = values;
        std::nth_element(sorted.begin(), sorted.begin() + count / 2, sorted.begin() + count,
                         [](uint8_t a, uint8_t b) { return byteCompareAscending(a, b) < 0; });
        return sorted[static_cast<size_t>(count / 2)];
    }

    int32_t confidenceIn(uint8_t median) const {
        double near = 0, all = 0, sum = 0, squares = 0;
        for (size_t i = 0; i < static_cast<size_t>(count); ++i) {
            all += weights[i];
            if (std::abs(values[i] - median) <= 1) near += weights[i];
            sum += values[i];
            squares += values[i] * values[i];
        }
        // Rounding can push the difference slightly below 0 when all values are equal, hence the
        // lower bound.
        const double mean = sum / count, variance = std::max(squares / count - mean * mean, 0.0);
        // Grows with the number of neighbours and the weighted share within 1 of the median. If
        // all agree exactly, 25 of them reach 25 / 400 * 262144 = 16384, and 12 give 7864.
        const double certain = count * (near / all) / kMost * 262144 * std::exp(-variance);
        return std::min(truncSat<int32_t>(certain), kFullConfidence);
    }
};

}  // namespace

Status segmentMeanFill(Plane<const int32_t> labels, int last, Plane<uint8_t> map, Plane<int32_t> confidence) {
    return fillSegments(labels, last, map, confidence, levelThrough);
}
Status segmentPlaneFill(Plane<const int32_t> labels, int last, Plane<uint8_t> map,
                        Plane<int32_t> confidence) {
    return fillSegments(labels, last, map, confidence, planeThrough);
}

Status guidedHoleFillMedian(Plane<uint8_t> map, Plane<const uint8_t> guide, Plane<int32_t> confidence) {
    const Buf<uint8_t> memory = Buf<uint8_t>::alloc(int64_t{map.width} * map.height);
    if (!memory) return Status::noMemory;
    const Plane<uint8_t> before = memory.plane(map.width, map.height);
    copyPlane(map, before);

    const float scaleX = static_cast<float>(guide.width) / static_cast<float>(map.width);
    const float scaleY = static_cast<float>(guide.height) / static_cast<float>(map.height);
    const auto guideAt = [&](int x, int y) -> int {
        const int u = static_cast<int>(static_cast<float>(x) * scaleX + 0.5f);
        const int v = static_cast<int>(static_cast<float>(y) * scaleY + 0.5f);
        // Rounding can land one past the edge: with a map 100 wide and a guide 50 wide, x = 99
        // gives u = 50, which becomes 49.
        return guide.at(std::min(u, guide.width - 1), std::min(v, guide.height - 1));
    };
    constexpr int reach = Neighbours::kReach;
    for (int y = 0; y < map.height; ++y) {
        for (int x = 0; x < map.width; ++x) {
            confidence.at(x, y) = before.at(x, y) != 0 ? kFullConfidence : 0;
            if (before.at(x, y) != 0) continue;
            Neighbours found;
            const int here = guideAt(x, y);
            // The upper limit is exclusive, so the window reaches 10 pixels back but 9 ahead.
            for (int j = std::max(y - reach, 0); j < std::min(y + reach, map.height); ++j) {
                for (int i = std::max(x - reach, 0); i < std::min(x + reach, map.width); ++i) {
                    if (before.at(i, j) != 0) found.add(before.at(i, j), guideAt(i, j) - here);
                }
            }
            if (found.count == 0) continue;
            map.at(x, y) = found.median();
            confidence.at(x, y) = found.confidenceIn(map.at(x, y));
        }
    }
    return Status::ok;
}

}  // namespace tov
