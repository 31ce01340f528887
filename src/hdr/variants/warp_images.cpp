// Moves whole images by a perspective model.
#include "base/numeric.h"
#include "hdr/align/warp_rows.h"
#include "tovalin/toolkit/hdr_alignment.h"
#include "tovalin/toolkit/hdr_tools.h"

using namespace tov;

namespace {

void KME_WarpCell_C3S16(const WarpPair& p, const MovedRow& row) {
    warpRow<int16_t>(p.from[0].as<int16_t>(), p.to[0].as<int16_t>(), 3, row);
}

/// Planes 1 and 2 hold the high and the low bytes of one number.
void warpSplit16(const WarpPair& p, const MovedRow& row) {
    // Plane 0 is an ordinary 8-bit plane; just the other two need joining.
    KME_WarpRow_Bilinear8(p.from[0], p.to[0], row);
    uint8_t *const high = p.to[1].row(row.y), *const low = p.to[2].row(row.y);
    for (int x = row.first; x < row.end; ++x) {
        const MovedRow::Place at = row.at(x);
        // The bytes must be joined before blending. Halfway between 0x00FF and 0x0100, blending
        // each byte by itself would lose what the high byte should carry into the low one.
        int numbers[2][2];
        for (int j = 0; j < 2; ++j) {
            const int y = static_cast<int>(at.y) + j;
            for (int i = 0; i < 2; ++i)
                numbers[j][i] = p.from[1].row(y)[at.x + i] << 8 | p.from[2].row(y)[at.x + i];
        }
        // The two weights, in sixteenths each, leave the value multiplied by 256, hence shifts of
        // 16 and 8 instead of 8 and 0. Four neighbours of 0x1234 give 0x123400, which splits back
        // into 0x12 and 0x34.
        const int value = between(numbers[0], numbers[1], 1, at.wx, at.wy);
        high[x] = static_cast<uint8_t>(value >> 16);
        low[x] = static_cast<uint8_t>(value >> 8);
    }
}

// Null stands for the whole frame. The clipped region may be empty, which callers have to check.
__tag_rect regionOf(const __tag_rect* region, int width, int height) {
    if (!region) return {0, 0, width, height};
    return {std::max(region->left, 0), std::max(region->top, 0), std::min(region->right, width),
            std::min(region->bottom, height)};
}

/// The part of the region that shows something of a source moved by whole pixels.
__tag_rect coveredPart(const __tag_rect& region, MatSize size, __tag_point by) {
    // Destination column x shows source column x + by.x, so x must lie from -by.x up to size.width
    // - by.x. In a frame 100 wide, a shift of 5 covers columns 0 to 95 and a shift of -5 covers 5
    // to 100. When nothing is covered, the result is all zeros, so a copy of it moves no pixels.
    const __tag_rect part{std::max(region.left, -by.x), std::max(region.top, -by.y),
                          std::min(region.right, size.width - by.x),
                          std::min(region.bottom, size.height - by.y)};
    return part.left < part.right && part.top < part.bottom ? part : __tag_rect{0, 0, 0, 0};
}

/// Fills a part of the destination with the source's pixels as they are.
void copyMoved(const __tag_PXFR_OFFSCREEN& source, __tag_PXFR_OFFSCREEN& destination, const WarpPair& p,
               const __tag_rect& to, __tag_point by) {
    // Bytes per pixel for the formats with a single interleaved plane; 0 sends the others to the
    // general copy, which gets matching rectangles in both images.
    const int pixel = p.format == TOV_BAYER_RGGB ? 2 : p.format == TOV_SIGNED16X3 ? 6 : 0;
    if (pixel == 0) {
        const __tag_rect from{to.left + by.x, to.top + by.y, to.right + by.x, to.bottom + by.y};
        KME_CopyImageROIOddRect_AOD(&destination, &to, &source, &from);
        return;
    }
    for (int y = to.top; y < to.bottom; ++y) {
        std::copy_n(p.from[0].row(y + by.y) + ptrdiff_t{to.left + by.x} * pixel, (to.right - to.left) * pixel,
                    p.to[0].row(y) + ptrdiff_t{to.left} * pixel);
    }
}

// Must name each format that the switch in `align` handles, since its default case takes whatever
// else passes here for semi-planar YUV.
bool isWarped(uint32_t format) {
    switch (format) {
        case TOV_GRAY8:
        case TOV_I444:
        case TOV_NV12:
        case TOV_NV21:
        case TOV_BAYER_RGGB:
        case TOV_SIGNED16X3:
            return true;
        default:
            return false;
    }
}

// Returns the part of the destination that the moved source covers. Pure shifts by whole pixels
// are copied, everything else goes cell by cell through the kernel for its format. The rectangle
// is worked out even if no pixel can be written.
__tag_rect align(const __tag_PXFR_OFFSCREEN& source, __tag_PXFR_OFFSCREEN& destination,
                 const Perspective& model, const __tag_rect* wanted, bool split) {
    const MatSize size{destination.width, destination.height};
    const __tag_rect region = regionOf(wanted, size.width, size.height), whole{0, 0, size.width, size.height};
    // An empty region writes nothing and reports the whole frame.
    if (region.left >= region.right || region.top >= region.bottom) return whole;
    WarpPair p;
    // False for formats without a kernel and for images that don't open as a pair; from here on,
    // that skips the writing alone.
    const bool writes = isWarped(destination.format) && p.open(source, destination);
    // A mosaic may be copied just when both shifts are even: (2, 4) gives 6 and passes, (2, 3)
    // gives 3 and is warped instead.
    const auto shift = KME_IsIntegerTranslation(model, size);
    // Other pixels of a mosaic have other colours.
    const bool copies = shift && (destination.format != TOV_BAYER_RGGB || (shift->x | shift->y) % 2 == 0);
    if (copies) {
        const __tag_rect part = coveredPart(region, size, *shift);
        if (!writes) return part;
        // A local record with its pitches filled in, so the caller's own record doesn't change.
        __tag_PXFR_OFFSCREEN to = withPitches(destination, *layoutOf(p.format));
        copyMoved(withPitches(source, *layoutOf(p.format)), to, p, part, *shift);
        return part;
    }
    const int k = cellBits(std::max(source.width, source.height));
    // Binds everything but the kernel, so that each case below differs in that alone. For each
    // cell the corners go through the model, and the kernel then gets rows of places derived from
    // them.
    const auto warp = [&](const auto& warpRow) {
        return forCells(
            nullptr, size, k, region, [&](WarpCell& cell) { KME_MapCellCorners(model, cell); },
            [&](const MovedRow& row) { warpRow(p, row); });
    };
    // A kernel that does nothing still lets forCells find the covered rectangle.
    if (!writes) return warp([](const WarpPair&, const MovedRow&) {});
    switch (p.format) {
        case TOV_GRAY8:
            return warp(KME_WarpCell_Gray);
        case TOV_I444:
            // The same format serves two meanings: three separate planes, or one plane and a
            // 16-bit number split over the other two.
            return split ? warp(warpSplit16) : warp(KME_WarpCell_Planar444);
        case TOV_BAYER_RGGB:
            return warp(KME_WarpCell_Bayer16);
        case TOV_SIGNED16X3:
            return warp(KME_WarpCell_C3S16);
        // NV12 and NV21 end up here.
        default:
            return warp(KME_WarpCell_YUV420SP);
    }
}

// The result is 1 whatever happens, even for missing images; in that case validRect isn't touched.
int32_t alignInto(const __tag_PXFR_OFFSCREEN* source, __tag_PXFR_OFFSCREEN* destination, const double* linear,
                  const double* translation, const double* projective, const __tag_rect* region,
                  __tag_rect* validRect, bool split) {
    if (!source || !destination) return 1;
    const __tag_rect valid =
        align(*source, *destination, Perspective::from(linear, translation, projective), region, split);
    if (validRect) *validRect = valid;
    return 1;
}

}  // namespace

int32_t KME_AlignImage_Perspective(const __tag_PXFR_OFFSCREEN* source, __tag_PXFR_OFFSCREEN* destination,
                                   const double* linear, const double* translation, const double* projective,
                                   const __tag_rect* region, __tag_rect* validRect) {
    return alignInto(source, destination, linear, translation, projective, region, validRect, false);
}

// Differs from KME_AlignImage_Perspective in I444 images alone, whose planes 1 and 2 are joined
// into 16-bit numbers before blending.
int32_t KME_AlignImage_Perspective_Bayer(const __tag_PXFR_OFFSCREEN* source,
                                         __tag_PXFR_OFFSCREEN* destination, const double* linear,
                                         const double* translation, const double* projective,
                                         const __tag_rect* region, __tag_rect* validRect) {
    return alignInto(source, destination, linear, translation, projective, region, validRect, true);
}

// Puts every pixel through the model by itself instead of interpolating within cells. Luma is
// blended from four neighbours, while chroma takes the nearest pair.
int32_t KME_AlignImage_Perspective_NV21_Float(const __tag_PXFR_OFFSCREEN* source,
                                              __tag_PXFR_OFFSCREEN* destination, const double* linear,
                                              const double* translation, const double* projective,
                                              const __tag_rect* region, __tag_rect* validRect) {
    WarpPair p;
    if (!source || !destination) return 1;
    // Set before the format is checked, and always to the full source, whatever the region or the
    // model.
    if (validRect) *validRect = {0, 0, source->width, source->height};
    if ((source->format != TOV_NV12 && source->format != TOV_NV21) || !p.open(*source, *destination))
        return 1;
    const Perspective model = Perspective::from(linear, translation, projective);
    const __tag_rect r = regionOf(region, p.width, p.height);
    for (int y = r.top; y < r.bottom; ++y) {
        for (int x = r.left; x < r.right; ++x) {
            const Perspective::Place at = model(x, y);
            // Blending needs a neighbour to the right and one below, so the last column and row
            // are excluded. Written as a negation, the test also rejects NaN. Skipped pixels keep
            // what the destination held.
            if (!(at.x >= 0 && at.x < p.width - 1 && at.y >= 0 && at.y < p.height - 1)) continue;
            const int fromX = static_cast<int>(at.x), fromY = static_cast<int>(at.y);
            const uint8_t* const upper = p.from[0].row(fromY) + fromX;
            // Fractions are cut to sixteenths, so a place of 10.4 weighs its right neighbour by 6
            // of 16. The weights multiply to 256, which the shift by 8 removes.
            p.to[0].row(y)[x] = static_cast<uint8_t>(between(upper, p.from[0].row(fromY + 1) + fromX, 1,
                                                             static_cast<int>((at.x - fromX) * 16),
                                                             static_cast<int>((at.y - fromY) * 16)) >>
                                                     8);
        }
    }
    // Runs over luma coordinates in steps of two. Odd sizes are rounded down to even, so a last
    // column or row without a full pair is left out.
    for (int y = r.top; y < std::min(r.bottom, p.height / 2 * 2); y += 2) {
        for (int x = r.left; x < std::min(r.right, p.width / 2 * 2); x += 2) {
            const Perspective::Place at = model(x, y);
            // The rounded luma position is halved and doubled to reach the first byte of its pair:
            // 12.7 becomes 13 and reads bytes 12 and 13.
            const int fromX = truncSat<int>(at.x + 0.5), fromY = truncSat<int>(at.y + 0.5);
            if (fromX < 0 || fromX >= p.width / 2 * 2 || fromY < 0 || fromY >= p.height / 2 * 2) continue;
            std::copy_n(p.from[1].row(fromY / 2) + fromX / 2 * 2, 2, p.to[1].row(y / 2) + x / 2 * 2);
        }
    }
    return 1;
}
