/*
 * Turns merged 16-bit light into 8-bit pictures and checks it at three levels: single lines, the
 * two stages that share a picture, and the driver that finishes a whole one. The later tests go
 * the full way from differently exposed frames through alignment, two merge bands and the closing
 * stage. Ramps and neutral chroma serve as input for the tone tests, so results can be worked out
 * by hand and a seam between the halves shows as a step. The context holds plain pointers into the
 * buffers of a test, which must live as long as it uses them.
 */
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

TEST(ToneLines, ScaleLumaAndKeepNeutralChroma) {
    std::vector<uint8_t> levels(4096);
    // The plain table drops 4 bits, so the 12-bit level 2048 becomes 128 and 4095 becomes 255.
    for (size_t i = 0; i < 4096; ++i) levels[i] = static_cast<uint8_t>(i >> 4);
    // A gain of 1024 is one. The first luma gives 4096 * 2048 / 1024 = 8192, which is 2048 in 12
    // bits and 128 after the table; the second gives 16000, then 4000, then 250. Chroma of 8192 is
    // neutral and ends at 128.
    const uint16_t src[] = {4096, 8192, 16000, 8192}, gain[] = {2048, 1024};
    uint8_t dst[4];
    KME_TonemapYUYV422_Line(0, 0, 2, src, 0, dst, levels.data(), levels.data(), gain);
    const uint8_t wanted[] = {128, 128, 250, 128};
    EXPECT_TRUE(std::equal(wanted, wanted + 4, dst));
    KME_TonemapYUYV422_Line1(0, 0, 2, src, 0, dst, levels.data(), levels.data(), gain);
    EXPECT_EQ(dst[1], 128);
    const uint16_t colour[] = {4096, 9000}, luma[] = {1000, 1000};
    uint8_t out[2], chroma[2];
    KME_TonemapNV21NV12_Line(0, 0, 2, luma, colour, 0, out, chroma, levels.data(), levels.data(), gain);
    // 4096 / 64 = 64 although the first gain is 2048, so chroma isn't scaled by the gain. 9000 /
    // 64 = 140.6 is cut to 140.
    EXPECT_EQ(chroma[0], 64);
    EXPECT_EQ(chroma[1], 140);
}

/// Merged rows of a grey ramp in both arrangements become the same picture, whoever does which half.
TEST(ToneStages, FinishBothHalvesAlike) {
    constexpr int kWidth = 96, kHeight = 272;
    const Context c = test::makeContext();
    KME_InitContrastTable(c.get(), 0, 0);
    KME_InitSaturationTable(c.get(), 0, 0, 0);
    std::vector<uint16_t> even(kWidth * kHeight), odd(kWidth * kHeight), chroma(kWidth * kHeight, 8192);
    // Even and odd rows are stored apart, so row 5 becomes row 2 of `odd`. The largest value is 40
    // * (95 + 271) = 14640, which still fits into 14 bits.
    for (int y = 0; y < kHeight; ++y)
        for (int x = 0; x < kWidth; ++x)
            (y % 2 ? odd : even)[static_cast<size_t>(y / 2 * kWidth + x)] =
                static_cast<uint16_t>(40 * (x + y));
    c->merged.mergedEvenRows = even.data();
    c->merged.mergedOddRows = odd.data();
    c->merged.mergedEvenChroma = c->merged.mergedOddChroma = {chroma.data(), nullptr};
    c->merged.mergedLumaPitch = kWidth;
    c->extent.toneSplitRow = 128;
    std::vector<uint8_t> luma(kWidth * kHeight), pairs(kWidth * kHeight / 2);
    const auto stage = [&](auto f, KmeProgressCallback callback) {
        return f(nullptr, c.get(), nullptr, kWidth, kHeight, kWidth, luma.data(), kWidth, pairs.data(), 0,
                 callback, nullptr, 0);
    };
    ASSERT_EQ(KME_TonemapNV21NV12_Local(nullptr, c.get(), nullptr, kWidth, kHeight, kWidth, luma.data(),
                                        kWidth, pairs.data(), 0, nullptr, nullptr, 0),
              TOV_OK);
    // Stopped by its callback, the second stage returns the 6 and leaves the last pixel at 0. The
    // first stage doesn't reach that pixel either, so the end of the picture is the second stage's
    // work alone.
    EXPECT_EQ(stage(KME_TonemapNV21NV12_stage2, [](int32_t, int32_t, void*) { return 6; }), 6);
    EXPECT_EQ(luma.back(), 0);
    ASSERT_EQ(stage(KME_TonemapNV21NV12_stage1, nullptr), TOV_OK);
    EXPECT_EQ(luma.back(), 0);
    ASSERT_EQ(stage(KME_TonemapNV21NV12_stage2, nullptr), TOV_OK);
    for (uint8_t v : pairs) ASSERT_EQ(v, 128);
    // The input rises by 40 with each step right or down, so a pixel darker than its left or upper
    // neighbour means swapped rows or a seam between the halves. Equal neighbours are fine, since
    // one 8-bit level spans 64 input values.
    for (int y = 1; y < kHeight; ++y)
        for (int x = 1; x < kWidth; ++x) {
            const auto i = static_cast<size_t>(y * kWidth + x);
            ASSERT_GE(luma[i], luma[i - 1]) << x << ' ' << y;
            ASSERT_GE(luma[i], luma[i - kWidth]) << x << ' ' << y;
        }
    // The last input is 14640, which a plain division by 64 would take to 228; the limit lies a
    // little above that.
    EXPECT_GT(luma.back(), 230);
}

/// Grey rows as a merge leaves them.
struct Merged {
    // `luma` is declared first, so the other two vectors can take their size from it. All rows
    // hold the same ramp, up to 255 * 60 = 15300 at a width of 256. The context and `image` point
    // into these vectors, so a copy of the struct would still refer to the first one's memory.
    Merged(KmeExpContext& c, int width, int height)
        : luma(static_cast<size_t>(width * height)), chroma(luma.size(), 8192), out(luma.size() * 3 / 2) {
        for (size_t i = 0; i < luma.size(); ++i)
            luma[i] = static_cast<uint16_t>(i % static_cast<size_t>(width) * 60);
        c.merged.mergedEvenRows = luma.data();
        c.merged.mergedEvenChroma = {chroma.data(), nullptr};
        // Half the height, cut to a multiple of 128: for 300 rows 150 becomes 128. Below 256 rows
        // it would be 0.
        c.extent.toneSplitRow = height / 2 / 128 * 128;
        c.frames.frameFormat = TOV_NV21;
        c.frames.frameWidth = width;
        c.frames.frameHeight = height;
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
        // Cleared for each tone, so a row the second run leaves out can't pass with pixels from
        // the first.
        std::fill(m.out.begin(), m.out.end(), uint8_t{0});
        ASSERT_EQ(
            KME_TonemapHighDynamicRangeImage(nullptr, c.get(), &frame, 0, &m.image, tone, 0, note, &reported),
            TOV_OK);
        for (int y = 0; y < 300; ++y) {
            const uint8_t* const row = m.image.planes[0] + y * 256;
            // Column 200 holds 200 * 60 = 12000, about 187 after a division by 64, so a row that
            // was never written fails here. All input rows are alike, hence the comparison with
            // row 0 within 2 levels.
            ASSERT_GT(row[200], 100) << tone << " row " << y;
            for (int x = 0; x < 256; ++x)
                ASSERT_NEAR(row[x], m.image.planes[0][x], 2) << tone << " row " << y;
        }
        for (int i = 0; i < 150 * 256; ++i) ASSERT_NEAR(m.image.planes[1][i], 128, 1) << tone;
        EXPECT_EQ(reported.back(), 100);
        EXPECT_EQ(c->outcome.progress, 100);
    }
    // Objects only at the report of 100: even then the callback's answer must become the status.
    const auto stop = [](int32_t progress, int32_t, void*) { return progress == 100 ? 6 : 0; };
    EXPECT_EQ(KME_TonemapHighDynamicRangeImage(nullptr, c.get(), &frame, 0, &m.image, 30, 0, stop, nullptr),
              6);
    c->merged.mergedEvenRows = nullptr;
    EXPECT_EQ(
        KME_TonemapHighDynamicRangeImage(nullptr, c.get(), &frame, 0, &m.image, 30, 0, nullptr, nullptr),
        TOV_NO_MEMORY);
}

/// All stages, one by one; the first status that isn't TOV_OK.
int32_t leadToLight(KmeExpContext* c, const std::vector<__tag_PXFR_OFFSCREEN>& shot,
                    const __tag_PXFR_OFFSCREEN* rows, int32_t option) {
    const __tag_PXFR_OFFSCREEN* const frames = shot.data();
    const auto count = static_cast<int32_t>(shot.size());
    // The stages build on each other through the context, so their order is fixed. Testing the
    // bare status relies on TOV_OK being 0.
    for (const auto stage : {KME_AlignHighDynamicRangeImage_Stage1, KME_AlignHighDynamicRangeImage_Stage2_1,
                             KME_AlignHighDynamicRangeImage_Stage2_2})
        if (const int32_t status = stage(nullptr, c, frames, 0, count, 0, 0, 0, nullptr, nullptr))
            return status;
    if (const int32_t status = KME_AlignHighDynamicRangeImage_dual_Stage3(nullptr, c, frames, 0, count, rows,
                                                                          option, nullptr, nullptr))
        return status;
    // The height is the context's own, so it is read after the stages above. For 600 rows the
    // split is 600 / 256 * 128 = 256, giving bands of 256 and 344 rows; below 256 rows the first
    // band would be empty.
    const int half = c->extent.mergeRect.height / 256 * 128, end = c->extent.mergeRect.height;
    for (const KmeBandRange& band : {KmeBandRange{0, 0, half, 0}, {1, half, end, half}})
        if (const int32_t status = KME_AlignHighDynamicRangeImage_Stage4_Thread(&band, c, frames, 0, count, 0,
                                                                                0, 0, nullptr, nullptr))
            return status;
    return KME_AlignHighDynamicRangeImage_Stage5(nullptr, c, frames, 0, count, 0, 0, 0, nullptr, nullptr);
}

TEST(MergeStages, LeadFromFramesToLight) {
    constexpr int kWidth = 800, kHeight = 600;
    const test::ManyFrames f(kWidth, kHeight, test::handHeldExposures());
    const Context c = test::makeContext();
    std::vector<uint16_t> luma(kWidth * kHeight), chroma(luma.size() / 2);
    // Without gaps: whole, or even and odd rows apart.
    const auto rowsFrom = [&](size_t half) {
        return __tag_PXFR_OFFSCREEN{TOV_NV21,
                                    kWidth,
                                    kHeight,
                                    {reinterpret_cast<uint8_t*>(luma.data() + luma.size() / 2 * half),
                                     reinterpret_cast<uint8_t*>(chroma.data() + chroma.size() / 2 * half)},
                                    {}};
    };
    const __tag_PXFR_OFFSCREEN rows[] = {rowsFrom(0), rowsFrom(1)};
    ASSERT_EQ(KME_PostProcessFrames(nullptr, c.get(), f.frames.data(), 3, nullptr), TOV_OK);
    ASSERT_EQ(leadToLight(c.get(), f.frames, rows, 0), TOV_OK);
    // Light grows with the reference's level, over all rows and both bands.
    const __tag_PXFR_OFFSCREEN& reference = f.frames[static_cast<size_t>(c->exposures.evMiddleIndex)];
    // The bands meet at row 256, so the strips of 150 rows cover both. Levels between 90 and 150
    // are skipped to keep dark and bright pixels clearly apart.
    for (int top = 0; top < kHeight; top += kHeight / 4) {
        double light[2] = {}, count[2] = {};
        for (int y = top; y < top + kHeight / 4; ++y)
            for (int x = 0; x < kWidth; ++x) {
                const int level = reference.planes[0][y * reference.pitches[0] + x];
                if (level > 90 && level < 150) continue;
                light[level >= 150] += luma[static_cast<size_t>(y * kWidth + x)];
                ++count[level >= 150];
            }
        // This also keeps the divisions below from a count of zero.
        ASSERT_GT(std::min(count[0], count[1]), 100) << top;
        EXPECT_GT(light[1] / count[1], 2 * (light[0] / count[0])) << top;
        EXPECT_GT(light[0], 0) << top;
    }

    const std::vector<uint16_t> whole = luma;
    // Option 2 puts even rows into the first half and odd rows into the second: row 5 is found at
    // 1 * 600 / 2 + 2 = 302. The context is used again, so nothing of the first pass may show in
    // the result.
    ASSERT_EQ(leadToLight(c.get(), f.frames, rows, 2), TOV_OK);
    for (int y = 0; y < kHeight; ++y)
        ASSERT_TRUE(std::equal(whole.begin() + y * kWidth, whole.begin() + (y + 1) * kWidth,
                               luma.begin() + (y % 2 * kHeight / 2 + y / 2) * kWidth))
            << "row " << y;

    // Frames with other colours are others, though their luma lies where it did.
    std::vector<uint8_t> grey(chroma.size(), 128);
    auto next = f.frames;
    // The descriptors are copies, so `f` keeps its own chroma. The context takes over this very
    // pointer, as the check below shows, and `grey` must therefore outlive its use.
    for (auto& frame : next) frame.planes[1] = grey.data();
    ASSERT_EQ(leadToLight(c.get(), next, rows, 0), TOV_OK);
    EXPECT_EQ(c->frames.inputFrames[0].planes[1], grey.data());
    EXPECT_EQ(
        KME_AlignHighDynamicRangeImage_Stage5(nullptr, c.get(), nullptr, 0, 3, 0, 0, 0, nullptr, nullptr),
        TOV_INVALID);
}

TEST(MergeStages, RefuseFramesWithoutRoomForTheirLight) {
    const test::ManyFrames f(328, 598, test::handHeldExposures());  // an odd number of rows of chroma
    const Context c = test::makeContext();
    // With option 2 rows are stored by even and odd, and 598 / 2 = 299 chroma rows don't divide
    // into equal halves. The helper returns the first failure, so any of the stages may be the one
    // that refuses.
    EXPECT_EQ(leadToLight(c.get(), f.frames, f.frames.data(), 2), TOV_INVALID);
}

}  // namespace
}  // namespace tov
