/*
 * Moves a pair of pictures, the chroma and a disparity map by known shifts, then looks up for
 * every output pixel where it must have come from. The main picture, luma, chroma and map share
 * one shift and the other picture has its own. What comes from outside is 0, or 128 in the chroma,
 * and the row spans tell which columns are filled.
 */
#include "engine/variants/correct_pair.h"

#include <gtest/gtest.h>

#include "engine/selfcalib/pictures.h"
#include "support/pools.h"

namespace tov {
namespace {

using test::Picture;

constexpr int kWidth = 60, kHeight = 40;

TEST(CorrectPair, EverythingMovesToItsPlace) {
    const Picture main(kWidth, kHeight, test::textureAt),
        aux(kWidth, kHeight, [](int x, int) { return 50 + 2 * x; });
    std::vector<int16_t> map(kWidth * kHeight);
    // Columns below 20 hold no value; the others hold 300 plus their row, so a wrong row shows.
    for (int i = 0; i < kWidth * kHeight; ++i)
        map[static_cast<size_t>(i)] = static_cast<int16_t>(i % kWidth >= 20 ? 300 + i / kWidth : 0);
    // The main picture moves by whole pixels, the other one by a half.
    const RectifyingPair correction{Mat3::translation(6, -4), Mat3::translation(-2.5, 0)};
    test::Pool pool;
    // Chroma comes in full size, then with one pair for two by two pixels.
    for (const int perPair : {1, 2}) {
        const int w = kWidth / perPair, h = kHeight / perPair;
        std::vector<ChromaPair> chroma(static_cast<size_t>(w * h)), chromaOut(chroma.size());
        for (int i = 0; i < w * h; ++i)
            chroma[static_cast<size_t>(i)] = {static_cast<uint8_t>(i % w), static_cast<uint8_t>(200 + i / w)};
        // Every picture starts at 7, so the zeros expected outside must have been written.
        const auto blank = [](int, int) { return 7; };
        Picture mainOut(kWidth, kHeight, blank), auxOut(kWidth, kHeight, blank),
            lumaOut(kWidth, kHeight, blank), mask(kWidth, kHeight, blank);
        std::vector<int16_t> mapOut(map.size(), 7);
        std::vector<RowSpan> spans(kHeight), mapSpans(kHeight);
        // The main picture also goes in as the luma, so both outputs have to be equal.
        const PairSource source{main, aux, main, {chroma.data(), w, h, 2 * w}};
        const PairTarget target{mainOut, auxOut, lumaOut, {chromaOut.data(), w, h, 2 * w}};
        warpCorrectedPairAndMap(
            pool, source, {map.data(), kWidth, kHeight, 2 * kWidth}, correction, target,
            {{mapOut.data(), kWidth, kHeight, 2 * kWidth}, mapSpans.data(), mask, spans.data()});
        EXPECT_EQ(mainOut.pixels, lumaOut.pixels);
        for (int y = 0; y < kHeight; ++y) {
            // Row y shows source row y + 4, so the last four rows have no source. The map's values
            // begin at column 20 + 6 = 26.
            const bool shown = y < kHeight - 4;
            EXPECT_EQ(spans[static_cast<size_t>(y)].x_begin, shown ? 6 : -1);
            EXPECT_EQ(mapSpans[static_cast<size_t>(y)].x_begin, shown ? 26 : -1);
            EXPECT_EQ(mapSpans[static_cast<size_t>(y)].x_end, shown ? kWidth : -1);
            for (int x = 0; x < kWidth; ++x) {
                const auto at = static_cast<size_t>(y * kWidth + x), from = at + 4 * kWidth - 6;
                const bool inside = x >= 6 && shown;
                ASSERT_EQ(mainOut.pixels[at], inside ? main.pixels[from] : 0) << x << ", " << y;
                EXPECT_EQ(mapOut[at], inside ? map[from] : 0);
                EXPECT_EQ(mask.pixels[at], inside ? 255 : 0);
                // Reading 2.5 columns further right gives 50 + 2 (x + 2.5) = 55 + 2x. The last
                // three columns would need samples beyond the edge.
                EXPECT_EQ(auxOut.pixels[at], x < kWidth - 3 ? 55 + 2 * x : 0);
            }
        }
        for (int i = 0; i < w * h; ++i) {
            // The source position of this pair; the shift of 6 and 4 pixels becomes 3 and 2 pairs
            // in the half-size chroma.
            const int x = i % w - 6 / perPair, y = i / w + 4 / perPair;
            const bool inside = x >= 0 && y < h;
            EXPECT_EQ(chromaOut[static_cast<size_t>(i)].v, inside ? x : 128);
            EXPECT_EQ(chromaOut[static_cast<size_t>(i)].u, inside ? 200 + y : 128);
        }
    }
}

}  // namespace
}  // namespace tov
