#include "hdr/ghosts/evidence.h"

#include <gtest/gtest.h>

#include <numeric>

#include "hdr/ghosts/differences.h"
#include "hdr/ghosts/flat_shot.h"

namespace tov {
namespace {

using test::Evidence;
using test::FlatShot;
using test::Levels;

TEST(GhostDifferences, CountLessWhereAFrameIsntToBeBelieved) {
    const FlatShot shot;
    const struct {
        Levels levels;
        int dark, bright;
        int frames = 3;
    } cases[] = {
        {{100, 100, 130, 200, 130}, 30, 30},
        // Noise in the darkest frame, more so where the reference is dark as well.
        {{100, 15, 60, 200, 100}, 20, 0},
        {{100, 16, 60, 200, 100}, 26, 0},
        {{100, 31, 60, 200, 100}, 26, 0},
        {{100, 32, 60, 200, 100}, 40, 0},
        {{64, 15, 34, 200, 64}, 15, 0},
        {{63, 15, 33, 200, 63}, 14, 0},
        // What it shows bright, where the reference is bright, is right.
        {{160, 129, 100, 200, 160}, 60, 0},
        {{161, 128, 101, 200, 161}, 60, 0},
        {{161, 129, 101, 200, 161}, 58, 0},
        {{240, 129, 180, 200, 240}, 20, 0},
        {{241, 129, 181, 200, 241}, 0, 0},
        {{241, 128, 181, 200, 241}, 60, 0},
        // With two frames the histograms say from where on: 180 here.
        {{241, 180, 181, 200, 241}, 19, 0, 2},
        {{241, 181, 181, 200, 241}, 0, 0, 2},
        // Black that less light shows brighter; overshoot of what was brought to the reference's light.
        {{31, 33, 50, 200, 31}, 128, 0},
        {{31, 32, 80, 200, 31}, 0, 0},
        {{32, 33, 72, 200, 32}, 40, 0},
        {{100, 64, 150, 200, 100}, 32, 0},
        // White in the brightest frame says nothing, unless much else differs.
        {{193, 100, 193, 241, 101}, 0, 0},
        {{192, 100, 192, 241, 100}, 0, 92},
        {{193, 100, 193, 240, 101}, 0, 92},
        {{65, 100, 65, 225, 128}, 0, 0},
        {{65, 100, 65, 225, 129}, 0, 64},
        {{65, 100, 65, 224, 128}, 0, 63},
        {{64, 100, 64, 225, 127}, 0, 63},
        // More light can't make shadows darker.
        {{63, 100, 63, 62, 70}, 0, 128},
        {{63, 100, 63, 63, 70}, 0, 7},
        {{64, 100, 64, 62, 70}, 0, 6},
    };
    shot.histogram(kReference) = {};
    shot.histogram(kDarkest) = {};
    shot.histogram(kReference)[240] = 100;
    shot.histogram(kDarkest)[200] = shot.histogram(kDarkest)[180] = 60;
    for (const auto& e : cases) {
        const Levels& l = e.levels;
        shot.show(l);
        shot.c->frames.frameCount = e.frames;
        GhostDifferences d;
        ASSERT_EQ(measureDifferences(GhostShot(*shot.c), shot.c->alignment, shot.c->ghosts, d), Status::ok);
        const auto what = testing::Message() << l.reference << ": " << l.dark << ' ' << l.darkMatched << ", "
                                             << l.bright << ' ' << l.brightMatched;
        EXPECT_EQ(d.dark.near.at(20, 16), e.dark) << what;
        EXPECT_EQ(d.dark.plain.at(20, 16), e.dark) << what;
        EXPECT_EQ(d.bright.near.at(20, 16), e.bright) << what;
        EXPECT_EQ(d.bright.plain.at(20, 16), e.bright) << what;
    }
}

TEST(GhostDifferences, AreNoneBeyondTheBrightestFramesWhite) {
    const FlatShot shot;
    // A third of the brightest frame is white, and a third of the reference brighter than 120.
    for (HdrRole role : {kReference, kBrightest}) shot.histogram(role) = {};
    shot.histogram(kReference)[40] = shot.histogram(kReference)[120] = shot.histogram(kReference)[170] = 100;
    shot.histogram(kBrightest)[90] = shot.histogram(kBrightest)[240] = shot.histogram(kBrightest)[255] = 100;
    for (const auto& [reference, difference] : {std::pair{170, 0}, {104, 0}, {103, 152}}) {
        shot.show({reference, 50, reference, 255, 255});
        GhostDifferences d;
        ASSERT_EQ(measureDifferences(GhostShot(*shot.c), shot.c->alignment, shot.c->ghosts, d), Status::ok);
        EXPECT_EQ(d.bright.plain.at(20, 16), difference) << reference;
    }
}

/// At level 96 of the reference.
TEST(GhostEvidence, BeginsAtItsThresholds) {
    const struct {
        int dark, bright;  ///< differences
        int darkPixels, darkCells, brightPixels, brightCells;
    } cases[] = {{12, 16, 0, 0, 0, 0},    {13, 0, 255, 0, 0, 0}, {22, 0, 255, 0, 0, 0},
                 {23, 0, 255, 255, 0, 0}, {0, 17, 0, 0, 255, 0}, {0, 28, 0, 0, 255, 0},
                 {0, 29, 0, 0, 255, 255}};
    for (const auto& e : cases) {
        const FlatShot shot;
        shot.show({96, 50, 96 - e.dark, 150, 96 - e.bright});
        const Evidence evidence = shot.classify();
        const auto what = testing::Message() << e.dark << ", " << e.bright;
        EXPECT_EQ(evidence.pixels.darkDiff.at(40, 30), e.darkPixels) << what;
        EXPECT_EQ(evidence.cells.darkDiff.at(11, 8), e.darkCells) << what;
        EXPECT_EQ(evidence.pixels.brightDiff.at(40, 30), e.brightPixels) << what;
        EXPECT_EQ(evidence.cells.brightDiff.at(11, 8), e.brightCells) << what;
    }
}

TEST(GhostEvidence, FindsTheLevelsBetweenShadowsAndLight) {
    const FlatShot shot;
    shot.show({96, 96, 96, 96, 96});
    auto &reference = shot.histogram(kReference), &dark = shot.histogram(kDarkest),
         &bright = shot.histogram(kBrightest);
    reference.fill(10);
    reference[40] = reference[150] = 0;  // too dark; as bright as what the brightest frame has lost
    reference[100] = 2;
    reference[119] = reference[121] = 5;  // the sides of a valley that isn't one
    bright = {};
    bright[191] = std::accumulate(reference.begin(), reference.begin() + 140, 0u);
    bright[192] = 1 << 20;
    dark = {};
    dark[180] = std::accumulate(reference.begin() + 192, reference.end(), 0u);
    dark[170] = 1;
    const auto levels = [&] {
        const ShadowLevels found = findShadowLevels(shot.c->byRole());
        return std::pair(found.reference, found.dark);
    };
    EXPECT_EQ(levels(), std::pair(100, 170));
    bright[191] = 300;
    dark[170] = 0;
    EXPECT_EQ(levels(), std::pair(64, 64));
}

}  // namespace
}  // namespace tov
