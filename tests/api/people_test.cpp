// Portraits as a host takes them, against the truth of the scene.
#include <algorithm>
#include <cmath>

#include "api/depth_map.h"
#include "api/handle.h"
#include "api/iq_files.h"
#include "api/session.h"

namespace tov {
namespace {

constexpr int kWidth = 1200, kHeight = 900;

scene::World twoPeople() { return scene::portraitRoom(2); }

/// The background shows between an arm and the body.
scene::World armOnHip() {
    // Cuts an ellipse out of the photo, 22 pixels to each side of (85, 330) and 60 up and down:
    // the centre gives 0 and goes, while (107, 330) gives exactly 1 and stays. The photo is static
    // because the panels keep a pointer to it after the function has returned.
    static const scene::Photo photo = scene::astronaut().part(
        [](int x, int y) { return std::hypot((x - 85) / 22.0, (y - 330) / 60.0) >= 1; });
    scene::World w = scene::portraitRoom();
    for (scene::Panel& p : w.panels)
        if (p.photo) p.photo = &photo;
    return w;
}

/// Nothing to match around the hair.
scene::World brightWindow() {
    scene::World w = scene::portraitRoom();
    w.lights.clear();
    // Counts on the first panel being the one behind the person; in another order the wrong
    // surface would turn bright.
    w.panels[0].colour = {1.6f, 1.6f, 1.6f};
    w.panels[0].grain = 3000;
    return w;
}

scene::World turnedRoom(int quarters) {
    scene::World w = scene::portraitRoom();
    w.turn(quarters);
    return w;
}

/// Which pixels of the depth map show the nearest person, and how far they are from the outline.
class Person {
  public:
    // Builds a table of running counts, so that around() can count the person's pixels in a square
    // of any size with four reads. Depth is sampled at the middle of each target pixel: from 1200
    // source columns to 300 the step is 4, and column 10 reads source column 42. One step serves
    // both axes, so the two sizes need the same proportions.
    Person(const scene::Shot& shot, int width, int height) : width_(width), height_(height) {
        constexpr float kFarthest = 1200;  // mm
        const double step = static_cast<double>(shot.main.image.width) / width;
        // One more row and column than pixels; they stay 0, so squares at the left and top edges
        // need no case of their own.
        sums_.resize(static_cast<size_t>(width + 1) * (height + 1));
        for (int y = 0; y < height; ++y) {
            for (int x = 0; x < width; ++x) {
                const auto at = static_cast<size_t>((y + 0.5) * step) * shot.main.image.width +
                                static_cast<size_t>((x + 0.5) * step);
                // Entry (x + 1, y + 1) counts the person's pixels from the corner up to and
                // including (x, y). It builds on the entries to the left and above, so rows and
                // columns have to be filled in rising order.
                sum(x + 1, y + 1) = sum(x, y + 1) + sum(x + 1, y) - sum(x, y) + (shot.depth[at] < kFarthest);
            }
        }
    }
    /// The part of the square around a pixel that shows the person.
    double around(int x, int y, int radius) const {
        // The square is clipped to the image and the divisor shrinks with it: at the corner,
        // radius 10 leaves 11 x 11 pixels, and a square full of the person still gives exactly 1.
        // The callers rely on that when they compare with 1.
        const int l = std::max(x - radius, 0), t = std::max(y - radius, 0),
                  r = std::min(x + radius + 1, width_), b = std::min(y + radius + 1, height_);
        return static_cast<double>(sum(r, b) - sum(l, b) - sum(r, t) + sum(l, t)) / ((r - l) * (b - t));
    }
    bool at(int x, int y) const { return around(x, y, 0) > 0; }

  private:
    int& sum(int x, int y) { return sums_[static_cast<size_t>(y) * (width_ + 1) + x]; }
    int sum(int x, int y) const { return sums_[static_cast<size_t>(y) * (width_ + 1) + x]; }

    int width_, height_;
    std::vector<int> sums_;
};

struct Share {
    int64_t wrong = 0, all = 0;
    void count(bool isWrong) { wrong += isWrong, ++all; }
    // With nothing counted this is 0 / 0, which fails every comparison, so a test that found no
    // pixels to judge fails too.
    double percent() const { return 100.0 * static_cast<double>(wrong) / static_cast<double>(all); }
};

// Pixels whose surrounding square shows only the person count as inside; those whose square shows
// both count for the outline, on either side of it.
struct Mistakes {
    Share inside, outline;
};

// Takes the upper middle of an even number: 3 for {4, 1, 3, 2}. The list must not be empty, and
// its order is changed.
int middleOf(std::vector<int>& levels) {
    const auto middle = levels.begin() + static_cast<ptrdiff_t>(levels.size() / 2);
    std::nth_element(levels.begin(), middle, levels.end());
    return *middle;
}

/// Compares the sides of the level between the person and the surroundings.
Mistakes mistakesOf(const test::Image& map, const Person& person) {
    constexpr int kOutline = 10;
    const auto level = [&](int x, int y) { return map.planes[0][y * map.pitches[0] + x]; };
    std::vector<int> own, others;
    for (int y = 0; y < map.height; ++y)
        for (int x = 0; x < map.width; ++x) (person.at(x, y) ? own : others).push_back(level(x, y));
    // Halfway between the two medians, so with 20 for the person and 120 for the rest, levels
    // below 70 count as the person. Medians keep a few badly measured pixels from moving the
    // limit.
    const int split = (middleOf(own) + middleOf(others)) / 2;
    Mistakes m;
    for (int y = 0; y < map.height; ++y) {
        for (int x = 0; x < map.width; ++x) {
            const double around = person.around(x, y, kOutline);
            // Background farther than the outline's reach isn't judged at all. Near it, a level
            // under the split is right on the person and wrong beside them.
            if (around > 0)
                (around < 1 ? m.outline : m.inside).count((level(x, y) < split) != person.at(x, y));
        }
    }
    return m;
}

/// What of the person isn't as sharp as in the source.
Share softened(const test::Image& source, const test::Image& picture, const Person& person, int scale) {
    // The outline is measured in pixels of the map, the difference in brightness levels; a
    // difference of 8 still passes. Pixels near the edge are left out, as only squares wholly on
    // the person count. The scale has to divide evenly, or x / scale would run past the last
    // column of the map.
    constexpr int kOutline = 5, kVisible = 8;
    Share share;
    for (int y = 0; y < source.height; ++y)
        for (int x = 0; x < source.width; ++x)
            if (person.around(x / scale, y / scale, kOutline) == 1)
                share.count(std::abs(source.planes[0][y * source.pitches[0] + x] -
                                     picture.planes[0][y * picture.pitches[0] + x]) > kVisible);
    return share;
}

TEST(People, StandOutFromTheirSurroundings) {
    const struct {
        const char* name;
        scene::World world;
        // Turns the picture back upright: a world turned by one quarter goes with 270, one turned
        // by three with 90.
        int degree;
        std::pair<double, double> face;
    } cases[] = {{"one", scene::portraitRoom(), 0, {0.5, 0.45}},
                 {"two", twoPeople(), 0, {0.36, 0.45}},
                 {"an arm on the hip", armOnHip(), 0, {0.5, 0.45}},
                 {"before a window", brightWindow(), 0, {0.5, 0.45}},
                 {"a quarter turn", turnedRoom(1), 270, {0.53, 0.47}},
                 {"upside down", turnedRoom(2), 180, {0.5, 0.55}},
                 {"three quarter turns", turnedRoom(3), 90, {0.47, 0.53}}};
    const scene::Rig rig = test::rigOf(kWidth, kHeight);
    const test::Session session(rig);
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        const scene::Shot shot = photograph(c.world, rig);
        std::vector<uint8_t> depth;
        // All cases share one session, so the roll has to be set anew before each measurement. It
        // counts quarter turns: 270 degrees are 3.
        ASSERT_EQ(TOV_ZVKP_SetCameraRoll(session, static_cast<uint32_t>(c.degree / 90)), TOV_OK);
        ASSERT_EQ(session.measure(shot, depth, c.degree), TOV_OK);
        const test::DepthMap stored(depth);
        const test::Image& map = stored.image;
        const Person person(shot, map.width, map.height);
        const Mistakes m = mistakesOf(map, person);
        // The limit is strict within the body and loose along the outline, where the map's edge
        // may lie a few pixels off.
        EXPECT_LT(m.inside.percent(), 1);
        EXPECT_LT(m.outline.percent(), 12);

        // The focus is given as a share of the frame: {0.5, 0.45} is column 600, row 405.
        const _tag_TOV_ZVKP_REFOCUS_PARAM request = {static_cast<int>(c.face.first * kWidth),
                                                     static_cast<int>(c.face.second * kHeight), 90};
        const test::Picture out(shot.main);
        ASSERT_EQ(TOV_ZVKP_Process(session, depth.data(), static_cast<int32_t>(depth.size()),
                                   &shot.main.image, &request, &out.image),
                  TOV_OK);
        EXPECT_LT(softened(shot.main.image, out.image, person, kWidth / map.width).percent(), 1);
    }
}

/// The detector takes some people for upright who aren't, but not where they are.
TEST(People, AreFoundAsTheCameraWasSetToBeRolled) {
    const scene::Rig rig = test::rigOf(kWidth, kHeight);
    const test::Session session(rig);
    _tag_TOV_ZVKP_Handle* const handle = session;
    for (const int quarters : {0, 1, 2, 3}) {
        SCOPED_TRACE(quarters);
        const scene::Shot shot = photograph(turnedRoom(quarters), rig);
        const Person person(shot, kWidth, kHeight);
        // Starts inside out, with left and top at the far ends, so the first pixel of the person
        // sets all four sides.
        __tag_rect wanted{kWidth, kHeight, 0, 0};
        for (int y = 0; y < kHeight; ++y)
            for (int x = 0; x < kWidth; ++x)
                if (person.at(x, y))
                    wanted = {std::min(wanted.left, x), std::min(wanted.top, y), std::max(wanted.right, x),
                              std::max(wanted.bottom, y)};
        // The roll undoes the turn of the world: one quarter needs 3, and the remainder keeps an
        // unturned world at 0 instead of 4.
        ASSERT_EQ(TOV_ZVKP_SetCameraRoll(session, static_cast<uint32_t>((4 - quarters) % 4)), TOV_OK);
        const Zorvane_Param_Image others = kDefaultParams;  // of a camera that isn't
        _tag_TOV_ZVK_METADATA_INTER metadata{};
        ASSERT_EQ(TOV_ZVKP_CalcDisparityData_Inter(session, &shot.main.image, &shot.aux.image, &others,
                                                   &metadata, 0, nullptr),
                  TOV_OK);
        // Refers to the handle's own result, so it has to be read before the next round measures
        // again.
        const HbdResult& found = handle->bodyDetector.result;
        ASSERT_EQ(found.count, 1);
        const __tag_rect& body = found.rects[0];
        EXPECT_NEAR(body.left, wanted.left, 50);
        EXPECT_NEAR(body.top, wanted.top, 50);
        EXPECT_NEAR(body.right, wanted.right, 50);
        EXPECT_NEAR(body.bottom, wanted.bottom, 50);
    }
}

TEST(People, AreGradedApartFromTheBackground) {
    const scene::Rig rig = test::rigOf(kWidth, kHeight);
    const test::Session session(rig);
    const scene::Shot shot = photograph(scene::portraitRoom(), rig);
    std::vector<uint8_t> depth;
    ASSERT_EQ(session.measure(shot, depth), TOV_OK);
    const test::DepthMap stored(depth);
    const Person person(shot, stored.image.width, stored.image.height);
    const int scale = kWidth / stored.image.width;

    const test::Picture plain(shot.main), graded(shot.main);
    // Both pictures come from the same depth data and differ only in filterMode, so any difference
    // between them is the grading. The loop goes by address to tell which one it is filling.
    for (const test::Picture* const out : {&plain, &graded}) {
        Zorvane_Param_Image params = kDefaultParams;
        params.filterMode = out == &graded ? 9 : 0;
        _tag_TOV_ZVK_METADATA_INTER metadata{};
        metadata.focus = {kWidth / 2, kHeight / 2};
        metadata.faces.count = 1;
        ASSERT_EQ(TOV_ZVKP_Process_Inter(session, &shot.main.image, depth.data(),
                                         static_cast<int32_t>(depth.size()), &params, &metadata, &out->image,
                                         0, nullptr),
                  TOV_OK);
    }
    Share own, others;
    for (int y = 0; y < kHeight; ++y) {
        for (int x = 0; x < kWidth; ++x) {
            const double around = person.around(x / scale, y / scale, 40);
            // Squares that show both the person and the background are skipped, so the change from
            // one grade to the other isn't judged. After this, more than 0 means wholly on the
            // person.
            if (around > 0 && around < 1) continue;
            // A difference of one level may be mere rounding and doesn't count as graded.
            const size_t at = static_cast<size_t>(y) * plain.image.pitches[0] + x;
            (around > 0 ? own : others).count(std::abs(plain.pixels[at] - graded.pixels[at]) > 1);
        }
    }
    EXPECT_GT(own.percent(), 50);
    EXPECT_LT(others.percent(), 1);
}

}  // namespace
}  // namespace tov
