// Maps from colours and weights to 8 bits: histogram back-projection, skin whitening, merge weights.
#include <algorithm>
#include <cstring>

#include "base/numeric.h"
#include "base/plane.h"
#include "imgproc/image/layout.h"
#include "tovalin/toolkit/geometry.h"

namespace tov {
namespace {

/// A row of a planar 4:2:2 image and of its output map.
struct ColorRow {
    const uint8_t *y, *u, *v;
    uint8_t* map;
    int lastPair;  ///< an odd last column takes the colour of the pair before it

    // The pitches must be resolved already, as pitched() does: a pitch of 0 would put all rows on
    // the first one. The fourth plane is the output.
    ColorRow(const __tag_PXFR_OFFSCREEN& image, int row) : lastPair(image.width / 2 - 1) {
        const auto at = [&](int plane) {
            return image.planes[plane] + ptrdiff_t{row} * image.pitches[plane];
        };
        y = at(0);
        u = at(1);
        v = at(2);
        map = at(3);
    }
    uint8_t lookUp(const uint64_t* table, int x) const {
        const int pair = std::min(x / 2, lastPair);
        // The index joins the top 3 bits of y with the top 5 of u and v, so the table needs 8192
        // entries. y = 200, u = 100 and v = 150 give 6 * 1024 + 12 * 32 + 18 = 6546. Only the low
        // 8 bits of an entry are kept.
        return static_cast<uint8_t>(table[(y[x] >> 5) * 1024 + (u[pair] >> 3) * 32 + (v[pair] >> 3)]);
    }
};

bool canProject(const __tag_PXFR_OFFSCREEN* image, const uint64_t* table) {
    // A width of at least 2 keeps lastPair from becoming -1.
    return image && table && image->format == TOV_I422H && image->width >= 2 &&
           std::all_of(image->planes, image->planes + 4, [](const uint8_t* plane) { return plane; });
}

/// With the pitches that 0 stands for; the output's, too.
__tag_PXFR_OFFSCREEN pitched(const __tag_PXFR_OFFSCREEN& image) {
    // Works on a copy, so the caller's image keeps its zeros.
    __tag_PXFR_OFFSCREEN same = withPitches(image, *layoutOf(TOV_I422H));
    if (same.pitches[3] == 0) same.pitches[3] = same.width;
    return same;
}

/// Raises a chroma sample by `distance` times the weight, at most by `most`.
uint8_t raised(uint8_t sample, int distance, int64_t weight, int64_t most) {
    return clampU8(sample + static_cast<int>(clampTo<int64_t>((distance * weight) >> 8, 0, most)));
}

int32_t whitenSkin(const QcvSkinImage& image, const uint8_t* mask, int32_t maskPitch, const int32_t* lut,
                   int64_t strength, int mostV) {
    const Plane<uint8_t> luma{image.luma, image.width, image.height, image.lumaPitch};
    // The chroma has no pointer of its own: it must follow the luma's last row directly, at
    // lumaPitch * height.
    const Plane<uint8_t> chroma{luma.row(image.height), image.width, image.height / 2, image.chromaPitch};
    const Plane<const uint8_t> weights{mask, image.width, image.height, maskPitch};
    // Whole 2 x 2 blocks are changed in place; an odd last row or column stays as it is.
    for (int j = 0; j < image.height / 2; ++j) {
        uint8_t* vu = chroma.row(j);
        for (int x = 0; x + 1 < image.width; x += 2, vu += 2) {
            const int sum = weights.at(x, 2 * j) + weights.at(x + 1, 2 * j) + weights.at(x, 2 * j + 1) +
                            weights.at(x + 1, 2 * j + 1);
            // The mean of the four mask values, 0 to 255. At 255 the old value still counts 1/256:
            // y = 100 with a table value of 140 gives (100 + 35700) >> 8 = 139.
            const int blend = sum >> 2;
            for (int i = 0; i < 4; ++i) {
                uint8_t& y = luma.at(x + i % 2, 2 * j + i / 2);
                y = clampU8(((256 - blend) * y + lut[y] * blend) >> 8);
            }
            const int64_t weight = (sum * strength) >> 10;
            const int v = vu[0] - 128, u = vu[1] - 128;
            // V above 128 moves further away by about 0.3 of its distance, U below 128 moves back
            // towards 128. With V = 178 and weight 255 the distance is 64 - 50 = 14, scaled to 13
            // and then cut to `mostV`, 4 or 9.
            if (v > 0) vu[0] = raised(vu[0], ((v * 332) >> 8) - v, weight, mostV);
            if (u < 0) vu[1] = raised(vu[1], ((u * 51) >> 7) - u, weight, 9);
        }
    }
    return 0;
}

}  // namespace
}  // namespace tov

using namespace tov;

// Looks up one pixel in four: the upper left one of a 2 x 2 block also supplies its right
// neighbour and the row below. The map is written into the image's fourth plane.
int32_t qcvCalcHistBackProject_I422H(const __tag_PXFR_OFFSCREEN* image, const uint64_t* table) {
    if (!canProject(image, table)) return -1;
    const __tag_PXFR_OFFSCREEN in = pitched(*image);
    for (int y = 0; y < in.height; y += 2) {
        const ColorRow row(in, y);
        for (int x = 0; x < in.width; x += 2) {
            row.map[x] = row.lookUp(table, x);
            if (x + 1 < in.width) row.map[x + 1] = row.map[x];
        }
        if (y + 1 < in.height) {
            std::memcpy(ColorRow(in, y + 1).map, row.map, static_cast<size_t>(in.width));
        }
    }
    return 0;
}

// Looks up each pixel of the rectangle separately, unlike the function for the whole image. The
// right and bottom edges belong to the rectangle, and null means the full image.
int32_t qcvCalcHistBackProject_I422HWithRect(const __tag_PXFR_OFFSCREEN* image, const uint64_t* table,
                                             const __tag_rect* rect) {
    if (!canProject(image, table)) return -1;
    const __tag_rect part = rect ? *rect : __tag_rect{0, 0, image->width - 1, image->height - 1};
    if (part.left < 0 || part.top < 0 || part.right >= image->width || part.bottom >= image->height)
        return -2;
    const __tag_PXFR_OFFSCREEN in = pitched(*image);
    for (int y = 0; y < in.height; ++y) {
        const ColorRow row(in, y);
        // Clearing comes before the test of the row, so that rows above and below the rectangle
        // become 0 too.
        std::memset(row.map, 0, static_cast<size_t>(in.width));
        if (y < part.top || y > part.bottom) continue;
        for (int x = part.left; x <= part.right; ++x) row.map[x] = row.lookUp(table, x);
    }
    return 0;
}

int32_t _SkinWhitenByMask_YUV420_VUVU(const QcvSkinImage* image, const uint8_t* mask, int32_t maskPitch,
                                      const int32_t* lut, int64_t strength) {
    if (!image || !image->luma || !mask || !lut) return -1;
    // Differs from the next function in the limit for V alone: 4 here, 9 there.
    return whitenSkin(*image, mask, maskPitch, lut, strength, 4);
}

int32_t _SkinWhitenByMask_YUV420_VUVU_neon(const QcvSkinImage* image, const uint8_t* mask, int32_t maskPitch,
                                           const int32_t* lut, int64_t strength) {
    if (!image || !image->luma || !mask || !lut) return -1;
    return whitenSkin(*image, mask, maskPitch, lut, strength, 9);
}

void CalcMergeWeightMap_neon(const void* records, uint8_t* out, int64_t count, int64_t frames) {
    constexpr int64_t recordSize = 160;
    // With fewer than two frames the divisor below would be 0 or negative; `out` is then left
    // unwritten.
    if (!records || !out || frames < 2) return;
    const auto* record = static_cast<const uint8_t*>(records);
    for (int64_t i = 0; i < count; ++i, record += recordSize) {
        int32_t weight;
        // A record starts with its weight; copying the bytes makes no demand on the alignment of
        // `records`.
        std::memcpy(&weight, record, sizeof weight);
        // A weight of 1000 over 5 frames gives 744 / 4 = 186. Widening first keeps the subtraction
        // from overflowing.
        out[i] = static_cast<uint8_t>(clampTo<int64_t>((int64_t{weight} - 256) / (frames - 1), 0, 255));
    }
}
