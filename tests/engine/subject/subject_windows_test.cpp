/*
 * Windows around the subject are computed for given picture sizes and faces and compared with
 * numbers worked out by hand. Without a face the window lies in the middle; with one it is placed
 * around the face; with two it is empty. The centre that comes back is relative to the window's
 * corner, not to the picture.
 */
#include "engine/subject/subject_windows.h"

#include <gtest/gtest.h>

namespace tov {
namespace {

void expectWindow(const MatRect& r, __tag_point centre, const MatRect& wanted, __tag_point wantedCentre) {
    EXPECT_EQ(r.x, wanted.x);
    EXPECT_EQ(r.y, wanted.y);
    EXPECT_EQ(r.width, wanted.width);
    EXPECT_EQ(r.height, wanted.height);
    EXPECT_EQ(centre.x, wantedCentre.x);
    EXPECT_EQ(centre.y, wantedCentre.y);
}

TEST(SubjectWindows, KnowWhereTheFaceIs) {
    constexpr MatSize kWide{1000, 750}, kTall{750, 1000};
    const Face face{{400, 300, 500, 400}, Head::up};
    const Faces one(&face, 1);
    __tag_point centre{};
    // Without a face a quarter is left out on both sides of the long axis and a fifth on the short
    // one: 1000 / 4 = 250 and 750 / 5 = 150. A tall picture swaps the two.
    MatRect r = faceWindowRect(kWide, {}, &centre);
    expectWindow(r, centre, {250, 150, 500, 450}, {250, 225});
    r = faceWindowRect(kTall, {}, &centre);
    expectWindow(r, centre, {150, 250, 450, 500}, {225, 250});
    r = faceWindowRect(kWide, one, &centre);
    // Window corner plus centre give the middle of the face: 331 + 119 = 450 and 191 + 159 = 350.
    // The centre lies low in the window, so there is more room above the face than below.
    expectWindow(r, centre, {331, 191, 238, 213}, {119, 159});
    r = wideFaceWindowRect(kWide, {}, &centre);
    expectWindow(r, centre, {200, 113, 600, 524}, {300, 262});
    r = wideFaceWindowRect(kWide, one, &centre);
    expectWindow(r, centre, {286, 171, 328, 233}, {164, 179});

    // What is left beside the middle is as wide on both sides, also where it had to be rounded.
    r = faceWindowRect({1002, 753}, {}, &centre);
    expectWindow(r, centre, {251, 151, 500, 451}, {250, 225});
    r = wideFaceWindowRect({753, 1002}, {}, &centre);
    expectWindow(r, centre, {113, 200, 527, 602}, {263, 301});
    const Face two[] = {face, face};
    EXPECT_EQ(faceWindowRect(kWide, two).width, 0);
}

TEST(SubjectWindows, LeaveLyingFacesOutWhereTheyWouldGrowAlongThePicture) {
    // The rectangle is square and the same for both, so the head's direction is all that can
    // change the window.
    const Face up{{400, 300, 500, 400}, Head::up}, left{up.rect, Head::left};
    for (const MatSize image : {MatSize{1000, 750}, {750, 1000}}) {
        const bool wide = image.width > image.height;
        for (const Face& face : {up, left}) {
            // An upright head is used in a wide picture and a lying one in a tall picture. In the
            // other two pairs the result must equal the window without a face.
            const bool fits = (face.head == Head::up) == wide;
            const MatRect middle = subjectWindowRect(image, {}), r = subjectWindowRect(image, {&face, 1});
            EXPECT_EQ(
                r.x == middle.x && r.y == middle.y && r.width == middle.width && r.height == middle.height,
                !fits);
        }
    }
}

}  // namespace
}  // namespace tov
