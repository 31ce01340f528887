/*
 * Checks distance maps in which a step to one of the eight neighbours costs more the more the two
 * colours differ. Pixels where a mask is zero are the starts, and a call takes two masks and
 * returns two maps that the caller must free. Small cases have known answers; a random image is
 * compared with an exact search written here. The entry that takes one rough mask must give the
 * same maps as two masks derived from it by hand.
 */
#include <gtest/gtest.h>

#include <queue>
#include <random>
#include <vector>

#include "support/fail.h"
#include "tovalin/toolkit/hdr_regions.h"

namespace {

struct Colours {
    int width, height;
    std::vector<uint8_t> planes[3];
    __tag_PXFR_OFFSCREEN image;

    // The fixed seed gives the same image on every run. About one value in 40 is random and the
    // rest are 100, so that most steps are cheap and some are dear.
    Colours(int w, int h, unsigned seed) : width(w), height(h) {
        std::mt19937 random(seed);
        for (std::vector<uint8_t>& p : planes) {
            for (int i = 0; i < w * h; ++i) p.push_back(static_cast<uint8_t>(random() % 40 ? 100 : random()));
        }
        // Has to come after the planes are filled, since growing a vector moves its data. The
        // pointers refer to this object's own planes; a copy would still point at the original's.
        image = {TOV_I444, w, h, {planes[0].data(), planes[1].data(), planes[2].data()}, {w, w, w}};
    }
};

/// The shortest ways, found one after the other.
std::vector<int32_t> shortestWays(const Colours& c, const std::vector<uint8_t>& mask) {
    // 0xa0000 stands for a pixel that no way has reached yet, as it does in the maps under test.
    std::vector<int32_t> best(mask.size(), 0xa0000);
    // The queue hands out its largest entry first; with the sign turned that is the nearest pixel.
    std::priority_queue<std::pair<int32_t, int>> open;  // negative distances
    for (size_t i = 0; i < mask.size(); ++i) {
        if (mask[i]) continue;
        best[i] = 0;
        open.push({0, static_cast<int>(i)});
    }
    const auto colour = [&](int i) {
        const auto at = static_cast<size_t>(i);
        return std::array<uint8_t, 3>{c.planes[0][at], c.planes[1][at], c.planes[2][at]};
    };
    while (!open.empty()) {
        const auto [distance, at] = open.top();
        open.pop();
        for (int dy = -1; dy <= 1; ++dy) {
            for (int dx = -1; dx <= 1; ++dx) {
                const int x = at % c.width + dx, y = at / c.width + dy;
                if (x < 0 || y < 0 || x >= c.width || y >= c.height) continue;
                const int to = y * c.width + x;
                const int32_t way = -distance + EuclideanDistance_v(colour(at).data(), colour(to).data(), 3);
                // Also disposes of the step from a pixel to itself, which costs 1, and of outdated
                // queue entries, whose ways are no shorter than those already found.
                if (way >= best[static_cast<size_t>(to)]) continue;
                best[static_cast<size_t>(to)] = way;
                open.push({-way, to});
            }
        }
    }
    return best;
}

TEST(ColourDistance, CountsStepsWhereColoursAreEqual) {
    Colours flat(9, 7, 1);
    // The size stays the same, so the vectors keep their storage and the pointers in `image`
    // remain valid.
    for (std::vector<uint8_t>& p : flat.planes) p.assign(p.size(), 50);
    std::vector<uint8_t> one(63, 1), none(63, 1);
    one[2 * 9 + 3] = 0;
    int32_t *distances, *unreached;
    ASSERT_EQ(KME_HDT_main(nullptr, &flat.image, one.data(), none.data(), &distances, &unreached), 0);
    for (int y = 0; y < 7; ++y) {
        for (int x = 0; x < 9; ++x) {
            // A diagonal step costs 1 like a straight one, so the larger of the two offsets
            // counts: the corner (8, 6) is 5 away from (3, 2).
            EXPECT_EQ(distances[9 * y + x], std::max(std::abs(x - 3), std::abs(y - 2)));
            EXPECT_EQ(unreached[9 * y + x], 0xa0000);
        }
    }
    PlatMemFree(nullptr, distances);
    PlatMemFree(nullptr, unreached);
}

TEST(ColourDistance, ComesCloseToTheShortestWays) {
    // Two sweeps miss ways that wind; they never find one that is too short.
    const Colours c(40, 30, 3);
    std::vector<uint8_t> mask(1200, 255);
    // Six starts, at 17, 228 and so on up to 1072.
    for (size_t i = 17; i < mask.size(); i += 211) mask[i] = 0;
    int32_t *a, *b;
    ASSERT_EQ(KME_HDT_main(nullptr, &c.image, mask.data(), mask.data(), &a, &b), 0);
    const std::vector<int32_t> best = shortestWays(c, mask);
    int exact = 0;
    for (size_t i = 0; i < mask.size(); ++i) {
        EXPECT_GE(a[i], best[i]);
        exact += a[i] == best[i];
    }
    EXPECT_GT(exact, 1000);
    PlatMemFree(nullptr, a);
    PlatMemFree(nullptr, b);
}

TEST(ColourDistance, StartsFromBothSidesOfARoughMask) {
    const Colours c(12, 7, 4);
    std::vector<uint8_t> rough(13 * 7, 0), sure(84), rest(84);  // with a gap behind each row
    const uint8_t levels[] = {0, 50, 51, 219, 220, 255};
    for (size_t i = 0; i < 84; ++i) {
        const uint8_t level = levels[i * i % 6];
        rough[i / 12 * 13 + i % 12] = level;
        // Zero marks a start, so levels from 220 up start the first map and levels up to 50 the
        // second. 219 starts neither.
        sure[i] = level < 220;
        rest[i] = level > 50;
    }
    const __tag_PXFR_OFFSCREEN mask{TOV_GRAY8, 12, 7, {rough.data()}, {13}};
    int32_t *wanted[2], *found[2] = {};
    ASSERT_EQ(KME_HDT_main(nullptr, &c.image, sure.data(), rest.data(), &wanted[0], &wanted[1]), 0);
    ASSERT_EQ(lazy_snapping_init(nullptr, &c.image, &mask, &found[0], &found[1]), 0);
    for (int i = 0; i < 2; ++i) {
        EXPECT_TRUE(std::equal(found[i], found[i] + 84, wanted[i])) << i;
        PlatMemFree(nullptr, wanted[i]);
        PlatMemFree(nullptr, found[i]);
    }
    // Makes an allocation in the next call fail; this entry reports that as TOV_NO_MEMORY, where
    // KME_HDT_main answers TOV_FAILED.
    const tov::test::FailAllocation fail(1);
    EXPECT_EQ(lazy_snapping_init(nullptr, &c.image, &mask, &found[0], &found[1]), TOV_NO_MEMORY);
}

TEST(ColourDistance, MeasuresColours) {
    const uint8_t a[] = {100, 90, 80, 7}, b[] = {101, 90, 80, 3}, c[] = {100, 90, 180, 7};
    // Even equal colours cost 1, so that no step is free and distances grow across flat areas.
    EXPECT_EQ(EuclideanDistance_v(a, a, 3), 1);
    EXPECT_EQ(EuclideanDistance_v(a, b, 3), 2);
    EXPECT_EQ(EuclideanDistance_v(a, c, 3), 40900 / 256 + 1);
    EXPECT_EQ(EuclideanDistance_v(a, b, 4), 6);
    EXPECT_EQ(EuclideanDistance_v(a, b, 0), 1);
}

TEST(ColourDistance, SaysWhenMemoryIsMissing) {
    const Colours c(5, 4, 1);
    const std::vector<uint8_t> mask(20, 0);
    const auto run = [&] {
        int32_t *a = nullptr, *b = nullptr;
        const int32_t status = KME_HDT_main(nullptr, &c.image, mask.data(), mask.data(), &a, &b);
        // Success and two maps go together: a failed call may not hand out both, nor a successful
        // one leave either null.
        EXPECT_EQ(status == 0, a && b);
        PlatMemFree(nullptr, a);
        PlatMemFree(nullptr, b);
        return status;
    };
    EXPECT_EQ(tov::test::failEachAllocation(run, TOV_FAILED), 6);
}

}  // namespace
