// Masks that come out of others: joined, compared with a threshold, moved.
#include "skin/toolkit/records.h"
#include "tovalin/toolkit/skin_geometry.h"
#include "tovalin/toolkit/skin_regions.h"

namespace {

using namespace tov::skin;

// Calls join with both pixels as int and keeps the low eight bits of what it returns. Since each
// place is read before it is written, and no other place matters to it, `out` may be one of the
// operands.
template <class Join>
int32_t combine(const MskdMyImg* a, const MskdMyImg* b, const MskdMyImg* out, Join join) {
    if (!a || !b || !out || !sameSize(*a, *b) || !sameSize(*a, *out)) return MSKD_INVALID;
    const auto pa = bytesOf(*a), pb = bytesOf(*b), result = bytesOf(*out);
    forPlacesOf(result, [&](int x, int y) {
        result.at(x, y) = static_cast<uint8_t>(join(pa.at(x, y), pb.at(x, y)));
    });
    return 0;
}

/// Replaces each pixel by the one at from(x, y), or by 0 where that lies outside.
template <class From>
int32_t remap(PlatMemHandle memory, const MskdMyImg* image, From from) {
    if (!image) return MSKD_NULL;
    // The result is built apart and copied back at the end, because from() may point to places
    // that would already have been overwritten in the image itself.
    const OwnImage copy(memory, image->width, image->height);
    if (!copy) return MSKD_NO_MEMORY;
    const auto in = bytesOf(*image), out = bytesOf(*copy);
    forPlacesOf(out, [&](int x, int y) {
        const auto [sx, sy] = from(x, y);
        if (sx >= 0 && sx < in.width && sy >= 0 && sy < in.height)
            out.at(x, y) = in.at(static_cast<int>(sx), static_cast<int>(sy));
    });
    copyPixels(*copy, *image);
    return 0;
}

}  // namespace

// There is no clamping at 0: 10 - 20 gives 246. kfvideomskd_MaskSub is the one that stops at 0.
int32_t kfvideomskd_ImgAbstract(const MskdMyImg* a, const MskdMyImg* b, const MskdMyImg* difference) {
    return combine(a, b, difference, [](int x, int y) { return x - y; });
}
// Sums above 255 wrap: 200 + 100 gives 44.
int32_t kfvideomskd_ImgAdd(const MskdMyImg* a, const MskdMyImg* b, const MskdMyImg* sum) {
    return combine(a, b, sum, [](int x, int y) { return x + y; });
}
int32_t kfvideomskd_ImgIntersect(const MskdMyImg* a, const MskdMyImg* b, const MskdMyImg* smaller) {
    return combine(a, b, smaller, [](int x, int y) { return std::min(x, y); });
}

// Returns a new image, which the caller has to release, or null when the sizes differ or memory
// runs out.
MskdMyImg* kfvideomskd_MskAbstract(PlatMemHandle memory, const MskdMyImg* a, const MskdMyImg* b) {
    if (!a || !b || !sameSize(*a, *b)) return nullptr;
    OwnImage rest(memory, a->width, a->height);
    if (!rest) return nullptr;
    const auto in = bytesOf(*a), without = bytesOf(*b), out = bytesOf(*rest);
    forPlacesOf(out, [&](int x, int y) {
        // Only a pixel that is 255 in both becomes 0. One of 254 in `b` takes nothing away, and
        // values of `a` below 255 are kept as they are.
        out.at(x, y) = in.at(x, y) == 255 && without.at(x, y) == 255 ? 0 : in.at(x, y);
    });
    return rest.release();
}

// The threshold itself still counts as dark: with 128, a pixel of 128 becomes 0 and one of 129
// becomes 255.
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

// Mode 0 writes only the 255s, mode 1 only the 0s and mode 2 both; what isn't written keeps its
// value in the destination. Any other mode changes nothing. The loop follows the source's size, so
// the destination must be at least as large.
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
    // Widths are counted in bytes here, channels included. A wider source is cut off at the right,
    // a narrower one leaves the rest of the row to `fill`.
    const int64_t all = destination->width * destination->channels,
                  given = std::min(source->width * source->channels, all);
    for (int64_t y = 0; y < destination->height; ++y) {
        uint8_t* const out = destination->data + y * destination->pitch;
        const int64_t copied = y < source->height ? given : 0;
        // Below the source's last row nothing is copied, and the offset stays 0 so that no pointer
        // past its pixels is formed.
        std::copy_n(source->data + (copied ? y * source->pitch : 0), copied, out);
        std::fill_n(out + copied, all - copied, fill);
    }
    return 0;
}

// Works backwards, from the target to the place it comes from: with dx = 3, column 5 takes column
// 2, so the content moves to the right. The 64-bit coordinates keep x - dx from overflowing.
int32_t kfvideomskd_TranslateMsk(PlatMemHandle memory, const MskdMyImg* image, int32_t dx, int32_t dy) {
    return remap(memory, image, [=](int64_t x, int64_t y) { return std::pair{x - dx, y - dy}; });
}

int32_t kfvideomskd_TranformMsk(PlatMemHandle memory, const MskdMyImg* image, const __tag_point* centre,
                                int32_t dx, int32_t dy, float scale) {
    if (!image || !centre) return MSKD_NULL;
    // The inverse of the scale in 16.16 fixed point, as the mapping goes from target to source:
    // scale 2 gives 32768.
    const int64_t k = tov::truncSat<int32_t>(65536 / scale);
    return remap(memory, image, [=](int64_t x, int64_t y) {
        // With k = 32768, a target 10 columns right of the moved centre reads 5 columns right of
        // `centre`. The shift rounds down, also for negative distances: -3 becomes -2.
        return std::pair{centre->x + (k * (x - dx - centre->x) >> 16),
                         centre->y + (k * (y - dy - centre->y) >> 16)};
    });
}
