/*
 * Measures the pixels of a byte mask: how many there are, the box around them, their centre and
 * how far they spread from it. Count and centre come from one pass that adds up coordinates; the
 * radius and the scale need that centre first and then make a second pass. Boxes are found
 * separately, and their right and bottom edges are the last pixels inside. Results go through
 * pointers, which are checked before anything is read.
 */
#include "skin/toolkit/records.h"
#include "tovalin/toolkit/skin_geometry.h"

namespace {

using namespace tov::skin;

struct Sums {
    int64_t count = 0, x = 0, y = 0;
};

Sums sumPlaces(const MskdMyImg& image, uint8_t value) {
    Sums s;
    const auto mask = bytesOf(image);
    forPlacesOf(image, [&](int x, int y) {
        if (mask.at(x, y) != value) return;
        ++s.count;
        s.x += x;
        s.y += y;
    });
    return s;
}

/// False when nothing equals `value`; the centre is (-1, -1) then.
bool centreOf(const MskdMyImg& image, uint8_t value, __tag_point& centre, int64_t& count) {
    const Sums s = sumPlaces(image, value);
    count = s.count;
    centre = {-1, -1};
    if (count == 0) return false;
    centre = {static_cast<int32_t>(s.x / count), static_cast<int32_t>(s.y / count)};
    return true;
}

template <class Belongs>
__tag_rect boundsOf(tov::Plane<uint8_t> mask, Belongs belongs) {
    // Starts inside out, so the first member replaces all four edges. Without members it stays
    // {width - 1, height - 1, 0, 0}.
    __tag_rect r{mask.width - 1, mask.height - 1, 0, 0};
    forPlacesOf(mask, [&](int x, int y) {
        if (belongs(mask.at(x, y)))
            r = {std::min(r.left, x), std::min(r.top, y), std::max(r.right, x), std::max(r.bottom, y)};
    });
    return r;
}

}  // namespace

int32_t kfvideomskd_MskBound(const MskdMsk* mask, uint8_t value, __tag_rect* bounds) {
    if (!mask || !bounds) return MSKD_NULL;
    bool any = false;
    *bounds = boundsOf(bytesOf(*mask), [&](uint8_t m) { return m == value && (any = true); });
    // Unlike kfvideomskd_Get_BoundRect, which hands out the inside-out box, this one reports an
    // empty box when nothing matches.
    if (!any) *bounds = {};
    return 0;
}

int64_t kfvideomskd_GetMskArear(const MskdMyImg* image, uint8_t value) {
    return image ? sumPlaces(*image, value).count : 0;
}

int32_t kfvideomskd_Get_BoundRect(const MskdMyImg* image, __tag_rect* bounds) {
    if (!image || !bounds) return MSKD_NULL;
    *bounds = boundsOf(bytesOf(*image), [](uint8_t m) { return m != 0; });
    return 0;
}

int32_t kfvideomskd_GetMaskCenter(const MskdMyImg* image, uint8_t value, int64_t* x, int64_t* y) {
    if (!image || !x || !y) return MSKD_NULL;
    __tag_point centre;
    int64_t count;
    // The result can be ignored, because the centre is (-1, -1) when nothing matches, and callers
    // get just that along with 0.
    centreOf(*image, value, centre, count);
    *x = centre.x;
    *y = centre.y;
    return 0;
}

int32_t kfvideomskd_CalcuCentrRadius(const MskdMyImg* image, __tag_point* centre, int64_t* radius,
                                     uint8_t value) {
    if (!image || !centre || !radius) return MSKD_NULL;
    int64_t count, sum = 0;
    // With nothing to measure, `radius` is left as it was and the centre is (-1, -1), although 0
    // is returned.
    if (!centreOf(*image, value, *centre, count)) return 0;
    const auto m = bytesOf(*image);
    forPlacesOf(m, [&](int x, int y) {
        if (m.at(x, y) != value) return;
        // The image border is tested first, so the neighbours are read only where they exist.
        const bool edge = x == 0 || y == 0 || x == m.width - 1 || y == m.height - 1 ||
                          m.at(x - 1, y) != value || m.at(x + 1, y) != value || m.at(x, y - 1) != value ||
                          m.at(x, y + 1) != value;
        const int64_t dx = x - centre->x, dy = y - centre->y;
        if (edge) sum += rootOf(dx * dx + dy * dy);
    });
    *radius = sum / count;
    return 0;
}

int32_t kfvideomskd_CalcuCentrScale(const MskdMyImg* image, __tag_point* centre, int64_t* scale,
                                    uint8_t value) {
    if (!image || !centre || !scale) return MSKD_NULL;
    int64_t count, sum = 0;
    if (!centreOf(*image, value, *centre, count)) return 0;
    const auto m = bytesOf(*image);
    forPlacesOf(m, [&](int x, int y) {
        const int64_t dx = x - centre->x, dy = y - centre->y;
        if (m.at(x, y) == value) sum += dx * dx + dy * dy;
    });
    *scale = rootOf(sum / count);
    return 0;
}
