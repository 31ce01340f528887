/*
 * Checks the search for ghosts from whole synthetic shots down to single helpers. The larger tests
 * register frames with KME_PostProcessFrames and then call KME_Deghost_HardMask on the same
 * context, which carries planes, residuals and flags from one call to the other. Several of them
 * change that context in between, to stage skin, misaligned frames or a frame that differs. What
 * they read afterwards are the ghost mask, the weights of each role, the marker for frames left
 * out and the percentage of ghosts. The last tests call the corner, cell and refinement functions
 * directly on small inputs.
 */
#include <gtest/gtest.h>

#include <numeric>

#include "hdr/ghosts/cells.h"
#include "hdr/ghosts/differences.h"
#include "support/fail.h"
#include "support/hdr/sunlit_room.h"
#include "tovalin/toolkit/hdr_ghosts.h"
#include "tovalin/toolkit/hdr_steps.h"

namespace tov {
namespace {

using test::Context;
using test::ManyFrames;

struct Picture {
    std::vector<std::string> rows;

    // The rows follow each other without padding, so width() also serves as the pitch. All rows
    // need the length of the first, the only one that width() looks at.
    std::vector<uint8_t> mask() const {
        std::vector<uint8_t> m;
        for (const std::string& row : rows)
            for (char c : row) m.push_back(c == '#' ? 255 : 0);
        return m;
    }
    int width() const { return static_cast<int>(rows[0].size()); }
    int height() const { return static_cast<int>(rows.size()); }
};

Context findGhosts(const ManyFrames& f) {
    Context c = test::makeContext();
    const auto count = static_cast<int32_t>(f.count());
    EXPECT_EQ(KME_PostProcessFrames(nullptr, c.get(), f.frames.data(), count, nullptr), TOV_OK);
    EXPECT_EQ(KME_Deghost_HardMask(nullptr, c.get()), TOV_OK);
    return c;
}

// The start value is 64 bits wide, and std::accumulate sums in the type of its start value.
int64_t allWeight(const KmeExpContext& c, HdrRole role) {
    return std::accumulate(c.ghosts.deghostWeights[role].begin(), c.ghosts.deghostWeights[role].end(),
                           int64_t{0});
}

TEST(DeghostHardMask, MarksNothingInAStillScene) {
    for (const test::Sunlight& light : {test::Sunlight{0.12, 5}, {0.25, 1.5}, {0.35, 5}}) {
        const Context c = findGhosts(test::sunlitRoom(640, 480, test::handHeldExposures(), {}, light));
        // At an eighth of its size the picture has 80 x 60 pixels. 4800 / 500 gives 9 in whole
        // numbers, so up to 8 marked pixels pass.
        EXPECT_LT(countSet(c->atReducedSize(c->ghosts.deghostPlanes[kAllGhosts])), 80 * 60 / 500)
            << light.shadow;
    }
}

TEST(DeghostHardMask, TakesShadowsAndSunFromTheFramesThatShowThem) {
    const ManyFrames f = test::sunlitRoom(960, 720, test::handHeldExposures());
    const Context c = findGhosts(f);
    // 960 x 720 reduces to 120 x 90, or 10800 pixels. With 256 as full weight, each of the two
    // frames must give more than 552960, a fifth of the picture.
    const int64_t pixels = int64_t{c->reducedWidth()} * c->reducedHeight();
    EXPECT_EQ(c->ghosts.twoFrameMarker, 0);
    // Half of the picture is in the sun, half in the shadow.
    EXPECT_GT(allWeight(*c, kDarkest), 256 * pixels / 5);
    EXPECT_GT(allWeight(*c, kBrightest), 256 * pixels / 5);
    // The two weights share 256 with the reference, so together they must not exceed it.
    for (int64_t i = 0; i < pixels; ++i)
        ASSERT_LE(c->ghosts.deghostWeights[kDarkest][i] + c->ghosts.deghostWeights[kBrightest][i], 256) << i;
    // The three grids split 255 between them with nothing lost to rounding, in contrast to the
    // weights above, which only have an upper limit.
    for (int i = 0; i < c->blocks.gridCells(); ++i)
        ASSERT_EQ(c->cells.deghostGrids[0][i] + c->cells.deghostGrids[1][i] + c->cells.deghostGrids[2][i],
                  255)
            << i;
}

TEST(DeghostHardMask, MarksWhatMovedAndLittleElse) {
    // In the frames it stands at 400, 470 and 540 pixels.
    const test::Walker walker = {400, 300, 90, 450, 70};
    const Context c = findGhosts(test::sunlitRoom(1200, 900, test::handHeldExposures(), walker));
    const Mask ghosts = c->atReducedSize(c->ghosts.deghostPlanes[kAllGhosts]);
    const Plane<int16_t> own = c->atReducedSize(c->ghosts.deghostWeights[kReference]);
    for (int y = 0; y < ghosts.height; ++y)
        for (int x = 0; x < ghosts.width; ++x) {
            // Tests a reduced pixel against the box of all three positions of the walker: 400 to
            // 540 + 90 = 630 across and 300 to 750 down. A negative margin shrinks the box, a
            // positive one widens it. Inside by 32 pixels all must be marked, outside by 112
            // nothing may be, and the band between them is left open because the mask's edge isn't
            // exact.
            const auto within = [&](int margin) {
                return 8 * x >= 400 - margin && 8 * x < 630 + margin && 8 * y >= 300 - margin &&
                       8 * y < 750 + margin;
            };
            if (within(-32)) {
                ASSERT_EQ(ghosts.at(x, y), 255) << x << ", " << y;
                ASSERT_GE(own.at(x, y), 255) << x << ", " << y;
            } else if (!within(112)) {
                ASSERT_EQ(ghosts.at(x, y), 0) << x << ", " << y;
            }
        }
}

TEST(DeghostHardMask, TellsWhereSkinComesFrom) {
    const ManyFrames f = test::sunlitRoom(640, 480, test::handHeldExposures());
    // Skin in the sun is taken from the darkest frame, skin that moved from the reference.
    for (const bool moved : {false, true}) {
        const Context c = test::makeContext();
        ASSERT_EQ(KME_PostProcessFrames(nullptr, c.get(), f.frames.data(), 3, nullptr), TOV_OK);
        // The mask can only be made after registration, which sets the reduced size.
        ASSERT_EQ(c->people.skinMask.create(c->reducedWidth(), c->reducedHeight(), TOV_GRAY8), Status::ok);
        const Mask skin = c->people.skinMask.plane();
        clear(skin);
        for (int y = 20; y < 40; ++y)
            for (int x = 55; x < 70; ++x) {
                skin.at(x, y) = 255;
                // The reference shows bright skin at 230. If it stayed, the darkest frame agrees
                // once matched (230) and has it at 180 in its own exposure. If it moved, both of
                // its planes hold 20 there, far from the reference.
                c->reduced(kReference).at(x, y) = c->matched(kReference).at(x, y) = 230;
                c->matched(kDarkest).at(x, y) = moved ? 20 : 230;
                c->reduced(kDarkest).at(x, y) = moved ? 20 : 180;
            }
        ASSERT_EQ(KME_Deghost_HardMask(nullptr, c.get()), TOV_OK);
        EXPECT_EQ(c->ghosts.found.skinRefFlag, moved);
        EXPECT_EQ(c->ghosts.found.ghostPercent > 0, moved);
    }
}

TEST(DeghostHardMask, DoesWithoutFramesThatLieElsewhere) {
    const ManyFrames f = test::sunlitRoom(640, 480, test::handHeldExposures());
    // Each row holds dark, bright and the expected marker, which adds 1 for a lost darkest frame
    // and 2 for a lost brightest one. Only with both lost, 3, is fallback code 5 expected.
    for (const auto& [dark, bright, marker] : {std::tuple{1, 0, 1}, {0, 1, 2}, {1, 1, 3}}) {
        const Context c = test::makeContext();
        ASSERT_EQ(KME_PostProcessFrames(nullptr, c.get(), f.frames.data(), 3, nullptr), TOV_OK);
        // The flags are kept by frame and not by role, hence frameOf(). They are set between the
        // two calls so that the search sees them and registration has already run.
        c->alignment.misaligned[static_cast<size_t>(c->frameOf(kDarkest))] = dark;
        c->alignment.misaligned[static_cast<size_t>(c->frameOf(kBrightest))] = bright;
        ASSERT_EQ(KME_Deghost_HardMask(nullptr, c.get()), TOV_OK);
        EXPECT_EQ(c->ghosts.twoFrameMarker, marker);
        EXPECT_EQ(c->outcome.fallbackCode, marker == 3 ? 5 : 0);
        EXPECT_EQ(allWeight(*c, kDarkest) > 0, !dark) << marker;
        EXPECT_EQ(allWeight(*c, kBrightest) > 0, !bright) << marker;
    }
}

TEST(DeghostHardMask, TakesNoFrameTwice) {
    // Two exposures can't fill three roles. The brightest one drops out with marker 2, just as if
    // that frame were misaligned, and gets no weight.
    const Context c = findGhosts(test::sunlitRoom(640, 480, {{.light = 2}, {.light = 0.5, .dx = 3}}));
    EXPECT_EQ(c->ghosts.twoFrameMarker, 2);
    EXPECT_GT(allWeight(*c, kDarkest), 0);
    EXPECT_EQ(allWeight(*c, kBrightest), 0);
}

TEST(DeghostHardMask, GivesUpTheDarkestFrameWhenMostOfItDiffers) {
    for (int64_t mode : {0, 1024}) {
        const Context c = test::makeContext(mode);
        const ManyFrames f = test::sunlitRoom(640, 480, test::handHeldExposures());
        ASSERT_EQ(KME_PostProcessFrames(nullptr, c.get(), f.frames.data(), 3, nullptr), TOV_OK);
        // Inverting the matched plane moves dark and bright values far away, 20 to 235 for
        // instance, but hardly changes middle grey: 128 becomes 127. The test therefore asks for
        // more than 50 percent and not for nearly all.
        combine(c->matched(kDarkest), [](int luma) { return 255 - luma; });
        ASSERT_EQ(KME_Deghost_HardMask(nullptr, c.get()), TOV_OK);
        EXPECT_EQ(c->ghosts.twoFrameMarker, 1) << mode;
        EXPECT_GT(c->ghosts.found.ghostPercent, 50) << mode;
        EXPECT_EQ(allWeight(*c, kDarkest), 0) << mode;
    }
}

TEST(DeghostHardMask, SaysWhenMemoryRunsOut) {
    const ManyFrames f(128, 96, {{}, {.light = 0.3}, {.light = 3}});
    const Context c = test::makeContext();
    // No frames have been registered in this context yet, and the call must report that with the
    // same status as a failed allocation.
    EXPECT_EQ(KME_Deghost_HardMask(nullptr, c.get()), TOV_NO_MEMORY);
    const int allocations = test::failEachAllocation([&](auto fromHere) {
        EXPECT_EQ(KME_PostProcessFrames(nullptr, c.get(), f.frames.data(), 3, nullptr), TOV_OK);
        // Registration must succeed in each round, so failures are meant to begin only after this
        // point, in the search itself.
        fromHere();
        return KME_Deghost_HardMask(nullptr, c.get());
    });
    EXPECT_GT(allocations, 50);
}

TEST(MovedCorners, AreKnownAfterAlignment) {
    const Context c = test::makeContext();
    const ManyFrames f(640, 480, test::handHeldExposures());
    ASSERT_EQ(KME_PostProcessFrames(nullptr, c.get(), f.frames.data(), 3, nullptr), TOV_OK);
    for (HdrRole role : {kDarkest, kBrightest}) {
        int found = 0, still = 0;
        for (const HdrResidual& r : c->alignment.residuals[static_cast<size_t>(c->frameOf(role))]) {
            // Only residuals with looks above 0 count as found. Of those, more than three quarters
            // must have moved less than half a pixel: with 20 found, at least 16.
            found += r.looks > 0;
            still += r.looks > 0 && std::hypot(r.dx, r.dy) < 0.5f;
        }
        EXPECT_GT(found, 10) << role;
        EXPECT_GT(still, found * 3 / 4) << role;
    }
}

TEST(MovedCorners, SpreadDifferencesExceptInWhite) {
    const ManyFrames f(640, 480, {{}, {.light = 0.5}, {.light = 2}});
    const Context c = test::makeContext();
    ASSERT_EQ(KME_PostProcessFrames(nullptr, c.get(), f.frames.data(), 3, nullptr), TOV_OK);
    // Residuals 0 to 3 are set below and track[2] is read, so at least four corners are needed.
    ASSERT_GT(c->alignment.track.count(), 3);
    // With all residuals empty the first call must add nothing, which gives a baseline for the
    // corners put in afterwards.
    for (auto& frame : c->alignment.residuals) frame = {};
    const GhostShot shot(*c);
    GhostDifferences d;
    ASSERT_EQ(measureDifferences(shot, c->alignment, c->ghosts, d), Status::ok);
    const Mask lights = c->atReducedSize(c->ghosts.deghostRegionMask);
    EXPECT_EQ(addMovedCorners(shot, c->alignment, lights, d), 0);

    c->alignment.residuals[static_cast<size_t>(c->frameOf(kDarkest))][0] = {2, 0, 25};
    c->alignment.residuals[static_cast<size_t>(c->frameOf(kDarkest))][1] = {2, 0, 26};  // looks too different
    const int x = static_cast<int>(std::lround(c->alignment.track[2].x)),
              y = static_cast<int>(std::lround(c->alignment.track[2].y));
    // A move of 0.6 pixels is enough for this corner, the one whose surroundings the loop below
    // changes.
    c->alignment.residuals[static_cast<size_t>(c->frameOf(kBrightest))][2] = {0, 0.6f, 10};
    c->alignment.residuals[static_cast<size_t>(c->frameOf(kBrightest))][3] = {2, 0, 31};
    const Mask luma = c->reduced(kBrightest);
    for (const bool white : {true, false}) {
        // Removes what measureDifferences or the previous round left, so that the count below
        // covers this call alone.
        clear(d.bright.plain);
        luma.at(x, y) = white ? 241 : 100;
        // Greys the 8 x 8 pixels around the corner, from -4 to 3 each way, so that no white of the
        // picture is left in them.
        for (int j = -4; !white && j < 4; ++j)
            for (int i = -4; i < 4; ++i) luma.at(x + i, y + j) = 100;
        EXPECT_EQ(addMovedCorners(shot, c->alignment, lights, d), 1);
        // 64 is that same 8 x 8 block. The returned count is 1 in both rounds, so it doesn't tell
        // whether the brightest frame's mask was written.
        EXPECT_EQ(countSet(d.bright.plain), white ? 0 : 64);
    }
}

TEST(GhostCells, AverageFirstAndThirdRows) {
    std::vector<uint8_t> pixels(10 * 12), cells(5 * 5, 7);
    // Each pixel holds ten times its row number. The expected 10 is thus the mean of rows 0 and 2,
    // and 50 that of rows 4 and 6; the preset 7 shows which cells were left alone.
    for (int i = 0; i < 120; ++i) pixels[static_cast<size_t>(i)] = static_cast<uint8_t>(i / 10 * 10);
    GetBlockMeanMap({pixels.data(), 10, 12, 10}, {cells.data(), 5, 5, 5});
    // The third column has only two of its four pixels and keeps what it had.
    const std::vector<uint8_t> wanted = {10, 10, 10, 7,  7,  10, 10, 10, 7,  7,  50, 50, 50,
                                         7,  7,  50, 50, 50, 7,  7,  50, 50, 50, 7,  7};
    EXPECT_EQ(cells, wanted);
}

TEST(RefineGhosts, ClearsWhatNormalRegionsShare) {
    // A third of the left ghost is shared and more of the right one, which goes inside the region's box.
    const Picture normal{{"#...##..", "....#...", "........"}}, ghosts{{"###.###.", ".......#", "........"}},
        left{{"###...#.", ".......#", "........"}};
    auto n = normal.mask(), g = ghosts.mask();
    ASSERT_EQ(RefineGhostSetAsNormal(nullptr, n.data(), g.data(), 8, 3), TOV_OK);
    // Columns 4 and 5 of the right ghost lie in the box of the normal region and go. Column 6 and
    // the pixel below it lie outside and stay, and the left ghost stays whole with one of its
    // three pixels shared.
    EXPECT_EQ(g, left.mask());
    EXPECT_EQ(RefineGhostSetAsNormal(nullptr, n.data(), g.data(), 0, 3), TOV_INVALID);
    test::failEachAllocation([&] { return RefineGhostSetAsNormal(nullptr, n.data(), g.data(), 8, 3); });
}

}  // namespace
}  // namespace tov
