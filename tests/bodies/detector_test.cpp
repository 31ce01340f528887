#include <gtest/gtest.h>
#include <malloc.h>

#include <cstring>

#include "bodies/body_net.h"
#include "bodies/figure.h"
#include "support/fail.h"
#include "tovalin/bodies.h"

namespace tov::test {
namespace {

/// All planes of both heads in two cells, the middle one and the last of the first row, as an interpreter of
/// the two files computes them for personInRoom(side, side); see tools/bodies.
constexpr float kSample[2][4][18] = {
    {
        {-1.7263f, 0.0451f, -0.1970f, 0.1581f, -2.0431f, -0.5244f, -3.3684f, 0.2327f, 0.3519f, 0.3370f,
         1.5617f, -0.0639f, -3.8142f, 1.4761f, 0.3260f, 0.3353f, -10.5905f, 1.2696f},
        {-2.1534f, -0.2842f, 0.1894f, 0.0266f, -17.0968f, -1.2712f, 0.1505f, -0.1065f, 0.4187f, -0.3190f,
         -18.3283f, 0.2437f, 0.0661f, -1.3007f, -0.1611f, -0.2734f, -17.3234f, -2.3268f},
        {0.1758f, 0.7382f, 0.5158f, 0.4446f, -13.5627f, -0.4654f, -1.2385f, -1.2787f, 0.2307f, 0.1647f,
         -12.4746f, -0.1240f, -0.8214f, -2.8132f, 0.0682f, 0.0666f, -12.4155f, 2.0747f},
        {0.0292f, -0.7846f, -0.6321f, 0.3680f, -15.7443f, -0.4261f, 1.3469f, -0.4230f, 0.0782f, 0.1129f,
         -13.4564f, 0.3006f, 1.5283f, -1.3998f, 0.5243f, 0.4198f, -13.0998f, -0.2534f},
    },
    {
        {-1.8755f, -1.5048f, -0.1503f, 0.3663f, -0.2234f, -1.0959f, -3.1336f, -0.8950f, 0.0914f, 0.5476f,
         1.4852f, -0.8740f, -1.1298f, -0.4181f, 0.3053f, 0.5164f, -5.7699f, 0.8416f},
        {-0.3781f, -0.3239f, 0.1388f, 0.3784f, -13.3979f, 0.0120f, -1.6811f, -0.8471f, -0.0132f, 0.5051f,
         -14.1019f, 0.6451f, 0.1320f, -0.4851f, 0.0421f, 0.5233f, -13.6089f, 0.4230f},
        {0.2155f, -0.9091f, 0.1239f, 0.0732f, -8.8795f, -1.6405f, 0.2245f, -1.0391f, -0.6624f, -0.0502f,
         -8.0755f, 1.2772f, -1.1313f, -0.2860f, 0.1152f, 0.5934f, -11.8888f, 0.0877f},
        {-0.4762f, -1.5723f, -0.3185f, 0.1510f, -11.8717f, -1.6457f, 0.4979f, 0.0067f, -0.8100f, 0.0731f,
         -12.6167f, -0.0214f, 1.3780f, -0.1511f, 0.6690f, 0.4788f, -16.2286f, 0.2065f},
    },
};

TEST(BodyNetworks, ComputeWhatTheInterpreterDoes) {
    using Init = int32_t (*)(PlatMemHandle, HbdNet**);
    for (const int which : {0, 1}) {
        HbdNet* net;
        ASSERT_EQ((which ? Init{Tovalin_BodyDetection_Tracking_Init}
                         : Init{Tovalin_BodyDetection_Detection_Init})(nullptr, &net),
                  TOV_OK);
        const Picture p = personInRoom(net->input.width, net->input.height);
        std::copy_n(p.at(0, 0), net->pixels.size(), net->pixels.data());
        ASSERT_EQ(Tovalin_BodyDetection_Forward(nullptr, net), TOV_OK);
        for (int head = 0; head < 2; ++head) {
            const QCNNEXTIMG& out = net->request.astOutImg[head];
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
    HbdRecord again[3];
    std::copy(records, records + 3, again);
    suppressWeaker(records, 0.3f);
    EXPECT_EQ(records[0].confidence, 0.9f);
    EXPECT_EQ(records[1].confidence, 0.7f);
    EXPECT_EQ(records[2].confidence, 0);
    suppressWeaker(again, 0.4f);
    EXPECT_EQ(again[2].confidence, 0.6f);
}

struct Detector {
    TovBodyDetector* engine = nullptr;
    HbdResult result{};
    Detector() { EXPECT_EQ(Tovalin_HBD_InitEngine(nullptr, &engine), TOV_OK); }
    ~Detector() { Tovalin_HBD_UinitEngine(nullptr, &engine); }
    Detector(const Detector&) = delete;

    int32_t find(Picture& p, int mode = HBD_FIND) {
        const __tag_PXFR_OFFSCREEN frame = p.frame();
        return Tovalin_HBD_Detection(nullptr, engine, &frame, mode, &result);
    }
};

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
        EXPECT_EQ(d.result.count, call > 5) << call;
    }
    const __tag_rect last = d.result.rects[0];
    expectNear(last, kFigure, 60);
    ASSERT_EQ(d.find(person, HBD_FOLLOW), TOV_OK);
    expectNear(d.result.rects[0], last, 12);
    for (int call = 1; call <= 8; ++call) ASSERT_EQ(d.find(empty, HBD_VIDEO), TOV_OK);
    EXPECT_EQ(d.result.count, 0);
    ASSERT_EQ(d.find(person, HBD_VIDEO), TOV_OK);
    EXPECT_EQ(d.result.count, 0);
}

/// There is no last place yet: it looks at the whole frame.
TEST(BodyDetector, FollowingMayComeFirst) {
    Detector d;
    Picture person = personInRoom(480, 360);
    for (int call = 1; call <= 6; ++call) ASSERT_EQ(d.find(person, HBD_FOLLOW), TOV_OK);
    ASSERT_EQ(d.result.count, 1);
    expectNear(d.result.rects[0], kFigure, 70);
}

TEST(BodyDetector, RefusesWhatItCannotUse) {
    Detector d;
    Picture p = room(40, 30);
    __tag_PXFR_OFFSCREEN frame = p.frame();
    int other;
    EXPECT_EQ(Tovalin_HBD_Detection(nullptr, d.engine, nullptr, 0, &d.result), TOV_INVALID);
    EXPECT_EQ(Tovalin_HBD_Detection(nullptr, d.engine, &frame, 0, nullptr), TOV_INVALID);
    EXPECT_EQ(Tovalin_HBD_Detection(nullptr, nullptr, &frame, 0, &d.result), TOV_INVALID);
    EXPECT_EQ(Tovalin_HBD_Detection(&other, d.engine, &frame, 0, &d.result), TOV_INVALID);
    EXPECT_EQ(Tovalin_HBD_UinitEngine(&other, &d.engine), TOV_INVALID);
    frame.format = TOV_GRAY8;
    EXPECT_EQ(Tovalin_HBD_Detection(nullptr, d.engine, &frame, 0, &d.result), TOV_UNSUPPORTED);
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
    for (int i = 0; i < 110; ++i) {
        if (i == 10) before = mallinfo2().uordblks;  // the heap's own caches are full
        Detector d;
        ASSERT_EQ(i % 10 ? TOV_OK : d.find(person, i % 3), TOV_OK);
    }
    // The heap's own caches count too, but one block left in each round would be more.
    EXPECT_LT(mallinfo2().uordblks, before + 100 * 16);

    for (int n = 1;; ++n) {
        const FailAllocation fail(n);
        TovBodyDetector* engine;
        const int32_t status = Tovalin_HBD_InitEngine(nullptr, &engine);
        if (!fail.happened()) {
            EXPECT_EQ(Tovalin_HBD_UinitEngine(nullptr, &engine), TOV_OK);
            EXPECT_GT(n, 20);
            break;
        }
        EXPECT_TRUE(status == TOV_NO_MEMORY || status == TOV_FAILED) << n;
        EXPECT_EQ(engine, nullptr) << n;
    }
}

}  // namespace
}  // namespace tov::test
