/*
 * Checks the warp of the dark frame against a slow second version that works pixel by pixel.
 * Random shift grids go to both hdrWarpDark and PlainWarp, which finds the source position from
 * the grid and then blends four luma pixels or copies the nearest chroma byte. Results must match
 * exactly, so a change of rounding in the warp has to be made here too.
 */
#include <algorithm>
#include <random>

#include "hdr/align/align.h"
#include "support/fail.h"
#include "support/guarded_nv21.h"
#include "support/hdr/two_frames.h"
#include "support/pools.h"

namespace tov {
namespace {

/// The shift at a pixel in 1/16, interpolated from the grid anew for each group of four.
int shift16(const ImageMat& grid, int x, int y) {
    x = x / 4 * 4;
    // Grid points lie 256 pixels apart with the first at -128, so pixel 128 falls exactly on point
    // 1 with fx = 0.
    const int u = x + 128, v = y + 128, fx = u % 256, fy = v % 256;
    const int32_t *const p = grid.row<int32_t>(v / 256) + u / 256, *const q = grid.row<int32_t>(v / 256 + 1) +
                                                                              u / 256;
    const int64_t top = int64_t{p[0]} * (256 - fx) + int64_t{p[1]} * fx,
                  bottom = int64_t{q[0]} * (256 - fx) + int64_t{q[1]} * fx;
    // The two pairs of weights multiply to 65536, so a shift by 12 leaves sixteenths: a grid
    // filled with 3 gives 48.
    return static_cast<int>((top * (256 - fy) + bottom * fy) >> 12);
}

struct PlainWarp {
    const HdrWarpGrid& grid;
    Plane<const uint8_t> luma, chroma;

    int from(int x, int y, int& c, int& r, int& fx) const {
        const int sx = 16 * (x / 4 * 4) - shift16(grid.x, x, y), sy = 16 * y - shift16(grid.y, x, y);
        // A group of four also reads one pixel to its right, so width - 5 is the last start: width
        // - 5 + 3 + 1 is the last column. The fraction outlives the clamp: sx = -5 gives column 0
        // with fx = 11.
        c = std::min(std::max(sx >> 4, 0), luma.width - 5);
        r = std::min(std::max(sy >> 4, 0), luma.height - 2);
        fx = sx & 15;
        return sy & 15;
    }
    int lumaAt(int x, int y) const {
        int c, r, fx;
        const int fy = from(x, y, c, r, fx);
        const auto p = [&](int i, int j) { return luma.at(c + x % 4 + i, r + j); };
        const int top = 16 * p(0, 0) + (p(1, 0) - p(0, 0)) * fx;
        const int bottom = 16 * p(0, 1) + (p(1, 1) - p(0, 1)) * fx;
        return (16 * top + (bottom - top) * fy) >> 8;
    }
    int chromaAt(int x, int y) const {  // x counts bytes
        int c, r, fx;
        const int fy = from(x, 2 * y + 1, c, r, fx);
        // Nearest neighbour: 8/16 still rounds down, 9/16 rounds up. Clearing the lowest bit
        // starts at a whole colour pair, so x % 4 can't swap U and V.
        return chroma.at(((c + (fx >= 9)) & ~1) + x % 4, (r + (fy >= 9)) >> 1);
    }
};

TEST(HdrWarpDark, FollowsTheGridPixelByPixel) {
    test::Pool pool;
    std::mt19937 random(5);
    for (const test::Size size : {test::Size{600, 300}, {266, 130}, {32, 600}}) {
        for (const int most : {0, 3, 40}) {
            test::GuardedNv21 input(size.width, size.height, 7);
            HdrWarpGrid shifts;
            HdrWarped warped;
            for (ImageMat* grid : {&shifts.x, &shifts.y}) {
                ASSERT_TRUE(
                    matTryCreate(*grid, (size.height + 255) / 256 + 2, (size.width + 255) / 256 + 2, kS32));
                for (int i = 0; i < grid->total(); ++i) {
                    grid->row<int32_t>(0)[i] = static_cast<int32_t>(random() % (2 * most + 1)) - most;
                }
            }
            ASSERT_EQ(hdrWarpDark(pool, input.image, shifts, warped), Status::ok);
            const PlainWarp plain{shifts, input.y.plane(), input.vu.plane()};
            const Plane<const uint8_t> luma = warped.luma.plane(), chroma = warped.chroma.plane();
            for (int y = 0; y < size.height; ++y) {
                for (int x = 0; x < size.width; ++x) {
                    ASSERT_EQ(luma.at(x, y), plain.lumaAt(x, y)) << x << ", " << y << " of " << size.width;
                    // One chroma row serves two luma rows, so it is compared at the odd one.
                    if (y % 2 == 0) continue;
                    ASSERT_EQ(chroma.at(x, y / 2), plain.chromaAt(x, y / 2)) << x << ", " << y;
                }
            }
        }
    }
}

TEST(HdrWarpDark, SaysWhenMemoryRunsOut) {
    test::GuardedNv21 input(64, 64, 7);
    for (int n = 1; n <= 2; ++n) {
        // A fresh result each round, so that no buffer from the first failure spares the second
        // round an allocation.
        HdrWarped warped;
        const test::FailAllocation fail(n);
        EXPECT_EQ(hdrWarpDark(nullptr, input.image, {}, warped), Status::noMemory);
    }
}

}  // namespace
}  // namespace tov
