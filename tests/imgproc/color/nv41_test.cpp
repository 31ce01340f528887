/*
 * Checks the chroma conversions between NV21 and NV41, where one NV41 pair stands for two by two
 * NV21 pairs, and then how the colour threads start when memory runs out. Picture owns random
 * planes together with the image that points into them, and the tests of values work out the
 * expected bytes from the source through Picture::at. Separate destinations are filled from
 * another seed, so that bytes a conversion leaves alone can be told from those it writes.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <vector>

#include "support/fail.h"
#include "tovalin/toolkit/color.h"

namespace tov {
namespace {

using Image = __tag_PXFR_OFFSCREEN;

struct Picture {
    std::vector<uint8_t> luma, chroma;
    // Points into luma and chroma, so a copied Picture still refers to the planes of the one it
    // came from until its pointers are set anew.
    Image image{};

    Picture(uint32_t format, int width, int height, int pitch, uint32_t seed)
        : luma(size_t(pitch * height)), chroma(luma.size() / 2) {
        std::mt19937 random(seed);
        for (auto* plane : {&luma, &chroma})
            for (uint8_t& b : *plane) b = static_cast<uint8_t>(random());
        image = {format, width, height, {luma.data(), chroma.data()}, {pitch, pitch}};
    }
    /// A component of a pair; indices beyond an edge mean the edge.
    int at(int row, int pair, int component, int pairs) const {
        // The last row is not held like the first, so row must not pass it. With pitch 11, row 1,
        // pair 2 and component 1 lie at byte 11 + 4 + 1 = 16.
        return chroma[size_t(std::max(row, 0) * image.pitches[1] + 2 * std::clamp(pair, 0, pairs - 1) +
                             component)];
    }
};

const struct { int width, height, pitch; } kSizes[] = {{4, 4, 4}, {8, 12, 11}, {36, 8, 40}, {1032, 8, 1032}};

TEST(Nv41, HoldsTheMeanOfFourPairs) {
    for (const auto& [width, height, pitch] : kSizes) {
        const Picture nv21(TOV_NV21, width, height, pitch, 1);
        Picture nv41(TOV_NV41, width, height, pitch, 2), cleared = nv41;
        cleared.image.planes[0] = cleared.luma.data();
        cleared.image.planes[1] = cleared.chroma.data();
        // The first conversion must leave the rest of the plane as it was, the second must zero
        // it, padding included.
        std::vector<uint8_t> expected = nv41.chroma, expectedCleared(nv41.chroma.size(), 0);
        for (int i = 0; i < height / 4; ++i)
            for (int j = 0; j < width / 4; ++j)
                for (int c = 0; c < 2; ++c) {
                    // Starting at 2 rounds the quarter to nearest: 10, 11, 12 and 13 make 48,
                    // which gives 12.
                    int sum = 2;
                    for (int k = 0; k < 4; ++k) sum += nv21.at(2 * i + k / 2, 2 * j + k % 2, c, width / 2);
                    const auto at = size_t(i * pitch + 2 * j + c);
                    expected[at] = expectedCleared[at] = static_cast<uint8_t>(sum / 4);
                }
        ASSERT_EQ(qcvColorNV21toNV41(&nv21.image, &nv41.image), 0);
        EXPECT_EQ(nv41.chroma, expected) << width;
        ASSERT_EQ(qcvColorNV21toNV41_2(&nv21.image, &cleared.image), 0);
        EXPECT_EQ(cleared.chroma, expectedCleared) << width;
        EXPECT_TRUE(std::equal(nv21.luma.begin(), nv21.luma.begin() + width, cleared.luma.begin()));
    }
}

TEST(Nv41, TakesPitchZeroForTheRowsOfNv21) {
    for (const auto convert :
         {qcvColorNV21toNV41, qcvColorNV21toNV41_2, qcvColorNV41toNV21, qcvColorNV41toNV21_2}) {
        const bool shrinks = convert == qcvColorNV21toNV41 || convert == qcvColorNV21toNV41_2;
        const Picture source(shrinks ? TOV_NV21 : TOV_NV41, 8, 12, 8, 1);
        // Both destinations start from seed 2, so they can differ only by what the conversions
        // write.
        Picture named(shrinks ? TOV_NV41 : TOV_NV21, 8, 12, 8, 2), unnamed(named.image.format, 8, 12, 8, 2);
        Image in = source.image;
        ASSERT_EQ(convert(&in, &named.image), 0);
        for (int p = 0; p < 2; ++p) in.pitches[p] = unnamed.image.pitches[p] = 0;
        ASSERT_EQ(convert(&in, &unnamed.image), 0);
        EXPECT_EQ(unnamed.luma, named.luma);
        EXPECT_EQ(unnamed.chroma, named.chroma);
    }
}

TEST(Nv41, BecomesNv21BetweenItsSamples) {
    for (const auto& [width, height, pitch] : kSizes) {
        const int pairs = width / 4;
        Picture nv41(TOV_NV41, width, height, pitch, 1);
        Picture right(TOV_NV21, width, height, pitch, 2), left(TOV_NV21, width, height, pitch, 2);
        ASSERT_EQ(qcvColorNV41toNV21(&nv41.image, &right.image), 0);
        ASSERT_EQ(qcvColorNV41toNV21_2(&nv41.image, &left.image), 0);
        for (int i = 0; i < height / 4; ++i)
            for (int j = 0; j < pairs; ++j)
                for (int c = 0; c < 2; ++c) {
                    SCOPED_TRACE(testing::Message() << width << ": " << i << ", " << j);
                    const auto in = [&](int row, int pair) { return nv41.at(row, pair, c, pairs); };
                    const auto out = [&](const Picture& p, int row, int pair) {
                        return p.at(2 * i + row, 2 * j + pair, c, 2 * pairs);
                    };
                    // In the first row above equals here, and at the last pair next does, so the
                    // averages there lean on the edge sample.
                    const int here = in(i, j), above = in(i - 1, j);
                    const int next = in(i, j + 1), nextAbove = in(i - 1, j + 1);
                    // The sample sits at the lower left of its two by two block; the others are
                    // averaged with the next pair and the row above, so 10 and 13 give 12.
                    ASSERT_EQ(out(left, 1, 0), here);
                    ASSERT_EQ(out(left, 1, 1), (here + next + 1) / 2);
                    ASSERT_EQ(out(left, 0, 0), (here + above + 1) / 2);
                    ASSERT_EQ(out(left, 0, 1), (here + next + above + nextAbove + 2) / 4);

                    const int before = in(i, j - 1), beforeAbove = in(i - 1, j - 1);
                    // This variant puts the sample of the row above at the upper right, so the
                    // last source row is seen only in averages.
                    ASSERT_EQ(out(right, 0, 1), above);
                    ASSERT_EQ(out(right, 0, 0), (above + beforeAbove + 1) / 2);
                    ASSERT_EQ(out(right, 1, 1), (above + here + 1) / 2);
                    ASSERT_EQ(out(right, 1, 0), (above + beforeAbove + here + before + 2) / 4);
                }

        // Source and result now share planes, which destroys nv41, so this comes last. Output rows
        // 2i and 2i + 1 never lie above source row i, and each source row has to be read before it
        // is overwritten. Padding is not compared, as the seeds differ.
        Image inPlace = nv41.image;
        inPlace.format = TOV_NV21;
        ASSERT_EQ(qcvColorNV41toNV21_2(&nv41.image, &inPlace), 0);
        for (int y = 0; y < height / 2; ++y)
            EXPECT_TRUE(std::equal(&left.chroma[size_t(y * pitch)], &left.chroma[size_t(y * pitch)] + width,
                                   &nv41.chroma[size_t(y * pitch)]))
                << width << ", row " << y;
    }
}

TEST(Nv41, RefusesWhatItCannotHold) {
    Picture nv21(TOV_NV21, 10, 8, 12, 1), nv41(TOV_NV41, 10, 8, 12, 2);
    const std::vector<uint8_t> before = nv41.chroma;
    EXPECT_EQ(qcvColorNV21toNV41(&nv21.image, &nv41.image), -2) << "not whole blocks";
    EXPECT_EQ(qcvColorNV21toNV41(nullptr, &nv41.image), -1);
    EXPECT_EQ(nv41.chroma, before);
    // A width of 8 makes whole blocks, so the call gets past the size check and 4 reports the
    // failed allocation.
    nv21.image.width = nv41.image.width = 8;
    test::FailAllocation fail(1);
    EXPECT_EQ(qcvColorNV41toNV21_2(&nv41.image, &nv21.image), 4);
}

TEST(ColorThreads, LeaveNothingBehindWithoutMemory) {
    // Fails the first allocation, then the second, and so on, until a start meets no failure. The
    // record is released before the break, so the successful one is not left over.
    for (int n = 1;; ++n) {
        test::FailAllocation fail(n);
        QcvColorCvtThreadRecord* const record = qcvColorCvtInit_MultiThreads(nullptr);
        EXPECT_TRUE(!record || qcvColorCvtUnInit_MultiThreads(nullptr, record) == 0);
        if (!fail.happened()) break;
        EXPECT_FALSE(record);
    }
    EXPECT_EQ(qcvColorCvtUnInit_MultiThreads(nullptr, nullptr), -1);
}

}  // namespace
}  // namespace tov
