#include "hdr/align/descriptor.h"

#include <bit>

#include "base/numeric.h"
#include "hdr/align/patch_pattern.h"

namespace tov {
namespace {

constexpr int kReach = 16;  // of the box around the farthest place
constexpr int kSide = 2 * kReach + 1;
constexpr int kBoxReach = 3;

/// Sums over everything above and to the left of a pixel of the patch.
struct PatchSums {
    int32_t at[kSide + 1][kSide + 1];

    int32_t box(int dx, int dy) const {
        const int left = kReach + dx - kBoxReach, right = kReach + dx + kBoxReach + 1;
        const int top = kReach + dy - kBoxReach, bottom = kReach + dy + kBoxReach + 1;
        return at[bottom][right] - at[top][right] - at[bottom][left] + at[top][left];
    }
};

void sumPatch(Plane<const uint8_t> image, int x, int y, PatchSums& sums) {
    int columns[kSide];
    for (int i = 0; i < kSide; ++i) columns[i] = clampTo(x + i - kReach, 0, image.width - 1);
    for (int32_t& s : sums.at[0]) s = 0;
    for (int j = 0; j < kSide; ++j) {
        const uint8_t* const row = image.row(clampTo(y + j - kReach, 0, image.height - 1));
        int32_t sum = 0;
        sums.at[j + 1][0] = 0;
        for (int i = 0; i < kSide; ++i) {
            sum += row[columns[i]];
            sums.at[j + 1][i + 1] = sums.at[j][i + 1] + sum;
        }
    }
}

}  // namespace

PatchDescriptor KME_ExtractBriefDescriptor(Plane<const uint8_t> image, int x, int y) {
    PatchSums sums;
    sumPatch(image, x, y, sums);
    PatchDescriptor answers{};
    for (size_t k = 0; k < 256; ++k) {
        const PatchTest& t = kPatchTests[k];
        answers[k / 64] |= uint64_t{sums.box(t.x1, t.y1) > sums.box(t.x2, t.y2)} << k % 64;
    }
    return answers;
}

int KME_GetHammingDist(const PatchDescriptor& a, const PatchDescriptor& b) {
    int distance = 0;
    for (size_t i = 0; i < a.size(); ++i) distance += std::popcount(a[i] ^ b[i]);
    return distance;
}

}  // namespace tov
