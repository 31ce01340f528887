/*
 * Widens or narrows the bright parts of a mask by giving each pixel the highest or lowest value
 * around it, in a square or in a cross. The new values are always taken from pixels that the
 * writing can't reach, so source and destination may be the same mask. What happens at the edges,
 * where the window doesn't fit, differs between the methods: some keep the pixels there and one
 * clears them.
 */
#include "skin/toolkit/windows.h"
#include "tovalin/toolkit/skin_masks.h"

namespace {

using namespace tov::skin;

/// Pixels whose window fits; `shorter` columns and rows more stay at the right and lower edges.
template <ByteOrder order>
int32_t bySquares(PlatMemHandle memory, const MskdMask* source, MskdMask* destination, int32_t k,
                  int shorter) {
    if (!source || !destination) return MSKD_EMPTY;
    const OwnImage work(memory, source->width, source->height), found(memory, source->width, source->height);
    if (!work || !found) return MSKD_NO_MEMORY;
    // k is the side of the window, and an even one acts like the next odd one: 4 and 5 both give
    // 2. Anything below 2 gives 0.
    const int r = std::max(k, 0) / 2;
    const auto result = bytesOf(*found), out = bytesOf(*destination);
    extremesInSquares<order>(bytesOf(*source), bytesOf(*work), result, r);
    // Brings over the pixels of the margin and the region, and refuses a destination of another
    // size before anything is written to it.
    MSKD_TRY(kfvideomskd_MaskCpy(source, destination));
    // For a width of 10 and k = 3, `shorter` = 1 writes columns 1 to 7, and 0 writes 1 to 8.
    forPlaces({r, r, out.width - r - shorter, out.height - r - shorter},
              [&](int x, int y) { out.at(x, y) = result.at(x, y); });
    return 0;
}

/// Pixels whose cross fits; the others stay.
template <ByteOrder order>
int32_t byCrosses(PlatMemHandle memory, const MskdMask& source, const MskdMask& destination, int r) {
    const MskdMyImg view = kfvideomskd_MaskToMyImg(&source);
    const OwnImage old(memory, source.width, source.height);
    if (!old) return MSKD_NO_MEMORY;
    // Crosses are read from this copy. Read from the mask itself, they would mix in results
    // already written, as MaskClose_Cross passes one mask for both.
    copyPixels(view, *old);
    const auto in = bytesOf(*old), out = bytesOf(destination);
    forPlaces({r, r, out.width - r, out.height - r},
              [&](int x, int y) { out.at(x, y) = extremeInCross<order>(in, x, y, r); });
    return 0;
}

}  // namespace

int32_t kfvideomskd_MaskDilate(PlatMemHandle memory, const MskdMask* source, MskdMask* destination,
                               int32_t k) {
    return bySquares<tov::higher>(memory, source, destination, k, 1);
}
int32_t kfvideomskd_MaskErode(PlatMemHandle memory, const MskdMask* source, MskdMask* destination,
                              int32_t k) {
    return bySquares<tov::lower>(memory, source, destination, k, 0);
}

int32_t kfvideomskd_MaskErod_Cross(PlatMemHandle memory, const MskdMask* source, MskdMask* destination,
                                   int32_t radius) {
    if (!source || !destination) return MSKD_EMPTY;
    // When no cross fits, the destination isn't touched and the call still succeeds. Subtracting
    // the radius instead of doubling it avoids an overflow.
    if (radius < 0 || radius >= source->height - radius || radius >= source->width - radius) return 0;
    if (!sameSize(*source, *destination)) return MSKD_OTHER_SIZE;
    MSKD_TRY(byCrosses<tov::lower>(memory, *source, *destination, radius));
    const auto out = bytesOf(*destination);
    forPlacesOf(out, [&](int x, int y) {
        const bool fits = x >= radius && y >= radius && x < out.width - radius && y < out.height - radius;
        // byCrosses doesn't write the margin, and the source isn't copied there, so the
        // destination would keep old pixels. With a width of 10 and radius 2, columns 0, 1, 8 and
        // 9 are cleared.
        if (!fits) out.at(x, y) = 0;
    });
    return 0;
}

int32_t kfvideomskd_MaskClose_Cross(PlatMemHandle memory, const MskdMask* mask, int32_t radius) {
    if (!mask) return MSKD_INVALID;
    if (radius < 0 || radius >= mask->width || radius >= mask->height) return 0;
    // The order matters: raising first closes narrow gaps, and lowering then takes the outer
    // growth back. If the second step runs out of memory, the mask stays raised.
    MSKD_TRY(byCrosses<tov::higher>(memory, *mask, *mask, radius));
    return byCrosses<tov::lower>(memory, *mask, *mask, radius);
}
