/*
 * Checks which pixels findBackground marks with 255 when the person's mask, the disparity map and
 * the texture disagree. Each case paints one rectangle into a fresh DrawnPerson, runs the function
 * and reads a pixel inside that rectangle. Two more pixels, one in the room and one on the face,
 * must come out the same in every case.
 */
#include "engine/subject/background.h"

#include "drawn_person.h"

namespace tov {
namespace {

using test::DrawnPerson;
using test::kPersonLevel;
using test::kWallLevel;

// What the network took for a part of the person, and what the matcher says there.
TEST(Background, IsWhatLiesSurelyBehindThePerson) {
    // Both places lie clear of the fixed pixels checked below, at column 50, row 50 and column
    // 200, row 110.
    constexpr MatRect beside = {290, 200, 40, 40}, chest = {180, 200, 40, 40}, room = {0, 0, 400, 300};
    constexpr int kFlat = 2, kStructure = 30;
    // Several cases differ in one value only, which shows what decides. The chair and the bag
    // differ in level, the chair and the chest in place, the chair and the door in the place's own
    // texture, the white wall and the door in the room's texture. Level 0 stands for no match.
    const struct {
        const char* what;
        MatRect place;
        int mask, level, roomTexture, texture;
        bool background;
    } cases[] = {{"a chair behind the shoulder", beside, 255, kWallLevel, kStructure, kStructure, true},
                 {"a bag on the shoulder", beside, 255, kPersonLevel, kStructure, kStructure, false},
                 {"a part of a white wall", beside, 255, kWallLevel, kFlat, kFlat, true},
                 {"wall that the second camera doesn't see", beside, 150, 0, kFlat, kFlat, true},
                 {"a white sleeve without a match", beside, 255, 0, kFlat, kFlat, false},
                 {"loose hair without a match", beside, 150, 0, kFlat, kStructure, false},
                 {"a white door, most of it in the mask", beside, 255, kWallLevel, kStructure, kFlat, false},
                 {"a mismatch on the chest", chest, 255, kWallLevel, kStructure, kStructure, false}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        DrawnPerson p;
        // The room has to be painted first, or it would cover the texture of the place.
        DrawnPerson::paint<uint8_t>(p.texture, room, static_cast<uint8_t>(c.roomTexture));
        DrawnPerson::paint<uint8_t>(p.texture, c.place, static_cast<uint8_t>(c.texture));
        DrawnPerson::paint<uint8_t>(p.person, c.place, static_cast<uint8_t>(c.mask));
        DrawnPerson::paint<uint8_t>(p.map, c.place, static_cast<uint8_t>(c.level));
        ImageMat background;
        matCreate(background, DrawnPerson::kHeight, DrawnPerson::kWidth, kU8);
        ASSERT_EQ(findBackground(p.evidence({&p.face, 1}), p.map.plane(), background.plane()), Status::ok);
        // Row 220 and 20 columns in is the middle of either 40 by 40 place.
        EXPECT_EQ(background.row(220)[c.place.x + 20], c.background ? 255 : 0);
        EXPECT_EQ(background.row(50)[50], 255);
        EXPECT_EQ(background.row(110)[200], 0) << "her face";
    }
}

}  // namespace
}  // namespace tov
