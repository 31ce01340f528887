/*
 * Compares hdrPyramidFusion, value for value, with a plain recursive model of it. The model halves
 * both frames and their weights, fuses the halves first, then adds the detail of each level to the
 * enlarged result below it and mixes by weight. Since the results must be equal, each rounding and
 * edge rule in Grid, halve, enlarged and fuse is part of the definition.
 */
#include "hdr/fusion/pyramid_fusion.h"

#include <algorithm>
#include <cmath>

#include "support/guarded_plane.h"
#include "support/pools.h"

namespace tov {
namespace {

using test::GuardedPlane;

/// The pyramid by its definition, level by level.
struct Grid {
    Grid(int w, int h) : width(w), height(h), values(static_cast<size_t>(w * h)) {}
    // Coordinates outside the grid give the nearest edge value, so the filters below need no edge
    // cases of their own.
    int& at(int x, int y) {
        return values[static_cast<size_t>(std::clamp(y, 0, height - 1) * width +
                                          std::clamp(x, 0, width - 1))];
    }
    bool small() const { return std::min(width, height) < 16; }

    int width, height;
    std::vector<int> values;
};

template <class Value>
Grid make(int width, int height, Value value) {
    Grid g(width, height);
    for (int y = 0; y < height; ++y)
        for (int x = 0; x < width; ++x) g.at(x, y) = value(x, y);
    return g;
}

Grid halve(Grid& g) {
    // Small grids round odd sizes up, so 7 x 5 goes to 4 x 3, 2 x 2 and 1 x 1; larger ones round
    // down, 67 to 33. The weights 1, 2, 1 in both directions add up to 16, which the shift takes
    // out.
    const int up = g.small() ? 1 : 0;
    return make((g.width + up) / 2, (g.height + up) / 2, [&](int x, int y) {
        int sum = 0;
        for (int j = -1; j <= 1; ++j)
            for (int i = -1; i <= 1; ++i)
                sum += (2 - std::abs(i)) * (2 - std::abs(j)) * g.at(2 * x + i, 2 * y + j);
        return sum >> 4;
    });
}

int enlarged(Grid& g, const Grid& like, int x, int y) {
    if (!like.small()) {
        // A width of 67 was halved to 33, which covers only 66 columns; the last one repeats its
        // neighbour.
        x = std::min(x, 2 * g.width - 1);
        y = std::min(y, 2 * g.height - 1);
        const int i = x / 2, j = y / 2, right = x % 2, down = y % 2;
        const int sum = g.at(i, j) + g.at(i + right, j) + g.at(i, j + down) + g.at(i + right, j + down);
        // Only the mean of four is rounded to nearest. Between two samples it rounds down: 1 and 2
        // give a sum of 6, then 3, then 1.
        return right && down ? (sum + 2) >> 2 : sum / 2 >> 1;
    }
    const auto place = [](int at, int size, int smaller) {
        // Lines up pixel centres, so the first place may be negative: 4 / 7 * 0.5 - 0.5 = -0.21.
        // Such places get a weight of 0 and the edge sample.
        return static_cast<double>(smaller) / size * (at + 0.5) - 0.5;
    };
    const double px = place(x, like.width, g.width), py = place(y, like.height, g.height);
    const int i = static_cast<int>(std::floor(px)), j = static_cast<int>(std::floor(py));
    const int wx = i < 0 ? 0 : static_cast<int>((px - i) * 256),
              wy = j < 0 ? 0 : static_cast<int>((py - j) * 256);
    const auto row = [&](int r) { return g.at(i, r) * 256 + (g.at(i < 0 ? 0 : i + 1, r) - g.at(i, r)) * wx; };
    const int top = row(j), bottom = row(j < 0 ? 0 : j + 1);
    // Both weights are in 256ths, so the shift by 16 takes them out together and rounds down, for
    // negative values too.
    return ((bottom - top) * wy + top * 256) >> 16;
}

Grid fuse(Grid a, Grid b, Grid weightA, Grid weightB, int levels) {
    const auto mix = [&](int x, int y, int va, int vb) {
        const int wa = weightA.at(x, y), wb = weightB.at(x, y);
        // Rounds by adding half the total weight: 16 and 32 with weights 1 and 2 give (16 + 64 +
        // 1) / 3 = 27. Without any weight the second frame wins, which also avoids a division by
        // 0.
        return wa + wb == 0 ? vb : (va * wa + vb * wb + (wa + wb) / 2) / (wa + wb);
    };
    if (levels == 1) {
        return make(a.width, a.height, [&](int x, int y) { return mix(x, y, a.at(x, y), b.at(x, y)); });
    }
    Grid halfA = halve(a), halfB = halve(b);
    Grid base = fuse(halfA, halfB, halve(weightA), halve(weightB), levels - 1);
    return make(a.width, a.height, [&](int x, int y) {
        const int below = enlarged(base, a, x, y);
        // The enlarged base is added before mixing, so that the sum is rounded once; mixing the
        // detail alone could round differently.
        return mix(x, y, a.at(x, y) - enlarged(halfA, a, x, y) + below,
                   b.at(x, y) - enlarged(halfB, a, x, y) + below);
    });
}

TEST(PyramidFusion, EqualsItsDefinition) {
    test::Pool pool;
    const struct {
        int width, height, levels, reached;
    } cases[] = {{100, 60, 0, 7}, {67, 45, 0, 7}, {33, 16, 0, 5}, {7, 5, 0, 4},
                 {1, 1, 0, 1},    {3, 1, 0, 1},   {40, 40, 1, 1}, {50, 37, 4, 4}};
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << c.width << " x " << c.height << ", " << c.levels);
        GuardedPlane<uint8_t> planes[4] = {
            {c.width, c.height, 1}, {c.width, c.height, 2}, {c.width, c.height, 3}, {c.width, c.height, 4}};
        // Clears both weights at every third pixel of the top row, to reach the case without any
        // weight.
        for (int x = 0; x < c.width; x += 3) planes[2].plane().at(x, 0) = planes[3].plane().at(x, 0) = 0;
        const auto grid = [&](int i) {
            return make(c.width, c.height, [&](int x, int y) { return 16 * planes[i].plane().at(x, y); });
        };
        // With levels at 0 the halving goes on until the shorter side is 1: 33 x 16, 16 x 8, 8 x
        // 4, 4 x 2, 2 x 1 make 5. The result must be the same with and without a pool.
        const Grid expected = fuse(grid(0), grid(1), grid(2), grid(3), c.reached);
        for (QcvParallelPool* p :
             {static_cast<QcvParallelPool*>(pool), static_cast<QcvParallelPool*>(nullptr)}) {
            GuardedPlane<int16_t> out(c.width, c.height, 5);
            ASSERT_EQ(
                hdrPyramidFusion(p, {planes[0], planes[2]}, {planes[1], planes[3]}, out.plane(), c.levels),
                Status::ok);
            const std::vector<int16_t> got = out.pixels();
            EXPECT_TRUE(std::equal(got.begin(), got.end(), expected.values.begin(), expected.values.end()));
        }
    }
}

}  // namespace
}  // namespace tov
