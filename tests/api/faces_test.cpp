// What a depth request learns of the people in its main frame.
#include <cstdlib>

#include "api/handle.h"
#include "api/session.h"
#include "face/portrait.h"

namespace tov {
namespace {

constexpr int kWidth = 800, kHeight = 600, kEnlarged = 2, kSide = 100 * kEnlarged;

/// Lays a portrait into a frame.
void hang(scene::Frame& frame, const test::ColorPicture& portrait, int left, int top) {
    // Two pixels share two chroma bytes, so a chroma row is as long as a luma row: the rows and
    // `top` are halved, but not the width or `left`. An odd `left` would swap the two chroma
    // values.
    const test::Encoded picture(portrait, TOV_NV21);
    for (int p = 0; p < 2; ++p) {
        for (int y = 0; y < kSide >> p; ++y)
            std::copy_n(picture.image.planes[p] + y * picture.image.pitches[p], kSide,
                        frame.image.planes[p] + ((top >> p) + y) * frame.image.pitches[p] + left);
    }
}

TEST(FacesInRequests, AreFoundWhicheverWayTheCameraWasHeld) {
    // A half turn has the code 4 and three quarters the code 3, so the list doesn't ascend.
    constexpr int kLeft = 440, kTop = 120, kDirections[] = {1, 2, 4, 3};
    const scene::Rig rig = test::rigOf(kWidth, kHeight);
    const test::Session session(rig);
    const _tag_TOV_ZVKP_Handle& handle = *static_cast<_tag_TOV_ZVKP_Handle*>(session);
    const scene::Shot room = test::photographOf(rig);
    for (int quarters = 0; quarters < 4; ++quarters) {
        scene::Shot shot = room;
        for (scene::Frame* const f : {&shot.main, &shot.aux}) {
            // The planes are pointed at the copy's own pixels, or the portrait could be painted
            // into `room`, from which each turn starts.
            for (int p = 0; p < 2; ++p)
                f->image.planes[p] = f->pixels.data() + (p ? f->image.pitches[0] * f->image.height : 0);
            hang(*f, test::ColorPicture(test::portrait()).enlarged(kEnlarged).turned(quarters), kLeft, kTop);
        }
        std::vector<uint8_t> depth;
        ASSERT_EQ(session.measure(shot, depth), TOV_OK);
        const __tag_rect& face = handle.faceRects[0];
        // The portrait is 200 pixels wide and high, so its centre is at 440 + 100 = 540 across and
        // 120 + 100 = 220 down.
        EXPECT_LT(std::abs((face.left + face.right) / 2 - kLeft - kSide / 2), 25) << quarters;
        EXPECT_LT(std::abs((face.top + face.bottom) / 2 - kTop - kSide / 2), 25) << quarters;
        EXPECT_EQ(handle.faceOrientations[0], kDirections[quarters]);
    }
}

}  // namespace
}  // namespace tov
