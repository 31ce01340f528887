// From offsets that were measured along the left and right edge of a frame to those of all its blocks.
#include <algorithm>
#include <cmath>
#include <cstdlib>

#include "tovalin/toolkit/hdr_motion.h"

namespace tov {
namespace {

struct Line {
    double start = 0, slope = 0;
    double at(int row) const { return start + slope * row; }
};

enum class Side { left, middle, right };

/// The measured rows of one column: a map has a border of one row at the top and two at the bottom.
class MeasuredColumn {
  public:
    MeasuredColumn(int32_t* map, int width, int height, int column)
        : first_(map + width + column), width_(width), count_(height - 3) {}

    /// Takes out what doesn't fit between its neighbours, which changes the map, and fits a line through the
    /// rest. `slope`, if given, is that of all values as they were.
    Line fit(Side side, double* slope) {
        const int start = firstCalmRow();
        if (slope) *slope = count_ > 1 ? slopeFrom(1, 0) : 0;
        dropOutliers(side);
        const int rows = count_ - start;
        if (rows < 1) return {double(at(0)), 0};
        Line line;
        line.slope = slopeFrom(start, start);
        line.start = (sumFrom(start) - line.slope * sumOfRows(0)) / rows;
        return line;
    }

  private:
    static constexpr int kCalm = 7;        ///< pixels
    static constexpr int kStrictRows = 5;  ///< so few that a single wrong one would bend the line

    int32_t& at(int row) const { return first_[int64_t{row} * width_]; }
    int64_t sumFrom(int start) const {
        int64_t sum = 0;
        for (int k = start; k < count_; ++k) sum += at(k);
        return sum;
    }
    int64_t sumOfRows(int start) const {
        return (int64_t{count_} * (count_ - 1) - int64_t{start} * (start - 1)) / 2;
    }

    int firstCalmRow() const {
        for (int k = 1; count_ == kStrictRows && k < count_; ++k)
            if (at(k) <= kCalm) return k;
        return 1;
    }

    /// Least squares over rows from `start` on, around the means of those from `meansFrom` on.
    double slopeFrom(int start, int meansFrom) const {
        const int64_t n = count_ - meansFrom, rows = sumOfRows(meansFrom), values = sumFrom(meansFrom);
        double along = 0, square = 0;
        for (int k = start; k < count_; ++k) {
            const auto x = static_cast<double>(k * n - rows);
            along += x * static_cast<double>(at(k) * n - values);
            square += x * x;
        }
        return square < 1 ? 0 : along / square;
    }

    void dropOutliers(Side side) {
        const int64_t n = count_, sum = sumFrom(0);
        const auto away = [&](int k) { return std::abs(at(k) * n - sum); };
        int64_t all = 0;
        for (int k = 0; k < count_; ++k) all += away(k);
        const int64_t most = 3 * all / (2 * n);
        if (count_ < 3) return;
        const auto suspicious = [&](int value) {
            return count_ == kStrictRows && (side == Side::left ? value != 0 : std::abs(value) > kCalm);
        };
        for (int k = 1; k < count_ - 1; ++k)
            if (away(k) > most || suspicious(at(k))) at(k) = (at(k - 1) + at(k + 1) + 1) >> 1;
        if (away(0) > most) at(0) = at(1);
        if (away(count_ - 1) > most) at(count_ - 1) = at(count_ - 2);
    }

    int32_t* first_;
    int width_, count_;
};

/// Between columns 1 and `last`, and through `middle` if that lies off the straight line.
void fillRow(int32_t* row, int last, double left, double right, int middle, const double* measured) {
    const auto between = [](double a, int from, double b, int to, int x) {
        return to == from ? a : (a * (to - x) + b * (x - from)) / (to - from);
    };
    const bool straight = !measured || std::abs(*measured - between(left, 1, right, last, middle)) < 1;
    for (int x = 1; x <= last; ++x) {
        const double v = straight     ? between(left, 1, right, last, x)
                         : x < middle ? between(left, 1, *measured, middle, x)
                                      : between(*measured, middle, right, last, x);
        row[x] = static_cast<int32_t>(std::lround(v));
    }
}

}  // namespace
}  // namespace tov

using namespace tov;

int32_t KME_InterplateLocalOffset(int32_t* map, int32_t mapWidth, int32_t mapHeight, int32_t useMiddle,
                                  double* leftSlope, double* rightSlope) {
    if (leftSlope) *leftSlope = 0;
    if (rightSlope) *rightSlope = 0;
    if (!map || mapHeight < 4 || mapWidth < 4) return TOV_OK;
    const int last = mapWidth - 3, middle = mapWidth / 2;
    const Line left = MeasuredColumn(map, mapWidth, mapHeight, 1).fit(Side::left, leftSlope);
    const Line right = MeasuredColumn(map, mapWidth, mapHeight, last).fit(Side::right, rightSlope);
    Line between;
    if (useMiddle) between = MeasuredColumn(map, mapWidth, mapHeight, middle).fit(Side::middle, nullptr);
    if (mapWidth < 5) return TOV_OK;
    for (int k = 0; k < mapHeight - 3; ++k) {
        const double measured = between.at(k);
        fillRow(map + int64_t{k + 1} * mapWidth, last, left.at(k), right.at(k), middle,
                useMiddle ? &measured : nullptr);
    }
    return TOV_OK;
}
