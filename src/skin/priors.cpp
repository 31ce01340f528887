/*
 * Draws first guesses of where a face lies into masks, from points, boxes or a rough head mask.
 * The region functions add pixels of 255 to what the caller supplies and then remove some by
 * colour; a further step lets pixels that resemble the region join it. The prior maps choose four
 * bounds and hand them to a common parabola, which clears its mask first. Other functions mark
 * bands around edges, reduce 95 points to sixteen and manage a pair of colour tables.
 */
#include "tovalin/toolkit/skin_priors.h"

#include <cstdlib>

#include "skin/toolkit/colours.h"
#include "tovalin/toolkit/skin_geometry.h"
#include "tovalin/toolkit/skin_regions.h"
#include "tovalin/toolkit/skin_statistics.h"

namespace {

using namespace tov::skin;
using tov::div0;
using tov::truncSat;

/// Crosses around the edge of `value`, for the pixels of a rectangle in which they fit.
void markEdge(const MskdMsk& source, const MskdMsk& destination, __tag_rect r, int reach, uint8_t value,
              uint8_t band) {
    // The rectangle must keep reach pixels from the borders, as neither neighbours nor crosses are
    // checked. Source and destination must not share pixels, or new crosses would change the test
    // of later places.
    const auto in = bytesOf(source), out = bytesOf(destination);
    forPlaces(r, [&](int x, int y) {
        // One differing direct neighbour makes an edge; diagonal ones do not count. A reach of 2
        // paints a cross of 9 pixels.
        if (in.at(x, y) != value || (in.at(x - 1, y) == value && in.at(x + 1, y) == value &&
                                     in.at(x, y - 1) == value && in.at(x, y + 1) == value)) {
            return;
        }
        for (int k = -reach; k <= reach; ++k) out.at(x + k, y) = out.at(x, y + k) = band;
    });
}

int32_t checkBand(const MskdMsk* source, const MskdMsk* destination, int64_t reach) {
    if (!source || !destination) return MSKD_NULL;
    // A reach of 3 needs at least 8 by 8 pixels, which leaves two columns and two rows where a
    // cross fits.
    const bool fits = reach >= 1 && source->width > 2 * reach + 1 && source->height > 2 * reach + 1;
    return fits && sameSize(*source, *destination) ? 0 : MSKD_INVALID;
}

void setInside(const MskdMyImg& region, __tag_rect r, auto belongs) {
    const auto pixels = bytesOf(region);
    forPlaces(clipped(r, region.width, region.height), [&](int x, int y) {
        if (belongs(x, y)) pixels.at(x, y) = 255;
    });
}

/// Where a head begins and ends in a rough mask.
class HeadBounds {
  public:
    explicit HeadBounds(const MskdMyImg& head) : m_(bytesOf(head)), w_(m_.width), h_(m_.height) {
        // Shares are compared in 65536ths. For a height of 100 this is 218, so a column passes if
        // at most 240 of the 300 pixels in it and its two neighbours are unset, about a fifth
        // being set.
        const int perColumn = div0(65536, 3 * h_);
        const auto holdsSome = [&](int x) {
            return (3 * h_ - members({x - 1, 0, x + 2, h_})) * perColumn <= 52427;
        };
        left = 1;
        while (left < w_ / 4 && !holdsSome(left)) ++left;
        if (left >= w_ / 4) left = std::max(w_ / 4 - 1, 0);
        // However the search ends, a width of 240 holds left between 30 and 40, and right below
        // between 200 and 210.
        left = std::min(std::max(left, w_ / 8), w_ / 6);
        right = w_ - 2;
        while (right > 3 * w_ / 4 && !holdsSome(right)) --right;
        if (right <= 3 * w_ / 4) ++right;
        right = std::max(std::min(right, 7 * w_ / 8), 5 * w_ / 6);
        // The order matters: top and bottom are counted between the rough left and right, and
        // findSides starts from these and top before it replaces left and right.
        findTop();
        findBottom();
        findSides();
    }

    int left, right, top, bottom;

  private:
    int members(__tag_rect r) const {
        int n = 0;
        forPlaces(clipped(r, w_, h_), [&](int x, int y) { n += m_.at(x, y) == 255; });
        return n;
    }
    bool isFull(int x, int y) const { return members({x - 1, y - 1, x + 2, y + 2}) == 9; }

    // Stops at the first three rows that are about nine tenths set: with left 40 and right 200, at
    // 437 of 483 pixels. The result is then held between 0.3 and 0.5 of the height.
    void findTop() {
        const int perRow = div0(65536, 3 * (right - left + 1));
        top = 1;
        while (top < h_ / 2 && members({left, top - 1, right + 1, top + 2}) * perRow <= 58982) ++top;
        if (top >= h_ / 2) top = std::max(h_ / 2 - 1, 0);
        if (top <= 0.3 * h_) {
            top = static_cast<int>(0.3 * h_);
        } else if (top >= 0.5 * h_) {
            top = static_cast<int>(0.5 * h_);
        }
    }
    // Climbs while more than about 85 percent of three rows is unset. With left 40 and right 200
    // it stops once 68 of 480 pixels are set.
    void findBottom() {
        const int perRow = div0(65536, 3 * (right - left + 1)), inRows = 3 * (right - left);
        bottom = h_ - 2;
        while (bottom > 4 * h_ / 5 &&
               (inRows - members({left, bottom - 1, right, bottom + 2})) * perRow > 55704) {
            --bottom;
        }
        if (bottom <= 4 * h_ / 5) ++bottom;
        bottom = std::clamp(bottom, 4 * h_ / 5, std::max(9 * h_ / 10, 4 * h_ / 5));
    }
    /// The first solid places from both sides, made wide enough and moved to the middle.
    void findSides() {
        int a = w_ / 8, b = w_ - w_ / 8;
        const auto search = [&](int from, int step, int& found) {
            // Rows go first, so the topmost solid place wins, not the outermost. If there is none,
            // the bound set above stays.
            for (int y = top; y <= h_ / 2 + 2; ++y)
                for (int x = from; step > 0 ? x < w_ / 2 : x > w_ / 2; x += step)
                    if (isFull(x, y)) {
                        found = x;
                        return;
                    }
        };
        search(left, 1, a);
        search(right, -1, b);
        const int least = 3 * w_ / 5;
        // Only the side that brings the middle closer to the centre moves. In a width of 320,
        // sides at 40 and 200 are less than 192 apart, so b becomes 232.
        if (b - a < least) {
            if ((a + b) / 2 < w_ / 2) {
                b = a + least;
            } else {
                a = b - least;
            }
        }
        // The middle must lie between 15 and 17 thirty-seconds of the width. In the same example
        // it is 136, below 150, so both sides move by 14 to 54 and 246.
        for (const auto& [limit, sign] : {std::pair{15 * w_ / 32, 1}, {17 * w_ / 32, -1}}) {
            const int shift = sign * std::max(sign * (limit - (a + b) / 2), 0);
            a += shift;
            b += shift;
        }
        left = a;
        right = b;
    }

    tov::Plane<uint8_t> m_;
    int w_, h_;
};

/// Pixels of a box that resemble the region join it.
void growIn(const MskdMyImg& image, const MskdMyImg& region, __tag_rect box, const int64_t* model,
            int chroma) {
    const auto colours = coloursOf(image);
    // Differences are squared before the comparison: with model[3] at 25 a difference of 12
    // passes, as 144 is below 150, and 13 does not. An entry of 0 lets nothing in.
    setInside(region, box, [&](int x, int y) {
        const tov::Bgr p = colours.at(x, y);
        return squared(p.b - model[0]) < 6 * model[3] && squared(p.g - model[1]) < chroma * model[4] &&
               squared(p.r - model[2]) < chroma * model[5];
    });
}

}  // namespace

// If the second table fails, the first stays in the record, so the caller must release it after a
// failure too.
int32_t kfvideomskd_Create_RGBHist(PlatMemHandle memory, MskdRGBHist* histogram) {
    if (!histogram) return MSKD_NULL;
    constexpr int64_t kSize = 32768;
    *histogram = {static_cast<uint8_t*>(PlatMemAlloc(memory, kSize)), nullptr};
    if (histogram->first) histogram->second = static_cast<uint8_t*>(PlatMemAlloc(memory, kSize));
    return histogram->second ? 0 : MSKD_NO_MEMORY;
}
void kfvideomskd_Release_RGBHist(PlatMemHandle memory, MskdRGBHist* histogram) {
    if (!histogram) return;
    PlatMemFree(memory, histogram->first);
    PlatMemFree(memory, histogram->second);
    *histogram = {};
}

int32_t kfvideomskd_Trans95ptsTo16pts(const __tag_point* points95, __tag_point* points16, int32_t width,
                                      int32_t height) {
    if (!points95 || !points16) return MSKD_NULL;
    // Entry i names the place among the 95 that becomes point i. Point 15 alone is computed, as a
    // mean of two.
    constexpr int kSources[] = {39, 19, 24, 45, 51, 29, 34, 57, 75, 78, 81, 84, 3, 15, 9};
    for (int i = 0; i < 15; ++i) points16[i] = points95[kSources[i]];
    points16[15] = {(points95[67].x + points95[70].x) / 2, (points95[67].y + points95[70].y) / 2};
    for (int i = 0; i < 16; ++i) points16[i] = {within(points16[i].x, width), within(points16[i].y, height)};
    return 0;
}

int32_t kfvideomskd_MskBandRegion(const MskdMsk* source, const MskdMsk* destination, int64_t reach,
                                  uint8_t value, uint8_t band) {
    MSKD_TRY(checkBand(source, destination, reach));
    const auto out = bytesOf(*destination);
    // Empties the destination before the source is read, so the two must not be the same image.
    forPlacesOf(out, [&](int x, int y) { out.at(x, y) = 0; });
    const int d = static_cast<int>(reach);
    markEdge(*source, *destination, {d, d, source->width - d, source->height - d}, d, value, band);
    return 0;
}
// Does not empty the destination, so bands add to what is already there.
int32_t kfvideomskd_MskBandRegion_loc(const MskdMsk* source, const MskdMsk* destination,
                                      const __tag_rect* rect, int64_t reach, uint8_t value, uint8_t band) {
    if (!rect) return MSKD_NULL;
    MSKD_TRY(checkBand(source, destination, reach));
    const int d = static_cast<int>(reach), width = source->width, height = source->height;
    markEdge(
        *source, *destination,
        {std::min(std::max(d, rect->left), width - 1 - d), std::min(std::max(d, rect->top), height - 1 - d),
         std::min(width - d, rect->right), std::min(height - d, rect->bottom)},
        d, value, band);
    return 0;
}

void kfvideomskd_Parabola(int32_t top, int32_t bottom, int32_t left, int32_t right, const MskdMyImg* mask,
                          __tag_rect* used) {
    if (!mask || !used) return;
    const int middle = (left + right) >> 1, sixth = (right - left) / 6, straight = top + (bottom - top) / 5;
    const auto half = static_cast<float>(left - middle);
    // k is the curve's steepness in 65536ths, negative because the curve rises from its lowest
    // point to the sides. Rows 100 to 200 and columns 100 to 200 give -2621, so 20 columns from
    // the middle the area ends at row 184. The upper fifth is filled straight across.
    const int64_t k = truncSat<int32_t>(static_cast<float>(top - bottom) / (half * half) * 65536);
    clearPixels(*mask);
    *used = {left + sixth, top, right - sixth, bottom};
    setInside(*mask, {used->left, top, used->right + 1, bottom}, [=](int x, int y) {
        return y < straight || int64_t{y - bottom} * 65536 <= k * squared(x - middle);
    });
}

int32_t kfvideomskd_Generate_Prior_Map5(const __tag_rect* face, const MskdMyImg* mask, __tag_rect* used) {
    if (!face || !mask || !used) return MSKD_NULL;
    const int width = face->right - face->left, height = face->bottom - face->top;
    // A face box of 300 by 200 at the origin gives rows 80 to 170 and columns 50 to 255.
    kfvideomskd_Parabola(static_cast<int>(face->top + 0.4 * height),
                         static_cast<int>(face->top + 0.85 * height), face->left + width / 6,
                         static_cast<int>(face->left + 0.85 * width), mask, used);
    return 0;
}

int32_t kfvideomskd_Generate_Prior_Map4(const __tag_point* origin, const MskdMyImg* head,
                                        const MskdMyImg* mask, __tag_rect* used) {
    if (!origin || !head || !mask || !used) return MSKD_NULL;
    const HeadBounds b(*head);
    kfvideomskd_Parabola(origin->y + b.top, origin->y + b.bottom, origin->x + b.left, origin->x + b.right,
                         mask, used);
    return 0;
}

int32_t kfvideomskd_InitRegion_By16pts(const MskdMyImg* image, const MskdMyImg* region,
                                       const __tag_rect* rect, const __tag_point* p, __tag_rect* used) {
    if (!image || !region || !rect || !p || !used) return MSKD_NULL;
    if (rect->left < 0 || rect->left >= rect->right || rect->right >= image->width || rect->top < 0 ||
        rect->top >= rect->bottom || rect->bottom >= image->height) {
        return MSKD_INVALID;
    }
    const int eye = p[3].x - p[0].x, brow = p[3].y - p[2].y;
    // The points of a turned face may swap sides, so minmax settles the order. Its list form
    // returns values; with two arguments it would return references to temporaries.
    const auto [left, right] = std::minmax({p[0].x + eye / 5, p[7].x - (p[7].x - p[4].x) / 5});
    const auto [top, bottom] = std::minmax({p[3].y + brow / 3, p[15].y});
    setInside(*region, {left, top, right, bottom}, [](int, int) { return true; });

    const int chinX = p[14].x, chinY = p[14].y;
    const int half = std::abs(std::min(p[13].x - chinX, chinX - p[12].x)) - eye / 6;
    // The 1 prevents a division by zero. Point 15 at row 190, the chin at 270 and half at 80 give
    // -51: the curve is at row 250 after 40 columns and at 190 at the sides.
    const int64_t k = int64_t{p[15].y - chinY} * 4096 / (squared(half) + 1);
    *used = {chinX - half, top, chinX + half + 1, chinY};
    setInside(*region, {chinX - half, p[3].y + brow / 2, chinX + half + 1, chinY},
              [=](int x, int y) { return int64_t{y - chinY} * 4096 <= k * squared(x - chinX); });
    kfvideomskd_RemoveRegion_ByGauss(image, region, 1);
    return 0;
}

int32_t kfvideomskd_InitRegion_By95pts(PlatMemHandle memory, const MskdMyImg* image, const MskdMyImg* region,
                                       const __tag_rect* rect, __tag_point* p, __tag_rect* used) {
    if (!image || !region || !rect || !p || !used) return MSKD_NULL;
    // Changes the caller's points: each pair comes together by a tenth of its width, 200 becoming
    // 180, while point 9 stays.
    for (int i = 0; i < 9; ++i) {
        const int inwards = (p[18 - i].x - p[i].x) / 20;
        p[i].x += inwards;
        p[18 - i].x -= inwards;
    }
    *used = {p[1].x, p[1].y, p[17].x, p[9].y};
    // The lowest row of each column, along the jaw. What no part of it covers goes by its first one.
    const auto lowest = tov::Buf<int64_t>::alloc(region->width, memory);
    if (!lowest) return MSKD_NO_MEMORY;
    // Interpolates from a to b: between (100,200) and (110,220), column 105 gets 210. Where
    // segments share columns, the later call wins.
    const auto follow = [&](int64_t begin, int64_t end, __tag_point a, __tag_point b) {
        for (int64_t x = std::max<int64_t>(begin, 0); x < std::min(end, region->width); ++x)
            lowest[x] = a.y + div0((x - a.x) * (b.y - a.y), int64_t{b.x} - a.x);
    };
    follow(0, region->width, p[0], p[1]);
    for (int k = 1; k <= 16; ++k)
        follow(std::min(p[k].x, p[k + 1].x), std::max(p[k].x, p[k + 1].x), p[k], p[k + 1]);
    setInside(*region, *used, [&](int x, int y) { return y <= lowest[x]; });
    kfvideomskd_RemoveRegion_ByGauss(image, region, 1);
    return 0;
}

int32_t kfvideomskd_Extend_InitRegion(const MskdMyImg* image, const MskdMyImg* region, const __tag_rect* face,
                                      const __tag_rect* box, int64_t count, const __tag_point* p) {
    if (!image || !region || !face || !box) return MSKD_NULL;
    int64_t model[6];
    // The model is taken once, before pixels join, so growth cannot shift the colours it goes by.
    if (kfvideomskd_Region_Gaussian_BGR(image, region, 255, model) != 0) return 0;  // nothing to resemble
    allowSmoothness(model);
    const int height = face->bottom - face->top;
    const __tag_rect below{box->left, box->bottom, box->right,
                           std::min(box->bottom + height, static_cast<int>(image->height) - 1)};
    growIn(*image, *region, below, model, 3);
    // With other counts, or without points, this stays the area below, where the tighter limit
    // finds nothing that the first pass left out.
    __tag_rect above = below;
    if (count == 0) above = {box->left, face->top - height / 5, box->right, box->top};
    // Rows 100 and 130 for points 2 and 3 make the area begin at row 55, one and a half times
    // their distance higher.
    if (count == 16 && p)
        above = {(p[1].x + p[2].x) / 2, truncSat<int>(p[2].y - 1.5 * (p[3].y - p[2].y)),
                 (p[5].x + p[6].x) / 2, p[3].y};
    // The upper edge mirrors point 45 at point 21: rows 130 and 100 give 70.
    if (count == 95 && p) above = {p[20].x, 2 * p[21].y - p[45].y, p[33].x, p[64].y};
    growIn(*image, *region, above, model, 2);
    return 0;
}
