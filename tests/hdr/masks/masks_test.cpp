/*
 * Runs the skin search and the mask building on synthetic pairs of exposures and checks which
 * frame each part of the result comes from. withBox() paints an object into a copy of the room.
 * Frames exposes one scene brightly and the other at a quarter of the light, slightly turned and
 * shifted, and aligns them; build() then finds people first, as the masks take them as input.
 * Places are given in input pixels while a mask has one cell for 8 of them each way, which share()
 * converts.
 */
#include "hdr/masks/masks.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <utility>

#include "aligned_run.h"
#include "segmentation/seg_engine.h"
#include "support/fail.h"
#include "support/pools.h"

namespace tov {
namespace {

constexpr int kWidth = 1600, kHeight = 1200;

const scene::Frame& room() {
    static const scene::Frame frame = test::roomAround(kWidth, kHeight);
    return frame;
}

/// The room with something in it that another frame doesn't show, or shows elsewhere. `at` is in frame
/// pixels.
scene::Frame withBox(const __tag_rect& at, int light, int stripes, const scene::Frame& behind = room()) {
    scene::Frame frame = behind;
    uint8_t* const luma = frame.pixels.data();
    // The distance between the planes is taken before they are set anew. They then lead into the
    // copy's own pixels, so that painting leaves `behind`, often the shared room, as it was.
    uint8_t* const chroma = luma + (frame.image.planes[1] - frame.image.planes[0]);
    frame.image.planes[0] = luma;
    frame.image.planes[1] = chroma;
    // The rectangle counts from the upper left corner of the middle 1600 x 1200 pixels of the
    // scene.
    const int left = at.left + (frame.image.width - kWidth) / 2;
    const int top = at.top + (frame.image.height - kHeight) / 2;
    for (int y = 0; y < at.bottom - at.top; ++y) {
        uint8_t* const row = luma + (top + y) * frame.image.pitches[0] + left;
        for (int x = 0; x < at.right - at.left; ++x) {
            row[x] = static_cast<uint8_t>(light + stripes * (x / 40 % 2));
        }
        // One row of interleaved chroma serves two rows of luma, and an even start keeps its pairs
        // whole. 128 is colourless.
        std::fill_n(chroma + (top + y) / 2 * frame.image.pitches[1] + left / 2 * 2, at.right - at.left,
                    uint8_t{128});
    }
    return frame;
}

/// The share of the rectangle, given in input pixels, where the mask is above `level`.
double share(const ImageMat& mask, const __tag_rect& at, int level = 0) {
    int set = 0;
    for (int y = at.top / 8; y < at.bottom / 8; ++y) {
        for (int x = at.left / 8; x < at.right / 8; ++x) set += mask.row(y)[x] > level;
    }
    // The rectangle must span at least one cell each way, or this divides by zero.
    return static_cast<double>(set) / ((at.bottom / 8 - at.top / 8) * (at.right / 8 - at.left / 8));
}

constexpr __tag_rect kWhole{0, 0, kWidth, kHeight};

struct Frames : test::TwoFrames {
    Frames(const scene::Frame& first, const scene::Frame& second, double light,
           QcvParallelPool* pool = nullptr)
        : TwoFrames(room(), kWidth, kHeight, {}, {}) {
        inputs[0] = scene::expose(first, kWidth, kHeight, {.light = light});
        inputs[1] =
            scene::expose(second, kWidth, kHeight, {.light = light / 4, .degrees = 0.3, .dx = 9, .dy = -6});
        // Set before the alignment, which gets the run with the pool in it.
        run.pool = pool;
        test::alignForMasks(run);
    }
    Status build() {
        const Status skin = hdrFindSkin(run, run.people);
        return skin == Status::ok ? hdr2FrameBuildMasks(run, run.alignment, run.people, run.masks) : skin;
    }
};

TEST(HdrMasks, AStillSceneHasNoGhosts) {
    // Light that leaves nothing white.
    Frames still(room(), room(), 0.5);
    ASSERT_EQ(still.build(), Status::ok);
    EXPECT_FALSE(still.run.masks.ghostPresent || still.run.masks.saturationPresent ||
                 still.run.masks.ghostWithHighlights);
    EXPECT_EQ(share(still.run.masks.ghostMask, kWhole), 0);
    EXPECT_EQ(share(still.run.masks.saturationMask, kWhole), 0);
    EXPECT_EQ(share(still.run.darkFrame().selectionWeight, kWhole), 0);
    EXPECT_EQ(share(still.run.brightFrame().selectionWeight, kWhole, 254), 1);
}

TEST(HdrMasks, WhatMovesIsAGhostInBothPlaces) {
    constexpr __tag_rect before{400, 560, 640, 880}, after{960, 560, 1200, 880};
    test::Pool pool;
    Frames moved(withBox(before, 50, 30), withBox(after, 50, 30), 1, pool);
    ASSERT_EQ(moved.build(), Status::ok);
    EXPECT_TRUE(moved.run.masks.ghostPresent);
    EXPECT_GT(share(moved.run.masks.ghostMask, before), 0.9);
    EXPECT_GT(share(moved.run.masks.ghostMask, after), 0.9);
    EXPECT_LT(share(moved.run.masks.ghostMask, kWhole), 0.14);  // the boxes are 8 %
    // The middle of the first box: 520 / 8 = 65 and 720 / 8 = 90.
    EXPECT_EQ(moved.run.masks.ghostWeight.row(90)[65], 255);
    EXPECT_LT(share(moved.run.darkFrame().selectionWeight, before, 8), 0.01);

    // The same scene without a pool has to give the same bytes. 200 is the cells of a row, 1600 /
    // 8.
    Frames alone(withBox(before, 50, 30), withBox(after, 50, 30), 1);
    ASSERT_EQ(alone.build(), Status::ok);
    for (int y = 0; y < alone.run.workHeight; ++y) {
        ASSERT_TRUE(std::equal(alone.run.masks.ghostMask.row(y), alone.run.masks.ghostMask.row(y) + 200,
                               moved.run.masks.ghostMask.row(y)));
        ASSERT_TRUE(std::equal(alone.run.darkFrame().selectionWeight.row(y),
                               alone.run.darkFrame().selectionWeight.row(y) + 200,
                               moved.run.darkFrame().selectionWeight.row(y)));
    }
}

TEST(HdrMasks, ABlownOutWindowComesFromTheDarkFrame) {
    // The inner rectangle stays 32 pixels, or 4 cells, off the edges of the window, where weights
    // may blend.
    constexpr __tag_rect window{800, 160, 1280, 560}, inside{832, 192, 1248, 528};
    const scene::Frame bright = withBox(window, 255, 0);
    Frames run(bright, bright, 1);
    ASSERT_EQ(run.build(), Status::ok);
    // Makes sure that the window is white in the bright frame, without which the rest would prove
    // little.
    EXPECT_EQ(share(run.run.brightFrame().work.y, inside, 249), 1);
    EXPECT_GT(share(run.run.darkFrame().selectionWeight, inside, 200), 0.98);
    EXPECT_EQ(share(run.run.brightFrame().selectionWeight, inside, 0), 0);
    EXPECT_LT(share(run.run.darkFrame().selectionWeight, {640, 760, 1600, 1200}, 8), 0.01);
    EXPECT_FALSE(run.run.masks.ghostPresent);
}

TEST(HdrMasks, SomebodyBeforeAWindowComesWhollyFromOneFrame) {
    // The two places overlap in columns 1020 to 1080 and lie wholly within the window.
    constexpr __tag_rect window{800, 160, 1360, 640}, before{920, 280, 1080, 560},
        after{1020, 280, 1180, 560};
    const scene::Frame bright = withBox(window, 255, 0);
    // The dark frame shows the first one well, and nothing of the second.
    Frames grey(withBox(before, 90, 20, bright), withBox(after, 90, 20, bright), 1);
    ASSERT_EQ(grey.build(), Status::ok);
    EXPECT_TRUE(grey.run.masks.saturationPresent);
    EXPECT_FALSE(grey.run.masks.ghostPresent);
    for (const __tag_rect& place : {before, after}) {
        EXPECT_GT(share(grey.run.masks.saturationMask, place), 0.98);
        EXPECT_GT(share(grey.run.darkFrame().selectionWeight, place, 250), 0.98);
    }

    // With a luma of 14 and 18 instead of 90 and 110 the region counts as a ghost, and both places
    // come mostly from the bright frame.
    Frames black(withBox(before, 14, 4, bright), withBox(after, 14, 4, bright), 1);
    ASSERT_EQ(black.build(), Status::ok);
    EXPECT_TRUE(black.run.masks.ghostPresent && black.run.masks.ghostWithHighlights);
    EXPECT_FALSE(black.run.masks.saturationPresent);
    for (const __tag_rect& place : {before, after}) {
        EXPECT_GT(share(black.run.masks.ghostMask, place), 0.98);
        EXPECT_LT(share(black.run.darkFrame().selectionWeight, place, 64), 0.05);
    }
    // A strip of the window, 72 pixels to the left of the person, still comes from the dark frame.
    EXPECT_GT(share(black.run.darkFrame().selectionWeight, {816, 192, 848, 600}, 96), 0.9);
}

TEST(HdrMasks, DoWithoutTheOutlineOfPeople) {
    const __tag_rect face{400, 160, 600, 400};
    const int32_t up = 1;
    Frames still(room(), room(), 1);
    still.run.callerFaces = {1, &face, &up};
    init_global_list();
    // Takes out one entry for the length of the build. It is put back before the status is
    // asserted, since a failing ASSERT leaves the function and later tests would go without it.
    const SegDataGetter model = std::exchange(g_init_func_list[35], nullptr);
    const Status status = still.build();
    g_init_func_list[35] = model;
    ASSERT_EQ(status, Status::ok);
    EXPECT_EQ(still.run.people.faceCount, 1);
    EXPECT_EQ(share(still.run.people.portraitMask, kWhole), 0);
    EXPECT_GT(share(still.run.brightFrame().selectionWeight, kWhole), 0.5);
}

TEST(HdrMasks, SayWhenMemoryIsShort) {
    constexpr __tag_rect before{400, 560, 640, 880}, after{960, 560, 1200, 880};
    const __tag_rect face{400, 160, 600, 400};
    const int32_t up = 1;
    Frames moved(withBox(before, 50, 30), withBox(after, 50, 30), 1);
    moved.run.callerFaces = {1, &face, &up};
    int failures = 0;
    for (int n = 1;; ++n) {
        // Each round works on a copy made before the failure is armed, so copying isn't counted
        // and results are not written to the members of `moved.run`.
        TwoFrameRun run = moved.run;
        const test::FailAllocation fail(n);
        Status status = hdrFindSkin(run, run.people);
        if (status == Status::ok) status = hdr2FrameBuildMasks(run, run.alignment, run.people, run.masks);
        if (!fail.happened()) break;
        // The network's scratch memory has the heap to fall back on.
        ASSERT_TRUE(status == Status::noMemory || status == Status::ok) << "allocation " << n;
        failures += status == Status::noMemory;
    }
    // Shows that the loop got far into the work and didn't end after a few allocations.
    EXPECT_GT(failures, 200);
}

}  // namespace
}  // namespace tov
