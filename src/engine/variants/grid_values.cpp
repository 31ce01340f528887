/*
 * Moves values between pixels and the vertices of a bilateral grid, and blurs them there.
 * Splatting adds pixels up by vertexOfPixel, slicing reads the vertices back through the same
 * table, and both blurs follow the grid's links. The typed functions only choose types and a
 * conversion for the two templates. The sparse blur applies the same matrix as the dense one to
 * each column of a sparse matrix.
 */
#include "engine/variants/grid_values.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include "base/numeric.h"

namespace tov {
namespace {

constexpr float kSelf = 10;  // a vertex weighs as much as ten neighbours

/// Sums of the pixels' values for each vertex.
template <class Sum, class T>
void gridSplat(const BilateralGrid& grid, Plane<const T> pixels, Sum* sums) {
    // Clears the sums first, so the caller may pass uninitialised memory with room for vertexCount
    // values.
    for (int v = 0; v < grid.vertexCount; ++v) sums[v] = 0;
    for (int y = 0; y < grid.height; ++y) {
        const int32_t* const vertex = grid.vertexOfPixel.data() + int64_t{y} * grid.width;
        const T* const from = pixels.row(y);
        // Sums are not divided by the number of pixels; with uint32_t they wrap modulo 2^32.
        for (int x = 0; x < grid.width; ++x) sums[vertex[x]] += static_cast<Sum>(from[x]);
    }
}

/// Gives each pixel convert(its vertex's value).
template <class T, class Value, class Convert>
void gridSlice(const BilateralGrid& grid, const Value* values, Plane<T> pixels, Convert convert) {
    for (int y = 0; y < grid.height; ++y) {
        const int32_t* const vertex = grid.vertexOfPixel.data() + int64_t{y} * grid.width;
        T* const to = pixels.row(y);
        for (int x = 0; x < grid.width; ++x) to[x] = convert(values[vertex[x]]);
    }
}

}  // namespace

void hashedGridSplatF32(const BilateralGrid& grid, Plane<const float> pixels, float* sums) {
    gridSplat(grid, pixels, sums);
}
void hashedGridSplatU32(const BilateralGrid& grid, Plane<const uint32_t> pixels, uint32_t* sums) {
    gridSplat(grid, pixels, sums);
}
void hashedGridSplatIntToF32(const BilateralGrid& grid, Plane<const int32_t> pixels, float* sums) {
    gridSplat(grid, pixels, sums);
}
void hashedGridSliceU32(const BilateralGrid& grid, const uint32_t* values, Plane<uint32_t> pixels) {
    gridSlice(grid, values, pixels, [](uint32_t v) { return v; });
}
void hashedGridSliceF32ToInt(const BilateralGrid& grid, const float* values, Plane<int32_t> pixels) {
    gridSlice(grid, values, pixels, [](float v) { return truncSat<int32_t>(v); });
}
void hashedGridSliceU8(const BilateralGrid& grid, const uint8_t* values, Plane<uint8_t> pixels) {
    gridSlice(grid, values, pixels, [](uint8_t v) { return v; });
}

// The result isn't normalised: a vertex of 2 with linked ones of 1 and 3 becomes 10 * 2 + 1 + 3 =
// 24. Writing into `in` would let later vertices read values that are already blurred.
void hashedGridBlur(const BilateralGrid& grid, const float* in, float* out) {
    for (int v = 0; v < grid.vertexCount; ++v) {
        float sum = kSelf * in[v];
        // A link equal to vertexCount means that there is no neighbour; following it would read
        // behind the last value.
        for (const int32_t to : grid.links[v].to)
            if (to != grid.vertexCount) sum += in[to];
        out[v] = sum;
    }
}

// Works through one column at a time: each stored entry is spread to its own row and the linked
// rows in a dense scratch column, from which the rows touched are then gathered.
Status hashedGridBlurSparse(const BilateralGrid& grid, const SparseMatrixF& in, SparseMatrixF& out) {
    if (in.rows != grid.vertexCount) return Status::invalid;
    // An entry reaches at most itself and one row per link slot, so buffers of this size never
    // have to grow.
    constexpr int64_t kMostPerEntry = 1 + std::size(BilateralGrid::Links{}.to);
    const int64_t most = in.starts[in.columns] * kMostPerEntry;
    SparseMatrixF result{in.rows, in.columns, Buf<int64_t>::alloc(int64_t{in.columns} + 1),
                         Buf<int32_t>::alloc(most), Buf<float>::alloc(most)};
    // Both scratch buffers are cleared only once; each column has to leave them zeroed for the
    // next.
    const Buf<float> column = Buf<float>::zeroed(in.rows);
    const Buf<bool> used = Buf<bool>::zeroed(in.rows);
    if (!result.starts || !result.inner || !result.values || !column || !used) return Status::noMemory;

    int64_t count = 0;
    for (int c = 0; c < in.columns; ++c) {
        const int64_t first = result.starts[c] = count;
        const auto add = [&](int row, float value) {
            // The flag decides whether a row is already listed, not its value: a sum can be 0 in
            // between, and the row would be listed twice.
            if (!used[row]) result.inner[count++] = row;
            used[row] = true;
            column[row] += value;
        };
        for (int64_t i = in.starts[c]; i < in.starts[c + 1]; ++i) {
            add(in.inner[i], kSelf * in.values[i]);
            for (const int32_t to : grid.links[in.inner[i]].to)
                if (to != grid.vertexCount) add(to, in.values[i]);
        }
        // Rows were listed in the order of the links. They must be sorted before the values are
        // fetched, as values follow the order of `inner`.
        std::sort(result.inner.data() + first, result.inner.data() + count);
        for (int64_t i = first; i < count; ++i) {
            // Takes the value and resets just the rows touched, which is cheaper than clearing a
            // whole column.
            result.values[i] = std::exchange(column[result.inner[i]], 0.0f);
            used[result.inner[i]] = false;
        }
    }
    result.starts[in.columns] = count;
    // `out` is replaced only now, so it keeps its content on failure.
    out = std::move(result);
    return Status::ok;
}

}  // namespace tov
