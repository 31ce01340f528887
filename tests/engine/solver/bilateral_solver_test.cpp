/*
 * Checks a solver that smooths a map along the edges of a picture. Pixels that are close in place,
 * luma and chroma share a vertex of a grid, and the solver finds one value per vertex that
 * balances the weighted map against neighbouring vertices. A slow reference builds the same
 * equations as a dense matrix, and the first test compares both on small pictures. The others
 * check properties that need no reference, such as plain maps staying plain, holes being filled,
 * and marks on pixels that have not settled. A solver is created from a picture, used on maps that
 * it overwrites, and then destroyed.
 */
#include "engine/solver/bilateral_solver.h"

#include <gtest/gtest.h>

#include <array>
#include <cmath>
#include <map>
#include <memory>
#include <random>
#include <vector>

#include "support/pools.h"

namespace tov {
namespace {

struct Picture {
    int width, height;
    std::vector<uint8_t> luma;
    std::vector<ChromaPair> chroma;
    // The view points into luma, so the picture must outlive it and luma must not be resized
    // meanwhile.
    Plane<const uint8_t> lumaPlane() const { return {luma.data(), width, height, width}; }
};

/// Two surfaces with a slanted edge between them, and some noise.
Picture makePicture(int width, int height, int chromaWidth, int chromaHeight) {
    Picture p{width, height, std::vector<uint8_t>(width * height),
              std::vector<ChromaPair>(chromaWidth * chromaHeight)};
    // The standard fixes the numbers that this generator gives for a seed, so each run sees the
    // same picture. The edge starts at width / 2 in the top row and moves left by one pixel every
    // two rows; luma is 60 to 68 on one side and 180 to 188 on the other.
    std::mt19937 random(7);
    for (int y = 0; y < height; ++y)
        for (int x = 0; x < width; ++x)
            p.luma[y * width + x] = static_cast<uint8_t>((2 * x + y < width ? 60 : 180) + random() % 9);
    for (auto& c : p.chroma) c = {static_cast<uint8_t>(120 + random() % 6), 130};
    return p;
}

/// The same problem written down with a dense matrix and solved by elimination.
std::vector<double> solvePlainly(const Picture& p, int chromaWidth, int chromaHeight,
                                 const GridSigmas& sigmas, double lambda,
                                 const std::vector<uint32_t>& weights, const std::vector<uint8_t>& map) {
    using Key = std::array<int, 5>;
    // Vertices are numbered in the order in which their keys first appear, and of tells for each
    // pixel which one it belongs to.
    std::map<Key, int> vertices;
    std::vector<int> of(p.luma.size());
    // Chroma is either as large as luma or half its size. The cell side is rounded down to an even
    // number, so a spatial sigma of 9 gives cells of 8 pixels.
    const int shift = chromaWidth == p.width ? 0 : 1, cell = sigmas.spatial & ~1;
    for (int y = 0; y < p.height; ++y)
        for (int x = 0; x < p.width; ++x) {
            // With 51 columns of luma and 25 of chroma, the last column would look up 50 >> 1 =
            // 25, one past the end, and is held at 24.
            const int cx = std::min(x >> shift, chromaWidth - 1), cy = std::min(y >> shift, chromaHeight - 1);
            const ChromaPair c = p.chroma[cy * chromaWidth + cx];
            const Key key = {x / cell, y / cell, p.luma[y * p.width + x] / sigmas.luma, c.v / sigmas.chroma,
                             c.u / sigmas.chroma};
            // An existing key keeps its number, because emplace leaves it alone and returns the
            // entry found.
            of[y * p.width + x] = vertices.emplace(key, static_cast<int>(vertices.size())).first->second;
        }
    const size_t n = vertices.size();
    std::vector<std::vector<double>> blur(n, std::vector<double>(n));
    for (const auto& [key, v] : vertices) {
        // A vertex counts ten times, and each neighbour one step away in a single dimension counts
        // once. There are at most ten of those; cells without pixels have no vertex and add
        // nothing.
        blur[v][v] = 10;
        for (int d = 0; d < 5; ++d)
            for (const int step : {-1, 1}) {
                Key other = key;
                other[d] += step;
                if (const auto it = vertices.find(other); it != vertices.end()) blur[v][it->second] = 1;
            }
    }
    std::vector<double> count(n), scale(n, 1);
    for (const int v : of) count[v] += 1;
    const auto blurred = [&](size_t v) {
        double sum = 0;
        for (size_t w = 0; w < n; ++w) sum += blur[v][w] * scale[w];
        return sum;
    };
    // One round of balancing, starting from scales of 1. A vertex with 80 pixels and all ten
    // neighbours has a blurred sum of 20 and gets a scale of about sqrt(80 / 20) = 2. The new
    // scales are kept apart until the loop ends, since blurred still reads the old ones.
    std::vector<double> balanced(n);
    for (size_t v = 0; v < n; ++v) balanced[v] = std::sqrt((count[v] + 1e-5) / (blurred(v) + 1e-5));
    scale = balanced;

    std::vector<std::vector<double>> a(n, std::vector<double>(n + 1));
    for (size_t v = 0; v < n; ++v) {
        // The diagonal holds the sum of what the next line subtracts, so each row of the smoothing
        // part adds up to 0. A constant map therefore costs nothing and remains as it is.
        a[v][v] = lambda * 16384 * scale[v] * blurred(v);
        for (size_t w = 0; w < n; ++w) a[v][w] -= lambda * 16384 * scale[v] * blur[v][w] * scale[w];
    }
    for (size_t i = 0; i < of.size(); ++i) {
        // Each pixel pulls its vertex towards its map value with its weight. The extra column n
        // holds the right-hand side.
        a[of[i]][of[i]] += weights[i];
        a[of[i]][n] += static_cast<double>(weights[i]) * map[i];
    }
    // Elimination clears each column above and below the diagonal, so no back substitution
    // follows. No rows need swapping: every vertex has a pixel of weight 1 or more, which makes
    // the diagonal outweigh the rest of its row and keeps the pivots above 0.
    for (size_t k = 0; k < n; ++k)
        for (size_t v = 0; v < n; ++v) {
            if (v == k) continue;
            const double f = a[v][k] / a[k][k];
            for (size_t w = k; w <= n; ++w) a[v][w] -= f * a[k][w];
        }
    std::vector<double> out(of.size());
    for (size_t i = 0; i < of.size(); ++i) out[i] = a[of[i]][n] / a[of[i]][of[i]];
    return out;
}

TEST(BilateralSolver, AgreesWithThePlainSystem) {
    const struct {
        int width, height, chromaWidth, chromaHeight;
        GridSigmas sigmas;
        float lambda;
    } cases[] = {
        {64, 50, 64, 50, {12, 6, 4}, 0.01f},
        {51, 37, 26, 19, {9, 12, 6}, 0.05f},  // odd sides, half-size chroma
        {51, 37, 25, 18, {8, 5, 3}, 0.05f},   // whose levels divide 255
        {13, 6, 13, 6, {24, 6, 4}, 1},        // a single row of cells
        {120, 90, 60, 45, {24, 6, 4}, 16},    // as depth requests have it
        {120, 90, 120, 90, {10, 6, 4}, 16},
    };
    test::Pool workers;
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << c.width << " x " << c.height);
        const Picture p = makePicture(c.width, c.height, c.chromaWidth, c.chromaHeight);
        std::mt19937 random(3);
        std::vector<uint8_t> map(p.luma.size());
        std::vector<uint32_t> weights(p.luma.size());
        for (size_t i = 0; i < map.size(); ++i) {
            // Doubtful places take their values from what surrounds them.
            const size_t x = i % c.width, y = i / c.width;
            // Blocks of 9 x 7 pixels form diagonal bands, and every third band is doubtful. It
            // gets a ramp of up to 89 on top of its level and weights of at most 300 instead of
            // 16384. The largest sum is 130 + 29 + 89 = 248, which still fits into a byte.
            const bool doubtful = (x / 9 + y / 7) % 3 == 0;
            map[i] = static_cast<uint8_t>((p.luma[i] > 120 ? 130 : 40) + random() % 30 +
                                          (doubtful ? x % 90 : x / 4));
            weights[i] = 1 + random() % (doubtful ? 300 : 16384);
        }
        const auto expected =
            solvePlainly(p, c.chromaWidth, c.chromaHeight, c.sigmas, c.lambda, weights, map);

        std::vector<uint8_t> first;
        for (QcvParallelPool* pool :
             {static_cast<QcvParallelPool*>(nullptr), static_cast<QcvParallelPool*>(workers)}) {
            BilateralSolver* const solver = createBilateralSolver(
                pool, p.lumaPlane(), {p.chroma.data(), c.chromaWidth, c.chromaHeight, 2 * c.chromaWidth},
                c.sigmas, c.lambda);
            ASSERT_TRUE(solver);
            // The map is solved in place, so each run needs a copy of its own.
            std::vector<uint8_t> out = map;
            ASSERT_EQ(bilateralSolve(pool, *solver, {weights.data(), c.width, c.height, 4 * c.width},
                                     {out.data(), c.width, c.height, c.width}),
                      Status::ok);
            destroyBilateralSolver(solver);
            // Values are cut to whole levels. The solver stops early, which a vertex of one doubtful pixel
            // may show.
            int off = 0;
            for (size_t i = 0; i < out.size(); ++i) {
                // A result cut to v stands for anything from v up to v + 1, hence the added half.
                // That alone can be off by 0.5, so the limit of 0.6 leaves 0.1 for the solver.
                ASSERT_NEAR(out[i] + 0.5, expected[i], 4) << i;
                off += std::abs(out[i] + 0.5 - expected[i]) > 0.6;
            }
            EXPECT_LT(off, 0.001 * static_cast<double>(out.size()));
            // The first run, without a pool, is compared with itself here; the second must match
            // it byte for byte.
            if (first.empty()) first = out;
            EXPECT_EQ(out, first);
        }
    }
}

TEST(BilateralSolver, KeepsPlainMapsAndTheRangeOfOthers) {
    const int width = 200, height = 150;
    const Picture p = makePicture(width, height, width, height);
    std::mt19937 random(4);
    std::vector<uint32_t> weights(width * height);
    for (uint32_t& w : weights) w = 1 + random() % 16384;
    for (const float lambda : {0.01f, 16.0f, 1448.0f}) {
        SCOPED_TRACE(lambda);
        BilateralSolver* const solver = createBilateralSolver(
            nullptr, p.lumaPlane(), {p.chroma.data(), width, height, 2 * width}, {}, lambda);
        ASSERT_TRUE(solver);
        const auto solve = [&](std::vector<uint8_t> map) {
            EXPECT_EQ(bilateralSolve(nullptr, *solver, {weights.data(), width, height, 4 * width},
                                     {map.data(), width, height, width}),
                      Status::ok);
            return map;
        };
        // The weights are random, but with a single value in the map they have nothing to choose
        // between, whatever lambda is.
        for (const uint8_t value : {1, 100, 173, 255}) {
            const std::vector<uint8_t> plain(width * height, value);
            EXPECT_TRUE(solve(plain) == plain) << int{value};
        }
        std::vector<uint8_t> two(width * height);
        // The solution is a weighted mean of map values and cannot leave their range. A result
        // that passed 255 and wrapped to a small number would fail the check as well.
        for (size_t i = 0; i < two.size(); ++i) two[i] = p.luma[i] > 120 ? 255 : 250;
        for (const uint8_t value : solve(two)) ASSERT_GE(value, 250);
        destroyBilateralSolver(solver);
    }
}

TEST(BilateralSolver, FillsHolesFromTheFarSide) {
    const int width = 120, height = 100;
    Picture p = makePicture(width, height, 1, 1);
    // With one luma and one chroma everywhere, only the position separates vertices. Cells of 2 x
    // 2 pixels and a lambda of 0 then reduce solving to the plain mean of four pixels.
    std::fill(p.luma.begin(), p.luma.end(), 100);
    std::vector<ChromaPair> chroma(width * height, {128, 128});
    BilateralSolver* const solver = createBilateralSolver(
        nullptr, p.lumaPlane(), {chroma.data(), width, height, 2 * width}, {2, 6, 4}, 0);

    std::vector<uint8_t> map(width * height, 50);
    const auto at = [&](int x, int y) -> uint8_t& { return map[y * width + x]; };
    for (int y = 0; y < height; ++y)
        for (int x = 60; x < width; ++x) at(x, y) = 90;
    for (int y = 30; y < 40; ++y)
        for (int x = 50; x < 70; ++x) at(x, y) = 0;  // between both surfaces
    for (int x = 52; x < 56; ++x) at(x, 29) = 120;   // a twentieth of the rim lies further off
    at(0, 10) = at(1, 10) = 0;
    at(2, 10) = 70;  // the border takes this value, not one beside it
    at(0, 11) = 90;
    const std::vector<uint32_t> weights(width * height, 1);
    ASSERT_EQ(bilateralRefineImage(nullptr, solver, {weights.data(), width, height, 4 * width},
                                   {map.data(), width, height, width}),
              Status::ok);
    // The hole takes the 120 of the four pixels above it, neither the 50 nor the 90 of the
    // surfaces at its sides.
    EXPECT_EQ(at(55, 35), 120);
    EXPECT_EQ(at(45, 35), 50);
    EXPECT_EQ(at(0, 10), (70 + 70 + 90 + 50) / 4);  // 2 x 2 pixels share a vertex
    destroyBilateralSolver(solver);
}

/// Noise on noise: every pixel is a vertex of its own level, and the system is far from solved after 150
/// steps.
struct Restless {
    static constexpr int width = 160, height = 120;

    Restless() : picture(makePicture(width, height, width, height)), map(width * height) {
        std::mt19937 random(5);
        // The noise must be in place before the solver is created, because the grid is built from
        // this luma.
        for (auto& y : picture.luma) y = static_cast<uint8_t>(random());
        for (auto& v : map) v = random() % 2 ? 255 : 1;
        solver.reset(createBilateralSolver(nullptr, picture.lumaPlane(),
                                           {picture.chroma.data(), width, height, 2 * width}, {6, 2, 4}, 30));
    }
    Plane<const uint32_t> weightPlane() const { return {weights.data(), width, height, 4 * width}; }

    struct Destroy {
        void operator()(BilateralSolver* s) const { destroyBilateralSolver(s); }
    };
    Picture picture;
    std::vector<uint8_t> map;
    std::vector<uint32_t> weights = std::vector<uint32_t>(width * height, 1);
    // Declared last, so that it is destroyed before the picture from which it was made.
    std::unique_ptr<BilateralSolver, Destroy> solver;
};

TEST(BilateralSolver, MarksWhatStillMoves) {
    Restless r;
    ASSERT_TRUE(r.solver);
    // Marks are 0 or 255. Starting from 7 shows any pixel that was not written, since the two
    // counts below would then not add up to the whole map.
    std::vector<uint8_t> mark(r.map.size(), 7), settled(r.map.size(), 7);
    const auto plane = [](std::vector<uint8_t>& v) {
        return Plane<uint8_t>{v.data(), Restless::width, Restless::height, Restless::width};
    };
    // Solving overwrites r.map, and the precise solution further down has to start from the same
    // values.
    const std::vector<uint8_t> start = r.map;
    std::vector<uint8_t> same = r.map, plain(r.map.size(), 90);
    ASSERT_EQ(bilateralSolve(nullptr, *r.solver, r.weightPlane(), plane(r.map), plane(mark)), Status::ok);
    ASSERT_EQ(bilateralSolve(nullptr, *r.solver, r.weightPlane(), plane(same)), Status::ok);
    EXPECT_EQ(r.map, same) << "looking on changes nothing";
    // A plain map is its own solution, so nothing moves and no pixel may be marked.
    ASSERT_EQ(bilateralSolve(nullptr, *r.solver, r.weightPlane(), plane(plain), plane(settled)), Status::ok);
    EXPECT_EQ(std::count(settled.begin(), settled.end(), 0), std::ssize(settled));

    const auto marked = std::count(mark.begin(), mark.end(), 255);
    EXPECT_EQ(marked + std::count(mark.begin(), mark.end(), 0), std::ssize(mark));
    EXPECT_GE(marked, r.solver->grid.vertexCount / 200);
    EXPECT_LT(marked, std::ssize(mark) / 20);

    // More steps change the marked pixels more than the others.
    std::vector<uint8_t> precise = start;
    ASSERT_EQ(bilateralSolveLibraryCg(nullptr, *r.solver, r.weightPlane(), plane(precise)), Status::ok);
    double all = 0, atMarks = 0;
    for (size_t i = 0; i < mark.size(); ++i) {
        const int change = std::abs(precise[i] - r.map[i]);
        all += change;
        atMarks += mark[i] ? change : 0;
    }
    // This compares the mean change of the marked pixels with twice the mean over the whole map,
    // marked pixels included.
    EXPECT_GT(atMarks / static_cast<double>(marked), 2 * all / static_cast<double>(mark.size()));

    std::vector<uint8_t> small(4);
    EXPECT_EQ(bilateralSolve(nullptr, *r.solver, r.weightPlane(), plane(same), {small.data(), 2, 2, 2}),
              Status::invalid);
}

TEST(BilateralSolver, RefusesWhatDoesNotFit) {
    const Picture p = makePicture(40, 30, 13, 30);
    // Chroma 13 wide fits neither the full width of 40 nor the half width of 20.
    EXPECT_EQ(createBilateralSolver(nullptr, p.lumaPlane(), {p.chroma.data(), 13, 30, 26}, {}, 16), nullptr);
    std::vector<uint8_t> map(40 * 30);
    const std::vector<uint32_t> weights(40 * 30, 1);
    EXPECT_EQ(bilateralRefineImage(nullptr, nullptr, {weights.data(), 40, 30, 160}, {map.data(), 40, 30, 40}),
              Status::invalid);
}

TEST(BilateralSolver, GivesEveryPixelAWeight) {
    std::vector<uint32_t> weights = {0, 1, 0, 0, 0xffffffff, 77};
    // A step of 12 bytes makes rows of three weights, so the map covers entries 0, 1, 3 and 4.
    // Entries 0 and 3 become 1, while the 0 in entry 2 stays.
    replaceZeroLabels({weights.data(), 2, 2, 12});  // a third column isn't part of the map
    EXPECT_EQ(weights, (std::vector<uint32_t>{1, 1, 0, 1, 0xffffffff, 77}));
}

}  // namespace
}  // namespace tov
