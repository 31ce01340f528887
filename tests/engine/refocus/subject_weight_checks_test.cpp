/*
 * Checks the questions asked of a map of blur levels: whether its sharp area is one piece without
 * thin parts, whether it agrees with a silhouette, and whether the middle of a face is in focus.
 * The maps are painted from rectangles of level 5 on a ground of 100, with the threshold of 50
 * between them.
 */
#include "engine/refocus/subject_weight_checks.h"

#include <vector>

#include "engine/refocus/portrait_fixture.h"
#include "support/fail.h"

namespace tov {
namespace {

using test::filled;
using test::paint;

constexpr int kSide = 200, kSharp = 5, kBlurred = 100, kThreshold = 50;

/// Blurred levels with sharp rectangles.
ImageMat levelsWith(const std::vector<__tag_rect>& sharp) {
    ImageMat m = filled(kSide, kSide, kU8, kBlurred);
    for (const __tag_rect& r : sharp) paint(m, r, kSharp);
    return m;
}

TEST(SubjectWeightChecks, AskForOnePieceWithoutThinParts) {
    // Four bristles, 8 wide and 60 high, join the body at row 100. So the brush is one piece and
    // fails for its spurs alone.
    std::vector<__tag_rect> brush = {{40, 100, 160, 160}};  // with bristles
    for (int x = 45; x < 160; x += 30) brush.push_back({x, 40, x + 8, 100});
    // A square of 7 x 7 doesn't count beside 10000 sharp pixels, but two areas of 60 x 100 do. A
    // map that is sharp all over fails the first check although it is one piece.
    const struct {
        std::vector<__tag_rect> sharp;
        bool fewBlobs, fewSpurs;
    } cases[] = {{{{50, 50, 150, 150}}, true, true},
                 {{{50, 50, 150, 150}, {5, 5, 12, 12}}, true, true},  // a small one more
                 {{{20, 50, 80, 150}, {120, 50, 180, 150}}, false, true},
                 {{{0, 0, kSide, kSide}}, false, true},  // all of the window
                 {brush, true, false}};
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << "case " << &c - cases);
        const ImageMat levels = levelsWith(c.sharp);
        bool few;
        ASSERT_EQ(focusBlobsAreFew(nullptr, levels.plane(), kThreshold, few), Status::ok);
        EXPECT_EQ(few, c.fewBlobs);
        ASSERT_EQ(focusMaskHasFewSpurs(nullptr, levels.plane(), kThreshold, few), Status::ok);
        EXPECT_EQ(few, c.fewSpurs);
    }
}

TEST(SubjectWeightChecks, CompareFocusAndSilhouette) {
    const ImageMat levels = levelsWith({{50, 50, 150, 150}});
    // The focus is 100 x 100 pixels. A silhouette that ends at row 120 leaves 30 sharp rows
    // uncovered, one that reaches column 190 takes in 40 blurred columns, and the last does both.
    // Borders that are 2 or 3 pixels off pass.
    const struct {
        __tag_rect silhouette;
        bool focusOutsideMask, maskAwayFromFocus;
    } cases[] = {{{50, 50, 150, 150}, false, false},
                 {{47, 52, 148, 153}, false, false},  // a fringe is no contradiction
                 {{50, 50, 150, 120}, true, false},
                 {{50, 50, 190, 150}, false, true},
                 {{100, 50, 190, 150}, true, true}};
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << "case " << &c - cases);
        ImageMat mask = filled(kSide, kSide, kU8, 0);
        paint(mask, c.silhouette, 255);
        FocusConflicts found;
        ASSERT_EQ(findFocusMaskConflicts(nullptr, mask.plane(), levels.plane(), kThreshold, found),
                  Status::ok);
        EXPECT_EQ(found.focusOutsideMask, c.focusOutsideMask);
        EXPECT_EQ(found.maskAwayFromFocus, c.maskAwayFromFocus);
        bool matches;
        ASSERT_EQ(focusMaskMatchesMask(nullptr, mask.plane(), levels.plane(), kThreshold, matches),
                  Status::ok);
        EXPECT_EQ(matches, !c.focusOutsideMask && !c.maskAwayFromFocus);
    }
}

TEST(SubjectWeightChecks, LookAtTheMiddleOfAFace) {
    const ImageMat levels = levelsWith({{75, 75, 125, 125}});
    // The sharp square is the middle half of this face, so its blurred border doesn't matter. The
    // limit is inclusive: 5 passes and 4 doesn't. The last face has its centre at column -50,
    // outside the map, and fails even with a limit of 255.
    EXPECT_TRUE(faceCentreInFocus(levels.plane(), {50, 50, 150, 150}, kSharp, 0));
    EXPECT_FALSE(faceCentreInFocus(levels.plane(), {50, 50, 150, 150}, kSharp - 1, 0));
    EXPECT_FALSE(faceCentreInFocus(levels.plane(), {0, 0, 100, 50}, kSharp, 0));
    EXPECT_FALSE(faceCentreInFocus(levels.plane(), {-150, 50, 50, 150}, 255, 0));
}

TEST(SubjectWeightChecks, ReportMissingMemory) {
    const ImageMat levels = levelsWith({{50, 50, 150, 150}});
    test::failEachAllocation([&] {
        bool few;
        FocusConflicts found;
        TOV_TRY(focusBlobsAreFew(nullptr, levels.plane(), kThreshold, few));
        TOV_TRY(focusMaskHasFewSpurs(nullptr, levels.plane(), kThreshold, few));
        // The levels serve as the mask too, since only the status counts here.
        return findFocusMaskConflicts(nullptr, levels.plane(), levels.plane(), kThreshold, found);
    });
}

}  // namespace
}  // namespace tov
