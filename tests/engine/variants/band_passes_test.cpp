/*
 * Sends small images through passes that mark, smooth or weigh pixels and compares the results
 * with worked values. Two passes shrink four pixels to one flag and another shrinks eight, while
 * the others give one value per pixel. Flags are 0 or 255.
 */
#include "engine/variants/band_passes.h"

#include <algorithm>

#include "support/guarded_plane.h"
#include "support/pools.h"

namespace tov {
namespace {

using test::GuardedPlane;

TEST(BandPasses, TellFlatGroupsFromOthers) {
    // A spread of 2 within the group still counts as flat and a spread of 3 does not; the second
    // map reacts to 2 as well.
    const struct {
        uint8_t p[4];
        int flat, equal;
    } cases[] = {{{10, 10, 10, 10}, 0, 0},
                 {{10, 10, 10, 12}, 0, 255},
                 {{10, 10, 10, 13}, 255, 255},
                 {{12, 10, 10, 10}, 0, 255},
                 {{255, 0, 0, 0}, 255, 255}};
    test::Pool pool;
    for (const auto& c : cases) {
        GuardedPlane<uint8_t> levels(7, 9), flat(1, 9), equal(1, 9);  // three pixels are left over
        for (int y = 0; y < 9; ++y) std::copy_n(c.p, 4, levels.plane().row(y));
        flatAreaMapMT(pool, levels, flat);
        nonUniformAreaMapMT(pool, levels, equal);
        EXPECT_EQ(flat.pixels(), std::vector<uint8_t>(9, static_cast<uint8_t>(c.flat)));
        EXPECT_EQ(equal.pixels(), std::vector<uint8_t>(9, static_cast<uint8_t>(c.equal)));
    }
    GuardedPlane<uint8_t> map(23, 1), flags(2, 1);
    map.fill(0);
    // Pixel 15 ends the second group of eight. Pixel 16 begins the seven left over, which have no
    // flag.
    map.plane().at(15, 0) = 1;
    map.plane().at(16, 0) = 1;
    nonZeroGroupMap(map, flags);
    EXPECT_EQ(flags.pixels(), (std::vector<uint8_t>{0, 255}));
}

TEST(BandPasses, FindJumpsByAFixedThreshold) {
    // The difference has to exceed 10: 11 is marked, 10 is not. A lowest level of 20 gives 0 even
    // with a difference of 180, where 19 still gives 255.
    const struct {
        uint8_t lowest, level;
        int jump;
    } cases[] = {{0, 11, 255}, {0, 10, 0}, {19, 30, 255}, {20, 200, 0}, {9, 9, 0}};
    for (const auto& c : cases) {
        uint8_t lowest = c.lowest, level = c.level, jump = 7;
        const auto pixel = [](uint8_t& p) { return Plane<uint8_t>{&p, 1, 1, 1}; };
        diffThresholdMaskFixedMT(nullptr, pixel(lowest), pixel(level), 10, pixel(jump));
        EXPECT_EQ(jump, c.jump) << int{c.lowest} << ", " << int{c.level};
    }
}

TEST(BandPasses, SmoothOnlyUnderTheMask) {
    test::Pool pool;
    for (const auto& [width, height] : test::kTrickySizes) {
        GuardedPlane<uint8_t> src(width, height), mask(width, height, 2), dst(width, height, 3);
        for (int y = 0; y < height; ++y)
            for (int x = 0; x < width; ++x) mask.plane().at(x, y) %= 2;
        // Border pixels and those with mask 0 keep what dst held before.
        std::vector<uint8_t> expected = dst.pixels();
        for (int y = 1; y < height - 1; ++y)
            for (int x = 1; x < width - 1; ++x) {
                if (!mask.plane().at(x, y)) continue;
                // The nine weights add up to 16 and 8 rounds to nearest: 40 becomes 48 / 16 = 3.
                int sum = 8;
                for (int dy = -1; dy <= 1; ++dy)
                    for (int dx = -1; dx <= 1; ++dx)
                        sum += (2 - std::abs(dx)) * (2 - std::abs(dy)) * src.plane().at(x + dx, y + dy);
                expected[y * width + x] = static_cast<uint8_t>(sum / 16);
            }
        smoothUnderMaskMT(pool, src, mask, dst);
        EXPECT_EQ(dst.pixels(), expected) << width << " x " << height;
    }
}

TEST(BandPasses, WeighByTables) {
    uint16_t first[256] = {}, second[256] = {}, fraction[256] = {};
    // Only level 2 has entries in both first and second, so it alone gets a weight.
    first[1] = first[2] = second[2] = second[3] = 0xffff;
    fraction[1] = fraction[2] = fraction[3] = 8192;
    uint8_t levels[4] = {0, 1, 2, 3}, weights[4];
    tableLookupMaskBand({levels, 4, 1, 4}, first, second, fraction, {weights, 4, 1, 4});
    EXPECT_EQ((std::vector<int>(weights, weights + 4)), (std::vector<int>{0, 0, 127, 0}));
}

}  // namespace
}  // namespace tov
