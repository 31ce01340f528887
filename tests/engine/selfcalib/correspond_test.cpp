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
        EXPECT_GE(m.x, 62) << "touches the black part";
        EXPECT_GT(m.xOther, 79);
        EXPECT_FALSE(m.xOther > 301 && m.yOther > 251);
        right += std::fabs(m.x - m.xOther - 17.5) < 0.1 && std::fabs(m.yOther - m.y - 0.01 * m.xOther) < 0.1;
    }
    EXPECT_GT(right, 0.9 * count);
}

TEST(Correspond, NeedsSomethingToFollow) {
    const Picture flat(300, 200, [](int, int) { return 50; });
    const Picture texture(300, 200, test::textureAt);
    std::vector<PointMatch> matches(kMostGridCorners);
    int count;
    EXPECT_EQ(trackGridCorrespondences(nullptr, flat, texture, matches.data(), count), Status::outOfRange);
    EXPECT_EQ(count, 0);
}

}  // namespace
}  // namespace tov
