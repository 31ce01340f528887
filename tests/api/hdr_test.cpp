/*
 * Checks the fusion of two differently exposed frames into one picture, through its own handle,
 * through a refocus handle and directly through the engine underneath. The frames are made from
 * one synthetic room with different light and a small camera movement, and the tests measure
 * detail and brightness in the result or compare whole pictures byte by byte. Other tests cover
 * lists of faces, refused input, dumped files and memory that runs out at each possible point. A
 * handle is made first, then asked for its default parameters, which are passed back with each
 * run, and is released at the end.
 */
#include "tovalin/hdr.h"

#include <cstdlib>
#include <cstring>

#include "api/hdr_dumps.h"
#include "api/session.h"
#include "support/fail.h"
#include "support/hdr/two_frames.h"
#include "support/temp_folder.h"
#include "tovalin/toolkit/hdr_engine.h"

namespace tov {
namespace {

using test::Image;
using Bytes = std::vector<uint8_t>;

/// A bright room, twice: the first frame shows the shadows, the second one what is white in the first. The
/// camera moved in between.
struct Frames {
    // `images` holds only descriptions that point into the pixels of `taken`. Tests can therefore
    // swap or damage them without touching the frames, but a copied Frames would still point into
    // the original.
    scene::Frame taken[2], output;
    Image images[2];

    explicit Frames(int width = 1600, int height = 1200, uint32_t format = TOV_NV21) {
        const scene::Frame room = test::roomAround(width, height, format);
        taken[0] = expose(room, width, height, {.light = 3});
        taken[1] = expose(room, width, height, {.light = 0.7, .degrees = 0.3, .dx = 8, .dy = -6});
        // The output has the right size and format but starts black, so nothing seen in it later
        // was there before the fusion.
        output = expose(room, width, height, {.light = 0});
        for (int i = 0; i < 2; ++i) images[i] = taken[i].image;
    }
};

// Ties a handle to a scope and fetches its default parameters. `run` passes no faces, and its
// count can differ from the two frames given, which the test of refusals uses.
struct Engine {
    TovHdr* hdr = nullptr;
    _tag_TOV_ZVKP_HDR_PARAM param{};

    Engine() {
        EXPECT_EQ(TOV_HDR_Init(&hdr, 0), 0);
        EXPECT_EQ(TOV_HDR_GetDefaultParam(hdr, &param), 0);
    }
    ~Engine() { EXPECT_EQ(TOV_HDR_Uninit(&hdr), 0); }
    int32_t run(const Image* frames, Image& output, int32_t count = 2) {
        return TOV_HDR_Process(hdr, &param, nullptr, frames, count, &output);
    }
};

TEST(Hdr, KnowsItsParameters) {
    TovHdr* hdr;
    // The second argument of Init doesn't always become the mode: 5 leaves `lMode` at 0, while 256
    // arrives there unchanged.
    ASSERT_EQ(TOV_HDR_Init(&hdr, 5), 0);
    __tag_KHDR_Param all;
    int64_t performance, ghostLevel;
    ASSERT_EQ(TOV_HDR_GetDefaultParam_Inter(hdr, &all, &performance, &ghostLevel), 0);
    EXPECT_EQ(all.lBrightness, -10);
    EXPECT_EQ(all.lCurveContrast, 30);
    EXPECT_EQ(all.lGhostThreshold, 6);
    EXPECT_EQ(all.lMode, 0);
    EXPECT_EQ(TOV_HDR_Uninit(&hdr), 0);
    // Releasing through the same variable again must be refused and not free the handle twice.
    EXPECT_EQ(TOV_HDR_Uninit(&hdr), TOV_INVALID);
    ASSERT_EQ(TOV_HDR_Init(&hdr, 256), 0);
    ASSERT_EQ(TOV_HDR_GetDefaultParam_Inter(hdr, &all, &performance, &ghostLevel), 0);
    EXPECT_EQ(all.lMode, 256);
    EXPECT_EQ(TOV_HDR_Uninit(&hdr), 0);
}

/// Mean step between neighbours, and mean luma, of the output where the first frame is white or dark.
struct Seen {
    double steps = 0, luma = 0;
    int64_t count = 0;
};
// The condition is tested on `first`, but the steps and the luma are taken from `picture` at the
// same place, so both need the same size. A pair counts only if both neighbours meet the
// condition, and x stops one short of the right edge so that the neighbour stays inside the part.
template <class Where>
Seen look(const Image& picture, const Image& first, const __tag_rect& part, const Where& where) {
    Seen seen;
    for (int y = part.top; y < part.bottom; ++y) {
        const uint8_t* const p = picture.planes[0] + static_cast<ptrdiff_t>(y) * picture.pitches[0];
        const uint8_t* const f = first.planes[0] + static_cast<ptrdiff_t>(y) * first.pitches[0];
        for (int x = part.left; x + 1 < part.right; ++x) {
            if (!where(f[x]) || !where(f[x + 1])) continue;
            seen.steps += std::abs(p[x] - p[x + 1]);
            seen.luma += p[x];
            ++seen.count;
        }
    }
    // Without a matching pair this is 0 / 0, and the resulting NaN fails every comparison made
    // with it.
    seen.steps /= static_cast<double>(seen.count);
    seen.luma /= static_cast<double>(seen.count);
    return seen;
}

TEST(Hdr, ShowsWhatIsWhiteInOneFrameAndDarkInTheOther) {
    for (const bool brightFirst : {true, false}) {
        Frames in;
        // Taken before the swap, so the reference stays the bright frame in both rounds. Swapping
        // exchanges the descriptions only, not the pixels.
        const Image bright = in.images[0];
        if (!brightFirst) std::swap(in.images[0], in.images[1]);
        Engine engine;
        ASSERT_EQ(engine.run(in.images, in.output.image), 0);
        __tag_rect crop;
        ASSERT_EQ(TOV_HDR_GetCropRect(engine.hdr, &crop), 0);
        // Aligning the frames costs some of the border; fewer than 40 of the 1600 columns and of
        // the 1200 rows may be lost.
        EXPECT_GT(crop.right - crop.left, 1560);
        EXPECT_GT(crop.bottom - crop.top, 1160);

        const auto white = [](int luma) { return luma > 250; };
        const auto shadow = [](int luma) { return luma < 90; };
        // The same pixels are measured twice: in the bright frame, where they are white and nearly
        // flat, and in the result, where the darker frame must have brought back at least twice
        // the detail.
        const Seen lost = look(bright, bright, crop, white), now = look(in.output.image, bright, crop, white);
        ASSERT_GT(now.count, 10000);
        EXPECT_GT(now.steps, 2 * lost.steps);
        // The shadows have to come from the bright frame: if they have a mean luma of 60 there,
        // the result must stay above 42.
        EXPECT_GT(look(in.output.image, bright, crop, shadow).luma,
                  0.7 * look(bright, bright, crop, shadow).luma);
    }
}

TEST(Hdr, TakesEitherOrderOfChromaAndAnyOutputSize) {
    Frames vFirst, uFirst(1600, 1200, TOV_NV12);
    Engine engine;
    ASSERT_EQ(engine.run(vFirst.images, vFirst.output.image), 0);
    ASSERT_EQ(engine.run(uFirst.images, uFirst.output.image), 0);
    double difference = 0;
    for (int i = 0; i < 800 * 600; ++i) {
        // NV21 stores V before U and NV12 the other way round, so the first byte of one pair is
        // compared with the second byte of the other. A frame of 1600 by 1200 has 800 * 600 such
        // pairs.
        const uint8_t *const a = vFirst.output.image.planes[1] + 2 * i, *const b =
                                                                            uFirst.output.image.planes[1] +
                                                                            2 * i;
        difference += std::abs(a[0] - b[1]) + std::abs(a[1] - b[0]);
    }
    EXPECT_LT(difference / (800 * 600), 2);

    Frames half(800, 600);
    ASSERT_EQ(engine.run(vFirst.images, half.output.image), 0);
    const Image &whole = vFirst.output.image, &middle = half.output.image;
    // A smaller output is the middle of the large one, not a scaled version: (1600 - 800) / 2 =
    // 400 columns and (1200 - 600) / 2 = 300 rows are skipped. Every 37th row is enough of a
    // sample.
    for (int y = 0; y < 600; y += 37)
        ASSERT_EQ(std::memcmp(middle.planes[0] + y * 800, whole.planes[0] + (300 + y) * 1600 + 400, 800), 0);
}

/// As its engine does with the same list, also through a refocus handle.
TEST(Hdr, KnowsTheFacesThatTheHostKnows) {
    constexpr int kWidth = 800, kHeight = 600;
    const scene::Frame taken =
        photograph(scene::portraitRoom(), scene::phoneRig(kWidth + 80, kHeight + 80)).main;
    const scene::Frame bright = scene::expose(taken, kWidth, kHeight, {.light = 1.6}),
                       dark = scene::expose(taken, kWidth, kHeight, {.light = 0.3});
    const auto black = [&] { return scene::expose(taken, kWidth, kHeight, {.light = 0}); };
    // Each of the three ways gets a black output of its own, so equal pixels can't come from a
    // shared buffer.
    scene::Frame own = black(), direct = black(), held = black();
    const Image frames[] = {bright.image, dark.image};
    const __tag_rect rects[] = {{100, 100, 190, 190}, {350, 240, 440, 330}};
    const int32_t directions[] = {1, 1};
    const _tag_TOV_HDR_FACEINFO faces = {2, rects, directions};

    Engine engine;
    ASSERT_EQ(TOV_HDR_Process(engine.hdr, &engine.param, &faces, frames, 2, &own.image), 0);

    __tag_KHDR_Param param;
    int64_t performance, ghosts;
    // The direct call needs the engine's own parameter type. It is filled with the same defaults,
    // or the pictures would differ for a reason other than the faces.
    ASSERT_EQ(TOV_HDR_GetDefaultParam_Inter(engine.hdr, &param, &performance, &ghosts), 0);
    KhdrHandle* inner = nullptr;
    ASSERT_EQ(KHDR_EXP_Init(nullptr, &inner), 0);
    const KHDR_FACEREF known{2, rects, directions};
    ASSERT_EQ(KHDR_SetFaceInfo(inner, &known), 0);
    ASSERT_EQ(KHDR_Run(nullptr, inner, frames, 2, &direct.image, &param, nullptr, nullptr), 0);
    KHDR_EXP_Uninit(nullptr, inner);
    EXPECT_TRUE(own.pixels == direct.pixels);

    _tag_TOV_ZVKP_Handle* handle;
    ASSERT_EQ(TOV_ZVKP_Init(&handle, 2), 0);
    const uint8_t depth[64] = {};
    const _tag_TOV_ZVKP_EHINPUTINFO input{2, {&frames[0], &frames[1]}};
    // The count comes last in this type, but first in the list for the HDR handle above.
    const _tag_TOV_ZVK_FACE_PARAM list = {rects, directions, 2};
    ASSERT_EQ(
        TOV_ZVKP_HDRProcess(handle, &input, depth, sizeof depth, &engine.param, &list, &held.image, nullptr),
        0);
    TOV_ZVKP_Uninit(&handle);
    EXPECT_TRUE(held.pixels == direct.pixels);
}

TEST(Hdr, SurvivesAnyListOfFaces) {
    Frames in(320, 240);
    Engine engine;
    const auto fuse = [&](const std::vector<__tag_rect>& rects, int32_t direction) {
        const std::vector<int32_t> directions(rects.size(), direction);
        const _tag_TOV_HDR_FACEINFO faces = {static_cast<int32_t>(rects.size()), rects.data(),
                                             directions.data()};
        EXPECT_EQ(TOV_HDR_Process(engine.hdr, &engine.param, &faces, in.images, 2, &in.output.image), 0);
        return in.output.pixels;
    };
    // The picture without faces is the measure for the lists that must be ignored.
    const Bytes without = fuse({}, 1);
    const __tag_rect face = {60, 30, 90, 70};
    // The directions 0 and 12 lie outside the codes 1 to 4, and the second rectangle reaches the
    // corner of the picture. Only the status is checked here, as the faces may change the pixels.
    for (const int32_t direction : {0, 1, 2, 3, 4, 12}) fuse({face, {100, 30, 320, 240}}, direction);
    // Forty faces that start near the corner and end at INT32_MAX: adding a margin to such an edge
    // in 32 bits would overflow.
    fuse(std::vector<__tag_rect>(40, {310, 230, INT32_MAX, INT32_MAX}), 4);
    // The second rectangle has its left edge at 90 and its right edge at 60. One such entry makes
    // the whole list count as empty, although the first face is good; a direction of -1 does the
    // same.
    EXPECT_TRUE(fuse({face, {90, 30, 60, 70}}, 1) == without);
    EXPECT_TRUE(fuse({face}, -1) == without);
}

TEST(Hdr, SurvivesEveryFailedAllocation) {
    Frames in(320, 240);
    Engine engine;
    ASSERT_EQ(engine.run(in.images, in.output.image), 0);
    const Bytes fused = in.output.pixels;
    int failures = 0;
    // Each round makes a later allocation fail. The loop ends when a run finishes without reaching
    // the failing one, so it needs no number of allocations in advance.
    for (int n = 1;; ++n) {
        const test::FailAnyAllocation fail(n);
        const int32_t status = engine.run(in.images, in.output.image);
        if (!fail.happened()) break;
        failures += status != 0;
        // Two outcomes are allowed: an error for missing memory, or success with exactly the usual
        // picture. A step that gets by without its memory must not change the result unnoticed.
        EXPECT_TRUE(status == TOV_NO_MEMORY || (status == 0 && in.output.pixels == fused))
            << "allocation " << n << " gives " << status;
    }
    // Shows that the failures really reach the engine; without this the loop could end at once and
    // prove nothing.
    EXPECT_GT(failures, 20);
    EXPECT_EQ(engine.run(in.images, in.output.image), 0);
    EXPECT_TRUE(in.output.pixels == fused);
}

TEST(Hdr, RefusesWhatItCannotFuse) {
    Frames in(160, 120);
    Engine engine;
    Image& out = in.output.image;
    EXPECT_EQ(engine.run(in.images, out, 1), TOV_INVALID);
    EXPECT_EQ(engine.run(in.images, out, 3), TOV_INVALID);
    // Each damage is undone before the next, so every refusal has a single cause. The successful
    // run at the end confirms that the frames are whole again and that the handle still works
    // after the refusals.
    const Image good = in.images[0], second = in.images[1];
    in.images[0].format = TOV_GRAY8;
    EXPECT_EQ(engine.run(in.images, out), 22);
    in.images[0] = good;
    in.images[1].format = TOV_NV12;
    EXPECT_EQ(engine.run(in.images, out), TOV_INVALID);
    in.images[1] = second;
    in.images[1].width -= 2;
    EXPECT_EQ(engine.run(in.images, out), TOV_INVALID);
    in.images[1] = second;
    in.images[0].planes[1] = nullptr;
    EXPECT_EQ(engine.run(in.images, out), TOV_INVALID);
    in.images[0] = good;
    EXPECT_EQ(engine.run(in.images, out), 0);
}

TEST(Hdr, WritesDownWhatItWasGivenAndMade) {
    Frames in(160, 120);
    Engine engine;
    const test::TempFolder folder;
    ASSERT_EQ(TOV_HDR_SetDumpInfo(engine.hdr, 77, 10), 0);
    __tag_KHDR_Param all;
    int64_t performance, ghostLevel;
    TOV_HDR_GetDefaultParam_Inter(engine.hdr, &all, &performance, &ghostLevel);
    EXPECT_EQ(TOV_HDR_Process_Inter(engine.hdr, &all, nullptr, in.images, 2, &in.output.image, performance,
                                    ghostLevel, 1, folder.path().c_str()),
              0);
    // The result's name starts its values with 20, -10, 0 and 30; the minus sign of -10 follows
    // the separating hyphen, hence the two in a row.
    EXPECT_EQ(folder.names(),
              (std::set<std::string>{"TOVZVQPI_77_10_160X120.NV21", "TOVZVQPI_77_12_160X120.NV21",
                                     "TOVZVQPI_77_10_160X120_hdr_metadata.txt",
                                     "TOVZVQPI_77_10_160X120_hdr_param.txt",
                                     "RES_HDR_77_160X120-20--10-0-30-0-0-0-2-6-CamType=0.NV21"}));
    // Without memory, files are left out.
    for (int n = 1, happened = true; happened; ++n) {
        const test::FailAnyAllocation fail(n);
        IQUtils_HDR::DumpResult(in.output.image, {all, 0, 2, 6}, nullptr, {folder.path().c_str(), 1, 1});
        happened = fail.happened();
    }
}

TEST(Hdr, WorksThroughARefocusHandle) {
    _tag_TOV_ZVKP_Handle* handle;
    ASSERT_EQ(TOV_ZVKP_Init(&handle, 2), 0);
    _tag_TOV_ZVKP_HDR_PARAM param{};
    ASSERT_EQ(TOV_ZVKP_GetDefaultParam_HDR(handle, &param), 0);
    EXPECT_EQ(param.toneLength, 20);
    Frames in(160, 120);
    const uint8_t depth[64] = {};
    _tag_TOV_ZVKP_EHINPUTINFO frames{2, {&in.images[0], &in.images[1]}};
    __tag_rect crop{};
    // The lambda refers to `frames`, so the counts changed below take effect in the next call.
    const auto process = [&] {
        return TOV_ZVKP_HDRProcess(handle, &frames, depth, sizeof depth, &param, nullptr, &in.output.image,
                                   &crop);
    };
    EXPECT_EQ(process(), 0);
    EXPECT_GT(crop.right, 100);
    frames.count = 3;
    EXPECT_EQ(process(), TOV_INVALID);
    // Only two frames are given, so a count of 1000 has to be refused before the list is followed
    // to its end.
    frames.count = 1000;
    EXPECT_EQ(process(), TOV_INVALID);
    TOV_ZVKP_Uninit(&handle);
}

TEST(Hdr, TakesTheDepthOfTheRefocusHandle) {
    const scene::Rig rig = test::rigOf(320, 240);
    const test::Session handle(rig);
    Bytes depth;
    ASSERT_EQ(handle.measure(test::photographOf(rig), depth), 0);
    Frames in(320, 240);
    _tag_TOV_ZVKP_HDR_PARAM param{};
    ASSERT_EQ(TOV_ZVKP_GetDefaultParam_HDR(handle, &param), 0);
    const _tag_TOV_ZVKP_EHINPUTINFO frames{2, {&in.images[0], &in.images[1]}};
    const __tag_rect face = {60, 30, 90, 70};
    const int32_t up = 1;
    const _tag_TOV_ZVK_FACE_PARAM faces = {&face, &up, 1};
    const auto process = [&] {
        return TOV_ZVKP_HDRProcess(handle, &frames, depth.data(), static_cast<int32_t>(depth.size()), &param,
                                   &faces, &in.output.image, nullptr);
    };
    EXPECT_EQ(process(), 0);
    // Half a block is still passed with its true, smaller size, so the depth itself must be
    // recognised as incomplete. The error shows that the block is really read.
    depth.resize(depth.size() / 2);
    EXPECT_EQ(process(), TOV_BAD_DISPARITY);
}

TEST(Hdr, AHandleThatCannotBeMadeLeavesNothing) {
    for (int n = 1;; ++n) {
        const test::FailAnyAllocation fail(n);
        TovHdr* hdr = nullptr;
        const int32_t status = TOV_HDR_Init(&hdr, 0);
        // Init has needed fewer than n allocations, so all of its failures have been tried.
        // Requiring n above 1 makes sure that there was at least one.
        if (!fail.happened()) {
            EXPECT_EQ(TOV_HDR_Uninit(&hdr), 0);
            EXPECT_GT(n, 1);
            break;
        }
        EXPECT_EQ(status, TOV_NO_MEMORY);
        // After a failure the caller has nothing to release, so the pointer must be null.
        EXPECT_EQ(hdr, nullptr);
    }
}

}  // namespace
}  // namespace tov
