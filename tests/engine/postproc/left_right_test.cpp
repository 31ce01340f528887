/*
 * Checks the steps that find and close the gaps of a left disparity map: the search for the right
 * view's disparities in the left costs, the comparison of both maps, and the filling of hidden
 * runs. The comparison turns pixels that the other view doesn't confirm into codes, and filling
 * then reads those codes, so it has to come second. Frame columns and matcher columns are linked
 * by a ColumnMap throughout. The searches are compared with a slow, plain version, the other steps
 * with results worked out by hand.
 */
#include "engine/postproc/left_right.h"

#include <algorithm>
#include <limits>
#include <numeric>

#include "engine/postproc/fill_runs.h"
#include "engine/postproc/spans.h"
#include "region_fixture.h"
#include "support/pools.h"

namespace tov {
namespace {

using test::GuardedPlane;

/// Columns of a frame that the matcher works on at 1 / scale of the width.
struct Columns {
    std::vector<int16_t> base, map;

    // With scale 2, matcher column 5 stands at frame column 10, and frame columns 10 and 11 both
    // lead back to 5.
    Columns(int width, int scale)
        : base(static_cast<size_t>(width)), map(static_cast<size_t>(width * scale)) {
        for (size_t i = 0; i < base.size(); ++i) base[i] = static_cast<int16_t>(static_cast<int>(i) * scale);
        for (size_t i = 0; i < map.size(); ++i) map[i] = static_cast<int16_t>(static_cast<int>(i) / scale);
    }
    // The result points into both vectors, so this object has to outlive every use of it.
    operator ColumnMap() const { return {base.data(), map.data(), static_cast<int>(map.size())}; }
};

constexpr int kFar = 5, kNear = 20, kBegin = 60, kEnd = 100, kWidth = 150, kHeight = 12;

/// A near square before a far plane, as both cameras see it.
struct Scene {
    GuardedPlane<int16_t> left{kWidth, kHeight, 1}, right{kWidth, kHeight, 2};
    GuardedPlane<uint16_t> mark{kWidth, kHeight, 3};

    Scene() {
        right.fill(kFar * 16);
        mark.fill(1);
        for (int y = 0; y < kHeight; ++y) {
            for (int x = 0; x < kWidth; ++x) {
                const bool near = kBegin <= x && x < kEnd;
                // 20 * 16 + 3 is 323, which is still 20 in whole pixels.
                left.plane().at(x, y) = (near ? kNear : kFar) * 16 + 3;  // parts of pixels don't matter
                // Left columns 60 to 99 show up 20 columns further left, at 40 to 79, and cover
                // the far plane there.
                if (near) right.plane().at(x - kNear, y) = kNear * 16;
            }
        }
    }
};

TEST(LeftRightCheck, FindsTheStripThatASquareHidesAndFillingGivesItTheBackground) {
    Scene scene;
    const Columns columns(kWidth, 1);
    test::Pool pool;
    // The left map is both input and output, so the marks replace the disparities that were
    // checked.
    invalidMarkMT(pool, scene.left, scene.right, scene.left, {kWidth, kHeight}, 0, 32, 1, columns);
    for (int x = 0; x < kWidth; ++x) {
        // Columns 0 to 4 look for a partner left of the frame. Columns 45 to 59 look at right
        // columns 40 to 54, which show the square at 20 instead of 5. The strip is as wide as the
        // step in disparity, 20 - 5 = 15.
        const bool hidden = x < kFar || (kBegin - (kNear - kFar) <= x && x < kBegin);
        EXPECT_EQ(scene.left.plane().at(x, 3) == invalidCode(0, Invalid::hidden), hidden) << x;
    }
    fillInvalidRunsMT(pool, scene.left, scene.mark, {kWidth, kHeight}, 0, 8192, 1.0f);
    for (int x = 0; x < kWidth; ++x) {
        const bool near = kBegin <= x && x < kEnd;
        // The strip takes the far side's 5 and not the square's 20, since a hidden surface lies
        // behind the one that hides it.
        EXPECT_EQ(scene.left.plane().at(x, 3) >> 4, near ? kNear : kFar) << x;
        // The mark tells how a pixel got its value: 2048 at the left border, the 8192 passed in
        // for a run between two surfaces, and the old 1 where nothing was filled.
        EXPECT_EQ(scene.mark.plane().at(x, 3), x < kFar ? 2048 : x >= 45 && x < kBegin ? 8192 : 1) << x;
    }
}

TEST(LeftRightCheck, LooksInsideSpansOnly) {
    Scene scene;
    const Columns columns(kWidth, 1);
    std::vector<RowSpan> spans(kHeight, {50, 70});
    // An empty span, so row 3 mustn't change at all.
    spans[3] = {};
    leftRightCheckSpansMT(nullptr, scene.left, scene.right, scene.left, {kWidth, kHeight, spans.data()}, 0,
                          32, 1, columns);
    for (int x = 0; x < kWidth; ++x) {
        // Columns 45 to 49 are hidden too, but they lie before the span and keep their disparity.
        EXPECT_EQ(scene.left.plane().at(x, 2) == invalidCode(0, Invalid::hidden), 50 <= x && x < kBegin) << x;
        EXPECT_GT(scene.left.plane().at(x, 3), 0) << x;
    }
}

TEST(LeftRightCheck, TellsPixelsThatAreSeenFromHiddenOnes) {
    const Columns columns(8, 1);
    const int16_t left[] = {80, 80, 80, 80, 48, 48, 80, 48};
    // Column 4 of the left view is pointed at by right column 2, with disparity 2.
    const int16_t right[] = {-16, -16, 32, 16 * 3 + 15, -16, -16, -16, -16};
    int16_t out[8] = {};
    const int16_t hidden = -5, mismatch = -7;
    // Only columns 3 to 6 are looked at. Column 3 has disparity 5 and points outside the row.
    // Column 4 points at right column 1, which has no match, but right column 2 points back at it,
    // so it is seen and merely mismatched. Column 5 expects 3 where right column 2 has 2, and
    // nothing points at it. Column 6 fails as well, but right column 3 with 3 and a fraction
    // reaches it.
    leftRightCheckRowRange(left, right, out, {3, 7}, 0, 6, 0, hidden, mismatch, columns);
    EXPECT_EQ(std::vector<int16_t>(out, out + 8),
              (std::vector<int16_t>{0, 0, 0, hidden, mismatch, hidden, mismatch, 0}));
}

/// The search as it's defined: through the map, the largest disparity first.
template <class T>
std::vector<int16_t> plainRight(const std::vector<T>& costs, Range seen, int width, int minDisp,
                                int dispCount, const ColumnMap& map) {
    std::vector<int16_t> right(static_cast<size_t>(width), invalidCode(minDisp, Invalid::outsideRegion));
    for (int x = seen.begin; x < seen.end; ++x) {
        T best = std::numeric_limits<T>::max();
        // One below the smallest disparity stands for nothing found. It stays if no column is in
        // reach or if all costs are the largest of the type.
        int winner = minDisp - 1;
        for (int d = minDisp + dispCount - 1; d >= minDisp; --d) {
            if (!map.contains(map.columnBase[x] + d)) continue;
            // Right column x and disparity d meet at a left frame column, and several of those can
            // share one matcher column when the scale is above 1.
            const int column = map.columnMap[map.columnBase[x] + d];
            // Each column's costs begin with the largest disparity. From -9 with 24 disparities,
            // 14 is at index 0 and -9 at index 23.
            const T cost = costs[static_cast<size_t>(column * dispCount + minDisp + dispCount - 1 - d)];
            // An equal cost doesn't replace the best one, so the larger disparity wins a tie.
            if (cost >= best) continue;
            best = cost;
            winner = d;
        }
        right[static_cast<size_t>(x)] = static_cast<int16_t>(winner * 16);
    }
    return right;
}

/// The searches by the type of the costs.
template <class T>
struct Search;
template <>
struct Search<uint8_t> {
    // A reference to the function, so that a typed test can call the right one through its cost
    // type alone.
    static constexpr auto& row = rightDisparityWtaSpanU8;
    static constexpr auto& all = rightDisparitySpansU8MT;
};
template <>
struct Search<int16_t> {
    static constexpr auto& row = rightDisparityWtaSpanS16;
    static constexpr auto& all = rightDisparitySpansS16MT;
};
template <>
struct Search<uint32_t> {
    static constexpr auto& row = rightDisparityWtaSpanU32;
    static constexpr auto& all = rightDisparitySpansU32MT;
};

template <class T>
class RightDisparity : public testing::Test {};
using CostTypes = testing::Types<uint8_t, int16_t, uint32_t>;
TYPED_TEST_SUITE(RightDisparity, CostTypes);

TYPED_TEST(RightDisparity, IsTheCheapestLeftColumnThatSeesIt) {
    using T = TypeParam;
    // The cases include a single column, more disparities than columns, disparities on both sides
    // of zero, and a smallest disparity of 60 in a row of 30, where no column is ever in reach.
    const struct {
        int width, scale, minDisp, dispCount;
    } cases[] = {{1, 1, 0, 16},   {40, 1, 0, 16}, {40, 1, -9, 24},  {40, 1, 7, 100}, {1500, 1, -3, 128},
                 {2100, 1, 0, 3}, {60, 2, 0, 32}, {60, 2, -20, 32}, {50, 1, 0, 200}, {30, 1, 60, 16}};
    std::mt19937 random(1);
    for (const auto& c : cases) {
        const Columns columns(c.width, c.scale);
        std::vector<T> costs(static_cast<size_t>(c.width * c.dispCount));
        // Few levels give many ties; the largest never wins.
        for (T& cost : costs) cost = static_cast<T>(std::numeric_limits<T>::max() - random() % 4);
        std::vector<int16_t> right(static_cast<size_t>(c.width));
        rightDisparityWta<T>(costs.data(), right.data(), c.width, c.minDisp, c.dispCount, columns);
        EXPECT_EQ(right, plainRight(costs, {0, c.width}, c.width, c.minDisp, c.dispCount, columns))
            << c.width << " columns from " << c.minDisp;
    }
}

TYPED_TEST(RightDisparity, IsSearchedWhereTheSpanCanBeSeen) {
    using T = TypeParam;
    const Columns columns(40, 1);
    std::vector<T> costs(40 * 16, std::numeric_limits<T>::max());
    // Only left columns 10 to 19 have costs that can win, as in a row whose span is {10, 20}.
    std::fill(costs.begin() + 10 * 16, costs.begin() + 20 * 16, T{5});
    std::vector<int16_t> right(40);
    // A right column sees left column x + d. From -4, the disparities go up to 11, so the span can
    // be seen from 10 - 11, cut off at 0, to 19 + 4 = 23. From -16, column 10 reaches only to
    // column 9, yet it is searched and has to say that it found nothing, not that it lay outside.
    for (const auto& [minDisp, seen] :
         {std::pair{0, Range{0, 20}}, {-4, Range{0, 24}}, {-16, Range{10, 36}}}) {
        Search<T>::row(costs.data(), right.data(), 40, {10, 20}, minDisp, 16, columns);
        EXPECT_EQ(right, plainRight(costs, seen, 40, minDisp, 16, columns)) << minDisp;
    }
    Search<T>::row(costs.data(), right.data(), 40, {}, 0, 16, columns);
    // With an empty span no column is searched, and all get the code for outside the region.
    EXPECT_EQ(right, std::vector<int16_t>(40, -256));
}

TYPED_TEST(RightDisparity, IsTheSameFromAPackedVolume) {
    using T = TypeParam;
    constexpr int kCount = 16;
    const test::Oval oval(50, 30);
    std::vector<int32_t> offsets(30);
    // The call fills in the offsets as well as giving the size, so it has to come before the
    // volume is used.
    std::vector<T> packed(static_cast<size_t>(packVolumeRows(30, oval.rows.data(), kCount, offsets.data())));
    std::mt19937 random(1);
    for (T& cost : packed) cost = static_cast<T>(random() % 50);
    const CostVolume<const T> volume{packed.data(), kCount, 0, offsets.data(), oval.rows.data()};
    // The largest cost can't win, so the full volume offers the same candidates as the packed one.
    std::vector<T> full(50 * 30 * kCount, std::numeric_limits<T>::max());
    for (int y = 0; y < 30; ++y) {
        for (int x = oval.region.span(y).begin; x < oval.region.span(y).end; ++x) {
            std::copy_n(volume.at(x, y), kCount, full.begin() + (y * 50 + x) * kCount);
        }
    }
    const Columns columns(50, 1);
    GuardedPlane<int16_t> inSpans(50, 30, 1), everywhere(50, 30, 2);
    test::Pool pool;
    ASSERT_EQ(Search<T>::all(pool, volume, inSpans, oval.region, -3, columns), Status::ok);
    ASSERT_EQ(Search<T>::all(pool, {full.data(), kCount, 50 * kCount}, everywhere, {50, 30}, -3, columns),
              Status::ok);
    for (int y = 0; y < 30; ++y) {
        for (int x = 0; x < 50; ++x) {
            // Where nothing is seen, the one says that it didn't look and the other that it found nothing.
            const int found = everywhere.plane().at(x, y), packedFound = inSpans.plane().at(x, y);
            // With -3 as the smallest disparity, valid values start at -48 and nothing found is
            // -64. There the packed search may give either code, as long as it is below -48;
            // elsewhere both have to be equal.
            ASSERT_EQ(found == -4 * 16 ? packedFound < -3 * 16 : packedFound == found, true)
                << x << ", " << y;
        }
    }
}

TEST(FillInvalidRuns, FillsRunsAsWideAsTheStepHides) {
    constexpr int16_t h = -32, s = -64;  // hidden, speckle
    const RowSpan spans[] = {{0, 12}};
    // An empty filled means that the row stays as it is, and an empty filledInSpans that both
    // passes agree. A run at the start takes the first disparity after it: 7 pixels before a 7 are
    // filled, 9 are not. A run between two disparities takes the left one if the right is nearer
    // and the step fits the width: from 5 to 12 is 7 for a run of 6, while 9 is too far from 6.
    // Runs at the end stay open.
    const struct {
        const char* name;
        float factor;
        std::vector<int16_t> row, filled, filledInSpans;
    } cases[] = {
        {"leading run",
         1.0f,
         {h, h, s, h, h, h, h, 112, 112, 112, h, h},
         {112, 112, s, 112, 112, 112, 112, 112, 112, 112, h, h},
         {}},
        {"leading run, too long", 1.0f, {h, h, h, h, h, h, h, h, h, h, 112, 112}, {}, {}},
        {"leading run, 2 too long", 1.0f, {h, h, h, h, h, h, h, h, h, 112, 112, 112}, {}, {}},
        {"step of 7, run of 6",
         1.0f,
         {80, 80, h, h, h, h, h, h, 192, h, h, h},
         {80, 80, 80, 80, 80, 80, 80, 80, 192, h, h, h},
         {}},
        {"step of 2", 1.0f, {80, 80, h, h, 112, 112, 112, 112, 112, 112, 112, 112}, {}, {}},
        {"nearer on the left", 1.0f, {192, h, h, h, h, h, h, 80, 80, 80, 80, 80}, {}, {}},
        {"step of 9, run of 6", 1.0f, {16, 16, h, h, h, h, h, h, 160, 160, 160, 160}, {}, {}},
        // 5 x 0.7 is 3.5, and 3 in whole pixels; a run of 6 is 2.5 and 3 off.
        {"half size",
         0.7f,
         {16, 16, h, h, h, h, h, h, 96, 96, 96, 96},
         {},
         {16, 16, 16, 16, 16, 16, 16, 16, 96, 96, 96, 96}},
        // Half of 8 for the first run, and half of that for the second.
        {"two runs", 0.5f, {16, h, s, h, h, h, h, h, 144, 144, 144, 144}, {}, {}},
        {"none valid", 1.0f, std::vector<int16_t>(12, h), {}, {}},
    };
    for (const auto& c : cases) {
        for (const bool inSpans : {false, true}) {
            GuardedPlane<int16_t> map(12, 1);
            GuardedPlane<uint16_t> mark(12, 1);
            std::copy(c.row.begin(), c.row.end(), map.plane().row(0));
            const auto fill = inSpans ? fillInvalidRunsMT2 : fillInvalidRunsMT;
            // The span covers all 12 columns, so any difference between the two passes comes from
            // their rules and not from the area.
            fill(nullptr, map, mark, {12, 1, inSpans ? spans : nullptr}, 0, 8192, c.factor);
            const auto& filled = inSpans && !c.filledInSpans.empty() ? c.filledInSpans : c.filled;
            EXPECT_EQ(map.pixels(), filled.empty() ? c.row : filled) << c.name << (inSpans ? ", spans" : "");
        }
    }
}

}  // namespace
}  // namespace tov
