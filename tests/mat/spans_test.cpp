/*
 * Checks the spans from first to last set pixel in the rows and columns of a sparse mask, and the
 * rows filled from them.
 */
#include "mat/spans.h"

#include "support/guarded_plane.h"
#include "support/pools.h"

namespace tov {
namespace {

using test::GuardedPlane;

TEST(Spans, ReachFromFirstToLast) {
    test::Pool pool;
    for (const test::Size s : test::kTrickySizes) {
        GuardedPlane<uint8_t> mask(s.width, s.height), filled(s.width, s.height, 2);
        filled.fill(0);
        for (int y = 0; y < s.height; ++y) {
            for (int x = 0; x < s.width; ++x) {
                uint8_t& p = mask.plane().at(x, y);
                // Rows 2, 6, 10 and so on are emptied, to have rows without a span. Dropping
                // values under 200 leaves gaps in the others.
                p = y % 4 == 2 || p < 200 ? 0 : p;
            }
        }
        // One entry per row and per column, as the calls get only a pointer.
        std::vector<RowSpan> rows(static_cast<size_t>(s.height));
        std::vector<ColumnSpan> columns(static_cast<size_t>(s.width));
        fillRegionRows(pool, mask, rows.data(), filled);
        columnSpanScan(pool, mask, columns.data());
        for (int y = 0; y < s.height; ++y) {
            int begin = -1, end = -1;
            for (int x = 0; x < s.width; ++x) {
                if (!mask.plane().at(x, y)) continue;
                begin = begin < 0 ? x : begin;
                // The end lies one past the last set pixel: pixels 3 and 7 give 3 and 8. An empty
                // row keeps -1 for both.
                end = x + 1;
            }
            ASSERT_EQ(rows[static_cast<size_t>(y)].x_begin, begin);
            ASSERT_EQ(rows[static_cast<size_t>(y)].x_end, end);
            // Gaps inside the span are filled too, and an empty row stays 0 throughout.
            for (int x = 0; x < s.width; ++x)
                ASSERT_EQ(filled.plane().at(x, y), x >= begin && x < end ? 255 : 0);
        }
        for (int x = 0; x < s.width; ++x) {
            int begin = -1, end = -1;
            for (int y = 0; y < s.height; ++y) {
                if (!mask.plane().at(x, y)) continue;
                begin = begin < 0 ? y : begin;
                end = y + 1;
            }
            ASSERT_EQ(columns[static_cast<size_t>(x)].y_begin, begin);
            ASSERT_EQ(columns[static_cast<size_t>(x)].y_end, end);
        }
    }
}

}  // namespace
}  // namespace tov
