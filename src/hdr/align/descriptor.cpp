// Tells whether two places in two pictures look alike, whatever their brightness.
#include <bit>

#include "base/numeric.h"
#include "base/vec.h"
#include "hdr/align/patch_pattern.h"
#include "hdr/align/small_images.h"

namespace tov {
namespace {

// With boxes that reach 3 pixels, the places of the tests may lie up to 13 pixels from the centre
// in either direction.
constexpr int kReach = 16;  // of the box around the farthest place
constexpr int kSide = 2 * kReach + 1;
constexpr int kBoxReach = 3;

/// Sums over everything above and to the left of a pixel of the patch.
struct PatchSums {
    // One row and one column more than the patch, both 0, so that boxes at its edge need no
    // special case. The largest sum, 33 * 33 * 255, fits easily.
    int32_t at[kSide + 1][kSide + 1];

    // Four look-ups give the sum of 7 x 7 pixels, whatever lies between. For dx = 0 the columns
    // run from 13 up to, but not including, 20.
    int32_t box(int dx, int dy) const {
        const int left = kReach + dx - kBoxReach, right = kReach + dx + kBoxReach + 1;
        const int top = kReach + dy - kBoxReach, bottom = kReach + dy + kBoxReach + 1;
        return at[bottom][right] - at[top][right] - at[bottom][left] + at[top][left];
    }
};

void sumPatch(Plane<const uint8_t> image, int x, int y, PatchSums& sums) {
    int columns[kSide];
    // Clamped once for all rows; places outside repeat the edge pixel.
    for (int i = 0; i < kSide; ++i) columns[i] = clampTo(x + i - kReach, 0, image.width - 1);
    for (int32_t& s : sums.at[0]) s = 0;
    for (int j = 0; j < kSide; ++j) {
        const uint8_t* const row = image.row(clampTo(y + j - kReach, 0, image.height - 1));
        int32_t sum = 0;
        sums.at[j + 1][0] = 0;
        for (int i = 0; i < kSide; ++i) {
            sum += row[columns[i]];
            // The sum of this row so far, plus everything above it.
            sums.at[j + 1][i + 1] = sums.at[j][i + 1] + sum;
        }
    }
}

}  // namespace

}  // namespace tov

using namespace tov;

uint8_t* KME_ExtractBriefDescriptor(const uint8_t* data, int32_t pitch, int32_t width, int32_t height,
                                    int32_t x, int32_t y, uint8_t* out) {
    if (!data || !out || width < 1 || height < 1) return nullptr;
    // Everything farther outside than this looks like the corner of the picture.
    x = clampTo(x, -2 * kReach, width + 2 * kReach);
    // At -32 the patch covers -48 to -16, all of it outside, so going farther changes nothing. The
    // limit also keeps the additions in sumPatch from overflowing.
    y = clampTo(y, -2 * kReach, height + 2 * kReach);
    PatchSums sums;
    sumPatch({data, width, height, pitch}, x, y, sums);
    for (int k = 0; k < 256; k += 8) {
        uint8_t answers = 0;
        for (int i = 0; i < 8; ++i) {
            const PatchTest& t = kPatchTests[k + i];
            // Both boxes have 49 pixels, so their sums compare as their means do. Equal sums give
            // 0, and a brightness added to all pixels alike changes no answer unless levels are
            // cut off.
            answers |= static_cast<uint8_t>((sums.box(t.x1, t.y1) > sums.box(t.x2, t.y2)) << i);
        }
        out[k / 8] = answers;
    }
    return out;
}

// A missing descriptor counts as different in all 256 answers.
int32_t KME_GetHammingDist(const uint8_t* a, const uint8_t* b) {
    if (!a || !b) return 256;
    int distance = 0;
    for (int i = 0; i < 32; i += 8) distance += std::popcount(load<uint64_t>(a + i) ^ load<uint64_t>(b + i));
    return distance;
}

// A picture without data or size yields a null descriptor, and so the greatest distance rather
// than an error.
int32_t KME_GetBriefDist(const uint8_t* data1, int32_t pitch1, int32_t width1, int32_t height1,
                         const uint8_t* data2, int32_t pitch2, int32_t width2, int32_t height2, int32_t x1,
                         int32_t y1, int32_t x2, int32_t y2) {
    uint8_t a[32], b[32];
    return KME_GetHammingDist(KME_ExtractBriefDescriptor(data1, pitch1, width1, height1, x1, y1, a),
                              KME_ExtractBriefDescriptor(data2, pitch2, width2, height2, x2, y2, b));
}

int32_t KME_GetImageBriefDist(const __tag_PXFR_OFFSCREEN* image1, const __tag_PXFR_OFFSCREEN* image2,
                              int32_t x1, int32_t y1, int32_t x2, int32_t y2) {
    const Plane<const uint8_t> a = grayPlane(image1), b = grayPlane(image2);
    return KME_GetBriefDist(a.data, static_cast<int32_t>(a.pitch), a.width, a.height, b.data,
                            static_cast<int32_t>(b.pitch), b.width, b.height, x1, y1, x2, y2);
}
