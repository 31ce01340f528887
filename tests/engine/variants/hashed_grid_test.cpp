/*
 * Builds the hashed grid next to the usual bilateral grid and checks that they differ only in how
 * the vertices are numbered. The test pictures come from a fixed seed, so both builders see the
 * same pixels in each run. The hashed grid is then moved into a solver, whose result has to match
 * that of the usual solver, and finally the builder is given input that it must refuse.
 */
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
        // Half sizes round up, so 61 by 47 pixels have 31 by 24 chroma pairs.
        chromaWidth = halfChroma ? (w + 1) / 2 : w;
        chromaHeight = halfChroma ? (h + 1) / 2 : h;
        chroma.resize(chromaWidth * chromaHeight);
        std::mt19937 random(2);
        // About two thirds of the pixels fall between 40 and 69 and share vertices, while the
        // others spread over the whole byte.
        for (auto& y : luma) y = static_cast<uint8_t>(random() % 3 ? 40 + random() % 30 : random());
        for (auto& c : chroma) c = {static_cast<uint8_t>(random() % 12), static_cast<uint8_t>(250)};
    }
    // Both planes point into the vectors, so the picture has to outlive them. Strides are in
    // bytes, hence twice the width for chroma.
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
    // A link equal to vertexCount means no neighbour. An empty map leaves the numbers as they are,
    // and otherwise at() throws for a neighbour that no pixel belongs to.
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
        // The numbering must not depend on whether workers helped.
        EXPECT_TRUE(std::equal(hashed.vertexOfPixel.begin(), hashed.vertexOfPixel.end(),
                               inlined.vertexOfPixel.begin()));
        EXPECT_TRUE(std::is_sorted(hashed.hashes.begin(), hashed.hashes.begin() + hashed.vertexCount));

        std::map<int, int> rename;
        for (int64_t i = 0; i < cells.vertexOfPixel.size(); ++i) {
            // emplace() keeps the first pair it saw for a hashed vertex, so the check below fails
            // as soon as the pixels of one hashed vertex belong to two vertices of the other grid.
            const auto [at, isNew] = rename.emplace(hashed.vertexOfPixel[i], cells.vertexOfPixel[i]);
            ASSERT_EQ(at->second, cells.vertexOfPixel[i]) << i;
        }
        for (const auto& [v, cell] : rename)
            ASSERT_EQ(neighbours(hashed, v, rename), neighbours(cells, cell, {})) << v;
    }
}

TEST(HashedGrid, ServesTheSolver) {
    const Picture p(61, 47, false);
    const GridSigmas sigmas{8, 6, 4};
    // The solvers work in place, so each gets its own copy of the luma as its starting values.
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
    // The solver comes as a raw pointer, which the test has to release itself.
    destroyBilateralSolver(cells);
    for (size_t i = 0; i < first.size(); ++i) ASSERT_NEAR(first[i], second[i], 1) << i;
}

TEST(HashedGrid, RefusesWhatItCannotNumber) {
    HashedBilateralGrid grid;
    // With a first sigma of 2, the last column of the wide picture is 510 / 2 = 255, and that of
    // the other 509 / 2 = 254. Only the wide one is too large.
    const Picture wide(511, 1, false), fits(510, 1, false);
    EXPECT_EQ(buildHashedGrid(nullptr, wide.lumaPlane(), wide.chromaPlane(), {2, 6, 4}, grid),
              Status::invalid);
    // The picture that fits is refused too once the second sigma drops from 6 to 1.
    EXPECT_EQ(buildHashedGrid(nullptr, fits.lumaPlane(), fits.chromaPlane(), {2, 1, 4}, grid),
              Status::invalid);
    // Chroma of 511 columns is neither the full nor the half size of a luma of 510.
    EXPECT_EQ(buildHashedGrid(nullptr, fits.lumaPlane(), wide.chromaPlane(), {2, 6, 4}, grid),
              Status::invalid);
    test::failEachAllocation([&] {
        // A new grid for each attempt keeps buffers of an earlier one out of the rehearsal.
        HashedBilateralGrid fresh;
        return buildHashedGrid(nullptr, fits.lumaPlane(), fits.chromaPlane(), {2, 6, 4}, fresh);
    });
}

}  // namespace
}  // namespace tov
