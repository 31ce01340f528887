/*
 * Runs the still-picture functions on heads of known shape, on a portrait and on random input, and
 * compares the masks with what is known to be skin. Most cases go through skinOf, which wraps a
 * single face and a mask of the picture's size around one call on a new engine. Others keep an
 * engine over several calls, because they check masks that it owns or how it recovers from a
 * failed allocation. The remaining ones check the helpers that cut out, zoom and paste back the
 * region of a face.
 */
#include <gtest/gtest.h>

#include "face/portrait.h"
#include "skin/face_region.h"
#include "skin/people.h"
#include "support/fail.h"
#include "tovalin/skin.h"
#include "tovalin/toolkit/skin_images.h"

namespace tov::test {
namespace {

struct Engine {
    KseEngine* engine = nullptr;
    Engine() { EXPECT_EQ(KSE_Create(nullptr, &engine), 0); }
    ~Engine() { EXPECT_EQ(KSE_Release(engine), 0); }
    Engine(const Engine&) = delete;
    Engine& operator=(const Engine&) = delete;
    // Lets the wrapper stand wherever a handle is expected. A temporary Engine() lives until the
    // end of the full expression, so it is released only after the call that uses it.
    operator KseEngine*() const { return engine; }
};

/// The skin of one face, in a mask as large as the picture.
std::vector<uint8_t> skinOf(const MskdImg& image, __tag_rect face, int64_t angle, int32_t& status,
                            MskdPoints* points = nullptr) {
    // The 9 is neither background nor full skin, so a pixel that the call failed to write would
    // show up in the exact comparisons with 0 and 255.
    std::vector<uint8_t> pixels(static_cast<size_t>(image.width * image.height), 9);
    MskdMsk mask{pixels.data(), image.width, image.width, image.height};
    const MskdFaceInfo faces{&face, &angle, points, 1};
    status = static_cast<int32_t>(KSE_Image_SkinExtract(Engine(), &image, &faces, &mask));
    return pixels;
}

TEST(StillSkin, IsFoundInEveryFormatAndDirection) {
    for (const int64_t format : {MSKD_NV21, MSKD_YUYV, MSKD_NV12, MSKD_I420, MSKD_NV16, MSKD_I422}) {
        for (int quarter = 0; quarter < 4; ++quarter) {
            const Head head{quarter};
            OwnPicture image(nullptr);
            fillPicture(image, format, Head::kSide, Head::kSide, head);
            int32_t status;
            const auto skin = skinOf(image, head.face(), head.angle(), status);
            ASSERT_EQ(status, 0);
            const auto found = [&](int x, int y) {
                return skin[static_cast<size_t>(y * Head::kSide + x)] > 128;
            };
            // The measure is the common pixels divided by those in either mask, so skin that is
            // missed and skin that is invented both lower it.
            EXPECT_GT(
                overlap(Head::kSide, Head::kSide, found, [&](int x, int y) { return head.isSkin(x, y); }),
                0.8)
                << format << ", " << quarter;
            // Pitches of 0 have to be read as rows that follow each other directly, and the mask
            // must then be the same to the byte.
            std::fill(std::begin(image.pitch), std::end(image.pitch), 0);  // rows without gaps
            EXPECT_EQ(skinOf(image, head.face(), head.angle(), status), skin);
        }
    }
}

TEST(StillSkin, IsFoundByColourInEveryFormat) {
    constexpr int kSmall = Head::kSide / 2;
    for (const int64_t format : {MSKD_NV21, MSKD_YUYV, MSKD_NV12, MSKD_I420, MSKD_NV16, MSKD_I422}) {
        OwnPicture image(nullptr);
        fillPicture(image, format, Head::kSide, Head::kSide, Head());
        std::vector<uint8_t> pixels(kSmall * kSmall, 9);
        MskdMsk mask{pixels.data(), kSmall, kSmall, kSmall};
        ASSERT_EQ(KSE_Image_AllSkinExtract(Engine(), &image, &mask), 0);
        // The mask has half the picture's side, so its pixel 50, 60 is compared with the head at
        // 100, 120.
        const auto found = [&](int x, int y) { return pixels[static_cast<size_t>(y * kSmall + x)] > 128; };
        EXPECT_GT(overlap(kSmall, kSmall, found, [](int x, int y) { return Head().isSkin(2 * x, 2 * y); }),
                  0.9)
            << format;
    }
}

/// The eyes tell how a head is held, better than what the host says.
TEST(StillSkin, HeadsAreHeldAsTheirPointsSay) {
    const Head head{1};
    OwnPicture image(nullptr);
    fillPicture(image, MSKD_NV21, Head::kSide, Head::kSide, head);
    auto landmarks = pointsOf(head);
    MskdPoints points{landmarks.data(), 95};
    int32_t right, wrong;
    // The head is turned by 90, so 270 is wrong by half a turn. With the eyes among the points,
    // both calls must give identical masks. Each has its own status, as the order in which they
    // run is not fixed.
    EXPECT_EQ(skinOf(image, head.face(), 270, wrong, &points),
              skinOf(image, head.face(), head.angle(), right, &points));
    EXPECT_TRUE(right == 0 && wrong == 0);
}

TEST(StillSkin, OfAPortraitIsTheFaceWithoutHairAndCollar) {
    ColorPicture large = ColorPicture(portrait()).enlarged(4);
    // A row of 400 pixels with three bytes each gives the pitch of 1200.
    const MskdImg bgr{MSKD_BGR, 400, 400, {reinterpret_cast<uint8_t*>(large.pixels.data())}, {1200}};
    OwnPicture image(nullptr);
    ASSERT_EQ(kfvideomskd_ImgCreate(nullptr, &image, MSKD_NV21, 400, 400), 0);
    ASSERT_EQ(kfvideomskd_ImgTrans(&bgr, &image), 0);
    int32_t status;
    const auto skin = skinOf(image, {116, 116, 292, 292}, 0, status);
    ASSERT_EQ(status, 0);
    // Takes positions in the portrait before its enlargement by 4: 40, 55 is read at 160, 220 of
    // the mask.
    const auto at = [&](int x, int y) { return skin[static_cast<size_t>(4 * y * 400 + 4 * x)]; };
    for (const auto& [x, y] : {std::pair{40, 55}, {58, 55}, {50, 42}, {50, 58}, {45, 72}})
        EXPECT_EQ(at(x, y), 255) << x << ", " << y;  // cheeks, forehead, nose, chin
    for (const auto& [x, y] : {std::pair{5, 5}, {25, 40}, {80, 40}, {10, 80}, {50, 95}, {90, 70}})
        EXPECT_EQ(at(x, y), 0) << x << ", " << y;  // wall, hair, collar
}

// Upright, the 100 by 120 face gains a quarter of its width at each side, 0.6 of its height above
// and one height below: 100 - 25 = 75, 100 - 72 = 28 and 220 + 120 = 340. Turned by 90, the hair
// lies to the left and the margins turn along, so left is 100 - 60 = 40. At 180 the neck would
// reach 100 - 120 = -20 and is cut to 0.
TEST(StillSkin, FacesAreCutOutWithHairAndNeck) {
    const __tag_rect face{100, 100, 200, 220};
    const struct {
        int64_t angle;
        __tag_rect region;
    } cases[] = {{0, {75, 28, 225, 340}},
                 {90, {40, 70, 300, 250}},
                 {180, {75, 0, 225, 292}},
                 {270, {0, 70, 260, 250}}};
    for (const auto& c : cases) {
        const __tag_rect r = skin::KSE_GetFaceRegionRect(face, c.angle, 640, 480, 15);
        EXPECT_EQ(std::tie(r.left, r.top, r.right, r.bottom),
                  std::tie(c.region.left, c.region.top, c.region.right, c.region.bottom))
            << c.angle;
    }
    EXPECT_NEAR(skin::KSE_GetFaceZoomFactor({0, 0, 300, 400}, 130, 0, 0, 1), 2.449, 0.001);
    EXPECT_EQ(skin::KSE_GetFaceZoomFactor({0, 0, 900, 900}, 40, 0, 0, 1), 1);
}

TEST(StillSkin, MasksThatTheEngineMakesLastAsLongAsIt) {
    const Head head;
    OwnPicture image(nullptr);
    fillPicture(image, MSKD_NV21, Head::kSide, Head::kSide, head);
    __tag_rect rects[] = {head.face(), {10, 10, 150, 160}};
    const MskdFaceInfo faces{rects, nullptr, nullptr, 2};
    const Engine engine;
    // An empty mask asks the engine to provide the pixels. They remain the engine's, so nothing
    // here releases them.
    MskdMsk first{}, second{}, all{};
    ASSERT_EQ(KSE_Image_SkinExtract(engine, &image, &faces, &first), 0);
    ASSERT_EQ(KSE_Image_SkinExtract(engine, &image, &faces, &second), 0);
    EXPECT_EQ(first.width, 120);  // 140 pixels of face become 70
    // The first mask is read after the second call has returned, which is only allowed if that
    // call neither freed nor reused its pixels.
    EXPECT_TRUE(std::equal(first.data, first.data + first.pitch * first.height, second.data));
    ASSERT_EQ(KSE_Image_AllSkinExtract(engine, &image, &all), 0);
    EXPECT_EQ(all.width, Head::kSide);
    EXPECT_EQ(all.data[125 * all.pitch + 120], 255);
    EXPECT_EQ(all.data[20 * all.pitch + 20], 0);
}

TEST(StillSkin, AnyMissingMemoryIsSaid) {
    const Head head;
    OwnPicture image(nullptr);
    fillPicture(image, MSKD_NV21, Head::kSide, Head::kSide, head);
    __tag_rect rect = head.face();
    const MskdFaceInfo faces{&rect, nullptr, nullptr, 1};
    const Engine engine;
    // Lets the first allocation fail, then the second and so on, until a call needs fewer than n.
    // The engine stays the same throughout, so each failure must leave it fit for the next call.
    // Ending above 20 proves that at least 20 different allocations were tried.
    for (int n = 1;; ++n) {
        MskdMsk mask{};
        FailAllocation fail(n);
        const int64_t status = KSE_Image_SkinExtract(engine, &image, &faces, &mask);
        if (!fail.happened()) {
            EXPECT_EQ(status, 0);
            EXPECT_GT(n, 20);
            break;
        }
        EXPECT_EQ(status, MSKD_NO_MEMORY) << n;
    }
}

// Statuses are ignored because many of these inputs may rightly be refused. What counts is that no
// call crashes or touches memory outside its buffers, even with rectangles and points beyond the
// picture.
TEST(StillSkin, AnyFaceStaysInside) {
    Random random(43);
    const int64_t formats[] = {MSKD_YUYV, MSKD_NV21, MSKD_NV12, MSKD_I420, MSKD_NV16, MSKD_I422};
    for (int i = 0; i < 300; ++i) {
        const Head head;
        OwnPicture image(nullptr);
        fillPicture(image, formats[random(0, 5)], random(1, 240), random(1, 240), head);
        __tag_rect rect = random.rect(200);
        int64_t angle = random(0, 359);
        __tag_point points[95];
        for (__tag_point& p : points) p = random.point(300);
        constexpr int kCounts[] = {0, 4, 5, 16, 95};
        MskdPoints set{points, kCounts[random(0, 4)]};
        const MskdFaceInfo faces{&rect, &angle, set.count ? &set : nullptr, 1};
        MskdMsk mask{}, all{};
        const Engine engine;
        KSE_Image_SkinExtract(engine, &image, &faces, &mask);
        KSE_Image_AllSkinExtract(engine, &image, &all);
    }
}

TEST(StillSkin, FacesAreZoomedAndTheirMasksPastedBack) {
    OwnPicture image(nullptr), part(nullptr);
    fillPicture(image, MSKD_NV21, 80, 60, [](int x, int) {
        return Yuv{static_cast<uint8_t>(x < 40 ? 50 : 200), 100, 150};
    });
    ASSERT_EQ(skin::KSE_ZoomFaceRegion(nullptr, image, {20, 10, 60, 50}, &part, 2), 0);
    EXPECT_EQ(part.format, MSKD_YUYV);
    EXPECT_EQ(part.width, 20);
    // Packed pixels have their luma in every second byte. Column 4 comes from 20 + 2 * 4 = 28,
    // left of the step at 40, and column 15 from 20 + 2 * 15 = 50, right of it.
    EXPECT_EQ(part.plane[0][5 * part.pitch[0] + 2 * 4], 50);
    EXPECT_EQ(part.plane[0][5 * part.pitch[0] + 2 * 15], 200);

    const OwnImage face(nullptr, 4, 4), frame(nullptr, 20, 20);
    fill(face, [](int x, int) { return 50 * x; });
    fill(frame, [](int, int) { return 60; });
    // Four columns of 0, 50, 100 and 150 are spread over eight, so x = 8 reads column (8 - 4) / 2
    // = 2, which is 100. At x = 5 the face has at most 50 and the 60 of the frame stays. At x = 11
    // the source would be 3.5, past the last column, and the frame stays too.
    skin::KSE_PasteFaceMask(*face, {4, 4, 12, 12}, bytesOf(*frame));
    for (const auto& [x, value] : {std::array{3, 60}, {5, 60}, {8, 100}, {10, 150}, {11, 60}})
        EXPECT_EQ(frame->rows[6][x], value) << x;
}

}  // namespace
}  // namespace tov::test
