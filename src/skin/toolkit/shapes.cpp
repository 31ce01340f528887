/*
 * Paints filled discs, ellipses, their halves and polygons into byte images, with one value or
 * with a value that fades. The round shapes share one loop over the square around the centre, and
 * a rule given by the shape returns the new value of a pixel, or -1 to leave it alone. Halves and
 * ellipses first derive centre and semi-axes from three points, and the focal points only after a
 * zero axis has been ruled out. Polygons are filled row by row in raw memory, from sorted
 * crossings with the edges.
 */
#include <cmath>
#include <cstdlib>

#include "skin/toolkit/records.h"
#include "tovalin/toolkit/skin_math.h"
#include "tovalin/toolkit/skin_shapes.h"

namespace {

using namespace tov::skin;
using tov::truncSat;

struct Place {
    int64_t x, y;
    Place(int64_t px, int64_t py) : x(px), y(py) {}
    Place(__tag_point p) : x(p.x), y(p.y) {}
};

int64_t distance2(Place a, Place b) { return (a.x - b.x) * (a.x - b.x) + (a.y - b.y) * (a.y - b.y); }
int64_t distance(Place a, Place b) { return rootOf(distance2(a, b)); }
float fineDistance(Place a, Place b) { return FSQRT(static_cast<float>(distance2(a, b))); }

/// Sets every pixel of the image that lies within `reach` of the centre, in rows and columns, and for which
/// valueAt(place, squared distance) isn't negative.
template <class ValueAt>
void fillAround(const MskdMyImg& image, Place centre, int64_t reach, ValueAt valueAt) {
    const auto pixels = bytesOf(image);
    // Limits the position before the cast, so a centre far outside the image leaves a partial or
    // empty range.
    const auto cut = [](int64_t at, int64_t size) {
        return static_cast<int>(std::clamp<int64_t>(at, 0, size));
    };
    if (reach < 0) return;
    // The right and bottom ends are exclusive, hence the + 1: centre 10 with reach 3 visits
    // columns 7 to 13.
    forPlaces({cut(centre.x - reach, image.width), cut(centre.y - reach, image.height),
               cut(centre.x + reach + 1, image.width), cut(centre.y + reach + 1, image.height)},
              [&](int x, int y) {
                  const int value = valueAt(Place{x, y}, distance2({x, y}, centre));
                  if (value >= 0) pixels.at(x, y) = static_cast<uint8_t>(value);
              });
}

/// Three points as a centre and two semi-axes.
struct Ellipse {
    Place a, b, e, centre;
    int64_t axisA, axisB;

    // Needs three points: A and E are the ends of one axis, B an end of the other. Members are
    // initialised in the order of their declaration, so the centre has to stay before the axes
    // that are measured from it. A (0, 10), B (10, 4) and E (20, 10) give centre (10, 10) and axes
    // 10 and 6.
    explicit Ellipse(const __tag_point* p)
        : a(p[0]),
          b(p[1]),
          e(p[2]),
          centre((a.x + e.x) / 2, (a.y + e.y) / 2),
          axisA(distance(a, centre)),
          axisB(distance(b, centre)) {}

    int64_t major() const { return std::max(axisA, axisB); }
    int64_t minor() const { return std::min(axisA, axisB); }
    /// 0 on the line from A to E, with opposite signs on both sides.
    int64_t side(Place p) const { return (a.y - p.y) * (e.x - a.x) + (p.x - a.x) * (e.y - a.y); }
    // XOR of two signed numbers is negative when their signs differ and 0 when they are equal.
    // With A (0, 10), E (20, 10) and B (10, 4), B has side 120; row 8 has 40 and passes, row 12
    // has -40 and fails. The line from A to E has side 0, so it passes only if B's side is
    // positive.
    bool onSideOfB(Place p) const { return (side(p) ^ side(b)) >= 1; }
};

/// The two points from which the way over every pixel of the rim is equally long.
struct Foci {
    Place first, second;
    int64_t sum;

    // The longer axis must not be 0, as it divides below. Axes 10 and 6 put the foci 8 from the
    // centre, and the sum is 20: the end of the short axis is 10 from both, so it just belongs to
    // the shape.
    explicit Foci(const Ellipse& s) : first(s.centre), second(s.centre), sum(2 * s.major()) {
        const int64_t large = s.major(), f = rootOf(large * large - s.minor() * s.minor());
        const Place end = s.axisA > s.axisB ? s.a : s.b;
        const int64_t dx = (end.x - s.centre.x) * f / large, dy = (end.y - s.centre.y) * f / large;
        first = {s.centre.x + dx, s.centre.y + dy};
        second = {s.centre.x - dx, s.centre.y - dy};
    }
    bool surround(Place p) const { return distance(p, first) + distance(p, second) <= sum; }
};

/// Fading values of a shape, and the bounds of what it covers.
struct Fading {
    float value, reach;
    __tag_rect box;

    // The box starts as the centre pixel, so the bounds take in the centre even if no pixel is
    // covered. Its edges are inclusive until covered() adds 1.
    Fading(uint8_t v, const Ellipse& s, int64_t r)
        : value(v), reach(static_cast<float>(r)), box{at(s.centre.x), at(s.centre.y), 0, 0} {
        box.right = box.left;
        box.bottom = box.top;
    }
    static int32_t at(int64_t x) { return static_cast<int32_t>(x); }
    void cover(Place p) {
        box = {std::min(box.left, at(p.x)), std::min(box.top, at(p.y)), std::max(box.right, at(p.x)),
               std::max(box.bottom, at(p.y))};
    }
    // Falls from the full value at the centre to 40 % of it at `reach`, so 200 ends at about 80.
    // Within that distance it can't turn negative and be mistaken for -1.
    int valueAt(int64_t squaredDistance) const {
        return truncSat<int>(value * (1 - FSQRT(static_cast<float>(squaredDistance)) * 0.6f / reach));
    }
    __tag_rect covered(const MskdMyImg& image) const {
        return clipped({box.left, box.top, box.right + 1, box.bottom + 1}, image.width, image.height);
    }
};

}  // namespace

int32_t kfvideomskd_FillCircle(const MskdMyImg* image, const __tag_point* centre, int64_t radius,
                               uint8_t value) {
    if (!image || !centre) return MSKD_NULL;
    // Compares squares, so no root is needed. Radius 0 paints the centre pixel alone.
    fillAround(*image, *centre, radius, [=](Place, int64_t d) { return d <= radius * radius ? value : -1; });
    return 0;
}

int32_t kfvideomskd_FillCircle_Weaken(const MskdMyImg* image, const __tag_point* centre,
                                      __tag_point brightest, int64_t radius, uint8_t value) {
    return kfvideomskd_FillCircle_Weaken2(image, centre, brightest.x, brightest.y, brightest.x, brightest.y,
                                          radius, value);
}

int32_t kfvideomskd_FillCircle_Weaken2(const MskdMyImg* image, const __tag_point* centre, int32_t x1,
                                       int32_t y1, int32_t x2, int32_t y2, int64_t radius, uint8_t value) {
    if (!image || !centre) return MSKD_NULL;
    // Keeps the division below defined for radius 0.
    const auto reach = static_cast<float>(std::max<int64_t>(radius, 1));
    fillAround(*image, *centre, radius, [=](Place p, int64_t d) {
        if (d > radius * radius) return -1;
        // The farther of the two points decides. With radius 8 and value 200, a pixel 4 away from
        // it gets 100. Beyond the radius the result is held at 0, which blackens the pixel,
        // whereas -1 would keep it.
        const float away = std::max(fineDistance(p, {x1, y1}), fineDistance(p, {x2, y2}));
        return std::max(truncSat<int>(static_cast<float>(value) * (1 - away / reach)), 0);
    });
    return 0;
}

int32_t kfvideomskd_FillEllipse(const MskdMyImg* image, const __tag_point* shape, uint8_t value) {
    if (!image || !shape) return MSKD_NULL;
    const Ellipse s(shape);
    const int64_t large = s.major(), small = s.minor();
    // Has to come before Foci: a shorter axis above 0 means that the longer one can divide.
    if (small == 0) return 0;
    const Foci foci(s);
    fillAround(*image, s.centre, large, [&](Place p, int64_t d) {
        // Pixels within the short axis are inside and those beyond the long one outside, so only
        // the ring between them pays for two roots.
        return d <= small * small || (d <= large * large && foci.surround(p)) ? value : -1;
    });
    return 0;
}

int32_t kfvideomskd_FillCircleHalf(const MskdMyImg* image, const __tag_point* shape, uint8_t value) {
    if (!image || !shape) return MSKD_NULL;
    const Ellipse s(shape);
    // The radius is half the way from A to E; B only chooses the side.
    fillAround(*image, s.centre, s.axisA,
               [&](Place p, int64_t d) { return d <= s.axisA * s.axisA && s.onSideOfB(p) ? value : -1; });
    return 0;
}

int32_t kfvideomskd_FillEllipseHalf(const MskdMyImg* image, const __tag_point* shape, uint8_t value) {
    if (!image || !shape) return MSKD_NULL;
    const Ellipse s(shape);
    const int64_t large = s.major(), small = s.minor();
    if (small == 0) return 0;
    if (small == large) return kfvideomskd_FillCircleHalf(image, shape, value);
    const Foci foci(s);
    fillAround(*image, s.centre, large, [&](Place p, int64_t d) {
        const bool inside = d < small * small || (d <= large * large && foci.surround(p));
        return inside && s.onSideOfB(p) ? value : -1;
    });
    return 0;
}

int32_t kfvideomskd_FillCircleHalf_Weaken(const MskdMyImg* image, const __tag_point* shape, uint8_t value,
                                          __tag_rect* covered) {
    if (!image || !shape || !covered) return MSKD_NULL;
    const Ellipse s(shape);
    Fading fading(value, s, std::max<int64_t>(s.axisA, 1));
    fillAround(*image, s.centre, s.axisA, [&](Place p, int64_t d) {
        if (d > s.axisA * s.axisA || !s.onSideOfB(p)) return -1;
        fading.cover(p);
        return fading.valueAt(d);
    });
    *covered = fading.covered(*image);
    return 0;
}

int32_t kfvideomskd_FillEllipseHalf_Weaken(const MskdMyImg* image, const __tag_point* shape, uint8_t value,
                                           __tag_rect* covered) {
    if (!image || !shape || !covered) return MSKD_NULL;
    const Ellipse s(shape);
    const int64_t large = s.major(), small = s.minor();
    *covered = {};
    if (small == 0) return 0;
    if (small == large) return kfvideomskd_FillCircleHalf_Weaken(image, shape, value, covered);
    const Foci foci(s);
    Fading fading(value, s, large);
    fillAround(*image, s.centre, large, [&](Place p, int64_t d) {
        if (d > large * large || !s.onSideOfB(p)) return -1;
        // The bounds grow before the ellipse is tested, so they span the half circle of the longer
        // axis.
        fading.cover(p);
        return d < small * small || foci.surround(p) ? fading.valueAt(d) : -1;
    });
    *covered = fading.covered(*image);
    return 0;
}

int32_t kfvideomskd_FillPolyRgn(PlatMemHandle memory, uint8_t* data, int32_t pitch, const __tag_rect* clip,
                                const __tag_point* points, int32_t count, uint8_t value) {
    if (!data || !clip || !points) return MSKD_NULL;
    // An edge crosses a row at most once, so one entry per point is enough.
    const auto crossings = tov::Buf<int64_t>::alloc(std::max(count, 0), memory);
    if (!crossings) return 0;
    for (int64_t y = clip->top; y < clip->bottom; ++y) {
        int64_t n = 0;
        for (int32_t i = 0; i < count; ++i) {
            // Point 0 is joined to the last one, which closes the outline.
            const Place p = points[i], q = points[i == 0 ? count - 1 : i - 1];
            // An edge owns its larger y but not its smaller one. A corner where the outline passes
            // on downwards thus counts once, and level edges drop out before they could divide by
            // 0. A square from (0, 0) to (8, 8) fills rows 1 to 8.
            if ((p.y < y && y <= q.y) || (q.y < y && y <= p.y))
                crossings[n++] = p.x + (y - p.y) * (q.x - p.x) / (q.y - p.y);
        }
        // Crossings arrive in the order of the points; the pairs below need them from left to
        // right.
        std::sort(crossings.begin(), crossings.begin() + n);
        for (int64_t i = 0; i + 1 < n; i += 2) {
            // Fills between the first and second crossing, the third and fourth and so on, so
            // doubly enclosed areas stay open. The right end is exclusive: crossings 0 and 8 fill
            // columns 0 to 7.
            const int64_t begin = std::max<int64_t>(crossings[i], clip->left),
                          end = std::min<int64_t>(crossings[i + 1], clip->right);
            if (begin < end) std::fill_n(data + y * pitch + begin, end - begin, value);
        }
    }
    return 0;
}
