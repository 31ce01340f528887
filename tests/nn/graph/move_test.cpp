/*
 * Checks copying, reshaping and filling through views, which pick and reorder parts of a tensor
 * without moving data. Tensors are numbered in memory order, so every element tells where it came
 * from. Padded ones have gaps between rows and channels that must stay untouched. A view that
 * reaches outside its tensor is refused by the operation that uses it.
 */
#include "nn/graph/move.h"

#include <gtest/gtest.h>

#include <numeric>
#include <vector>

namespace tov::nn {
namespace {

/// A tensor with elements 1, 2, 3, ... in the order of memory; gaps of padded ones hold 0.
template <class T>
struct Blob {
    std::vector<T> elements;
    TovN_Blob_Stru blob{};

    Blob(DataType type, std::array<int, 5> size, bool padded = false, bool numbered = true) {
        blob.data_type = type;
        std::copy(size.begin(), size.end(), blob.dims);
        std::fill(std::begin(blob.device_dims), std::end(blob.device_dims), 1u);
        // Rounds channels up to multiples of 4 and widths to multiples of 8, which makes the gaps.
        if (padded) blob.device_dims[1] = 4, blob.device_dims[3] = 8;
        const Tensor<T> t = tensor<T>(&blob);
        elements.resize(static_cast<size_t>(t.item * t.n));
        // The blob only points into the vector, so elements must not be resized after this.
        blob.data = reinterpret_cast<uint64_t>(elements.data());
        if (!numbered) return;
        int next = 0;
        for (int n = 0; n < t.n; ++n)
            for (int c = 0; c < t.c; ++c)
                for (int d = 0; d < t.d; ++d)
                    for (int y = 0; y < t.h; ++y)
                        for (int x = 0; x < t.w; ++x) view().at(n, c, y, x, d) = static_cast<T>(++next);
    }
    Tensor<T> view() const { return tensor<T>(&blob); }
};

template <class T>
void expectTurned(DataType type, bool padFrom, bool padTo) {
    // 2 * 3 * 4 * 5 * 2 = 240 elements, so the numbers stay distinct even in bytes.
    const Blob<T> from(type, {2, 3, 4, 5, 2}, padFrom);
    const Blob<T> to(type, {2, 4, 5, 3, 2}, padTo, false);
    ASSERT_EQ(copy(view(&from.blob).turned({kAxisN, kAxisH, kAxisW, kAxisC, kAxisD}), view(&to.blob)),
              NetStatus::ok);
    for (int n = 0; n < 2; ++n)
        for (int c = 0; c < 3; ++c)
            for (int d = 0; d < 2; ++d)
                for (int y = 0; y < 4; ++y)
                    for (int x = 0; x < 5; ++x)
                        ASSERT_EQ(to.view().at(n, y, x, c, d), from.view().at(n, c, y, x, d));
}

TEST(Move, TurnsAxesOfEveryElementSizeAndPitch) {
    for (const bool padFrom : {false, true}) {
        for (const bool padTo : {false, true}) {
            expectTurned<uint8_t>(kU8, padFrom, padTo);
            expectTurned<uint16_t>(kU16, padFrom, padTo);
            expectTurned<float>(kFloat32, padFrom, padTo);
        }
    }
}

TEST(Move, CutsOutWhatIsAskedForAndLeavesTheRest) {
    const Blob<float> from(kFloat32, {1, 6, 4, 5, 1});
    const Blob<float> to(kFloat32, {1, 2, 4, 8, 1}, true, false);
    // The arguments of every are axis, start, step and count; those of part are axis, start and
    // count. Channels 1 and 4, rows 1 and 2 and columns 2 to 4 land in rows 2 and 3 and columns 1,
    // 3 and 5. For example, channel 1, row 3, column 5 of the target comes from channel 4, row 2,
    // column 4.
    ASSERT_EQ(copy(view(&from.blob).every(kAxisC, 1, 3, 2).part(kAxisH, 1, 2).part(kAxisW, 2, 3),
                   view(&to.blob).part(kAxisH, 2, 2).every(kAxisW, 1, 2, 3)),
              NetStatus::ok);
    for (int c = 0; c < 2; ++c) {
        for (int y = 0; y < 4; ++y) {
            for (int x = 0; x < 8; ++x) {
                const bool hit = y >= 2 && (x == 1 || x == 3 || x == 5);
                EXPECT_EQ(to.view().at(0, c, y, x),
                          hit ? from.view().at(0, 1 + 3 * c, y - 1, 2 + (x - 1) / 2) : 0);
            }
        }
    }
}

TEST(Move, RefusesWhatTheTensorDoesNotHold) {
    const Blob<uint8_t> blob(kU8, {1, 2, 3, 4, 1});
    const Blob<float> wide(kFloat32, {1, 2, 3, 4, 1});
    const View all = view(&blob.blob);
    EXPECT_EQ(copy(all.part(kAxisW, 2, 3), all.part(kAxisW, 0, 3)), NetStatus::invalid);
    EXPECT_EQ(copy(all.part(kAxisW, -1, 3), all.part(kAxisW, 0, 3)), NetStatus::invalid);
    // Two channels match the target's shape, but the second would be number 0x7fffffff, where
    // computing the end in int could overflow.
    EXPECT_EQ(copy(all.every(kAxisC, 0, 0x7fffffff, 2), all), NetStatus::invalid);
    EXPECT_EQ(copy(all.part(kAxisW, 0, 3), all), NetStatus::badShape);
    // Equal dimensions aren't enough; the elements must have the same size too.
    EXPECT_EQ(copy(all, view(&wide.blob)), NetStatus::badShape);
    EXPECT_EQ(copy(view(nullptr), all), NetStatus::invalid);
}

TEST(Move, ReshapesInTheOrderOfElementsWhateverTheGaps) {
    for (const bool padded : {false, true}) {
        const Blob<uint8_t> from(kU8, {1, 2, 3, 4, 1}, padded), to(kU8, {2, 6, 1, 2, 1}, padded, false),
            small(kU8, {1, 2, 3, 3, 1});
        ASSERT_EQ(reshape(view(&from.blob), view(&to.blob)), NetStatus::ok);
        // Element 17 belongs at batch 1, channel 8 % 6 = 2, column 1, and must hold 18.
        for (int i = 0; i < 24; ++i) EXPECT_EQ(to.view().at(i / 12, i / 2 % 6, 0, i % 2), i + 1);
        EXPECT_EQ(reshape(view(&from.blob), view(&small.blob)), NetStatus::badShape);
    }
}

TEST(Move, FillsTheViewOnly) {
    const Blob<uint8_t> blob(kU8, {1, 2, 3, 4, 1}, true, false);
    ASSERT_EQ(fill(view(&blob.blob).part(kAxisC, 1, 1), 0x1234), NetStatus::ok);
    // The sum runs over the gaps as well, so it shows that only the 3 * 4 elements of channel 1
    // were set. Just the low byte of 0x1234 fits an element.
    EXPECT_EQ(std::accumulate(blob.elements.begin(), blob.elements.end(), 0), 12 * 0x34);
    EXPECT_EQ(blob.view().at(0, 1, 2, 3), 0x34);
}

}  // namespace
}  // namespace tov::nn
