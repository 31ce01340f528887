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
    __tag_rect r{mask.width - 1, mask.height - 1, 0, 0};
    forPlacesOf(mask, [&](int x, int y) {
        if (belongs(mask.at(x, y)))
            r = {std::min(r.left, x), std::min(r.top, y), std::max(r.right, x), std::max(r.bottom, y)};
    });
    return r;
}

/// Replaces the image by pixels that come from(x, y, place); false: from nowhere.
template <class From>
int32_t remap(PlatMemHandle memory, const MskdMyImg* image, From from) {
    if (!image) return MSKD_NULL;
    const OwnImage copy(memory, image->width, image->height);
    if (!copy) return MSKD_NO_MEMORY;
    const auto in = bytesOf(*image), out = bytesOf(*copy);
    forPlacesOf(out, [&](int x, int y) {
        const int64_t sx = from(x, y).first, sy = from(x, y).second;
        if (sx >= 0 && sx < in.width && sy >= 0 && sy < in.height)
            out.at(x, y) = in.at(static_cast<int>(sx), static_cast<int>(sy));
    });
    copyPixels(*copy, *image);
    return 0;
}

}  // namespace

int32_t kfvideomskd_Thres_Msk(const MskdMsk* mask, int32_t threshold) {
    if (!mask) return MSKD_NULL;
    const auto m = bytesOf(*mask);
    forPlacesOf(m, [&](int x, int y) { m.at(x, y) = m.at(x, y) > threshold ? 255 : 0; });
    return 0;
}

int32_t kfvideomskd_UnionMask(const MskdMsk* source, const MskdMsk* destination) {
    if (!source || !destination) return MSKD_NULL;
    if (!sameSize(*source, *destination)) return MSKD_INVALID;
    const auto from = bytesOf(*source), to = bytesOf(*destination);
    forPlacesOf(to, [&](int x, int y) { to.at(x, y) = std::max(to.at(x, y), from.at(x, y)); });
    return 0;
}

int32_t kfvideomskd_MskBound(const MskdMsk* mask, uint8_t value, __tag_rect* bounds) {
    if (!mask || !bounds) return MSKD_NULL;
    bool any = false;
    *bounds = boundsOf(bytesOf(*mask), [&](uint8_t m) { return m == value && (any = true); });
    if (!any) *bounds = {};
    return 0;
}

MskdMyImg* kfvideomskd_MskAbstract(PlatMemHandle memory, const MskdMyImg* a, const MskdMyImg* b) {
    if (!a || !b || !sameSize(*a, *b)) return nullptr;
    OwnImage rest(memory, a->width, a->height);
    if (!rest) return nullptr;
    const auto in = bytesOf(*a), without = bytesOf(*b), out = bytesOf(*rest);
    forPlacesOf(out, [&](int x, int y) {
        out.at(x, y) = in.at(x, y) == 255 && without.at(x, y) == 255 ? 0 : in.at(x, y);
    });
    return rest.release();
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
    centreOf(*image, value, centre, count);
    *x = centre.x;
    *y = centre.y;
    return 0;
}

int32_t kfvideomskd_CalcuCentrRadius(const MskdMyImg* image, __tag_point* centre, int64_t* radius,
                                     uint8_t value) {
    if (!image || !centre || !radius) return MSKD_NULL;
    int64_t count, sum = 0;
    if (!centreOf(*image, value, *centre, count)) return 0;
    const auto m = bytesOf(*image);
    forPlacesOf(m, [&](int x, int y) {
        if (m.at(x, y) != value) return;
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

int32_t kfvideomskd_Thresh_Proces(const MskdMyImg* source, const MskdMyImg* destination, int32_t threshold,
                                  int32_t mode) {
    if (!source || !destination) return MSKD_NULL;
    const auto in = bytesOf(*source), out = bytesOf(*destination);
    const bool above = mode == 0 || mode == 2, below = mode == 1 || mode == 2;
    forPlacesOf(in, [&](int x, int y) {
        const bool bright = in.at(x, y) > threshold;
        if (bright ? above : below) out.at(x, y) = bright ? 255 : 0;
    });
    return 0;
}

int32_t kfvideomskd_MakeSameSize(const MskdMyImg* destination, const MskdMyImg* source, uint8_t fill) {
    if (!destination || !source) return MSKD_NULL;
    if (destination->channels != source->channels) return MSKD_INVALID;
    const int64_t all = destination->width * destination->channels,
                  given = std::min(source->width * source->channels, all);
    for (int64_t y = 0; y < destination->height; ++y) {
        uint8_t* const out = destination->data + y * destination->pitch;
        const int64_t copied = y < source->height ? given : 0;
        std::copy_n(source->data + (copied ? y * source->pitch : 0), copied, out);
        std::fill_n(out + copied, all - copied, fill);
    }
    return 0;
}

int32_t kfvideomskd_TranslateMsk(PlatMemHandle memory, const MskdMyImg* image, int32_t dx, int32_t dy) {
    return remap(memory, image, [=](int64_t x, int64_t y) { return std::pair{x - dx, y - dy}; });
}

int32_t kfvideomskd_TranformMsk(PlatMemHandle memory, const MskdMyImg* image, const __tag_point* centre,
                                int32_t dx, int32_t dy, float scale) {
    if (!image || !centre) return MSKD_NULL;
    const int64_t k = tov::truncSat<int32_t>(65536 / scale);
    return remap(memory, image, [=](int64_t x, int64_t y) {
        return std::pair{centre->x + (k * (x - dx - centre->x) >> 16),
                         centre->y + (k * (y - dy - centre->y) >> 16)};
    });
}
