/*
 * Checks the cascade's window evaluators against a plain pixel sum, against each other and against
 * a mirrored twin. The first test builds tables that hold a single feature, and calls the stage
 * sums directly for four directions of the head and two widths of 16-bit sums. The tests on
 * embedded tables share one path: load the table into a pool, bind the integral images with
 * fpkf_kfInitialCascade, call kfSetImagesForHaarClassifierCascade, then run windows. That order
 * matters, since a run works on what the calls before it have set up.
 */
#include "face/haar.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>

#include "face/cascade.h"
#include "face/embedded.h"
#include "face/haar_features.h"
#include "face/images.h"

namespace tov {
namespace {

using test::Bindings;

// Each pixel in the box adds weight times its value. Parts of a feature may overlap, and at shared
// pixels their weights add up.
struct Part {
    int weight, x, y, width, height;
};
/// A feature as a table stores it, and what it stands for at scale 1.
struct Feature {
    int type;
    // Boxes as x, y, width, height. In types 6 and 7 A and B are separate boxes of equal area; in
    // the other types A is the whole and B a box inside it. D is the second positive cell of type
    // 5 and stays zero elsewhere.
    std::array<uint8_t, 4> A, B, D;
    // What naiveVote adds up. In type 3 the -1 covers all of A, so pixels of the middle third
    // count 3 - 1 = 2; in type 10 it covers only what B leaves of A.
    std::vector<Part> parts;
};
// In each row the weighted areas cancel, so an even window gives 0: the row of type 11 has 4 * 5 *
// 3 = 60 against 5 * 12 = 60. The parts must describe the same pixels as A, B and D, or the
// expected vote belongs to another feature.
const Feature kFeatures[] = {
    {1, {3, 4, 8, 5}, {3, 4, 4, 5}, {}, {{1, 3, 4, 4, 5}, {-1, 7, 4, 4, 5}}},
    {2, {3, 4, 6, 8}, {3, 4, 6, 4}, {}, {{1, 3, 4, 6, 4}, {-1, 3, 8, 6, 4}}},
    {3, {2, 3, 9, 5}, {5, 3, 3, 5}, {}, {{3, 5, 3, 3, 5}, {-1, 2, 3, 9, 5}}},
    {4, {2, 3, 5, 9}, {2, 6, 5, 3}, {}, {{3, 2, 6, 5, 3}, {-1, 2, 3, 5, 9}}},
    {5,
     {4, 4, 8, 6},
     {4, 4, 4, 3},
     {8, 7, 4, 3},
     {{1, 4, 4, 4, 3}, {1, 8, 7, 4, 3}, {-1, 8, 4, 4, 3}, {-1, 4, 7, 4, 3}}},
    {6, {2, 5, 4, 6}, {10, 5, 4, 6}, {}, {{1, 10, 5, 4, 6}, {-1, 2, 5, 4, 6}}},  // in one row
    {6, {2, 2, 4, 4}, {9, 4, 4, 4}, {}, {{1, 9, 4, 4, 4}, {-1, 2, 2, 4, 4}}},    // half a height lower
    {6, {2, 2, 4, 4}, {6, 6, 4, 4}, {}, {{1, 6, 6, 4, 4}, {-1, 2, 2, 4, 4}}},    // corner to corner
    {6, {9, 2, 4, 4}, {5, 6, 4, 4}, {}, {{1, 5, 6, 4, 4}, {-1, 9, 2, 4, 4}}},
    {7, {2, 3, 6, 3}, {8, 6, 3, 6}, {}, {{1, 8, 6, 3, 6}, {-1, 2, 3, 6, 3}}},
    {7, {9, 3, 6, 3}, {6, 6, 3, 6}, {}, {{1, 6, 6, 3, 6}, {-1, 9, 3, 6, 3}}},
    {8, {2, 3, 9, 5}, {8, 3, 3, 5}, {}, {{3, 8, 3, 3, 5}, {-1, 2, 3, 9, 5}}},
    {9, {2, 3, 5, 9}, {2, 3, 5, 3}, {}, {{3, 2, 3, 5, 3}, {-1, 2, 3, 5, 9}}},
    {10, {1, 0, 12, 19}, {10, 0, 3, 19}, {}, {{3, 10, 0, 3, 19}, {-1, 1, 0, 9, 19}}},
    {10, {1, 0, 12, 19}, {1, 0, 3, 19}, {}, {{3, 1, 0, 3, 19}, {-1, 4, 0, 9, 19}}},
    {11, {2, 1, 5, 12}, {2, 10, 5, 3}, {}, {{4, 2, 10, 5, 3}, {-1, 2, 1, 5, 12}}},
};

constexpr int kPerBin = 8;  ///< the vote is the value over this, from 24 on

/// One stage with one feature.
std::vector<uint8_t> tableOf(const Feature& f) {
    std::vector<uint8_t> table;
    const auto put = [&](int32_t v) {
        // Low byte first: 258 is stored as 2, 1, 0, 0.
        for (int i = 0; i < 4; ++i) table.push_back(static_cast<uint8_t>(v >> 8 * i));
    };
    for (const int32_t v : {0, 1, 20, 20, 1}) put(v);
    // Eleven counts, one for each type, with a 1 at the type of the feature: type 3 gives 0, 0, 1
    // and then eight zeros.
    for (int type = 1; type <= 11; ++type) put(type == f.type);
    put(0);
    for (const auto& r : {f.A, f.B}) table.insert(table.end(), r.begin(), r.end());
    // Only type 5 has a third box, so its feature takes 12 bytes and any other takes 8.
    if (f.type == 5) table.insert(table.end(), f.D.begin(), f.D.end());
    // This offset and the factor after it have to lead to the same bins as the formula in
    // naiveVote. Both places use 24 * kPerBin, so that a value of 0 falls into bin 24.
    put(8192 - ((24 * kPerBin) << 14));
    put((1 << 21) / kPerBin);
    for (int i = 0; i < kLutBins; ++i) {
        // Entry i holds i, in two bytes. With one feature in the stage, the stage sum is then the
        // number of the bin itself and can be compared directly.
        table.push_back(static_cast<uint8_t>(i));
        table.push_back(0);
    }
    return table;
}

// The reference for the first test: it reads the upright window pixel by pixel, without integral
// images, so one number serves for all four directions.
int naiveVote(const Feature& f, const test::Gray& window) {
    int value = 0;
    for (const Part& p : f.parts) {
        for (int y = p.y; y < p.y + p.height; ++y) {
            for (int x = p.x; x < p.x + p.width; ++x) value += p.weight * window(x, y);
        }
    }
    // Adding half a bin rounds to the nearest one: 3 gives 199 >> 3 = 24 and 4 gives 200 >> 3 =
    // 25. Values below -196 would come out negative and are held at bin 0. The shift by 3 is the
    // division by kPerBin, so the two must change together.
    return std::clamp((value + 24 * kPerBin + kPerBin / 2) >> 3, 0, kLutBins - 1);
}

TEST(HaarCascade, EachFeatureTurnsWithTheWindow) {
    constexpr int kLeft = 9, kTop = 13, kUnit = 1 << 14;  // an invNorm that leaves values as they are
    // Each of the three tables is ordered by direction, so entry d - 1 goes with offsets[d - 1]
    // and packedCodes[d - 1].
    constexpr decltype(&kfComputeStageSum) kSums[] = {kfComputeStageSum, kfComputeStageSum2,
                                                      kfComputeStageSum3, kfComputeStageSum4};
    constexpr decltype(&kfComputeShortStageSum_8) kShort[] = {
        kfComputeShortStageSum_8, kfComputeShortStageSum2_8, kfComputeShortStageSum3_8,
        kfComputeShortStageSum4_8};
    constexpr decltype(&kfComputeShortStageSum_9) kLong[] = {
        kfComputeShortStageSum_9, kfComputeShortStageSum2_9, kfComputeShortStageSum3_9,
        kfComputeShortStageSum4_9};
    std::mt19937 random(3);
    std::array<std::array<int, 20>, 20> pixels;
    for (auto& row : pixels) {
        // Pixels of 0 to 6 keep the values small: the first feature has 20 pixels on either side,
        // so it stays within -120 to 120, which is bin 9 to 39.
        for (int& p : row) p = static_cast<int>(random() % 7);
    }
    const test::Gray upright = [&](int x, int y) {
        return pixels[static_cast<size_t>(y)][static_cast<size_t>(x)];
    };
    for (const Feature& f : kFeatures) {
        const std::vector<uint8_t> table = tableOf(f);
        const test::Pool24MiB memory;
        KfdHaarCascade* const cascade = fpkf_LoadLUTHidCascade(memory, nullptr, table.data(), 5);
        ASSERT_TRUE(cascade);
        const int expected = naiveVote(f, upright);
        for (int d = 1; d <= 4; ++d) {
            Bindings image([&](int x, int y) {
                const int wx = x - kLeft, wy = y - kTop;
                // Around the window lies 9, a value no pixel inside can have, so a box that
                // reaches over the edge tends to change the sum.
                return wx >= 0 && wx < 20 && wy >= 0 && wy < 20 ? test::turnedPixel(upright, d, wx, wy) : 9;
            });
            // Bound again for every direction, because each pass has its own image, which is gone
            // when the pass ends.
            fpkf_kfInitialCascade(cascade, &image.sum, &image.squares, &image.sum16);
            const KfdHaarStage& stage = cascade->stages[0];
            EXPECT_EQ(kSums[d - 1](&stage, stage.offsets[d - 1][4], kUnit, &image.sum.at(kLeft, kTop)),
                      expected)
                << "type " << f.type << ", direction " << d;
            EXPECT_EQ(kShort[d - 1](&stage, stage.packedCodes[d - 1], kUnit, &image.sum16.at(kLeft, kTop)),
                      expected)
                << "type " << f.type << ", direction " << d;
            // The same 16-bit sums laid out with 512 columns instead of 256. Row y starts at 512 *
            // y, and only the 65 columns that hold sums are copied. The packed codes stay the same
            // for both layouts.
            std::vector<uint16_t> wide(512 * 65);
            for (int y = 0; y < 65; ++y)
                std::copy_n(&image.sum16.at(0, y), 65, &wide[static_cast<size_t>(512 * y)]);
            EXPECT_EQ(kLong[d - 1](&stage, stage.packedCodes[d - 1], kUnit, &wide[512 * kTop + kLeft]),
                      expected);
        }
    }
}

/// Cells stay equal at every scale, so features move a little.
TEST(HaarCascade, FeaturesScaleInWholeCells) {
    const auto place = [](int type, std::array<uint8_t, 4> A, std::array<uint8_t, 4> B, int scale10) {
        // Packs a box as the table's bytes would read, x lowest: {16, 8, 4, 9} becomes 0x09040810.
        const auto word = [](std::array<uint8_t, 4> r) {
            return static_cast<uint32_t>(r[0] | r[1] << 8 | r[2] << 16 | r[3] << 24);
        };
        const uint32_t words[3] = {word(A), word(B), 0};
        const PlacedFeature f = placeFeature(type, words, scale10);
        return std::vector<int>{f.whole.x, f.whole.y, f.a, f.b, f.part.x};
    };
    EXPECT_EQ(place(1, {16, 8, 4, 9}, {16, 8, 2, 9}, 1024), (std::vector{16, 8, 2, 9, 0}));
    // The scale is in 1024ths, so 1228 is about 1.2. The corner goes from 16, 8 to 19, 10, and the
    // height from 9 to 11. The cell of 2 becomes 3, which makes the whole 6 wide instead of 4.
    EXPECT_EQ(place(1, {16, 8, 4, 9}, {16, 8, 2, 9}, 1228), (std::vector{19, 10, 3, 11, 0}));
    EXPECT_EQ(place(10, {1, 0, 12, 19}, {10, 0, 3, 19}, 1024), (std::vector{1, 0, 3, 19, 10}));
    // Here the cell stays 3 wide although 3 * 1.2 is 3.6, while the part's x moves from 10 to 12.
    // A cell's width is thus not simply its own rounded product.
    EXPECT_EQ(place(10, {1, 0, 12, 19}, {10, 0, 3, 19}, 1228), (std::vector{1, 0, 3, 23, 12}));
}

test::Gray blobs() {
    // The values run from 90 to 90 + 96 + 60 = 246, so they fit a byte without being cut.
    return [](int x, int y) { return 90 + (x * x / 3 + y * 5) % 97 + (x / 7 + y / 5) % 3 * 30; };
}

/// The table of heads turned to the right stores only what the mirror changes.
TEST(HaarCascade, AMirroredTableSeesTheMirroredImage) {
    const test::Pool24MiB memory;
    KfdHaarCascade* const left = fpkf_LoadLUTHidCascade(memory, nullptr, embedded::haar_yaw60.data(), 5);
    // The second table is loaded with the first cascade as its base, so left has to be loaded
    // before it, here from the same pool.
    KfdHaarCascade* const right = fpkf_LoadLUTHidCascade(memory, left, embedded::haar_yawn60.data(), 5);
    const test::Gray gray = blobs();
    Bindings image(gray), mirrored([&](int x, int y) { return gray(Bindings::kSide - 1 - x, y); });
    fpkf_kfInitialCascade(left, &image.sum, &image.squares, &image.sum16);
    fpkf_kfInitialCascade(right, &mirrored.sum, &mirrored.squares, &mirrored.sum16);
    int results[2] = {};
    for (int y = 0; y < 40; y += 3) {
        for (int x = 0; x < 44; ++x) {
            // A window at x covers columns x to x + 19. In the mirrored picture these are 63 - (x
            // + 19) to 63 - x, so the window starts at 44 - x.
            const KfdPoint at{x, y}, across{44 - x, y};
            int32_t ignored;
            kfSetImagesForHaarClassifierCascade(left, 0, 1);
            kfSetImagesForHaarClassifierCascade(right, 0, 1);
            const int32_t result = kfRunLUTHaarClassifierCascade(left, at, 1, 4, &ignored);
            ASSERT_EQ(kfRunLUTHaarClassifierCascade(right, across, 1, 4, &ignored), result) << x << ", " << y;
            // Slot 1 counts negative results and slot 0 the rest. Both must occur often, since
            // equal results would prove little if all windows ended alike.
            ++results[result < 0];
        }
    }
    EXPECT_GT(results[0], 20);
    EXPECT_GT(results[1], 20);  // passed the first stage
}

TEST(HaarCascade, AFlatWindowShowsNothing) {
    const test::Pool24MiB memory;
    KfdHaarCascade* const cascade = fpkf_LoadLUTHidCascade(memory, nullptr, embedded::haar_frontal.data(), 5);
    Bindings flat([](int, int) { return 200; });
    fpkf_kfInitialCascade(cascade, &flat.sum, &flat.squares, &flat.sum16);
    kfSetImagesForHaarClassifierCascade(cascade, 0, 1);
    // Starts at 5 so that the 0 expected below must have been written by the run.
    int32_t confidence = 5;
    EXPECT_EQ(kfRunLUTHaarClassifierCascade(cascade, {3, 4}, 1, 4, &confidence), 0);
    EXPECT_EQ(confidence, 0);
}

/// On halved pixels the quick twins come to the same stage as a cascade on the same halved image.
TEST(HaarCascade, SixteenBitsAreEnoughAtTheSmallestScale) {
    const test::Pool24MiB memory;
    KfdHaarCascade* const cascade = fpkf_LoadLUTHidCascade(memory, nullptr, embedded::haar_frontal.data(), 5);
    const test::Gray gray = blobs();
    // Halving is what makes 16 bits enough: a window sums to at most 20 * 20 * 127 = 50800, below
    // 65536, while whole pixels could reach 102000.
    Bindings image([&](int x, int y) { return gray(x, y) / 2; });
    fpkf_kfInitialCascade(cascade, &image.sum, &image.squares, &image.sum16);
    kfSetImagesForHaarClassifierCascade(cascade, 0, 1);
    for (int y = 0; y < 44; y += 5) {
        for (int x = 0; x < 44; x += 3) {
            // The place is an index into sums of 256 columns: x = 3, y = 5 gives 1283.
            // ComputeInvVar_FT has to fill in invNorm before runClassifier_8 gets the window.
            KfdWindow window{y * 256 + x, 0};
            ComputeInvVar_FT(cascade, 0, &window, 1);
            ASSERT_GT(window.invNorm, 0);
            int32_t wide = 0, narrow = 0;
            const int32_t result = kfRunLUTHaarClassifierCascade(cascade, {x, y}, 3, 4, &wide);
            // The two functions take the 3 and the 4 in opposite order.
            EXPECT_EQ(runClassifier_8(cascade, &window, 4, 3, &narrow, 0), result) << x << ", " << y;
            // Given stageCount as its last argument, the run has no stage left to fail at: it
            // returns 1 and sets the confidence to 0.
            EXPECT_EQ(runClassifier_8(cascade, &window, 4, 3, &narrow, cascade->stageCount), 1);
            EXPECT_EQ(narrow, 0);
        }
    }
}

/// The same for images of 512 columns, whose sums of squares lie at the same places.
TEST(HaarCascade, SixteenBitsAreEnoughInWiderImages) {
    constexpr int kColumns = 512, kSide = Bindings::kSide;
    const test::Pool24MiB memory;
    KfdHaarCascade* const cascade = fpkf_LoadLUTHidCascade(memory, nullptr, embedded::haar_frontal.data(), 5);
    const test::Gray gray = blobs();
    Bindings image([&](int x, int y) { return gray(x, y) / 2; });
    test::OwnImage<uint16_t> sums{kColumns, kSide + 1, KFD_DEPTH_S16};
    test::OwnImage<uint32_t> squares{kColumns, kSide + 1, KFD_DEPTH_S32};
    // Pitches are in bytes, so 512 columns make 1024 for the 16-bit sums and 2048 for the 32-bit
    // squares.
    ikfIntegralImage_8u16u_32s_C1R_Sparse_32shift(image.levels[0]->pixels, kSide, sums.data(), 2 * kColumns,
                                                  squares.data(), 4 * kColumns, {kSide, kSide});
    fpkf_kfInitialCascade(cascade, &image.sum, &squares, &sums);
    kfSetImagesForHaarClassifierCascade(cascade, 0, 1);
    for (int y = 0; y < 44; y += 5) {
        for (int x = 0; x < 44; x += 3) {
            // Indexes follow the 512 columns here, so x = 3, y = 5 gives 2563.
            KfdWindow window{y * kColumns + x, 0};
            ComputeInvVar_FD(cascade, 0, &window, 1);
            ASSERT_GT(window.invNorm, 0);
            int32_t wide = 0, narrow = 0;
            const int32_t result = kfRunLUTHaarClassifierCascade(cascade, {x, y}, 3, 4, &wide);
            EXPECT_EQ(runClassifier_9(cascade, &window, 4, 3, &narrow, 0), result) << x << ", " << y;
        }
    }
}

}  // namespace
}  // namespace tov
