#include <gtest/gtest.h>

#include <algorithm>
#include <vector>

#include "support/hdr/many_frames.h"
#include "tovalin/toolkit/hdr_merge.h"
#include "tovalin/toolkit/hdr_motion.h"
#include "tovalin/toolkit/hdr_steps.h"

namespace tov {
namespace {

using test::Context;

TEST(CropSizes, KeepWhatEveryFrameCovers) {
    const struct {
        __tag_point moved;
        int64_t fallback;
        __tag_rect crop;
        int validLeft, validWidth;
    } cases[] = {{{0, 0}, 0, {0, 0, 1000, 750}, 0, 1000},
                 {{6, -3}, 0, {6, 0, 1000, 746}, 6, 992},
                 {{-5, 7}, 0, {0, 8, 994, 750}, 0, 992},
                 {{6, -3}, 5, {0, 0, 1000, 750}, 0, 1000}};
    const Context c = test::makeContext();
    for (const auto& e : cases) {
        const __tag_point align[] = {{0, 0}, e.moved, {0, 0}};
        c->fallbackCode = e.fallback;
        KME_GetCropImageAlignSize(c.get(), align, 3, 1000, 750, nullptr);
        EXPECT_EQ(c->cropBox.left, e.crop.left);
        EXPECT_EQ(c->cropBox.top, e.crop.top);
        EXPECT_EQ(c->cropBox.right, e.crop.right);
        EXPECT_EQ(c->cropBox.bottom, e.crop.bottom);
        EXPECT_EQ(c->validRect.left, e.validLeft);
        EXPECT_EQ(c->validRect.width, e.validWidth);
        EXPECT_EQ(c->toneSplitRow, 256);
    }
}

/// Grey rows as a merge leaves them.
struct Merged {
    Merged(KmeExpContext& c, int width, int height)
        : luma(static_cast<size_t>(width * height)), chroma(luma.size(), 8192), out(luma.size() * 3 / 2) {
        for (size_t i = 0; i < luma.size(); ++i)
            luma[i] = static_cast<uint16_t>(i % static_cast<size_t>(width) * 60);
        c.mergedEvenRows = luma.data();
        c.mergedEvenChroma = {chroma.data(), nullptr};
        c.toneSplitRow = height / 2 / 128 * 128;
        image = {TOV_NV21, width, height, {out.data(), out.data() + luma.size()}, {width, width}};
    }
    std::vector<uint16_t> luma, chroma;
    std::vector<uint8_t> out;
    __tag_PXFR_OFFSCREEN image{};
};

TEST(ToneDriver, FinishesTheWholePicture) {
    const Context c = test::makeContext();
    Merged m(*c, 256, 300);
    const __tag_PXFR_OFFSCREEN frame = m.image;
    std::vector<int> reported;
    const auto note = [](int32_t progress, int32_t, void* list) {
        static_cast<std::vector<int>*>(list)->push_back(progress);
        return 0;
    };
    for (int tone : {0, 60}) {
        std::fill(m.out.begin(), m.out.end(), uint8_t{0});
        ASSERT_EQ(
            KME_TonemapHighDynamicRangeImage(nullptr, c.get(), &frame, 0, &m.image, tone, 0, note, &reported),
            TOV_OK);
        for (int y = 0; y < 300; ++y) {
            const uint8_t* const row = m.image.planes[0] + y * 256;
            ASSERT_GT(row[200], 100) << tone << " row " << y;
            for (int x = 0; x < 256; ++x)
                ASSERT_NEAR(row[x], m.image.planes[0][x], 2) << tone << " row " << y;
        }
        for (int i = 0; i < 150 * 256; ++i) ASSERT_NEAR(m.image.planes[1][i], 128, 1) << tone;
        EXPECT_EQ(reported.back(), 100);
        EXPECT_EQ(c->progress, 100);
    }
    const auto stop = [](int32_t progress, int32_t, void*) { return progress == 100 ? 6 : 0; };
    EXPECT_EQ(KME_TonemapHighDynamicRangeImage(nullptr, c.get(), &frame, 0, &m.image, 30, 0, stop, nullptr),
              6);
    c->mergedEvenRows = nullptr;
    EXPECT_EQ(
        KME_TonemapHighDynamicRangeImage(nullptr, c.get(), &frame, 0, &m.image, 30, 0, nullptr, nullptr),
        TOV_NO_MEMORY);
}

TEST(AdjustImages, MeasuresColoursAndRefusesLongWays) {
    const test::ManyFrames f(640, 480, {{}, {.light = 0.5}, {.light = 2}});
    const Context c = test::makeContext();
    EXPECT_EQ(KME_AdjustImagesBasedAlignment(nullptr, c.get(), f.frames.data()), TOV_NO_MEMORY);
    ASSERT_EQ(KME_PostProcessFrames(nullptr, c.get(), f.frames.data(), 3, nullptr), TOV_OK);
    for (const auto& [moved, fallback] : {std::pair{64, 0}, {65, 5}}) {
        c->alignOffsets[kDarkest].dy = moved;
        ASSERT_EQ(KME_AdjustImagesBasedAlignment(nullptr, c.get(), f.frames.data()), TOV_OK);
        EXPECT_EQ(c->fallbackCode, fallback) << moved;
    }
    EXPECT_GT(c->blockGrid(3)[5], 0);
    EXPECT_EQ(PrepareForTonemapping(nullptr, c.get(), f.frames.data(), 3, f.frames.data(), 0), TOV_OK);
    EXPECT_TRUE(c->bands[7].toneWork);

    KmeImageAOD* reduced = nullptr;
    ASSERT_EQ(KME_CreateImage_AOD(&reduced, 80, 60, TOV_I444, nullptr), TOV_OK);
    const KmeDownSample images = {&f.frames[0], reduced};
    EXPECT_EQ(KME_ThreadDownSamlple(&images), TOV_OK);
    EXPECT_EQ(reduced->planes[0][5], c->reducedFrames[0]->planes[0][5]);
    KME_FreeImage_AOD(&reduced, nullptr);
}

TEST(TwoFrameEngine, ShowsTheFirstFrameWhenItFails) {
    const Context c = test::makeContext();
    const test::ManyFrames f(640, 480, {{.light = 2}, {.light = 0.5}});
    std::vector<uint8_t> pixels(640 * 480 * 3 / 2);
    __tag_PXFR_OFFSCREEN out{TOV_NV21, 640, 480, {pixels.data(), pixels.data() + 640 * 480}, {640, 640}};
    const __tag_KHDR_Param param{20, -10, 0, 0, 0, 0, 30, 6, 0};
    const auto run = [&](int count) {
        return KME_RunAlignHighDynamicRangeImage(nullptr, c.get(), f.frames.data(), count, &out, 0, &param, 0,
                                                 nullptr, nullptr, nullptr, 0);
    };
    EXPECT_EQ(run(3), TOV_INVALID);
    EXPECT_TRUE(std::equal(pixels.begin(), pixels.begin() + 640 * 480, f.frames[0].planes[0]));
    EXPECT_EQ(run(2), TOV_OK);
    EXPECT_FALSE(std::equal(pixels.begin(), pixels.begin() + 640 * 480, f.frames[0].planes[0]));
}

TEST(BaseDetail, KeepsWhatAllExposuresAgreeOn) {
    const Context c = test::makeContext();
    std::vector<uint8_t> plane(64 * 48), out(64 * 48);
    for (size_t i = 0; i < plane.size(); ++i) plane[i] = static_cast<uint8_t>(120 + i % 64 / 8);
    std::vector<uint8_t> w1(plane.size(), 10), w2(plane.size(), 90), w3(plane.size(), 200);
    ASSERT_EQ(Base_Detail_Fusion(nullptr, c.get(), plane.data(), plane.data(), plane.data(), out.data(), 64,
                                 48, 64, w1.data(), w2.data(), w3.data()),
              TOV_OK);
    for (size_t i = 0; i < plane.size(); ++i) ASSERT_NEAR(out[i], plane[i], 4) << i;
}

TEST(BayerResult, StaysWithinTenBits) {
    int16_t row[] = {-5, 64, 1500, 1023};
    const __tag_PXFR_OFFSCREEN image{TOV_BAYER_RGGB, 4, 1, {reinterpret_cast<uint8_t*>(row)}, {8}};
    EXPECT_EQ(TonemappingBayerResult(nullptr, &image, 64), TOV_OK);
    const int16_t wanted[] = {0, 64, 1023, 1023};
    EXPECT_TRUE(std::equal(wanted, wanted + 4, row));
}

/// What a host does that takes the stages one by one.
TEST(MergeStages, LeadFromFramesToLight) {
    constexpr int kWidth = 800, kHeight = 600;
    const test::ManyFrames f(kWidth, kHeight, test::handHeldExposures());
    const Context c = test::makeContext();
    const __tag_PXFR_OFFSCREEN* const frames = f.frames.data();
    std::vector<uint16_t> luma(kWidth * kHeight), chroma(luma.size() / 2);
    __tag_PXFR_OFFSCREEN rows[3] = {};
    rows[0] = {TOV_NV21,
               kWidth,
               kHeight,
               {reinterpret_cast<uint8_t*>(luma.data()), reinterpret_cast<uint8_t*>(chroma.data())},
               {kWidth, kWidth}};
    KmeExpContext* const context = c.get();
    ASSERT_EQ(KME_PostProcessFrames(nullptr, context, frames, 3, nullptr), TOV_OK);
    ASSERT_EQ(
        KME_AlignHighDynamicRangeImage_Stage1(nullptr, context, frames, 0, 3, 0, 0, 0, nullptr, nullptr),
        TOV_OK);
    ASSERT_EQ(
        KME_AlignHighDynamicRangeImage_Stage2_1(nullptr, context, frames, 0, 3, 0, 0, 0, nullptr, nullptr),
        TOV_OK);
    ASSERT_EQ(
        KME_AlignHighDynamicRangeImage_Stage2_2(nullptr, context, frames, 0, 3, 0, 0, 0, nullptr, nullptr),
        TOV_OK);
    ASSERT_EQ(
        KME_AlignHighDynamicRangeImage_dual_Stage3(nullptr, context, frames, 0, 3, rows, 0, nullptr, nullptr),
        TOV_OK);
    const int half = c->mergeRect.height / 256 * 128, end = c->mergeRect.height;
    for (const KmeBandRange& band : {KmeBandRange{0, 0, half, 0}, {1, half, end, half}})
        ASSERT_EQ(KME_AlignHighDynamicRangeImage_Stage4_Thread(&band, context, frames, 0, 3, 0, 0, 0, nullptr,
                                                               nullptr),
                  TOV_OK);
    ASSERT_EQ(
        KME_AlignHighDynamicRangeImage_Stage5(nullptr, context, frames, 0, 3, 0, 0, 0, nullptr, nullptr),
        TOV_OK);
    // Light grows with the reference's level, over all rows and both bands.
    const __tag_PXFR_OFFSCREEN& reference = frames[c->evMiddleIndex];
    for (int top = 0; top < end; top += end / 4) {
        double light[2] = {}, count[2] = {};
        for (int y = top; y < top + end / 4; ++y)
            for (int x = 0; x < kWidth; ++x) {
                const int level = reference.planes[0][y * reference.pitches[0] + x];
                if (level > 90 && level < 150) continue;
                light[level >= 150] += luma[static_cast<size_t>(y * kWidth + x)];
                ++count[level >= 150];
            }
        ASSERT_GT(std::min(count[0], count[1]), 100) << top;
        EXPECT_GT(light[1] / count[1], 2 * (light[0] / count[0])) << top;
        EXPECT_GT(light[0], 0) << top;
    }
    EXPECT_EQ(
        KME_AlignHighDynamicRangeImage_Stage5(nullptr, context, nullptr, 0, 3, 0, 0, 0, nullptr, nullptr),
        TOV_INVALID);
}

}  // namespace
}  // namespace tov
