/*
 * Checks the steps that turn a picture and a face into a skin mask, from first shapes and priors
 * through growing by colour to the final cut. Most tests draw a head or flat colours, run one
 * function or a short chain of them, and compare the mask with the drawn truth, with single pixels
 * or with exact counts. In the chains, masks and histograms made by one call are the input of the
 * next, so their order matters. Other tests pass random shapes and points that may lie outside the
 * picture, or let allocations fail. Histograms and images that a function allocates are given back
 * by the test.
 */
#include "tovalin/toolkit/skin_matting.h"

#include <gtest/gtest.h>

#include <array>
#include <numeric>

#include "skin/people.h"
#include "support/fail.h"
#include "tovalin/toolkit/skin_priors.h"

namespace tov::test {
namespace {

// The mask must be as large as the head's picture, since coordinates are compared without scaling.
// Only values above 128 count as found, so an undecided 128 doesn't.
double foundShare(const Head& head, const OwnImage& mask) {
    return overlap(
        Head::kSide, Head::kSide, [&](int x, int y) { return mask->rows[y][x] > 128; },
        [&](int x, int y) { return head.isSkin(x, y); });
}

TEST(Matting, FollowsPointsOfEveryLayout) {
    for (int quarter = 0; quarter < 4; ++quarter) {
        const Head head{quarter};
        OwnPicture image(nullptr);
        fillPicture(image, MSKD_YUYV, Head::kSide, Head::kSide, head);
        const auto all = pointsOf(head);
        std::array<__tag_point, 16> some;
        ASSERT_EQ(kfvideomskd_Trans95ptsTo16pts(all.data(), some.data(), Head::kSide, Head::kSide), 0);
        std::array<__tag_point, 4> few{all[39], all[57], all[75], all[78]};
        // One head is described by 95, 16 and 4 points in turn. Each layout gets a new mask, so a
        // good result from one can't cover up for the next.
        for (MskdFaceFeat face :
             {MskdFaceFeat{head.face(), head.angle(), 95, const_cast<__tag_point*>(all.data())},
              MskdFaceFeat{head.face(), head.angle(), 16, some.data()},
              MskdFaceFeat{head.face(), head.angle(), 4, few.data()}}) {
            const OwnImage mask(nullptr, Head::kSide, Head::kSide);
            ASSERT_EQ(kfvideomskd_Facematting_Img(nullptr, &image, &face, mask.get(), 0), 0);
            EXPECT_GT(foundShare(head, mask), 0.8) << face.count << " points, " << quarter;
        }
    }
}

TEST(Matting, AFilmGoesOnFromTheMaskBefore) {
    const Head head;
    OwnPicture image(nullptr);
    fillPicture(image, MSKD_YUYV, Head::kSide, Head::kSide, head);
    const MskdFaceFeat face{head.face(), 0, 0, nullptr};
    const OwnImage first(nullptr, Head::kSide, Head::kSide), next(nullptr, Head::kSide, Head::kSide);
    // The first image has neither a mask before it nor colours, so both are null. The later call
    // gets both; the last one in this test gets the mask without the colours and must refuse.
    ASSERT_EQ(kfvideomskd_FaceMatting_video(nullptr, &image, &face, nullptr, nullptr, first.get()), 0);
    ASSERT_EQ(kfvideomskd_Facematting_Img(nullptr, &image, &face, first.get(), 1), 0);
    MskdHistPair colours{32, 0, 0, nullptr, nullptr};
    // Takes the colours under the mask values 255 and 0 and allocates an array for each. They
    // belong to the test afterwards and are freed with the same null handle they were made with.
    ASSERT_EQ(kfvideomskd_GetHistgram(nullptr, &image, first.get(), 255, 0, &colours), 0);
    ASSERT_EQ(kfvideomskd_FaceMatting_video(nullptr, &image, &face, first.get(), &colours, next.get()), 0);
    EXPECT_GT(foundShare(head, next), 0.85);
    PlatMemFree(nullptr, colours.fg);
    PlatMemFree(nullptr, colours.bg);
    EXPECT_EQ(kfvideomskd_FaceMatting_video(nullptr, &image, &face, first.get(), nullptr, next.get()),
              MSKD_NULL);
}

TEST(Matting, AnOutlineIsFilledWithSkin) {
    const Head head;
    OwnPicture image(nullptr);
    fillPicture(image, MSKD_YUV444, Head::kSide, Head::kSide, head);
    const auto all = pointsOf(head);
    __tag_point points[] = {all[0],  all[3],  all[6],  all[9],  all[12], all[15],
                            all[18], all[34], all[29], all[24], all[19]};
    // The second face has left and right both at 90. With a width of 0 it must be refused as too
    // small, although its points are good.
    const MskdFaceFeat face{head.face(), 0, 11, points}, flat{{90, 90, 90, 160}, 0, 11, points};
    const OwnImage pixels(nullptr, Head::kSide, Head::kSide);
    const MskdMask mask = kfvideomskd_MyImgToMask(pixels.get());
    ASSERT_EQ(FaceMaskFromFaceRect(nullptr, &image, &face, &mask), 0);
    EXPECT_GT(foundShare(head, pixels), 0.7);
    EXPECT_EQ(pixels->rows[60][120], 0);
    EXPECT_EQ(FaceMaskFromFaceRect(nullptr, &image, &flat, &mask), MSKD_TOO_SMALL);
    // The whole picture now has one colour that isn't skin, so the same outline finds nothing to
    // start from.
    fillPicture(image, MSKD_YUV444, Head::kSide, Head::kSide, [](int, int) { return Yuv{120, 170, 100}; });
    EXPECT_EQ(FaceMaskFromFaceRect(nullptr, &image, &face, &mask), MSKD_NO_SKIN);
}

/// Masks are sums of many small decisions; these come from a plain version that was written for the purpose.
TEST(Matting, AnOutlineMayTouchTheEdges) {
    const struct {
        // The window of the head's picture that is drawn. The first one is 120 by 130 pixels, and
        // its sum of 811810 equals about 3183 pixels of 255. As sums are compared exactly, a
        // change of a single mask value in a single pixel shows.
        __tag_rect part;
        int64_t sum;
    } cases[] = {{{60, 40, 180, 170}, 811810}, {{85, 100, 150, 166}, 829492}, {{90, 60, 200, 160}, 720518}};
    const Head head;
    const auto all = pointsOf(head);
    for (const auto& c : cases) {
        const __tag_rect& part = c.part;
        // Picture, points and rectangle must all move by the same amount to stay aligned. Points
        // outside the window become negative or exceed its size, which is the case under test.
        const auto moved = [&](__tag_point p) { return __tag_point{p.x - part.left, p.y - part.top}; };
        const int width = part.right - part.left, height = part.bottom - part.top;
        OwnPicture image(nullptr);
        fillPicture(image, MSKD_YUV444, width, height,
                    [&](int x, int y) { return head(x + part.left, y + part.top); });
        std::vector<__tag_point> points;
        for (const size_t i : {0, 3, 6, 9, 12, 15, 18, 34, 29, 24, 19}) points.push_back(moved(all[i]));
        const __tag_point a = moved({Head::kFace.left, Head::kFace.top}),
                          b = moved({Head::kFace.right, Head::kFace.bottom});
        const MskdFaceFeat face{{a.x, a.y, b.x, b.y}, 0, 11, points.data()};
        const OwnImage pixels(nullptr, width, height);
        const MskdMask mask = kfvideomskd_MyImgToMask(pixels.get());
        ASSERT_EQ(FaceMaskFromFaceRect(nullptr, &image, &face, &mask), 0);
        int64_t found = 0;
        for (int y = 0; y < height; ++y)
            found = std::accumulate(pixels->rows[y], pixels->rows[y] + width, found);
        EXPECT_EQ(found, c.sum) << part.left;
    }
}

TEST(Matting, MasksOpenAlongTheirEdge) {
    const OwnImage mask(nullptr, 20, 20);
    const auto draw = [&] {
        fill(mask, [](int x, int y) { return x >= 3 && x < 17 && y >= 3 && y < 17 ? 255 : 0; });
    };
    for (const auto open : {kfvideomskd__BandWidth, kfvideomskd__BandWidth2}) {
        // Drawn again for each function, because they work in place and the second would otherwise
        // start from the bands of the first.
        draw();
        ASSERT_EQ(open(nullptr, mask.get(), 2), 0);
        // The square covers columns 3 to 16. With a width of 2, the band of 128 reaches from 3 - 2
        // = 1 to 3 + 1 = 4 on the left and out to 16 + 2 = 18 on the right; column 19 stays 0 and
        // the middle stays 255.
        for (const auto& [x, value] :
             {std::pair{0, 0}, {1, 128}, {4, 128}, {6, 255}, {10, 255}, {18, 128}, {19, 0}})
            EXPECT_EQ(mask->rows[10][x], value) << x;
    }
    EXPECT_EQ(kfvideomskd__BandWidth2(nullptr, mask.get(), 20), MSKD_INVALID);
    const OwnImage narrow(nullptr, 4, 20);
    EXPECT_EQ(kfvideomskd__BandWidth3(nullptr, narrow.get()), MSKD_INVALID);
}

TEST(Priors, AHeadGivesAFaceShape) {
    const OwnImage head(nullptr, 80, 100), prior(nullptr, 80, 100);
    fill(head, [](int, int) { return 255; });
    const __tag_point origin{0, 0};
    __tag_rect used;
    ASSERT_EQ(kfvideomskd_Generate_Prior_Map4(&origin, head.get(), prior.get(), &used), 0);
    // The shape lies in rows 30 to 89 of the 100; row 90 is already 0, so the bottom is exclusive.
    // Its left edge is set in row 32 but no longer in row 80, where the middle still is: it
    // narrows downwards.
    EXPECT_EQ(used.top, 30);
    EXPECT_EQ(used.bottom, 90);
    EXPECT_EQ(prior->rows[32][used.left], 255);
    EXPECT_EQ(prior->rows[80][used.left], 0);
    EXPECT_EQ(prior->rows[80][40], 255);
    EXPECT_EQ(prior->rows[90][40], 0);
}

TEST(Priors, RegionsGrowFromPointsAndFromTheImageBefore) {
    const Head head;
    const OwnImage image(nullptr, Head::kSide, Head::kSide, 8, 3), region(nullptr, Head::kSide, Head::kSide),
        before(nullptr, Head::kSide, Head::kSide);
    // Green is the luma on both sides and can't tell skin from the rest; blue and red have to.
    fillColour(image, [&](int x, int y) {
        const Yuv p = head(x, y);
        return head.isSkin(x, y) ? Bgr{static_cast<uint8_t>(p.y - 40), p.y, 210} : Bgr{200, p.y, 30};
    });
    auto all = pointsOf(head);
    std::array<__tag_point, 16> some;
    kfvideomskd_Trans95ptsTo16pts(all.data(), some.data(), Head::kSide, Head::kSide);
    const __tag_rect face = head.face();
    __tag_rect used;
    // Asks for a least number of skin pixels, and for fewer strays than a twentieth of what was
    // found: with 1000 skin pixels, at most 49 others.
    const auto expectSkin = [&](int least) {
        int skin = 0, other = 0;
        for (int y = 0; y < Head::kSide; ++y)
            for (int x = 0; x < Head::kSide; ++x) {
                const bool set = region->rows[y][x] == 255;
                skin += set && head.isSkin(x, y);
                other += set && !head.isSkin(x, y);
            }
        EXPECT_GT(skin, least);
        EXPECT_LT(other, skin / 20);
    };
    ASSERT_EQ(kfvideomskd_InitRegion_By16pts(image.get(), region.get(), &face, some.data(), &used), 0);
    expectSkin(800);
    // Empties the region, so that the 95 points can't profit from what the 16 points found. The
    // two calls after that do build on the region they are given, hence the rising counts.
    fill(region, [](int, int) { return 0; });
    ASSERT_EQ(kfvideomskd_InitRegion_By95pts(nullptr, image.get(), region.get(), &face, all.data(), &used),
              0);
    expectSkin(1500);
    ASSERT_EQ(kfvideomskd_Extend_InitRegion(image.get(), region.get(), &face, &used, 0, nullptr), 0);
    expectSkin(2000);
    // The corner is set in the mask before but has no skin colour. Were it taken over unchecked,
    // it would count among the strays.
    fill(before, [&](int x, int y) { return head.isSkin(x, y) || (x > 200 && y < 20) ? 255 : 0; });
    ASSERT_EQ(kfvideomskd_GetInitRegionByPre(nullptr, image.get(), before.get(), region.get()), 0);
    expectSkin(2500);

    // A small hole that the mask before didn't have is closed.
    fill(before, [&](int x, int y) { return head.isSkin(x, y) ? 255 : 0; });
    // The hole is 9 by 9 pixels, columns 111 to 119 and rows 121 to 129; (115, 125), checked
    // below, is its centre.
    fill(region, [&](int x, int y) {
        return head.isSkin(x, y) && !(x > 110 && x < 120 && y > 120 && y < 130) ? 255 : 0;
    });
    ASSERT_EQ(kfvideomskd_ModifyMaskByPreMask(nullptr, before.get(), region.get()), 0);
    EXPECT_EQ(region->rows[125][115], 255);
    EXPECT_EQ(region->rows[60][60], 0);
}

TEST(Priors, AnyPointsStayInside) {
    Random random(47);
    for (int i = 0; i < 800; ++i) {
        const int w = random(1, 50), h = random(1, 50);
        const OwnImage image(nullptr, w, h, 8, 3), mask(nullptr, w, h), now(nullptr, w, h);
        for (const OwnImage* m : {&mask, &now}) fill(*m, [&](int, int) { return random(0, 3) ? 255 : 0; });
        fillColour(image, [&](int, int) { return Bgr{static_cast<uint8_t>(random(0, 255)), 90, 90}; });
        __tag_point points[95];
        // Points range further than the picture, which is at most 50 pixels on a side, so many lie
        // outside it. Most results are ignored: what counts is that no call leaves its buffers.
        for (__tag_point& p : points) p = random.point(70);
        const __tag_rect rect = random.rect(60), box = random.rect(60);
        __tag_rect used;
        kfvideomskd_InitRegion_By16pts(image.get(), mask.get(), &rect, points, &used);
        kfvideomskd_InitRegion_By95pts(nullptr, image.get(), mask.get(), &rect, points, &used);
        // Besides no points and the two known layouts there is 7, which is neither. The array
        // holds 95, enough for each of them.
        constexpr int kCounts[] = {0, 16, 95, 7};
        kfvideomskd_Extend_InitRegion(image.get(), mask.get(), &rect, &box, kCounts[i % 4], points);
        kfvideomskd_Generate_Prior_Map4(points, mask.get(), now.get(), &used);
        kfvideomskd_Generate_Prior_Map5(&rect, now.get(), &used);
        // The image returned is new and belongs to the test, so it's released in every round.
        MskdMyImg* probable = kfvideomskd__GetProbalMask_byPre(nullptr, &rect, mask.get(), now.get());
        EXPECT_TRUE(probable);
        kfvideomskd_ReleaseImg(nullptr, &probable);
        kfvideomskd_ModifyMaskByPreMask(nullptr, mask.get(), now.get());
        const MskdMsk from = kfvideomskd_TranToMyMask(mask.get()), to = kfvideomskd_TranToMyMask(now.get());
        kfvideomskd_MskBandRegion_loc(&from, &to, &rect, random(0, 9), 255, 128);
        OwnPicture yuv(nullptr);
        fillPicture(yuv, MSKD_YUV444, w, h, [&](int, int) { return Yuv{120, 110, 150}; });
        const MskdFaceFeat face{rect, 0, random(7, 20), points};
        const MskdMask all = kfvideomskd_MyImgToMask(now.get());
        FaceMaskFromFaceRect(nullptr, &yuv, &face, &all);
    }
}

TEST(Matting, ShapesFollowSixteenPoints) {
    __tag_point p[16] = {};
    p[0] = {50, 50}, p[3] = {60, 50}, p[4] = {70, 50}, p[7] = {80, 50};
    for (int i = 8; i < 12; ++i) p[i] = {65, 90};
    __tag_point centre, ellipse[3];
    int64_t radius = 0;
    ASSERT_EQ(kfvideomskd_NeckCircle_16pts(p, &centre, &radius), 0);
    // The circle's top is at 214 - 128 = 86, just above the four points at y = 90, and its centre
    // is in their column.
    EXPECT_TRUE(centre.x == 65 && centre.y == 214 && radius == 128);
    EXPECT_EQ(kfvideomskd_FaceEllipse_16pts(p, ellipse, 0, 0), MSKD_INVALID);  // both sides in one place
    p[12] = {35, 60}, p[13] = {95, 60}, p[14] = {65, 110}, p[15] = {65, 65};
    // The sides at 35 and 95 are 30 from the middle, 65. The factor 0.5 widens that to 45, which
    // gives the outer points 65 + 45 = 110 and 65 - 45 = 20; the lowest one is the point at (65,
    // 110).
    ASSERT_EQ(kfvideomskd_FaceEllipse_16pts(p, ellipse, 0.5f, 0), 0);
    EXPECT_TRUE(ellipse[0].x == 110 && ellipse[0].y == 55);
    EXPECT_TRUE(ellipse[1].x == 65 && ellipse[1].y == 110);
    EXPECT_TRUE(ellipse[2].x == 20 && ellipse[2].y == 55);
}

TEST(Matting, AFaceWithoutPointsBeginsAsAParabola) {
    const OwnImage region(nullptr, 120, 120);
    // Has a format and a size but no pixels: without points the first region comes from the
    // rectangle alone.
    const MskdImg shapeOnly{MSKD_NV21, 120, 120, {}, {}};
    const MskdFaceFeat face{{40, 30, 100, 110}, 0, 0, nullptr};
    ASSERT_EQ(kfvideomskd_Init_Face_Rgn(nullptr, &shapeOnly, &face, region.get()), 0);
    // The rectangle's middle is column (40 + 100) / 2 = 70, where rows 50 to 105 are set. Columns
    // 56 to 83 are the widest extent, and column 56 ends at row 78 already, as the sides curve in
    // towards the chin.
    for (const auto& [x, y, value] : {std::array{56, 50, 255},
                                      {56, 78, 255},
                                      {56, 79, 0},
                                      {55, 60, 0},
                                      {70, 105, 255},
                                      {70, 106, 0},
                                      {70, 49, 0},
                                      {84, 60, 0}})
        EXPECT_EQ(region->rows[y][x], value) << x << ", " << y;

    // Faces whose chin lies outside.
    const struct {
        __tag_rect rect;
        int64_t angle, pixels;
    } cut[] = {{{10, 20, 50, 80}, 0, 420},
               {{20, 10, 80, 50}, 90, 496},
               {{10, -20, 50, 40}, 180, 400},
               {{-20, 10, 40, 50}, 270, 500}};
    const OwnImage small(nullptr, 60, 60);
    for (const auto& c : cut) {
        const MskdFaceFeat part{c.rect, c.angle, 0, nullptr};
        ASSERT_EQ(kfvideomskd_Init_Face_Rgn(nullptr, &shapeOnly, &part, small.get()), 0);
        EXPECT_EQ(kfvideomskd_GetMskArear(small.get(), 255), c.pixels) << c.angle;
    }

    // With its colours, it grows into a region that comes with their histogram.
    const Head head;
    OwnPicture image(nullptr);
    fillPicture(image, MSKD_YUYV, Head::kSide, Head::kSide, head);
    const MskdFaceFeat own{head.face(), 0, 0, nullptr};
    MskdHistPair colours{32, 0, 0, nullptr, nullptr};
    MskdMyImg* first = nullptr;
    ASSERT_EQ(kfvideomskd_InitRegionHist(nullptr, &image, &own, &colours, &first), 0);
    // The histogram belongs to exactly this region: one entry for each pixel of 255, and the
    // others all in the background.
    EXPECT_EQ(colours.fgCount, kfvideomskd_GetMskArear(first, 255));
    EXPECT_EQ(colours.fgCount + colours.bgCount, Head::kSide * Head::kSide);
    EXPECT_GT(colours.fgCount, 1000);
    PlatMemFree(nullptr, colours.fg);
    PlatMemFree(nullptr, colours.bg);
    kfvideomskd_ReleaseImg(nullptr, &first);
}

TEST(Matting, RegionsGrowByColour) {
    // Three means, for Y, U and V, then three limits that fit squared differences. Luma 94 is 6
    // away, and 36 exceeds 25, so it's out. Luma 95 gives exactly 25: the YUYV function takes it,
    // the three-channel one doesn't. Luma 96 gives 16 and is in for both.
    const int64_t model[] = {100, 110, 150, 25, 25, 25};
    const __tag_rect box{0, 0, 8, 1};
    const struct {
        int64_t format;
        decltype(&kfvideomskd_GrowRegion_YUYV) grow, other;
        std::array<int, 8> expected;  ///< for the luma 94 to 101
    } cases[] = {{MSKD_YUYV,
                  kfvideomskd_GrowRegion_YUYV,
                  kfvideomskd_GrowRegion_3Chnls,
                  {0, 255, 255, 255, 255, 255, 255, 255}},
                 {MSKD_YUV444,
                  kfvideomskd_GrowRegion_3Chnls,
                  kfvideomskd_GrowRegion_YUYV,
                  {0, 0, 255, 255, 255, 255, 255, 255}}};
    for (const auto& c : cases) {
        OwnPicture image(nullptr);
        fillPicture(image, c.format, 8, 2, [](int x, int) {
            return Yuv{static_cast<uint8_t>(94 + x), 110, 150};
        });
        const OwnImage region(nullptr, 8, 2);
        ASSERT_EQ(c.grow(&image, &box, model, region.get()), 0);
        for (size_t x = 0; x < 8; ++x) EXPECT_EQ(region->rows[0][x], c.expected[x]) << x;
        // The box ends before row 1, so the same colours there must stay out.
        EXPECT_EQ(region->rows[1][4], 0);
        EXPECT_EQ(c.other(&image, &box, model, region.get()), MSKD_UNSUPPORTED);
    }
    // What is nearly black has no colour.
    OwnPicture dark(nullptr);
    fillPicture(dark, MSKD_YUYV, 8, 1, [](int x, int) {
        return Yuv{static_cast<uint8_t>(12 + x), 110, 150};
    });
    // A limit of 100 allows lumas 10 away, yet 15, only 1 away from the mean, is refused and 16 is
    // taken. The bound for darkness comes on top of the model.
    const int64_t darkModel[] = {16, 110, 150, 100, 25, 25};
    const OwnImage region(nullptr, 8, 1);
    ASSERT_EQ(kfvideomskd_GrowRegion_YUYV(&dark, &box, darkModel, region.get()), 0);
    EXPECT_EQ(region->rows[0][3], 0);
    EXPECT_EQ(region->rows[0][4], 255);
}

TEST(Matting, UnlikelyColoursWeighLess) {
    // The second colour is packed into one number, with 120 in the high part, then 110 and 140 in
    // the low byte. The other function takes the three separately and gives half the distance, 301
    // for 602.
    EXPECT_EQ(_GetDist(128, 100, 150, 120u << 16 | 110u << 8 | 140u), 602);
    EXPECT_EQ(_GetDist_Opti(128, 100, 150, 120, 110, 140), 301);
    OwnPicture image(nullptr), small(nullptr);
    fillPicture(image, MSKD_YUV444, 6, 4, [](int x, int) {
        return x < 3 ? Yuv{128, 110, 150} : Yuv{128, 170, 100};
    });
    const OwnImage pixels(nullptr, 6, 4);
    fill(pixels, [](int, int y) { return y == 2 ? 0 : 200; });
    const MskdMask mask = kfvideomskd_MyImgToMask(pixels.get());
    // The area starts left of the picture and ends beyond it, so it has to be clipped; its first
    // row is 1. Skin colour keeps its 200, the other colour gets 200 * 128 / 256 = 100, a 0 stays
    // 0, and row 0 isn't touched.
    ASSERT_EQ(kfvideomskd_WeightBySkinTable(&image, {-3, 1}, {9, 9}, 128, &mask), 0);
    for (const auto& [x, y, value] : {std::array{1, 1, 200}, {4, 1, 100}, {4, 2, 0}, {4, 0, 200}})
        EXPECT_EQ(pixels->rows[y][x], value) << x << ", " << y;
    fillPicture(small, MSKD_YUV444, 5, 4, [](int, int) { return Yuv{1, 1, 1}; });
    EXPECT_EQ(kfvideomskd_WeightBySkinTable(&small, {0, 0}, {9, 9}, 128, &mask), MSKD_INVALID);
}

TEST(Matting, CutsFollowTheColours) {
    const auto isFace = [](int x, int y) { return x >= 10 && x < 30 && y >= 8 && y < 30; };
    OwnPicture image(nullptr);
    fillPicture(image, MSKD_YUYV, 40, 40, [&](int x, int y) {
        return isFace(x, y) ? Yuv{150, 108, 152} : Yuv{60, 170, 100};
    });
    const OwnImage seeds(nullptr, 40, 40), out(nullptr, 40, 40), far(nullptr, 40, 40, 32);
    // Compares all 1600 pixels with the drawn rectangle. A failed ASSERT leaves only this lambda,
    // at the first wrong pixel, and the test goes on.
    const auto expectFace = [&] {
        for (int y = 0; y < 40; ++y)
            for (int x = 0; x < 40; ++x) ASSERT_EQ(out->rows[y][x], isFace(x, y) ? 255 : 0) << x << ", " << y;
    };
    const __tag_rect all{0, 0, 40, 40};
    // The seed lies 4 pixels inside the face on every side, so the cut has to grow to the edge
    // where the colour changes.
    fill(seeds, [](int x, int y) { return x >= 14 && x < 26 && y >= 12 && y < 26 ? 255 : 0; });
    ASSERT_EQ(kfvideomskd_Grabcuts_Img(nullptr, &image, seeds.get(), &all, out.get(), far.get()), 0);
    expectFace();

    MskdHistPair colours{32, 0, 0, nullptr, nullptr};
    ASSERT_EQ(kfvideomskd_GetHistgram(nullptr, &image, out.get(), 255, 0, &colours), 0);
    // Certain skin is 255, undecided 128 and certain background 0. The undecided ring takes in the
    // whole edge of the face, so the colours from the first cut must settle where it runs.
    fill(seeds, [](int x, int y) {
        return x >= 14 && x < 26 && y >= 12 && y < 26 ? 255 : x > 5 && x < 35 && y > 3 && y < 35 ? 128 : 0;
    });
    // Wipes out the first cut, which was already right and would hide a second call that wrote
    // nothing.
    fill(out, [](int, int) { return 7; });
    ASSERT_EQ(kfvideomskd_Grabcuts_video(nullptr, &image, seeds.get(), &colours, out.get()), 0);
    expectFace();
    PlatMemFree(nullptr, colours.fg);
    PlatMemFree(nullptr, colours.bg);
}

TEST(Priors, BandsAndShapesHaveTheirMeasures) {
    const OwnImage from(nullptr, 12, 12), to(nullptr, 12, 12), shape(nullptr, 100, 70);
    fill(from, [](int x, int y) { return x == 5 && y == 6 ? 255 : 0; });
    fill(to, [](int, int) { return 9; });
    const MskdMsk source = kfvideomskd_TranToMyMask(from.get()), band = kfvideomskd_TranToMyMask(to.get());
    // A single pixel gives a band of 9, which is a cross with arms of 2: 1 + 4 * 2. Columns 3 and
    // rows 8 hold its ends. The target was filled with 9 before, so the 135 zeros must have been
    // written too.
    ASSERT_EQ(kfvideomskd_MskBandRegion(&source, &band, 2, 255, 128), 0);
    EXPECT_EQ(kfvideomskd_GetMskArear(to.get(), 128), 9);
    EXPECT_EQ(kfvideomskd_GetMskArear(to.get(), 0), 144 - 9);
    EXPECT_EQ(to->rows[6][3], 128);
    EXPECT_EQ(to->rows[8][5], 128);
    // A band of 6 on both sides would take up the full 12 pixels of the image.
    EXPECT_EQ(kfvideomskd_MskBandRegion(&source, &band, 6, 255, 128), MSKD_INVALID);

    __tag_rect used;
    // Rows 10 to 59 are filled around column 50, at most 20 to either side, hence 30 and 70.
    // Column 70 itself is set although it is the right of the rectangle, while row 60, its bottom,
    // isn't.
    kfvideomskd_Parabola(10, 60, 20, 80, shape.get(), &used);
    EXPECT_TRUE(used.left == 30 && used.top == 10 && used.right == 70 && used.bottom == 60);
    for (const auto& [x, y, value] : {std::array{30, 15, 255},
                                      {70, 19, 255},
                                      {29, 15, 0},
                                      {46, 59, 255},
                                      {45, 59, 0},
                                      {50, 60, 0},
                                      {50, 9, 0}})
        EXPECT_EQ(shape->rows[y][x], value) << x << ", " << y;

    // Each allocation fails once. Releasing must cope with a histogram that was only partly made
    // and leave a null pointer behind; the loop ends with the first n that no allocation reaches.
    for (int n = 1;; ++n) {
        MskdRGBHist histogram{};
        const FailAllocation fail(n);
        const int32_t status = kfvideomskd_Create_RGBHist(nullptr, &histogram);
        EXPECT_EQ(status, fail.happened() ? MSKD_NO_MEMORY : 0);
        kfvideomskd_Release_RGBHist(nullptr, &histogram);
        EXPECT_EQ(histogram.first, nullptr);
        if (!fail.happened()) break;
    }
}

}  // namespace
}  // namespace tov::test
