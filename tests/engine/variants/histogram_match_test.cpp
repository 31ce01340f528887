/*
 * Matches an image to a reference with the same content at another exposure, and expects each
 * level to move to its counterpart.
 */
#include "engine/variants/histogram_match.h"

#include "support/guarded_plane.h"

namespace tov {
namespace {

using test::GuardedPlane;

TEST(HistogramMatch, TakesOverAnotherExposure) {
    GuardedPlane<uint8_t> image(67, 41), reference(67, 41), same(67, 41);
    for (int y = 0; y < 41; ++y) {
        for (int x = 0; x < 67; ++x) {
            const int level = (x * 7 + y * 13) % 100;
            image.plane().at(x, y) = same.plane().at(x, y) = static_cast<uint8_t>(level);
            // Mirroring the reference leaves only the histogram to match by. The highest level,
            // 99, becomes 218 and still fits a byte.
            reference.plane().at(66 - x, y) = static_cast<uint8_t>(2 * level + 20);
        }
    }
    const auto before = same.pixels();
    // This has to run while image still holds its own levels.
    histogramMatchU8(same, image);
    EXPECT_EQ(same.pixels(), before);
    histogramMatchU8(image, reference);
    const auto after = image.pixels();
    for (size_t i = 0; i < before.size(); ++i) ASSERT_EQ(after[i], 2 * before[i] + 20);
}

}  // namespace
}  // namespace tov
