/*
 * Checks histograms, colour models, clusters and thresholds on pictures of a few plain colours, so
 * that counts and means can be worked out by hand. Masks and maps choose the pixels by value, and
 * the colour models come as six numbers, three means followed by three spreads. Some buffers are
 * filled with 7 beforehand, to show that a call clears them or spares what lies outside its
 * rectangle. Counters that a call allocates are released by the test through PlatMemFree.
 */
#include "tovalin/toolkit/skin_statistics.h"

#include <gtest/gtest.h>

#include <numeric>
#include <vector>

#include "pictures.h"

namespace tov::test {
namespace {

TEST(SkinStatistics, ColoursAreSharedAmongTheCountersAround) {
    // Eight counters a channel are 32 values wide each. 0x30 = 48 is the middle of 32 to 63 and
    // gives all its weight to one counter; 0x40 = 64 lies on a border, so 255 is halved to 127 +
    // 127 = 254. With three counters in a channel nothing is added.
    const struct {
        uint32_t colour;
        int64_t bins[3], sum, largest;
    } cases[] = {{0x303030, {8, 8, 8}, 255, 255},  // the middle of counter 1, 1, 1
                 {0x303040, {8, 8, 8}, 254, 127},  // between two
                 {0x303000, {8, 8, 8}, 127, 127},  // half of it lies below the first counter
                 {0x303030, {3, 8, 8}, 0, 0}};
    for (const auto& c : cases) {
        std::vector<int64_t> counters(512);
        EXPECT_EQ(kfvideomskd_Hist_AddTriLinear(c.colour, counters.data(), 255, c.bins), c.largest);
        EXPECT_EQ(std::accumulate(counters.begin(), counters.end(), int64_t{0}), c.sum);
    }
}

TEST(SkinStatistics, PairsPartTheColoursOfAMask) {
    for (const int64_t format : {MSKD_YUYV, MSKD_BGR}) {
        OwnPicture image(nullptr);
        // The colour changes at an even column, so no pair of pixels in MSKD_YUYV shares chroma
        // across the edge of the mask.
        fillPicture(image, format, 10, 6, [](int x, int) {
            return x < 4 ? Yuv{200, 100, 160} : Yuv{40, 130, 120};
        });
        const OwnImage mask(nullptr, 10, 6);
        fill(mask, [](int x, int) { return x < 4 ? 255 : 0; });
        MskdHistPair pair{16, 0, 0, nullptr, nullptr};
        ASSERT_EQ(kfvideomskd_GetHistgram(nullptr, &image, mask.get(), 255, 0, &pair), 0);
        EXPECT_EQ(pair.fgCount, 24);
        // Counters are 16 wide: 200, 100 and 160 fall into 12, 6 and 10, and 4 columns by 6 rows
        // make 24.
        EXPECT_EQ(pair.fg[12 * 256 + 6 * 16 + 10], 24);
        EXPECT_EQ(pair.bg[2 * 256 + 8 * 16 + 7], 36);
        PlatMemFree(nullptr, pair.fg);
        PlatMemFree(nullptr, pair.bg);
        int64_t model[6];
        ASSERT_EQ(kfvideomskd_Regn_Gauss(&image, mask.get(), model), 0);
        EXPECT_EQ(model[0], 200);
        EXPECT_EQ(model[2], 160);
        EXPECT_EQ(model[3], 0);
    }
}

TEST(SkinStatistics, ClustersPartTwoColours) {
    const OwnImage image(nullptr, 30, 30, 8, 3), mask(nullptr, 30, 30), labels(nullptr, 30, 30),
        all(nullptr, 30, 30);
    const auto isInner = [](int x, int y) { return x >= 8 && x < 24 && y >= 7 && y < 26; };
    fillColour(image, [&](int x, int y) {
        const auto noise = static_cast<uint8_t>((x * 7 + y * 13) % 5);
        return isInner(x, y) ? Bgr{noise, 90, 220} : Bgr{200, noise, 60};
    });
    fill(all, [](int, int) { return 255; });
    const auto expectParted = [&](const OwnImage& found, int inner, int outer) {
        for (int y = 0; y < 30; ++y)
            for (int x = 0; x < 30; ++x) ASSERT_EQ(found->rows[y][x], isInner(x, y) ? inner : outer);
    };
    kfvideomskd_Kmeans(image.get(), mask.get());
    expectParted(mask, 255, 0);
    ASSERT_EQ(kfvideomskd_Kmeans_local(image.get(), all.get(), mask.get()), 0);
    expectParted(mask, 255, 0);
    ASSERT_EQ(kfvideomskd_KmeansNew(nullptr, image.get(), 2, labels.get()), 0);
    expectParted(labels, 1, 0);  // the inner one is brighter
    ASSERT_EQ(kfvideomskd_kmeansNew_local(nullptr, image.get(), all.get(), 2, labels.get()), 0);
    expectParted(labels, 1, 0);
    // Nine pixels, all of the inner colour, are left, and the call must report MSKD_EMPTY.
    fill(all, [](int x, int y) { return x > 12 && x < 16 && y > 12 && y < 16 ? 255 : 0; });
    EXPECT_EQ(kfvideomskd_Kmeans_local(image.get(), all.get(), mask.get()), MSKD_EMPTY);
}

TEST(SkinStatistics, OneColourNeverEndsInEndlessPasses) {
    const OwnImage image(nullptr, 9, 9, 8, 3), labels(nullptr, 9, 9);
    uint32_t centres[3 * 5];
    // No channel is 0, so the zeros in centres show the clusters that got no pixel: 4 of 5, with 3
    // values each.
    fillColour(image, [](int, int) { return Bgr{7, 8, 9}; });
    ASSERT_EQ(kfvideomskd_KmeansInitial(nullptr, image.get(), 5, centres), 0);
    EXPECT_EQ(std::count(centres, centres + 15, 0u), 12);  // one cluster has them all
    EXPECT_EQ(kfvideomskd_KmeansNew(nullptr, image.get(), 5, labels.get()), 0);
    EXPECT_EQ(kfvideomskd_Kmeans3(image.get(), labels.get()), 0);
    EXPECT_EQ(kfvideomskd_KmeansNew(nullptr, image.get(), 1, labels.get()), MSKD_INVALID);
}

TEST(SkinStatistics, LumaIsPartedWhereItChanges) {
    const OwnImage grey(nullptr, 20, 8), mask(nullptr, 20, 8), out(nullptr, 20, 8);
    fill(mask, [](int, int) { return 255; });
    fill(grey, [](int x, int) { return x < 10 ? 50 : 200; });
    int64_t score = 0;
    // The threshold is the first value above the darker half, and the score is the variance
    // between two equal halves: 0.5 * 0.5 * 150 * 150 = 5625.
    EXPECT_EQ(kfvideomskd_Otsu_Local(nullptr, grey.get(), mask.get(), out.get(), &score), 51);
    EXPECT_EQ(score, 5625);
    EXPECT_EQ(out->rows[3][9], 0);
    EXPECT_EQ(out->rows[3][10], 255);
    const __tag_rect inner{2, 1, 17, 6}, wide{2, 1, 19, 6};
    fill(grey, [](int x, int) { return x < 7 ? 20 : x < 10 ? 50 : 200; });
    fill(out, [](int, int) { return 7; });
    EXPECT_EQ(kfvideomskd_Otsu_Local_Rect(nullptr, grey.get(), mask.get(), &inner, 0, out.get(), &score),
              192);
    EXPECT_EQ(out->rows[3][9], 0);
    EXPECT_EQ(out->rows[3][10], 255);
    EXPECT_EQ(out->rows[3][18], 7);
    EXPECT_EQ(kfvideomskd_Otsu_Local_Rect(nullptr, grey.get(), mask.get(), &wide, 0, out.get(), &score),
              MSKD_EMPTY);
    // A single luma can't be parted, and -1 says so.
    fill(grey, [](int, int) { return 100; });
    EXPECT_EQ(kfvideomskd_Otsu_Local(nullptr, grey.get(), mask.get(), out.get(), &score), -1);
}

struct Histograms {
    // The sevens are leftovers that the calls have to clear. fg and bg point into these vectors,
    // so counters must be declared before them, and a copy of the struct would still point to the
    // original.
    std::vector<int64_t> counters[2] = {std::vector<int64_t>(512, 7), std::vector<int64_t>(512, 7)};
    MskdHist fg{8, 8, 8, 0, counters[0].data()}, bg{8, 8, 8, 0, counters[1].data()};
    static constexpr size_t kMiddle = 64 + 8 + 1;  ///< the counter of the colour 48, 48, 48
};

TEST(SkinStatistics, HistogramsWeighPixelsByTheirNames) {
    const OwnImage map(nullptr, 4, 2);
    // Four pixels are named 9 and two 5; the two named 1 belong to neither histogram and must not
    // be counted.
    fill(map, [](int x, int) { return x < 2 ? 9 : x == 2 ? 5 : 1; });
    const struct {
        // The weight is what one pixel adds. The colour lies in the middle of a counter, so the
        // calls that share it among neighbours put all of it there, and the expected values are
        // simply pixels times weight.
        int64_t format, weight;
        decltype(&kfvideomskd_CalcHistogram) count;
    } cases[] = {{MSKD_YUYV, 255, kfvideomskd_Hist_YUYV_TriLinear},
                 {MSKD_BGR, 800, kfvideomskd_Histo_BGR_TriLinear},
                 {MSKD_YUYV, 1, kfvideomskd_Hist_YUYV},
                 {MSKD_BGR, 1, kfvideomskd_Histo_BGR},
                 {MSKD_YUYV, 1, kfvideomskd_CalcHistogram},
                 {MSKD_BGR, 1, kfvideomskd_CalcHistogram}};
    OwnPicture image(nullptr), other(nullptr);
    const auto grey = [](int, int) { return Yuv{48, 48, 48}; };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        fillPicture(image, c.format, 4, 2, grey);
        Histograms h;
        ASSERT_EQ(c.count(&image, map.get(), 9, 5, &h.fg, &h.bg), 0);
        EXPECT_EQ(h.counters[0][h.kMiddle], 4 * c.weight);
        EXPECT_EQ(h.counters[1][h.kMiddle], 2 * c.weight);
        EXPECT_EQ(std::accumulate(h.counters[1].begin(), h.counters[1].end(), int64_t{0}), 2 * c.weight);
        EXPECT_EQ(h.fg.peak, 4 * c.weight);
        // The direct calls refuse this format, while kfvideomskd_CalcHistogram answers 0. The
        // pairs further down use the last of these pictures again.
        fillPicture(other, MSKD_NV21, 4, 2, grey);
        EXPECT_EQ(c.count(&other, map.get(), 9, 5, &h.fg, &h.bg),
                  c.count == kfvideomskd_CalcHistogram ? 0 : MSKD_INVALID);
    }
    const struct {
        int64_t format;
        decltype(&kfvideomskd_Hist_TriLinear_YUYV) count;
    } soft[] = {{MSKD_YUYV, kfvideomskd_Hist_TriLinear_YUYV}, {MSKD_BGR, kfvideomskd_Histo_TriLinear_BGR}};
    for (const auto& [format, count] : soft) {
        fillPicture(image, format, 4, 2, grey);
        Histograms h;
        ASSERT_EQ(count(&image, map.get(), &h.fg, &h.bg), 0);
        // Here the value in the map is itself the weight: v goes to the foreground and 255 - v to
        // the background, so the two sums together make 8 * 255.
        EXPECT_EQ(h.counters[0][h.kMiddle], 4 * 9 + 2 * 5 + 2 * 1);
        EXPECT_EQ(h.counters[1][h.kMiddle], 8 * 255 - 48);
    }

    const struct {
        int64_t format;
        decltype(&kfvideomskd_Histo_YUYV) right, wrong;
    } pairs[] = {{MSKD_YUYV, kfvideomskd_Histo_YUYV, kfvideomskd_Histgram_3Chnls},
                 {MSKD_YUV444, kfvideomskd_Histgram_3Chnls, kfvideomskd_Histo_YUYV}};
    for (const auto& [format, right, wrong] : pairs) {
        fillPicture(image, format, 4, 2, grey);
        MskdHistPair pair{8, 0, 0, nullptr, nullptr};
        EXPECT_EQ(wrong(nullptr, &image, map.get(), 9, 5, &pair), MSKD_INVALID);
        ASSERT_EQ(right(nullptr, &image, map.get(), 9, 5, &pair), 0);
        EXPECT_EQ(pair.fg[Histograms::kMiddle], 4);
        EXPECT_EQ(pair.bgCount, 2);
        PlatMemFree(nullptr, pair.fg);
        PlatMemFree(nullptr, pair.bg);
        EXPECT_EQ(kfvideomskd_GetHistgram(nullptr, &other, map.get(), 9, 5, &pair), MSKD_UNSUPPORTED);
    }
}

TEST(SkinStatistics, RowImagesAreCountedByLumaAndByColour) {
    const OwnImage colours(nullptr, 6, 4, 8, 3), grey(nullptr, 6, 4), mask(nullptr, 6, 4),
        pairs(nullptr, 6, 4, 8, 2);
    fillColour(colours, [](int, int) { return Bgr{8, 16, 255}; });
    fill(grey, [](int x, int) { return x; });
    // Only the exact value 255 picks a pixel, so the 254 around row 1 must not count.
    fill(mask, [](int, int y) { return y == 1 ? 255 : 254; });
    uint32_t lumas[256];
    ASSERT_EQ(kfvideomskd_Histgram_Grey(nullptr, grey.get(), lumas), 0);
    EXPECT_EQ(lumas[5], 4u);
    ASSERT_EQ(kfvideomskd_Histgram_Grey_Local(nullptr, grey.get(), mask.get(), lumas), 0);
    EXPECT_EQ(lumas[5], 1u);
    ASSERT_EQ(kfvideomskd_Histgram_Grey(nullptr, colours.get(), lumas), 0);
    // One colour has one luma, so all 6 * 4 pixels meet in one counter, whichever it is.
    EXPECT_EQ(*std::max_element(lumas, lumas + 256), 24u);
    EXPECT_EQ(kfvideomskd_Histgram_Grey(nullptr, pairs.get(), lumas), MSKD_INVALID);

    // Counters are 8 wide, 32 a channel, with the third channel on top: 255 / 8 = 31, 16 / 8 = 2,
    // 8 / 8 = 1.
    constexpr int kBin = 31 * 1024 + 2 * 32 + 1;
    std::vector<int64_t> counters(32768, 7);
    ASSERT_EQ(kfvideomskd_Histgram_RBG(colours.get(), 8, counters.data()), 0);
    EXPECT_EQ(counters[kBin], 24);
    EXPECT_EQ(counters[0], 0);
    MskdRegionHist region{32, 0, nullptr};
    ASSERT_EQ(kfvideomskd_Region_Histgram(nullptr, colours.get(), mask.get(), 255, &region), 0);
    EXPECT_EQ(region.count, 6);
    EXPECT_EQ(region.counts[kBin], 6);
    PlatMemFree(nullptr, region.counts);
}

TEST(SkinStatistics, MeansDivideAsTheirThresholdsExpect) {
    // Inside, three pixels: 10, 11 and 12.
    const OwnImage image(nullptr, 5, 3, 8, 3), mask(nullptr, 5, 3);
    fillColour(image, [](int x, int) { return Bgr{static_cast<uint8_t>(9 + x), 20, 30}; });
    fill(mask, [](int x, int y) { return y == 1 && x > 0 && x < 4 ? 255 : 0; });
    int64_t model[6];
    ASSERT_EQ(kfvideomskd_Region_Gaussian_BGR(image.get(), mask.get(), 255, model), 0);
    EXPECT_EQ(model[0], 10);  // by a reciprocal that is rounded down
    // Taken around 10 instead of the true mean 11, the squares are 0, 1 and 4, and 5 / 3 is cut to
    // 1. Around 11 they give 2 / 3, hence the 0 expected of kfvideomskd_Regn_Gauss_3Chnls.
    EXPECT_EQ(model[3], 1);
    // No pixel of the mask is 7. A region without pixels is an error here, but not for
    // kfvideomskd_Regn_Gauss_YUYV further down.
    EXPECT_EQ(kfvideomskd_Region_Gaussian_BGR(image.get(), mask.get(), 7, model), MSKD_BAD_BLOCK);
    const MskdImg bgr{MSKD_BGR, 5, 3, {image->data}, {static_cast<int32_t>(image->pitch)}};
    ASSERT_EQ(kfvideomskd_Regn_Gauss_3Chnls(&bgr, mask.get(), model), 0);
    EXPECT_EQ(model[0], 11);
    EXPECT_EQ(model[3], 0);
    ASSERT_EQ(kfvideomskd_ColorGauss(image.get(), model), 0);
    EXPECT_EQ(model[0], 11);
    EXPECT_EQ(model[3], 2);

    // The reciprocal does too much harm to large regions.
    const OwnImage even(nullptr, 82, 82, 8, 3), some(nullptr, 82, 82);
    fillColour(even, [](int, int) { return Bgr{100, 100, 100}; });
    // The figures fit a reciprocal kept in 65536ths: 65536 / 3856 is cut to 16, and 100 * 3856 *
    // 16 / 65536 gives 94. At 4097 and 6400 pixels the mean has to be exact.
    for (const auto& [pixels, mean] : {std::pair{3856, 94}, {4097, 100}, {6400, 100}}) {
        // Numbers the inner 80 by 80 pixels row by row and sets the first of them; the border
        // around them is not counted.
        fill(some, [count = pixels](int x, int y) { return (y - 1) * 80 + x - 1 < count ? 255 : 0; });
        ASSERT_EQ(kfvideomskd_Region_Gaussian_BGR(even.get(), some.get(), 255, model), 0);
        EXPECT_EQ(model[0], mean) << pixels;
    }

    // The mask covers the rectangle only, and the model grows.
    const __tag_rect rect{1, 1, 4, 2};
    std::fill_n(model, 6, 100);
    fill(mask, [](int x, int y) { return y == 0 && x < 2 ? 255 : 0; });
    ASSERT_EQ(kfvideomskd_Region_Colorgaussian_Local(image.get(), mask.get(), 255, model, &rect), 0);
    EXPECT_EQ(model[0], 110);
    EXPECT_EQ(model[2], 130);

    OwnPicture yuyv(nullptr);
    fillPicture(yuyv, MSKD_YUYV, 5, 3, [](int x, int) { return Yuv{static_cast<uint8_t>(9 + x), 20, 30}; });
    ASSERT_EQ(kfvideomskd_Regn_Gauss_YUYV(&yuyv, mask.get(), model), 0);
    EXPECT_EQ(model[0], 9);
    EXPECT_EQ(model[1], 20);
    fill(mask, [](int, int) { return 0; });
    ASSERT_EQ(kfvideomskd_Regn_Gauss_YUYV(&yuyv, mask.get(), model), 0);
    EXPECT_EQ(model[1], 0);
    EXPECT_EQ(kfvideomskd_Regn_Gauss_3Chnls(&yuyv, mask.get(), model), MSKD_INVALID);
}

TEST(SkinStatistics, ColoursChangeAroundAPixel) {
    const OwnImage image(nullptr, 5, 5, 8, 3), centres(nullptr, 5, 5, 8, 3), mask(nullptr, 5, 5),
        likeness(nullptr, 5, 5, 32, 4), spread(nullptr, 5, 5, 32, 3);
    fillColour(image, [](int x, int y) {
        return Bgr{static_cast<uint8_t>(x == 2 && y == 1 ? 11 : 10), 10, 10};
    });
    fillColour(centres, [](int, int) { return Bgr{7, 10, 10}; });
    ASSERT_EQ(kfvideomskd_Get_Gradient(image.get(), likeness.get()), 0);
    const auto at = [](const OwnImage& i, int x, int y, int c) {
        return reinterpret_cast<uint32_t*>(i->rows[y])[i->channels * x + c];
    };
    // The four values of a pixel compare it with its neighbours at the upper left, above, at the
    // upper right and on the right. Equal colours give 2040, a difference of 1 halves that, and
    // the pixel at the edge gets 0.
    for (const auto& [x, y, c, expected] : {std::array{1, 2, 2, 1020},
                                            {2, 2, 1, 1020},
                                            {3, 2, 0, 1020},
                                            {1, 1, 3, 1020},
                                            {1, 2, 1, 2040},
                                            {0, 2, 2, 0}})
        EXPECT_EQ(at(likeness, x, y, c), static_cast<uint32_t>(expected)) << x << ", " << y << ", " << c;

    ASSERT_EQ(kfvideomskd_Get_variance(image.get(), centres.get(), spread.get(), 1), 0);
    EXPECT_EQ(at(spread, 3, 3, 0), 2u);  // 27 / 9, by a reciprocal that is rounded down
    // This window holds the 11, so the differences add up to 8 * 3 + 4 = 28, and 28 / 9 is cut to
    // 3.
    EXPECT_EQ(at(spread, 1, 1, 0), 3u);
    EXPECT_EQ(at(spread, 0, 1, 0), 0u);
    fill(mask, [](int x, int) { return x == 1 ? 255 : 0; });
    ASSERT_EQ(kfvideomskd_Get_local_variance(image.get(), centres.get(), mask.get(), spread.get(), 1), 0);
    // The masked call keeps the sum undivided and writes only where the mask is set, so 3, 3 still
    // has the 2 of the call before.
    EXPECT_EQ(at(spread, 1, 1, 0), 28u);
    EXPECT_EQ(at(spread, 3, 3, 0), 2u);
}

}  // namespace
}  // namespace tov::test
