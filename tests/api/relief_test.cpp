// People aren't flat: chest and shoulders lie behind the face, and are theirs all the same.
#include <algorithm>

#include "api/depth_map.h"

namespace tov {
namespace {

/// `part` of all levels are nearer.
int levelAt(double part, std::vector<int> levels) {
    // Takes the levels by value because nth_element reorders them. There must be at least one
    // level and `part` must stay below 1, or `place` would be the end: 0.1 of 50 levels is index
    // 5, with five levels before it that are no greater.
    const auto place = levels.begin() + static_cast<ptrdiff_t>(part * static_cast<double>(levels.size()));
    std::nth_element(levels.begin(), place, levels.end());
    return *place;
}

struct Mistakes {
    double lost;    ///< percent of the person at the room's depth
    double gained;  ///< percent of the room at the person's
};

/// The person is what is nearer than `farthest`.
Mistakes mistakesOf(const scene::Shot& shot, const test::Image& map, double farthest) {
    // One map pixel stands for step x step pixels of the photograph, and the depth near the middle
    // of that square decides whose it is: with a step of 2, map pixel (3, 0) is judged at (7, 1).
    const int step = shot.main.image.width / map.width;
    std::vector<int> person, room;
    for (int y = 0; y < map.height; ++y)
        for (int x = 0; x < map.width; ++x) {
            const auto at =
                static_cast<size_t>(y * step + step / 2) * shot.main.image.width + x * step + step / 2;
            (shot.depth[at] < farthest ? person : room).push_back(map.planes[0][y * map.pitches[0] + x]);
        }
    // The border lies halfway between the person's median and the level that a tenth of the room
    // is nearer than. With 60 and 140 it is 100, and a level of exactly 100 still counts as near.
    const int middle = (levelAt(0.5, person) + levelAt(0.1, room)) / 2;
    const auto percentNear = [middle](const std::vector<int>& levels) {
        const auto near = std::count_if(levels.begin(), levels.end(), [=](int l) { return l <= middle; });
        return 100.0 * static_cast<double>(near) / static_cast<double>(levels.size());
    };
    return {100 - percentNear(person), percentNear(room)};
}

TEST(Relief, KeepsTheBodyWithTheFace) {
    constexpr double kRoom = 5500;
    const struct {
        int width;
        double distance, chest, shoulders, wall;
    } cases[] = {{1600, 500, 80, 110, 800},  {1600, 500, 50, 70, 1300},     {1600, 600, 100, 130, kRoom},
                 {2000, 800, 60, 70, kRoom}, {1600, 1000, 150, 200, kRoom}, {2000, 1400, 150, 200, kRoom}};
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << "face at " << c.distance << ", chest " << c.chest << " behind");
        scene::World world = scene::portraitRoom(0);
        // The first case is the tightest: 800 - 610 leaves 190 between the shoulders and the wall.
        world.panels[0].corner[2] = c.wall;
        world.addPerson(c.distance, {c.chest, c.shoulders});
        const scene::Rig rig = test::rigOf(c.width, c.width * 3 / 4);
        const scene::Shot shot = photograph(world, rig);
        const test::Session session(rig);
        std::vector<uint8_t> depth;
        ASSERT_EQ(session.measure(shot, depth), TOV_OK);
        const test::DepthMap stored(depth);
        // The comparison in mistakesOf is strict, so 1 is added to keep the shoulders' own depth
        // on the person's side: 500 + 110 + 1 = 611.
        const Mistakes found = mistakesOf(shot, stored.image, c.distance + c.shoulders + 1);
        EXPECT_LT(found.lost, 1);
        EXPECT_LT(found.gained, 1);
    }
}

}  // namespace
}  // namespace tov
