#include "tovalin/skin_statistics.h"

#include <gtest/gtest.h>

#include <numeric>
#include <vector>

#include "pictures.h"

namespace tov::test {
namespace {

TEST(SkinStatistics, ColoursAreSharedAmongTheCountersAround) {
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
        fillPicture(image, format, 10, 6, [](int x, int) {
            return x < 4 ? Yuv{200, 100, 160} : Yuv{40, 130, 120};
        });
        const OwnImage mask(nullptr, 10, 6);
        fill(mask, [](int x, int) { return x < 4 ? 255 : 0; });
        MskdHistPair pair{16, 0, 0, nullptr, nullptr};
        ASSERT_EQ(kfvideomskd_GetHistgram(nullptr, &image, mask.get(), 255, 0, &pair), 0);
        EXPECT_EQ(pair.fgCount, 24);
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
    fill(all, [](int x, int y) { return x > 12 && x < 16 && y > 12 && y < 16 ? 255 : 0; });
    EXPECT_EQ(kfvideomskd_Kmeans_local(image.get(), all.get(), mask.get()), MSKD_EMPTY);
}

TEST(SkinStatistics, OneColourNeverEndsInEndlessPasses) {
    const OwnImage image(nullptr, 9, 9, 8, 3), labels(nullptr, 9, 9);
    uint32_t centres[3 * 5];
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
    fill(grey, [](int, int) { return 100; });
    EXPECT_EQ(kfvideomskd_Otsu_Local(nullptr, grey.get(), mask.get(), out.get(), &score), -1);
}

}  // namespace
}  // namespace tov::test
