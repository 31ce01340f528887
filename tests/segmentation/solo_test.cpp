/*
 * Checks on small grids that Solo picks the best of overlapping instances and that transpose
 * reorders a matrix in place.
 */
#include "segmentation/solo.h"

#include <gtest/gtest.h>

#include <vector>

namespace {

/// A grid of 4 x 4 cells, each with a mask of 10 x 10 pixels.
class Instances : public testing::Test {
  protected:
    // Scores lie in one block of 16 cells for each category, masks in one of 100 pixels for each
    // cell. The rows from firstRow up to, but without, endRow are filled.
    void cell(int index, int category, float score, int firstRow, int endRow) {
        scores_[static_cast<size_t>(category * 16 + index)] = score;
        for (int p = firstRow * 10; p < endRow * 10; ++p) masks_[static_cast<size_t>(index * 100 + p)] = 0.9f;
    }
    std::vector<int32_t> find() {
        Solo::Instances found;
        const Solo::Limits limits{2, 0.5f, 0.7f, 500, 10, 0.5f};
        EXPECT_EQ(Solo::solo_get_instance(masks_.data(), scores_.data(), 10, 10, 4, limits, nullptr, found),
                  SegStatus::ok);
        return {found.cells.data(), found.cells.data() + found.count};
    }
    std::vector<float> scores_ = std::vector<float>(32), masks_ = std::vector<float>(1600);
};

TEST_F(Instances, AreTheBestOfThoseThatCoverEachOther) {
    cell(3, 0, 0.9f, 0, 5);
    cell(5, 0, 0.95f, 0, 5);   // the same person, a little surer
    cell(9, 0, 0.99f, 5, 10);  // somebody else
    cell(12, 1, 0.9f, 5, 10);  // another kind of thing at the same place
    cell(14, 0, 0.4f, 2, 4);   // not sure enough
    // Sorted by falling score, 0.99, 0.95, 0.9. Cell 3 gives way to cell 5, which has the same
    // rows and category, while cell 12 shares its rows with cell 9 but not the category.
    EXPECT_EQ(find(), (std::vector<int32_t>{9, 5, 12}));
}

TEST_F(Instances, AreNoneInAnEmptyPicture) { EXPECT_TRUE(find().empty()); }

TEST(Transpose, ExchangesRowsAndColumns) {
    for (const auto& [rows, columns] : {std::pair{3, 5}, {5, 3}, {4, 4}, {1, 7}, {6, 9}}) {
        std::vector<int32_t> m(static_cast<size_t>(rows * columns));
        // Each value is its old index. In 3 x 5, the 5 from row 1, column 0 has to move to index 0
        // * 3 + 1 = 1.
        for (size_t i = 0; i < m.size(); ++i) m[i] = static_cast<int32_t>(i);
        ASSERT_EQ(transpose(m.data(), rows, columns, nullptr), SegStatus::ok);
        for (int r = 0; r < rows; ++r)
            for (int c = 0; c < columns; ++c)
                EXPECT_EQ(m[static_cast<size_t>(c * rows + r)], r * columns + c);
    }
}

}  // namespace
