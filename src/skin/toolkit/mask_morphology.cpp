#include "skin/toolkit/records.h"
#include "tovalin/skin_masks.h"

namespace {

using namespace tov::skin;
using tov::Plane;

/// A copy to read from while the mask is written.
int32_t copyOf(const MskdMask& mask, const OwnImage& copy) {
    if (!copy) return MSKD_NO_MEMORY;
    const auto from = bytesOf(mask), to = bytesOf(*copy);
    forPlacesOf(to, [&](int x, int y) { to.at(x, y) = from.at(x, y); });
    return 0;
}

template <class Order>
int32_t bySquares(PlatMemHandle memory, const MskdMask* source, MskdMask* destination, int32_t k, int shorter,
                  Order order) {
    if (!source || !destination) return MSKD_EMPTY;
    const OwnImage old(memory, source->width, source->height);
    MSKD_TRY(copyOf(*source, old));
    MSKD_TRY(kfvideomskd_MaskCpy(source, destination));
    const auto in = bytesOf(*old), out = bytesOf(*destination);
    const int r = std::max(k, 0) / 2;
    forPlaces({r, r, out.width - r - shorter, out.height - r - shorter}, [&](int x, int y) {
        uint8_t best = in.at(x, y);
        forPlaces({x - r, y - r, x + r + 1, y + r + 1},
                  [&](int i, int j) { best = order(best, in.at(i, j)); });
        out.at(x, y) = best;
    });
    return 0;
}

template <class Order>
void byCrosses(Plane<uint8_t> in, Plane<uint8_t> out, int r, Order order) {
    forPlaces({r, r, out.width - r, out.height - r}, [&](int x, int y) {
        uint8_t best = in.at(x, y);
        for (int d = -r; d <= r; ++d) best = order(best, order(in.at(x, y + d), in.at(x + d, y)));
        out.at(x, y) = best;
    });
}

uint8_t darker(uint8_t a, uint8_t b) { return std::min(a, b); }
uint8_t brighter(uint8_t a, uint8_t b) { return std::max(a, b); }

}  // namespace

int32_t kfvideomskd_MaskDilate(PlatMemHandle memory, const MskdMask* source, MskdMask* destination,
                               int32_t k) {
    return bySquares(memory, source, destination, k, 1, brighter);
}
int32_t kfvideomskd_MaskErode(PlatMemHandle memory, const MskdMask* source, MskdMask* destination,
                              int32_t k) {
    return bySquares(memory, source, destination, k, 0, darker);
}

int32_t kfvideomskd_MaskErod_Cross(PlatMemHandle memory, const MskdMask* source, MskdMask* destination,
                                   int32_t radius) {
    if (!source || !destination) return MSKD_EMPTY;
    if (radius < 0 || radius >= source->height - radius || radius >= source->width - radius) return 0;
    if (!sameSize(*source, *destination)) return MSKD_OTHER_SIZE;
    const OwnImage old(memory, source->width, source->height);
    MSKD_TRY(copyOf(*source, old));
    kfvideomskd_MaskSet(destination, 0);
    byCrosses(bytesOf(*old), bytesOf(*destination), radius, darker);
    return 0;
}

int32_t kfvideomskd_MaskClose_Cross(PlatMemHandle memory, const MskdMask* mask, int32_t radius) {
    if (!mask) return MSKD_INVALID;
    if (radius < 0 || radius >= mask->width || radius >= mask->height) return 0;
    const OwnImage old(memory, mask->width, mask->height);
    for (const auto order : {brighter, darker}) {
        MSKD_TRY(copyOf(*mask, old));
        byCrosses(bytesOf(*old), bytesOf(*mask), radius, order);
    }
    return 0;
}
