/*
 * Sums pixel values into the vertices of a bilateral grid, reads them back per pixel and blurs
 * them along the grid's links. The expected values come from plain loops over vertexOfPixel and
 * links. The vertex sums of the first part are also the input of the blur at the end, so the steps
 * depend on their order.
 */
#include "engine/variants/grid_values.h"

#include <gtest/gtest.h>

#include <cmath>
#include <numeric>
#include <random>
#include <vector>

namespace tov {
namespace {

TEST(GridValues, MoveBetweenPixelsAndVertices) {
    std::vector<uint8_t> luma(600);
    std::vector<ChromaPair> chroma(600);
    std::mt19937 random(2);
    for (auto& y : luma) y = static_cast<uint8_t>(random());
    // Chroma hardly varies, which lets pixels share vertices and keeps their number small.
    for (auto& c : chroma) c = {static_cast<uint8_t>(random() % 12), 250};
    BilateralGrid grid;
    ASSERT_EQ(buildBilateralGrid(nullptr, {luma.data(), 30, 20, 30}, {chroma.data(), 30, 20, 60},
                                 {10, 40, 40}, grid),
              Status::ok);
    const int n = grid.vertexCount;
    ASSERT_LT(n, 200);

    std::vector<int32_t> pixels(600), out(600);
    // The values run from 1000 down to -1995, so both signs are summed.
    for (int i = 0; i < 600; ++i) pixels[i] = 1000 - 5 * i;
    std::vector<double> expected(n);
    for (int i = 0; i < 600; ++i) expected[grid.vertexOfPixel[i]] += pixels[i];
    // The sums start at -1, and countSums below at 9, to show that a splat replaces what the array
    // held.
    std::vector<float> sums(n, -1), blurred(n);
    hashedGridSplatIntToF32(grid, {pixels.data(), 30, 20, 120}, sums.data());
    for (int v = 0; v < n; ++v) ASSERT_FLOAT_EQ(sums[v], static_cast<float>(expected[v]));
    // The fraction shows how slicing converts to int: it cuts towards zero, so -10 + 0.75 = -9.25
    // has to become -9, where rounding down would give -10.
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
    // Each pixel counts towards exactly one vertex, so the total stays 0 + 1 + ... + 599 = 599 *
    // 300.
    EXPECT_EQ(std::accumulate(countSums.begin(), countSums.end(), 0u), 599u * 300);
    hashedGridSliceU32(grid, countSums.data(), {countOut.data(), 30, 20, 120});
    hashedGridSliceU8(grid, marks.data(), {markOut.data(), 30, 20, 30});
    for (int i = 0; i < 600; ++i) {
        ASSERT_EQ(countOut[i], countSums[grid.vertexOfPixel[i]]);
        ASSERT_EQ(markOut[i], marks[grid.vertexOfPixel[i]]);
    }

    // Both products with the blur matrix agree, whose rows are the links.
    hashedGridBlur(grid, sums.data(), blurred.data());
    // Compressed columns: column c owns the entries from starts[c] up to starts[c + 1]. Here
    // starts is 0, 0, n, and the second column holds all n sums.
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
        // A vertex weighs ten times as much as each of its neighbours. A link equal to n leads
        // nowhere and adds nothing.
        double sum = 10.0 * sums[v];
        for (const int to : grid.links[v].to)
            if (to != n) sum += sums[to];
        ASSERT_EQ(product.inner[v], v);
        ASSERT_NEAR(blurred[v], sum, 0.01 + std::abs(sum) * 1e-5);
        ASSERT_NEAR(product.values[v], sum, 0.01 + std::abs(sum) * 1e-5);
    }
    // One row more than the grid has vertices cannot be multiplied and has to be refused.
    product.rows = n + 1;
    EXPECT_EQ(hashedGridBlurSparse(grid, product, column), Status::invalid);
}

}  // namespace
}  // namespace tov
