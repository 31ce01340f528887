// Two functions beside the portrait mask's live ones that no stage calls.
#include <gtest/gtest.h>

#include "engine/subject/portrait_mask.h"
#include "face_planes.h"
#include "support/fail.h"

namespace tov {
namespace {

using test::paint;

// The size is width first, unlike matCreate, which takes rows first.
ImageMat mask(MatSize size) {
    ImageMat m;
    matCreateSize(m, size, kU8);
    matSetTo(m, {});
    return m;
}

TEST(PortraitVariants, SeeFaintMasksCloseToAFace) {
    // The mask shows the middle of the image at half its size; the face's surroundings begin at (28, 14).
    const std::vector<Face> face{{{180, 160, 220, 200}, Head::up}}, two{face[0], face[0]};
    // These 200 by 200 image pixels fill the 100 by 100 mask, so image (180, 160) is mask ((180 -
    // 100) / 2, (160 - 100) / 2) = (40, 30).
    constexpr __tag_rect kShown{100, 100, 300, 300};
    // The first case is accepted and each other changes one thing about it: the level drops from
    // 33 to 32, or is high enough to be sure, the spot has 3 pixels instead of 4, starts left of
    // column 28, or touches the sure area, which ends at column 51, or there is a second face.
    const struct {
        const char* what;
        MatRect spot;
        int value;
        std::vector<Face> faces;
        bool faint;
    } cases[] = {{"faint", {29, 16, 2, 2}, 33, face, true},
                 {"fainter", {29, 16, 2, 2}, 32, face, false},
                 {"sure", {29, 16, 2, 2}, 128, face, false},
                 {"smaller", {29, 16, 3, 1}, 100, face, false},
                 {"elsewhere", {25, 16, 2, 2}, 100, face, false},
                 {"at the edge of what is sure", {52, 30, 2, 4}, 100, face, false},
                 {"two faces", {29, 16, 2, 2}, 33, two, false}};
    for (const auto& c : cases) {
        ImageMat m = mask({100, 100});
        paint(m, {40, 30, 12, 20}, 255);
        paint(m, c.spot, c.value);
        // Starts as the opposite of the expected answer, so a call that leaves it unset fails.
        bool faint = !c.faint;
        ASSERT_EQ(faintMaskNearFace(nullptr, m.plane(), c.faces, kShown, {400, 400}, faint), Status::ok);
        EXPECT_EQ(faint, c.faint) << c.what;
    }
    const ImageMat m = mask({100, 100});
    bool faint;
    test::failEachAllocation([&] {
        return faintMaskNearFace(nullptr, m.plane(), face, kShown, {400, 400}, faint);
    });
}

TEST(PortraitVariants, KeepGapsInNamedRegions) {
    ImageMat colour;
    matCreate(colour, 80, 160, kU8C3);
    // A plain colour gives the refinement no edges to follow, so the two gaps are treated
    // differently because of the region alone.
    matSetTo(colour, {{90, 90, 90}});
    __tag_rect hand{20, 20, 60, 60};
    const auto refine = [&](ImageMat& m) {
        return refineSegMaskGuidedRegions(nullptr, std::as_const(colour).plane<Bgr>(), {&hand, nullptr, 1},
                                          m.plane());
    };
    const auto hands = [] {
        ImageMat m = mask({160, 80});
        matSetTo(m, {{255}});
        // Two equal gaps, each two columns wide: the first crosses the hand's rectangle, the
        // second lies well outside it.
        paint(m, {40, 0, 2, 80}, 0);
        paint(m, {120, 0, 2, 80}, 0);
        return m;
    };
    ImageMat m = hands();
    ASSERT_EQ(refine(m), Status::ok);
    EXPECT_EQ(m.row(40)[40], 0);
    EXPECT_EQ(m.row(40)[120], 255) << "outside of the region the median closes it";
    EXPECT_EQ(m.row(40)[45], 255);
    test::failEachAllocation([&](auto fromHere) {
        // Refining overwrites the mask, so each attempt starts from a new one.
        ImageMat again = hands();
        fromHere();
        return refine(again);
    });
}

}  // namespace
}  // namespace tov
