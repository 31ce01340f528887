/*
 * Tests the matching of points between two pictures cut from one texture by a known shift and
 * slight shear. Because the mapping is known, each match can be checked by arithmetic, and black
 * areas show whether points without a counterpart are kept out.
 */
#include "engine/selfcalib/correspond.h"

#include <gtest/gtest.h>

#include "pictures.h"

namespace tov {
namespace {

using test::Picture;

TEST(Correspond, FindsTheSamePlacesInBothPictures) {
    // Both pictures end before their left edge, at different places; the second one lacks a part as well.
    const Picture main(500, 400, [](int x, int y) { return x < 60 ? 0 : test::textureAt(x, y); });
    const Picture aux(500, 400, [](int x, int y) {
        return x < 80 || (x > 300 && y > 250) ? 0 : test::textureAt(x + 17.5, y - 0.01 * x);
    });
    std::vector<PointMatch> matches(kMostGridCorners);
    int count;
    ASSERT_EQ(trackGridCorrespondences(nullptr, main, aux, matches.data(), count), Status::ok);
    ASSERT_GT(count, 150);
    int right = 0;
    for (int i = 0; i < count; ++i) {
        const PointMatch& m = matches[static_cast<size_t>(i)];
        EXPECT_GE(m.x1, 62) << "touches the black part";
        EXPECT_GT(m.x2, 79);
        EXPECT_FALSE(m.x2 > 301 && m.y2 > 251);
        // A point of aux shows the texture at (x2 + 17.5, y2 - 0.01 * x2), so (200, 100) belongs
        // to (217.5, 98) in main. Both axes must agree to within 0.1 pixel.
        right += std::fabs(m.x1 - m.x2 - 17.5) < 0.1 && std::fabs(m.y2 - m.y1 - 0.01 * m.x2) < 0.1;
    }
    EXPECT_GT(right, 0.9 * count);
}

TEST(Correspond, NeedsSomethingToFollow) {
    const Picture flat(300, 200, [](int, int) { return 50; });
    const Picture texture(300, 200, test::textureAt);
    std::vector<PointMatch> matches(kMostGridCorners);
    int count;
    // The flat picture comes first, so there is no corner to start from, although the second one
    // has texture.
    EXPECT_EQ(trackGridCorrespondences(nullptr, flat, texture, matches.data(), count), Status::outOfRange);
    EXPECT_EQ(count, 0);
}

}  // namespace
}  // namespace tov
