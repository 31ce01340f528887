/*
 * Tests body detection from the bare networks up to the engine that follows a person through a
 * video. First the networks' raw output is compared with stored numbers, then chosen values are
 * planted in that output to see which boxes decode makes of them. The rest runs the detector on
 * drawn rooms, or passes invented records straight to report. An engine carries its history, its
 * last place and its transform from call to call, so the order of calls matters within a test and
 * each test starts with a new Detector.
 */
#include <gtest/gtest.h>
#include <malloc.h>

#include <cmath>
#include <cstring>

#include "bodies/body_detector.h"
#include "bodies/figure.h"
#include "support/captured_log.h"
#include "support/fail.h"

namespace tov::test {
namespace {

/// All planes of both heads in two cells, the middle one and the last of the first row, as an interpreter of
/// the two files computes them for personInRoom(side, side); see tools/bodies.
constexpr float kSample[2][4][18] = {
    {
        {-1.6181f, 0.2945f, -0.2344f, 0.0852f, -1.3305f, 1.9590f, -2.3302f, 0.4557f, 0.2738f, 0.2354f,
         2.6841f, 1.1629f, -0.7833f, 0.8144f, -0.0310f, 0.5519f, -10.7644f, 0.6830f},
        {-0.6475f, 0.0303f, 0.2297f, 0.1313f, -17.8172f, -0.0702f, -0.3330f, -0.5134f, -0.0753f, 0.0123f,
         -18.7475f, 1.5845f, 1.2939f, -1.7175f, -0.2062f, -0.1391f, -17.7051f, 1.8401f},
        {0.4576f, -0.3623f, 0.4807f, 0.4092f, -14.9681f, 0.1573f, 1.1298f, -1.4423f, -0.1646f, 0.3409f,
         -16.0073f, -0.2881f, 0.3242f, -0.1329f, -0.3740f, 0.3818f, -16.8306f, 0.2826f},
        {-1.3339f, -2.8496f, -0.4722f, -0.2167f, -18.9766f, -0.2660f, -0.2567f, 0.3891f, 0.2495f, -0.4031f,
         -12.8881f, -0.0024f, -0.5525f, -0.0016f, 0.4660f, -0.9382f, -13.3445f, -0.7354f},
    },
    {
        {-2.5367f, -1.0157f, -0.2223f, 0.3855f, -0.4506f, -1.4793f, -3.4022f, -0.4166f, 0.1012f, 0.6149f,
         1.9305f, -1.2733f, -1.3820f, -0.3574f, 0.3349f, 0.6414f, -8.2174f, 1.0144f},
        {-0.4835f, 0.2616f, 0.1564f, 0.4246f, -14.0965f, 0.3717f, -1.7403f, -0.3877f, -0.1214f, 0.5134f,
         -15.4371f, 0.7323f, 0.6396f, -0.6063f, 0.1297f, 0.6578f, -15.0473f, 0.2873f},
        {0.6791f, -0.0784f, -0.0434f, 0.3055f, -13.7358f, -3.4408f, 0.4197f, -0.8933f, -0.5012f, -0.1429f,
         -12.6647f, 1.3751f, -2.1156f, -0.2882f, 0.3647f, 0.4351f, -11.3377f, 0.4412f},
        {-0.2157f, -1.2880f, -0.2793f, 0.1074f, -13.0745f, -2.3325f, 0.6003f, 0.6873f, -0.8693f, -0.5058f,
         -11.8325f, 0.3250f, 0.6901f, -0.3455f, 0.5541f, -0.2946f, -15.3564f, 0.4851f},
    },
};

TEST(BodyNetworks, ComputeWhatTheInterpreterDoes) {
    using Init = int32_t (*)(PlatMemHandle, HbdNet**);
    // 0 is the network for whole frames and 1 the one for the surroundings of a followed body;
    // `which` is also the first index of kSample.
    for (const int which : {0, 1}) {
        HbdNet* net;
        ASSERT_EQ((which ? Init{Tovalin_BodyDetection_Tracking_Init}
                         : Init{Tovalin_BodyDetection_Detection_Init})(nullptr, &net),
                  TOV_OK);
        // Drawn at the network's own input size and copied straight in, so no scaling can blur the
        // comparison.
        const Picture p = personInRoom(net->input.width, net->input.height);
        std::copy_n(p.at(0, 0), net->pixels.size(), net->pixels.data());
        ASSERT_EQ(Tovalin_BodyDetection_Forward(nullptr, net), TOV_OK);
        for (int head = 0; head < 2; ++head) {
            const QCNNEXTIMG& out = net->request.astOutImg[head];
            // With a grid of 8 these are row 4, column 4 and row 0, column 7. The row pitch is
            // used because rows may be longer than the grid is wide.
            const int grid = out.iImgWth, cells[] = {grid / 2 * out.iRowPitch + grid / 2, grid - 1};
            for (int cell = 0; cell < 2; ++cell)
                for (int plane = 0; plane < 18; ++plane)
                    EXPECT_NEAR(net->heads[head][plane * out.iPlanePitch + cells[cell]],
                                kSample[which][2 * head + cell][plane], 0.002)
                        << which << ' ' << head << ' ' << cell << ' ' << plane;
        }
        Tovalin_BodyDetection_UnInit(nullptr, &net);
    }
}

TEST(BodyNetworks, KeepTheSurestOfBoxesThatCoverEachOther) {
    // The first two share a third of their area, the last one is elsewhere.
    HbdRecord records[] = {{0.5f, 0.5f, 0.2f, 0.4f, 0, 0.6f},
                           {0.6f, 0.5f, 0.2f, 0.4f, 0, 0.9f},
                           {0.1f, 0.5f, 0.1f, 0.1f, 0, 0.7f}};
    // suppressWeaker changes its array, so the second threshold needs untouched records.
    HbdRecord again[3];
    std::copy(records, records + 3, again);
    // The boxes are 0.2 wide and 0.1 apart: they share 0.1 x 0.4 = 0.04 of a union of 0.12, which
    // is above 0.3 and below 0.4. The array comes back with the surest first, and a box that was
    // dropped has confidence 0.
    suppressWeaker(records, 0.3f);
    EXPECT_EQ(records[0].confidence, 0.9f);
    EXPECT_EQ(records[1].confidence, 0.7f);
    EXPECT_EQ(records[2].confidence, 0);
    suppressWeaker(again, 0.4f);
    EXPECT_EQ(again[2].confidence, 0.6f);
}

// Owns an engine that uses the heap, and keeps one result for all its calls, so what a test wants
// to compare later it has to copy.
struct Detector {
    TovBodyDetector* engine = nullptr;
    HbdResult result{};
    Detector() { EXPECT_EQ(Tovalin_HBD_InitEngine(nullptr, &engine), TOV_OK); }
    ~Detector() { Tovalin_HBD_UinitEngine(nullptr, &engine); }
    // A copy would release the same engine twice.
    Detector(const Detector&) = delete;

    int32_t find(Picture& p, int mode = HBD_FIND) {
        const __tag_PXFR_OFFSCREEN frame = p.frame();
        return Tovalin_HBD_Detection(nullptr, engine, &frame, mode, &result);
    }
};

/// Each head's cells are empty but for one, which is as sure as it is told to be.
TEST(BodyNetworks, TakeOnlyBoxesThatAreSureEnough) {
    Detector d;
    // Each pair lies just around a limit: the network for whole frames wants about 0.5, the other
    // one about 0.4. Two records mean one from each head.
    const struct {
        HbdNet* net;
        float sure;
        int records;
    } cases[] = {{d.engine->wholeFrame, 0.48f, 0},
                 {d.engine->wholeFrame, 0.52f, 2},
                 {d.engine->surroundings, 0.38f, 0},
                 {d.engine->surroundings, 0.42f, 2}};
    for (const auto& c : cases) {
        for (int head = 0; head < HbdNet::kHeads; ++head) {
            Buf<float>& planes = c.net->heads[head];
            // The sigmoid of -20 is about 2e-9, so these cells are as good as empty.
            std::fill(planes.begin(), planes.end(), -20.0f);
            // Plane 4 holds the confidence of a cell's first body before the sigmoid. log(p / (1 -
            // p)) undoes the sigmoid: 0.52 needs about 0.08.
            planes[4 * c.net->request.astOutImg[head].iPlanePitch] = std::log(c.sure / (1 - c.sure));
        }
        decode(*c.net);
        EXPECT_EQ(c.net->recordNum, c.records) << c.sure;
        for (int i = 0; i < c.records; ++i) EXPECT_NEAR(c.net->records[i].confidence, c.sure, 1e-5);
    }
}

/// The coarse grid looks for large bodies, the fine one for small ones.
TEST(BodyNetworks, KnowTheUsualBodiesOfEachGrid) {
    Detector d;
    HbdNet& net = *d.engine->wholeFrame;
    // Width and height in pixels of the 256 x 256 input, for three bodies on the grid of 32-pixel
    // cells and then three on the grid of 16-pixel cells.
    constexpr float kBodies[2][3][2] = {{{175, 210}, {91, 189}, {91, 100}}, {{49, 146}, {21, 46}, {44, 74}}};
    for (int head = 0; head < 2; ++head)
        for (int body = 0; body < 3; ++body) {
            // Clears both heads each time, or the body planted in the round before would be found
            // as well.
            for (Buf<float>& planes : net.heads) std::fill(planes.begin(), planes.end(), -20.0f);
            const QCNNEXTIMG& out = net.request.astOutImg[head];
            // A body has six planes. Zero in the first four means the middle of the cell and
            // exactly the usual size; 3 in the fifth is a confidence of about 0.95. The cell is
            // column 1, row 2, so on the coarse grid the body sits at 1.5 x 32 = 48 and 2.5 x 32 =
            // 80.
            for (int plane = 0; plane < 5; ++plane)
                net.heads[head][(6 * body + plane) * out.iPlanePitch + 2 * out.iRowPitch + 1] =
                    plane == 4 ? 3.0f : 0.0f;
            decode(net);
            ASSERT_EQ(net.recordNum, 1) << head << body;
            const float cell = head ? 16 : 32;
            EXPECT_NEAR(256 * net.records[0].x, 1.5f * cell, 1e-3) << head << body;
            EXPECT_NEAR(256 * net.records[0].y, 2.5f * cell, 1e-3) << head << body;
            EXPECT_NEAR(256 * net.records[0].width, kBodies[head][body][0], 1e-3) << head << body;
            EXPECT_NEAR(256 * net.records[0].height, kBodies[head][body][1], 1e-3) << head << body;
        }
}

void expectNear(const __tag_rect& a, const __tag_rect& b, int pixels) {
    EXPECT_NEAR(a.left, b.left, pixels);
    EXPECT_NEAR(a.top, b.top, pixels);
    EXPECT_NEAR(a.right, b.right, pixels);
    EXPECT_NEAR(a.bottom, b.bottom, pixels);
}

/// The figure reaches from 164 to 316 and from the top 50 to the lower edge.
constexpr __tag_rect kFigure{164, 50, 316, 360};

TEST(BodyDetector, FindsAPersonHoweverTheFrameIsTurned) {
    Detector d;
    Picture empty = room(480, 360);
    ASSERT_EQ(d.find(empty), TOV_OK);
    EXPECT_EQ(d.result.count, 0);
    const Picture upright = personInRoom(480, 360);
    // Rectangles are in the coordinates of the turned frame. The figure is symmetric, 164 + 316 =
    // 480, so a half turn changes only top and bottom: 360 - 360 = 0 and 360 - 50 = 310. The
    // quarter turns swap the axes, with the head to the left for 4 and to the right for 5.
    const struct {
        uint8_t orientation;
        __tag_rect figure;
    } cases[] = {{3, kFigure},
                 {4, {50, 164, 360, 316}},
                 {5, {0, 164, 310, 316}},
                 {6, {164, 0, 316, 310}},
                 {2, kFigure}};
    for (const auto& c : cases) {
        Picture p = turned(upright, c.orientation);
        // The pixels don't tell how the frame is turned, so the engine has to hear it before it
        // looks.
        Tovalin_HBD_SetOrt(d.engine, c.orientation);
        ASSERT_EQ(d.find(p), TOV_OK);
        ASSERT_EQ(d.result.count, 1) << int{c.orientation};
        EXPECT_GT(d.result.confidences[0], 0.8f);
        expectNear(d.result.rects[0], c.figure, 60);
    }
}

TEST(BodyDetector, FollowsAndReportsNobodyBeforeItIsSure) {
    Detector d;
    Picture person = personInRoom(480, 360), empty = room(480, 360);
    for (int call = 1; call <= 8; ++call) {
        ASSERT_EQ(d.find(person, HBD_VIDEO), TOV_OK);
        // Five calls that see the person report nobody; the sixth is the first that does.
        EXPECT_EQ(d.result.count, call > 5) << call;
        // Until then following goes on after each even call and off again after each odd one; from
        // the sixth call it stays on.
        EXPECT_EQ(d.engine->following, call > 5 || call % 2 == 0) << call;
    }
    const __tag_rect last = d.result.rects[0];
    expectNear(last, kFigure, 60);
    ASSERT_EQ(d.find(person, HBD_FOLLOW), TOV_OK);
    expectNear(d.result.rects[0], last, 12);
    // Eight empty frames use up the history, so seeing the person once more isn't enough for a
    // report.
    for (int call = 1; call <= 8; ++call) ASSERT_EQ(d.find(empty, HBD_VIDEO), TOV_OK);
    EXPECT_EQ(d.result.count, 0);
    ASSERT_EQ(d.find(person, HBD_VIDEO), TOV_OK);
    EXPECT_EQ(d.result.count, 0);
}

/// A place in larger frames would lie outside of these.
TEST(BodyDetector, ForgetsTheBodyWhenFramesGetAnotherSize) {
    for (const int mode : {HBD_VIDEO, HBD_FOLLOW}) {
        Detector d;
        Picture large = personInRoom(1920, 1440), small = personInRoom(480, 360);
        ASSERT_EQ(d.find(large, mode), TOV_OK);
        // Makes the engine look as if it had followed a body for long. If it didn't start over
        // with the new size, it would search around the old place and report at once.
        d.engine->history = 0xFF;
        d.engine->following = true;
        ASSERT_EQ(d.find(small, mode), TOV_OK);
        // In video it goes back to the network for whole frames; when told to follow it keeps the
        // other network but shows it the whole frame.
        const HbdNet& asked = mode == HBD_VIDEO ? *d.engine->wholeFrame : *d.engine->surroundings;
        // transform[0] is the number of frame pixels per network pixel, so times the side it gives
        // the width looked at: all 480.
        EXPECT_NEAR(d.engine->transform[0] * static_cast<float>(asked.model->side), 480, 1e-3) << mode;
        // The history starts again, so nobody is reported yet, although `last` already holds the
        // new place.
        EXPECT_EQ(d.result.count, 0) << mode;
        expectNear(d.engine->last, kFigure, 70);
    }
}

/// Rows without gaps needn't say how long they are.
TEST(BodyDetector, TakesFramesWithoutPitches) {
    Detector d;
    Picture person = personInRoom(480, 360);
    ASSERT_EQ(d.find(person), TOV_OK);
    const HbdResult wanted = d.result;
    __tag_PXFR_OFFSCREEN frame = person.frame();
    // 0 is taken as 3 x 480 = 1440 bytes per row. One byte less than that can't hold a row and is
    // refused.
    frame.pitches[0] = 0;
    ASSERT_EQ(Tovalin_HBD_Detection(nullptr, d.engine, &frame, HBD_FIND, &d.result), TOV_OK);
    EXPECT_EQ(d.result.count, 1);
    // Compares the whole struct, entries beyond `count` included.
    EXPECT_EQ(std::memcmp(&d.result, &wanted, sizeof wanted), 0);
    frame.pitches[0] = 3 * 480 - 1;
    EXPECT_EQ(Tovalin_HBD_Detection(nullptr, d.engine, &frame, HBD_FIND, &d.result), TOV_INVALID);
}

/// What a run made of the records that a network found, in a frame of 10000 x 10000.
struct Found {
    // Must stay before `net`, which refers to a network inside this detector's engine and is
    // initialized after it.
    Detector d;
    HbdNet& net;

    explicit Found(bool following) : net(following ? *d.engine->surroundings : *d.engine->wholeFrame) {
        // Records are fractions of the network's input. Multiplied by the side and then by this
        // scale, 0.5 becomes 5000 whatever the side is.
        const float scale = 10000 / static_cast<float>(net.model->side);
        const float transform[] = {scale, 0, 0, 0, scale, 0};
        std::copy(std::begin(transform), std::end(transform), d.engine->transform);
        // Stands for sightings in earlier runs; a fresh history would hold every body back, as in
        // the first calls of a video.
        d.engine->history = 0xFE;
    }
    const HbdResult& report(std::initializer_list<HbdRecord> records, const __tag_rect& last = {}) {
        std::copy(records.begin(), records.end(), net.records);
        net.recordNum = static_cast<int32_t>(records.size());
        d.result = {};
        // The qualified name is needed because inside the class `report` means this method.
        tov::report(*d.engine, net, HBD_VIDEO, last, d.result);
        return d.result;
    }
};

TEST(BodyDetector, LeavesSmallBodiesOut) {
    // One long side is enough, and the area doesn't decide: 0.15 x 0.5 covers less than 0.3 x 0.3,
    // yet it passes while following and the square doesn't. Around a followed body the limit is
    // higher, so 0.3 x 0.3 passes only in whole frames.
    const struct {
        float width, height;
        int whole, following;
    } cases[] = {{0.15f, 0.5f, 1, 1}, {0.5f, 0.15f, 1, 1}, {0.3f, 0.3f, 1, 0}, {0.15f, 0.15f, 0, 0}};
    for (const auto& c : cases) {
        EXPECT_EQ(Found(false).report({{0.5f, 0.5f, c.width, c.height, 0, 0.9f}}).count, c.whole) << c.width;
        EXPECT_EQ(Found(true).report({{0.5f, 0.5f, c.width, c.height, 0, 0.9f}}).count, c.following)
            << c.width;
    }
}

/// The surest one is somebody else. The nearer a body is to its last place, the less it moves.
TEST(BodyDetector, KeepsTheFollowedBodyInFrontAndSteady) {
    // What remains doesn't change in one direction: 0.95 at a distance of 200, down to 0.6 at
    // 1000, then up again to 0.9 at 3800, where the two boxes, 4000 wide, barely overlap.
    const struct {
        int moved;   ///< the last place, to the right of the body at 6000 to 10000
        float keep;  ///< how much of that remains
    } cases[] = {{200, 0.95f}, {1000, 0.6f}, {2600, 0.75f}, {3800, 0.9f}};
    for (const auto& c : cases) {
        Found f(true);
        // The first record covers 0 to 4000 and is surer, but it doesn't touch the last place. The
        // second one does, so it comes first with its 0.7.
        const HbdResult& r = f.report({{0.2f, 0.5f, 0.4f, 0.8f, 0, 0.9f}, {0.8f, 0.5f, 0.4f, 0.8f, 0, 0.7f}},
                                      {6000 + c.moved, 1000, 10000 + c.moved, 9000});
        ASSERT_EQ(r.count, 2);
        EXPECT_EQ(r.confidences[0], 0.7f);
        EXPECT_EQ(r.confidences[1], 0.9f);
        // With the last place 1000 to the right, 0.6 of that remains and the left edge is 6600.
        // Only the followed body is smoothed; the other is reported where it was found.
        const int left = 6000 + static_cast<int>(static_cast<float>(c.moved) * c.keep);
        expectNear(r.rects[0], {left, 1000, left + 4000, 9000}, 1);
        expectNear(r.rects[1], {0, 1000, 4000, 9000}, 1);
        // The smoothed place is also the one remembered, so the next frame starts from it.
        EXPECT_EQ(std::memcmp(&f.d.engine->last, &r.rects[0], sizeof r.rects[0]), 0);
    }
}

/// A quarter of its size on every side, as far as the frame goes.
TEST(BodyDetector, LooksAroundTheLastPlace) {
    Detector d;
    Picture p = room(480, 360);
    // Lets the engine learn the frame's size first; otherwise the next call would see a new size
    // and forget the place set below.
    ASSERT_EQ(d.find(p), TOV_OK);
    d.engine->last = {100, 20, 180, 140};
    ASSERT_EQ(d.find(p, HBD_FOLLOW), TOV_OK);
    // The place is 80 x 120, so it grows by 20 to the sides and by 30 up and down: 100 - 20 = 80,
    // 180 + 20 = 200, 140 + 30 = 170, and 20 - 30 stops at 0. As nobody is found, the enlarged
    // place stays.
    expectNear(d.engine->last, {80, 0, 200, 170}, 0);
    const auto [a, b, c, e, f, g] = d.engine->transform;
    // The region is 120 x 170, and its longer side fills the 192 pixels of the input. Pixel 96,
    // the middle, falls on the region's middle: (80 + 200) / 2 = 140 and (0 + 170) / 2 = 85.
    EXPECT_NEAR(a, 170 / 192.0, 1e-5);
    EXPECT_NEAR(96 * a + c, 140, 1e-3);
    EXPECT_NEAR(96 * f + g, 85, 1e-3);
}

/// There is no last place yet: it looks at the whole frame.
TEST(BodyDetector, FollowingMayComeFirst) {
    Detector d;
    Picture person = personInRoom(480, 360);
    // Reporting takes six sightings here as well.
    for (int call = 1; call <= 6; ++call) ASSERT_EQ(d.find(person, HBD_FOLLOW), TOV_OK);
    ASSERT_EQ(d.result.count, 1);
    expectNear(d.result.rects[0], kFigure, 70);
}

TEST(BodyDetector, RefusesWhatItCannotUse) {
    Detector d;
    Picture p = room(40, 30);
    __tag_PXFR_OFFSCREEN frame = p.frame();
    // Only its address is used, as a memory handle that differs from the null one the engine was
    // made with.
    int other;
    EXPECT_EQ(Tovalin_HBD_Detection(nullptr, d.engine, nullptr, 0, &d.result), TOV_INVALID);
    EXPECT_EQ(Tovalin_HBD_Detection(nullptr, d.engine, &frame, 0, nullptr), TOV_INVALID);
    EXPECT_EQ(Tovalin_HBD_Detection(nullptr, nullptr, &frame, 0, &d.result), TOV_INVALID);
    EXPECT_EQ(Tovalin_HBD_Detection(&other, d.engine, &frame, 0, &d.result), TOV_INVALID);
    CapturedLog log;
    // Refused before anything is released, so the Detector can still free the engine at the end.
    EXPECT_EQ(Tovalin_HBD_UinitEngine(&other, &d.engine), TOV_INVALID);
    EXPECT_EQ(log.take(), "Tovalin_HBD_UinitEngine: status 2, the detector was made with other memory");
    frame.format = TOV_GRAY8;
    EXPECT_EQ(Tovalin_HBD_Detection(nullptr, d.engine, &frame, 0, &d.result), TOV_UNSUPPORTED);
    EXPECT_NE(log.take().find("status 3, bodies aren't looked for in frames of this format"),
              std::string::npos);
}

/// Frames of other sizes in between change nothing, and nothing stays behind.
TEST(BodyDetector, CanBeUsedAgainAndLeavesNoMemory) {
    Picture person = personInRoom(480, 360), small = personInRoom(90, 200);
    HbdResult fresh;
    {
        Detector d;
        ASSERT_EQ(d.find(person), TOV_OK);
        fresh = d.result;
        ASSERT_EQ(d.find(small), TOV_OK);
        ASSERT_EQ(d.find(person), TOV_OK);
        EXPECT_EQ(std::memcmp(&d.result, &fresh, sizeof fresh), 0);
    }
    size_t before = 0;
    // The first 60 rounds let the heap settle and the next 100 are measured. Every tenth round
    // also runs a detection, with the mode going through 0, 1 and 2.
    for (int i = 0; i < 160; ++i) {
        if (i == 60) before = mallinfo2().uordblks;  // the heap's own caches are full
        Detector d;
        ASSERT_EQ(i % 10 ? TOV_OK : d.find(person, i % 3), TOV_OK);
    }
    // The heap's own caches count too, but one block left in each round would be more.
    EXPECT_LT(mallinfo2().uordblks, before + 100 * 16);

    // Lets the n-th allocation fail, for n from 1 until one round gets by without reaching it.
    // That round has a working engine, which has to be released before the loop ends.
    for (int n = 1;; ++n) {
        const FailAllocation fail(n);
        TovBodyDetector* engine;
        const int32_t status = Tovalin_HBD_InitEngine(nullptr, &engine);
        if (!fail.happened()) {
            EXPECT_EQ(Tovalin_HBD_UinitEngine(nullptr, &engine), TOV_OK);
            // Shows that the failures really hit: making an engine takes at least 20 allocations.
            EXPECT_GT(n, 20);
            break;
        }
        EXPECT_TRUE(status == TOV_NO_MEMORY || status == TOV_FAILED) << n;
        // `engine` started without a value, so the null must have been written by the failed call.
        EXPECT_EQ(engine, nullptr) << n;
    }
}

}  // namespace
}  // namespace tov::test
