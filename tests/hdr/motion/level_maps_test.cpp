/*
 * Compares bitmaps and gradient maps with a slow model that works out each sample by itself.
 * `sampleAt` and `placeInLevel` are that model, and `mapOf` gives the shape of the map for a case.
 * The functions for hosts are then held against `markAbove` and `markGradients`, which the model
 * has covered. The last tests deal with whole sets of frames, where thresholds are chosen so that
 * differently exposed frames get comparable bitmaps.
 */
#include "hdr/motion/level_maps.h"

#include <gtest/gtest.h>

#include <random>

#include "hdr/motion/frame_maps.h"
#include "support/fail.h"
#include "support/hdr/many_frames.h"
#include "tovalin/toolkit/hdr_motion.h"

namespace tov {
namespace {

// The generator is fixed by the standard, so a seed gives the same bytes on every platform and a
// failure can be repeated.
std::vector<uint8_t> noise(size_t count, unsigned seed = 1) {
    std::mt19937 random(seed);
    std::vector<uint8_t> all(count);
    for (uint8_t& v : all) v = static_cast<uint8_t>(random() >> 11);
    return all;
}

/// Luma of sample (x, y), by the meaning of the layouts: the middle of a cell of 2^shift pixels.
int sampleAt(const std::vector<uint8_t>& plane, const LevelShape& l, int x, int y) {
    // With a shift of 2 a cell is 4 pixels wide, and sample 3 is read at pixel 3 * 4 + 2 = 14.
    // With a shift of 0 the sample is the pixel itself.
    const int every = 1 << l.shift, px = x * every + every / 2, py = y * every + every / 2;
    // Three-byte levels are read at their own size: the shift plays no part, the row length is
    // `pitch3`, and the middle byte of each pixel counts.
    if (l.pixelBytes == 3) return plane[static_cast<size_t>(y * l.pitch3 + 3 * x + 1)];
    return plane[static_cast<size_t>(py * l.pitch + l.pixelBytes * px)];
}

/// Which sample of the level a sample of the map shows, along one side.
int placeInLevel(int at, int mapSide, int levelSide, int kind) {
    if (kind == 0) return at;
    // Each side is cut into four tiles, and the map shows one window out of each. For kind 1, a
    // map side of 53 and a level side of 107, windows are 13 long and tiles 26.
    const int window = mapSide / 4, tile = levelSide / 4;
    // The last window also takes the remainder of the division. A map side below 4 has windows of
    // length 0, and the check avoids dividing by it.
    const int which = window ? std::min(at / window, 3) : 3;
    // The origin centres the window in its tile: a window of 1/2, 1/4 or 1/8 of the tile starts at
    // 1/4, 3/8 or 7/16 of it.
    const int origin = kind == 1 ? levelSide / 16 : kind == 2 ? 3 * tile / 8 : 7 * tile / 16;
    // In the example above, sample 20 belongs to window 1 and lands at 26 + 6 + 20 - 13 = 39.
    return which * tile + origin + at - which * window;
}

struct Case {
    LevelShape level;
    int kind;
};
// Widths such as 67 and 75 leave the last byte of a bitmap row partly used. The largest case needs
// 420 * 350 = 147000 bytes, so 200000 bytes of noise are enough for each; larger cases need more
// noise.
const Case kCases[] = {
    {{0, 67, 67, 21, 0, 1}, 0},    {{0, 80, 64, 24, 0, 1}, 0},   {{2, 300, 75, 50, 0, 1}, 0},
    {{1, 260, 65, 33, 0, 2}, 0},   {{0, 0, 40, 19, 125, 3}, 0},  {{0, 107, 107, 101, 0, 1}, 1},
    {{1, 216, 106, 90, 0, 1}, 1},  {{1, 440, 106, 90, 0, 2}, 1}, {{0, 211, 211, 170, 0, 1}, 2},
    {{0, 420, 411, 350, 0, 1}, 3},
};

MapShape mapOf(const Case& c, bool bits) {
    // Each kind halves the sides once more, so a level 411 wide gives a map of 51 for kind 3.
    const int width = c.level.width >> c.kind, height = c.level.height >> c.kind;
    return {width, height, bits ? (width + 7) / 8 : width, c.kind};
}

TEST(LevelMaps, BitmapsMarkWhatIsAboveTheThreshold) {
    const std::vector<uint8_t> plane = noise(200000);
    for (const Case& c : kCases) {
        const MapShape map = mapOf(c, true);
        std::vector<uint8_t> bits(static_cast<size_t>(map.stride * map.height));
        Scratch scratch;
        ASSERT_EQ(markAbove(plane.data(), c.level, 99, bits.data(), map, scratch), Status::ok);
        // With several bytes per pixel only rows of whole windows are compared, such as 44 of 45;
        // the remainder is left out.
        const int rows = c.kind && c.level.pixelBytes != 1 ? map.height / 4 * 4 : map.height;
        for (int y = 0; y < rows; ++y)
            for (int x = 0; x < map.width; ++x) {
                // The comparison is strict: a sample of exactly 99 leaves its bit clear.
                const bool above = sampleAt(plane, c.level, placeInLevel(x, map.width, c.level.width, c.kind),
                                            placeInLevel(y, map.height, c.level.height, c.kind)) > 99;
                // Bits run from the lowest upwards, so sample 10 is bit 2 of byte 1.
                ASSERT_EQ(bits[static_cast<size_t>(y * map.stride + x / 8)] >> x % 8 & 1, above)
                    << c.kind << ' ' << c.level.pixelBytes << ": " << x << ' ' << y;
            }
    }
}

TEST(LevelMaps, GradientMapsHaveTheSignsOfBothDifferences) {
    const std::vector<uint8_t> plane = noise(200000);
    for (const Case& c : kCases) {
        // Gradient maps refuse three-byte pixels, as the test of refusals shows.
        if (c.level.pixelBytes == 3) continue;
        const MapShape map = mapOf(c, false);
        // Signs run from 0 to 3, so a 9 that is left over gives away a sample that was never
        // written.
        std::vector<uint8_t> signs(static_cast<size_t>(map.stride * map.height), 9);
        ASSERT_EQ(markGradients(plane.data(), c.level, signs.data(), map), Status::ok);
        const int tiles = c.kind ? 4 : 1,
                  rows = c.level.pixelBytes == 1 ? map.height : map.height / tiles * tiles;
        const auto inside = [&](int at, int side, int end) {  // the border repeats what is beside it
            const int window = side / tiles, which = std::min(at / window, tiles - 1);
            // Both neighbours have to lie in the same window, so its first and last samples take
            // the result of the one beside them. In a window from 13 to 25, sample 13 counts as 14
            // and 25 as 24.
            return std::clamp(at, which * window + 1, (which == tiles - 1 ? end : (which + 1) * window) - 2);
        };
        for (int y = 0; y < rows; ++y)
            for (int x = 0; x < map.width; ++x) {
                const int lx =
                              placeInLevel(inside(x, map.width, map.width), map.width, c.level.width, c.kind),
                          ly = placeInLevel(inside(y, map.height, rows), map.height, c.level.height, c.kind);
                const auto at = [&](int dx, int dy) { return sampleAt(plane, c.level, lx + dx, ly + dy); };
                // Bit 0 says that the sample above is brighter than the one below by more than 4,
                // bit 1 the same for left and right. With 25 below, 30 above sets the bit and 29
                // doesn't. A difference the other way gives 0.
                const int expected = (at(0, -1) > at(0, 1) + 4) + 2 * (at(-1, 0) > at(1, 0) + 4);
                ASSERT_EQ(signs[static_cast<size_t>(y * map.stride + x)], expected)
                    << c.kind << ' ' << c.level.pixelBytes << ": " << x << ' ' << y;
            }
    }
}

TEST(LevelMaps, RefuseMapsThatDontHoldTheLevel) {
    uint8_t plane[64]{}, map[64];
    Scratch scratch;
    // Refused are a map wider than its level, a kind beyond 3, and gradients of three-byte pixels.
    EXPECT_EQ(markAbove(plane, {0, 8, 8, 8, 0, 1}, 0, map, {9, 8, 1, 0}, scratch), Status::invalid);
    EXPECT_EQ(markAbove(plane, {0, 8, 8, 8, 0, 1}, 0, map, {8, 8, 1, 4}, scratch), Status::invalid);
    EXPECT_EQ(markGradients(plane, {0, 8, 8, 8, 24, 3}, map, {8, 8, 8, 0}), Status::invalid);
}

/// The same through the functions of hosts, whose long lists of arguments are easily mixed up.
TEST(LevelMaps, HostsGetTheSameMaps) {
    const std::vector<uint8_t> plane = noise(200000);
    for (const Case& c : kCases) {
        const LevelShape& l = c.level;
        const MapShape bits = mapOf(c, true), signs = mapOf(c, false);
        // Sized for one byte per sample, which is also enough for the bitmaps. Both buffers start
        // equal, so bytes that neither call writes can't make them differ.
        std::vector<uint8_t> a(static_cast<size_t>(signs.stride * signs.height)), b = a;
        std::vector<uint8_t> room(static_cast<size_t>(8 * bits.stride + 5));
        // The caller's memory is used from this position on, here as if 5 bytes were taken. The
        // call adds 8 rows of the bitmap: a stride of 9 ends at 5 + 72 = 77.
        int32_t used = 5;
        Scratch scratch;
        ASSERT_EQ(markAbove(plane.data(), l, 70, a.data(), bits, scratch), Status::ok);
        const int32_t marked =
            c.kind ? KME_CalBinaryInterleave(nullptr, plane.data(), l.shift, 0, 0, l.pitch, l.width, l.height,
                                             l.pitch3, b.data(), bits.width, bits.height, bits.stride, 70,
                                             c.kind, l.pixelBytes, room.data(), &used)
                   : KME_CalBinary(nullptr, plane.data(), l.shift, 0, 0, l.pitch, l.width, l.height, l.pitch3,
                                   b.data(), bits.stride, 70, l.pixelBytes, room.data(), &used);
        EXPECT_EQ(marked, TOV_OK);
        EXPECT_EQ(a, b);
        EXPECT_EQ(used, static_cast<int>(room.size()));
        if (l.pixelBytes == 3) continue;
        // Both buffers still hold the same bitmaps here, so the comparison below again concerns
        // only what the two calls write.
        ASSERT_EQ(markGradients(plane.data(), l, a.data(), signs), Status::ok);
        const int32_t signed_ =
            c.kind ? KME_CalBinaryInterleave_Grad(nullptr, plane.data(), l.shift, 0, 0, l.pitch, l.width,
                                                  l.height, 0, b.data(), signs.width, signs.height,
                                                  signs.stride, 0, c.kind, l.pixelBytes)
                   : KME_CalBinary_Grad(nullptr, plane.data(), l.shift, 0, 0, l.pitch, l.width, l.height, 0,
                                        b.data(), signs.stride, 0, l.pixelBytes);
        EXPECT_EQ(signed_, TOV_OK);
        EXPECT_EQ(a, b);
    }
}

TEST(LevelMaps, LargeLevelsAreCountedInPart) {
    const std::vector<uint8_t> plane(1100 * 1028, 9);
    // At a height of 1024 each sample is counted. At 1028 only every fourth is, along both sides:
    // 1100 / 4 = 275 and 1028 / 4 = 257.
    for (const auto& [height, expected] : {std::pair{1024, 1100 * 1024}, {1028, 275 * 257}}) {
        uint32_t histogram[256]{};
        KME_CalHistogramChannel(histogram, plane.data(), 0, 0, 0, 1100, 1100, height, 0, 1);
        EXPECT_EQ(histogram[9], static_cast<uint32_t>(expected));
    }
}

double shareSet(const std::vector<uint8_t>& bits) {
    int set = 0;
    for (uint8_t b : bits) set += __builtin_popcount(b);
    // Right only if rows fill whole bytes, as 128 samples in 16 bytes do; unused bits would lower
    // the share.
    return set / (8.0 * static_cast<double>(bits.size()));
}

TEST(FrameMaps, EveryExposureHasTheSameShareOfSetBits) {
    const test::Context c = test::makeContext();
    const std::vector<uint8_t> middle = noise(128 * 128);
    std::vector<uint8_t> dark = middle, bright = middle;
    // Three levels fall into one, about 1.2 % of the samples. The nearest threshold therefore
    // misses the wanted share by some 0.6 %, within the tolerance of 0.01.
    for (uint8_t& v : dark) v /= 3;
    // The upper half is clipped to 255, but 127 still becomes 254, so a threshold of 254 parts the
    // samples in halves.
    for (uint8_t& v : bright) v = static_cast<uint8_t>(std::min(2 * v, 255));
    std::vector<uint8_t> maps[3];
    for (auto& m : maps) m.resize(128 * 16);
    int32_t state = 0;
    const auto make = [&](const uint8_t* third) {
        return KME_ComputeBitmaps3Interleave(nullptr, c.get(), middle.data(), dark.data(), third, 0, 0, 0,
                                             128, 128, 128, 128, maps[0].data(), maps[1].data(),
                                             maps[2].data(), 128, 128, 16, 0, 1, &state);
    };
    ASSERT_EQ(make(bright.data()), TOV_OK);
    EXPECT_EQ(state, 2);
    EXPECT_NEAR(shareSet(maps[0]), 0.5, 0.01);
    EXPECT_NEAR(shareSet(maps[1]), shareSet(maps[0]), 0.01);
    EXPECT_NEAR(shareSet(maps[2]), shareSet(maps[0]), 0.01);

    const auto kept = maps[0];
    for (uint8_t& v : dark) v = 200;  // all above the threshold that is kept
    // `state` still holds the 2 of the first call, so the thresholds stay. New ones would be
    // fitted to the changed frame.
    ASSERT_EQ(make(nullptr), TOV_OK);
    EXPECT_EQ(maps[0], kept);
    EXPECT_EQ(shareSet(maps[1]), 1);

    test::failEachAllocation([&] { return make(bright.data()); });
}

TEST(FrameMaps, PairsAndBlocksHaveTheSameMapsAsThreeFrames) {
    const test::Context c = test::makeContext();
    const std::vector<uint8_t> a = noise(64 * 64), b = noise(64 * 64, 2);
    std::vector<uint8_t> maps[5];
    for (auto& m : maps) m.resize(64 * 64);
    const auto at = [&](int i) { return maps[i].data(); };
    // Each way of calling has its own state, starting at 0, so each has to find its thresholds for
    // itself.
    int32_t state = 0, pair = 0, block = 0, used = 0;
    std::vector<uint8_t> room(2 * 64);
    // The second frame stands in the third place here and in the second place in the call for
    // blocks, so a gap is tried at both.
    ASSERT_EQ(KME_ComputeBitmaps3Interleave(nullptr, c.get(), a.data(), nullptr, b.data(), 0, 0, 0, 64, 64,
                                            64, 64, at(0), nullptr, at(1), 32, 32, 4, 1, 1, &state),
              TOV_OK);
    ASSERT_EQ(KME_ComputeBitmaps2Interleave(nullptr, c.get(), a.data(), b.data(), 0, 0, 0, 64, 64, 64, 64,
                                            at(2), at(3), 32, 32, 4, 1, 1, &pair),
              TOV_OK);
    EXPECT_EQ(maps[0], maps[2]);
    EXPECT_EQ(maps[1], maps[3]);
    ASSERT_EQ(KME_ComputeBitmaps3InterleaveLocal(nullptr, c.get(), a.data(), b.data(), nullptr, 0, 0, 0, 64,
                                                 64, 64, 64, at(2), at(4), nullptr, 32, 32, 4, 1, 1, &block,
                                                 room.data(), &used, 1),
              TOV_OK);
    EXPECT_EQ(maps[0], maps[2]);
    EXPECT_EQ(maps[1], maps[4]);
    EXPECT_EQ(block, 1);
    // 64 bytes is what 8 rows of 4 bytes come to for two maps.
    EXPECT_EQ(used, 64);
    // One byte per sample now, hence a stride of 32 where the bitmaps had 4.
    KME_ComputeBitmaps3Interleave_Grad(nullptr, nullptr, a.data(), b.data(), nullptr, 0, 0, 0, 64, 64, 64, 64,
                                       at(0), at(1), nullptr, 32, 32, 32, 1, 1);
    KME_ComputeBitmaps2Interleave_Grad(nullptr, nullptr, a.data(), b.data(), 0, 0, 0, 64, 64, 64, 64, at(2),
                                       at(3), 32, 32, 32, 1, 1);
    EXPECT_EQ(maps[0], maps[2]);
    EXPECT_EQ(maps[1], maps[3]);
    // Different noise has to give different maps, or the equalities above would prove little.
    EXPECT_NE(maps[0], maps[1]);
}

TEST(FrameMaps, ThresholdsComeNearestToHalf) {
    uint32_t reference[256]{}, other[256]{}, white[256]{};
    reference[10] = 40, reference[20] = 20, reference[30] = 40;  // 50 wanted: 40 and 60 are as near
    other[5] = 10, other[6] = 35, other[7] = 55;                 // 45 comes nearest to 40
    white[255] = 100;
    std::array<int32_t, 3> t{};
    balanceThresholds({reference, other, white}, t);
    // Levels 10 to 19 all have 40 samples at or below them, and the last of these is taken. The
    // second frame is then matched to these 40, not to 50: level 6 has 45, level 5 only 10.
    EXPECT_EQ(t[0], 19);
    EXPECT_EQ(t[1], 6);
    // Up to 254 nothing is at or below the threshold, at 255 all 100 are. 0 is nearer to 40 than
    // 100 is.
    EXPECT_EQ(t[2], 254);
}

}  // namespace
}  // namespace tov
