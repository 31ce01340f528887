/*
 * Checks how matches arise from points followed between two pictures. Made-up tracks go through
 * the estimate of the common shift and through the filter that turns tracks into matches, and a
 * shifted copy is compared with a plain per-pixel rule. The last test runs the whole tracking,
 * where matches from tracking must stand before those that were filled in.
 */
#include "engine/selfcalib/follow_twice.h"

#include <gtest/gtest.h>

#include "engine/selfcalib/correspond.h"
#include "pictures.h"

namespace tov {
namespace {

using test::Picture;

TEST(FollowTwice, TakesTheShiftFromMostPoints) {
    struct Case {
        Point moved;  ///< from the second picture to the first
        int count, shiftX, shiftY, windowX, windowY;
    };
    // A shift of 3 columns must come out as 5. Three points are too few to trust: the shift stays
    // 0, with the 11 x 9 window.
    for (const Case& c : {Case{{40, 0}, 50, 40, 0, 11, 9}, Case{{3, -2}, 50, 5, -2, 11, 9},
                          Case{{-90, 44}, 50, -90, 44, 21, 11}, Case{{40, 0}, 3, 0, 0, 11, 9}}) {
        Tracks tracks;
        ASSERT_EQ(tracks.alloc(c.count), Status::ok);
        for (int i = 0; i < c.count; ++i) {
            const auto at = static_cast<float>(i);
            tracks.start[i] = {at, 2 * at};
            // Two of fifty are far off, which doesn't make the window larger.
            const float off = i < 2 ? 30.f : 0.f;
            tracks.end[i] = {at - c.moved.x - off, 2 * at - c.moved.y - off};
            tracks.found[i] = 1;
        }
        const DominantShift shift = estimateDominantShift(tracks, {});
        EXPECT_EQ(shift.x, c.shiftX);
        EXPECT_EQ(shift.y, c.shiftY);
        EXPECT_EQ(shift.window().width, c.windowX);
        EXPECT_EQ(shift.window().height, c.windowY);
    }
}

TEST(FollowTwice, BlackCountsAsOutside) {
    const Picture first(60, 40, [](int x, int) { return x < 20 ? 0 : 100; });
    const Point starts[] = {{21, 20}, {22, 20}, {45, 20}, {30, 20}, {59, 0}, {40, 30}};
    // Starts must keep away from the black columns 0 to 19: x = 21 goes, 22 stays. Ends are looked
    // up in the same picture: 20 stays, 19 is black and 61 lies outside the width of 60. The
    // fourth point moves 6 rows where the others move 1.
    const Point ends[] = {{21, 21}, {20, 21}, {19, 21}, {30, 26}, {49, 1}, {61, 31}};
    Tracks tracks;
    ASSERT_EQ(tracks.alloc(6), Status::ok);
    std::copy_n(starts, 6, tracks.start.data());
    std::copy_n(ends, 6, tracks.end.data());
    PointMatch matches[6];
    int count = 0;
    EXPECT_EQ(filterTrackedMatches(first, tracks, matches, count), Status::outOfRange);
    std::fill_n(tracks.found.data(), 6, uint8_t{1});
    ASSERT_EQ(filterTrackedMatches(first, tracks, matches, count), Status::ok);
    // Beside black, on black, on another row than the rest, and behind the edge.
    ASSERT_EQ(count, 2);
    EXPECT_EQ(matches[0].x1, 22);
    EXPECT_EQ(matches[1].x1, 59);
}

TEST(FollowTwice, ShiftsWithRepeatedEdges) {
    const Picture picture(31, 17, test::textureAt);
    for (const auto& [dx, dy] : {std::pair{0, 0}, {5, -3}, {-30, 16}, {31, 1}, {-100, 100}, {100, -100}}) {
        // The texture lies between 8 and 248, so a pixel that still holds 1 was not written.
        Picture shifted(31, 17, [](int, int) { return 1; });
        shiftImageReplicate(picture, shifted, dx, dy);
        const Picture expected(31, 17, [&](int x, int y) {
            return int{
                picture
                    .pixels[static_cast<size_t>(std::clamp(y - dy, 0, 16) * 31 + std::clamp(x - dx, 0, 30))]};
        });
        EXPECT_EQ(shifted.pixels, expected.pixels) << dx << ", " << dy;
    }
}

TEST(FollowTwice, LostCornersFollowTheMatches) {
    const Picture main(400, 300, test::textureAt);
    // The right half is flat, so corners there can't be followed and have to take their shift from
    // the textured half, where everything lies 6 columns further left and 1 row higher.
    const Picture aux(400, 300, [](int x, int y) { return x < 200 ? test::textureAt(x + 6, y + 1) : 90; });
    std::vector<PointMatch> matches(kMostGridCorners);
    int count, good;
    ASSERT_EQ(trackGridCorrespondences(nullptr, main, aux, matches.data(), count, &good), Status::ok);
    ASSERT_GT(good, 10);
    ASSERT_GT(count, good + 10);
    for (int i = 0; i < count; ++i) EXPECT_EQ(matches[static_cast<size_t>(i)].score, i < good ? 0 : 1);
}

}  // namespace
}  // namespace tov
