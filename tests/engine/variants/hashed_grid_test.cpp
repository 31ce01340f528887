#include "engine/variants/hashed_grid.h"

#include <gtest/gtest.h>

#include <map>
#include <numeric>
#include <random>
#include <set>
#include <vector>

#include "engine/solver/bilateral_solver.h"
#include "support/fail.h"
#include "support/pools.h"

namespace tov {
namespace {

struct Picture {
    Picture(int w, int h, bool halfChroma) : width(w), height(h), luma(w * h) {
        chromaWidth = halfChroma ? (w + 1) / 2 : w;
        chromaHeight = halfChroma ? (h + 1) / 2 : h;
        chroma.resize(chromaWidth * chromaHeight);
        std::mt19937 random(2);
        for (auto& y : luma) y = static_cast<uint8_t>(random() % 3 ? 40 + random() % 30 : random());
        for (auto& c : chroma) c = {static_cast<uint8_t>(random() % 12), static_cast<uint8_t>(250)};
    }
    Plane<const uint8_t> lumaPlane() const { return {luma.data(), width, height, width}; }
    Plane<const ChromaPair> chromaPlane() const {
        return {chroma.data(), chromaWidth, chromaHeight, 2 * chromaWidth};
    }
    int width, height, chromaWidth, chromaHeight;
    std::vector<uint8_t> luma;
    std::vector<ChromaPair> chroma;
};

/// The links of a vertex, whatever their order.
std::multiset<int> neighbours(const BilateralGrid& grid, int v, const std::map<int, int>& rename) {
    std::multiset<int> found;
    for (const int to : grid.links[v].to)
        if (to != grid.vertexCount) found.insert(rename.empty() ? to : rename.at(to));
    return found;
}

TEST(HashedGrid, IsTheOtherGridWithOtherNumbers) {
    test::Pool workers;
    for (const bool half : {false, true}) {
        const Picture p(61, 47, half);
        const GridSigmas sigmas{8, 6, 4};
        BilateralGrid cells;
        HashedBilateralGrid hashed, inlined;
        ASSERT_EQ(buildBilateralGrid(nullptr, p.lumaPlane(), p.chromaPlane(), sigmas, cells), Status::ok);
        ASSERT_EQ(buildHashedGrid(workers, p.lumaPlane(), p.chromaPlane(), sigmas, hashed), Status::ok);
        ASSERT_EQ(buildHashedGrid(nullptr, p.lumaPlane(), p.chromaPlane(), sigmas, inlined), Status::ok);
        ASSERT_EQ(hashed.vertexCount, cells.vertexCount);
        EXPECT_TRUE(std::equal(hashed.vertexOfPixel.begin(), hashed.vertexOfPixel.end(),
                               inlined.vertexOfPixel.begin()));
        EXPECT_TRUE(std::is_sorted(hashed.hashes.begin(), hashed.hashes.begin() + hashed.vertexCount));

        std::map<int, int> rename;
        for (int64_t i = 0; i < cells.vertexOfPixel.size(); ++i) {
            const auto [at, isNew] = rename.emplace(hashed.vertexOfPixel[i], cells.vertexOfPixel[i]);
            ASSERT_EQ(at->second, cells.vertexOfPixel[i]) << i;
        }
        for (const auto& [v, cell] : rename)
            ASSERT_EQ(neighbours(hashed, v, rename), neighbours(cells, cell, {})) << v;
    }
}

TEST(HashedGrid, MovesValuesBetweenPixelsAndVertices) {
    const Picture p(30, 20, false);
    HashedBilateralGrid grid;
    ASSERT_EQ(buildHashedGrid(nullptr, p.lumaPlane(), p.chromaPlane(), {10, 40, 40}, grid), Status::ok);
    const int n = grid.vertexCount;
    ASSERT_LT(n, 200);

    std::vector<int32_t> pixels(600), out(600);
    for (int i = 0; i < 600; ++i) pixels[i] = 1000 - 5 * i;
    std::vector<double> expected(n);
    for (int i = 0; i < 600; ++i) expected[grid.vertexOfPixel[i]] += pixels[i];
    std::vector<float> sums(n, -1), blurred(n);
    hashedGridSplatIntToF32(grid, {pixels.data(), 30, 20, 120}, sums.data());
    for (int v = 0; v < n; ++v) ASSERT_FLOAT_EQ(sums[v], static_cast<float>(expected[v]));
    for (float& s : sums) s += 0.75f;
    hashedGridSliceF32ToInt(grid, sums.data(), {out.data(), 30, 20, 120});
    for (int i = 0; i < 600; ++i)
        ASSERT_EQ(out[i], static_cast<int>(expected[grid.vertexOfPixel[i]] + 0.75)) << i;

    std::vector<float> halves(600), halfSums(n, -1);
    std::vector<uint32_t> counts(600), countSums(n, 9), countOut(600);
    std::vector<uint8_t> marks(n), markOut(600);
    for (int i = 0; i < 600; ++i) {
        halves[i] = static_cast<float>(pixels[i]) / 2;
        counts[i] = static_cast<uint32_t>(i);
    }
    hashedGridSplatF32(grid, {halves.data(), 30, 20, 120}, halfSums.data());
    hashedGridSplatU32(grid, {counts.data(), 30, 20, 120}, countSums.data());
    for (int v = 0; v < n; ++v) {
        ASSERT_FLOAT_EQ(halfSums[v], static_cast<float>(expected[v] / 2));
        marks[v] = static_cast<uint8_t>(countSums[v]);
    }
    EXPECT_EQ(std::accumulate(countSums.begin(), countSums.end(), 0u), 599u * 300);
    hashedGridSliceU32(grid, countSums.data(), {countOut.data(), 30, 20, 120});
    hashedGridSliceU8(grid, marks.data(), {markOut.data(), 30, 20, 30});
    for (int i = 0; i < 600; ++i) {
        ASSERT_EQ(countOut[i], countSums[grid.vertexOfPixel[i]]);
        ASSERT_EQ(markOut[i], marks[grid.vertexOfPixel[i]]);
    }

    // Both products with the blur matrix agree, whose rows are the links.
    hashedGridBlur(grid, sums.data(), blurred.data());
    SparseMatrixF column{n, 2, Buf<int64_t>::zeroed(3), Buf<int32_t>::alloc(n), Buf<float>::alloc(n)};
    column.starts[2] = n;  // the first column is empty
    for (int v = 0; v < n; ++v) {
        column.inner[v] = v;
        column.values[v] = sums[v];
    }
    SparseMatrixF product;
    ASSERT_EQ(hashedGridBlurSparse(grid, column, product), Status::ok);
    ASSERT_EQ(product.starts[1], 0);
    ASSERT_EQ(product.starts[2], n);
    for (int v = 0; v < n; ++v) {
        double sum = 10.0 * sums[v];
        for (const int to : neighbours(grid, v, {})) sum += sums[to];
        ASSERT_EQ(product.inner[v], v);
        ASSERT_NEAR(blurred[v], sum, 0.01 + std::abs(sum) * 1e-5);
        ASSERT_NEAR(product.values[v], sum, 0.01 + std::abs(sum) * 1e-5);
    }
    product.rows = n + 1;
    EXPECT_EQ(hashedGridBlurSparse(grid, product, column), Status::invalid);
}

TEST(HashedGrid, ServesTheSolver) {
    const Picture p(61, 47, false);
    const GridSigmas sigmas{8, 6, 4};
    std::vector<uint8_t> first(p.luma), second(p.luma);
    const std::vector<uint32_t> weights(p.luma.size(), 900);
    const Plane<const uint32_t> w{weights.data(), 61, 47, 4 * 61};

    HashedBilateralGrid grid;
    BilateralSolver hashed;
    ASSERT_EQ(buildHashedGrid(nullptr, p.lumaPlane(), p.chromaPlane(), sigmas, grid), Status::ok);
    ASSERT_EQ(initBilateralSolverFromGrid(std::move(grid), 0.01f, hashed), Status::ok);
    ASSERT_EQ(bilateralSolveLibraryCg(nullptr, hashed, w, {first.data(), 61, 47, 61}), Status::ok);

    BilateralSolver* const cells =
        createBilateralSolver(nullptr, p.lumaPlane(), p.chromaPlane(), sigmas, 0.01f);
    ASSERT_EQ(bilateralSolve(nullptr, *cells, w, {second.data(), 61, 47, 61}), Status::ok);
    destroyBilateralSolver(cells);
    for (size_t i = 0; i < first.size(); ++i) ASSERT_NEAR(first[i], second[i], 1) << i;
}

TEST(HashedGrid, RefusesWhatItCannotNumber) {
    HashedBilateralGrid grid;
    const Picture wide(511, 1, false), fits(510, 1, false);
    EXPECT_EQ(buildHashedGrid(nullptr, wide.lumaPlane(), wide.chromaPlane(), {2, 6, 4}, grid),
              Status::invalid);
    EXPECT_EQ(buildHashedGrid(nullptr, fits.lumaPlane(), fits.chromaPlane(), {2, 1, 4}, grid),
              Status::invalid);
    EXPECT_EQ(buildHashedGrid(nullptr, fits.lumaPlane(), wide.chromaPlane(), {2, 6, 4}, grid),
              Status::invalid);
    test::failEachAllocation([&] {
        HashedBilateralGrid fresh;
        return buildHashedGrid(nullptr, fits.lumaPlane(), fits.chromaPlane(), {2, 6, 4}, fresh);
    });
}

}  // namespace
}  // namespace tov
