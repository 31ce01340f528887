#include "hdr/merge/cell_gains.h"

#include "base/numeric.h"
#include "base/vec.h"
#include "imgproc/parallel/bands.h"
#include "tovalin/toolkit/hdr_tools.h"

namespace tov {
namespace {

constexpr int kCell = 8, kPairs = kCell / 2;
/// Cells side by side that are worked on at a time, one in each lane.
constexpr int kLanes = 8;
static_assert(CellGains::kMargin == kCell * kLanes);

/// Of one row of a cell that begins at column `x`: the sums of its pairs of samples. Beyond its edges the
/// mosaic goes on as it ends.
i32x4 pairSums(CellGains::Mosaic mosaic, int x, int y) {
    const uint16_t* row = mosaic.row(std::min(y, mosaic.height - 1));
    uint16_t edge[kCell];
    if (x + kCell <= mosaic.width) {
        row += x;
    } else {
        for (int i = 0; i < kCell; ++i) edge[i] = row[std::min(x + i, mosaic.width - 1)];
        row = edge;
    }
    const auto pairs = load<Vec<uint32_t, kPairs>>(row);
    return i32x4((pairs & 0xffff) + (pairs >> 16));
}

/// By pair in a cell: weights of the cell before, of its own and of the next one, from a quadratic spline.
constexpr float kNearness[kPairs][3] = {{49, 78, 1}, {25, 94, 9}, {9, 94, 25}, {1, 78, 49}};

/// Levels are KME_Gamma_Table8 of four samples' light, so that shadows count as much as the rest, in these
/// units: n of them apart, a cell counts as 1 / (1/8 + n^2)^2. A cell 17 levels away counts a quarter.
constexpr float kLevel = 0.0204124f;  // sqrt(1 / 8 / 300)

/// Where a sample's gain comes from: the rows of cells above it, around it and below it.
struct CellRows {
    const float *levels[3], *gains[3];
    float nearness[kPairs][3][3];  ///< [pair in a cell][row][column]
};

/// The mean gain around cells `col` and following, for one of their pairs, whose levels are `own`.
f32x8 meanGain(const CellRows& rows, int col, int pair, f32x8 own) {
    // Sums of weight / unlike^2 as fractions with a common denominator, which cancels out: on phones, nine
    // divisions would take longer than all the rest. Because `unlike` begins at 1/8, products of nine squares
    // are within a float's range.
    f32x8 all{}, sum{}, denominator = splat<f32x8>(1.0f);
    for (int j = 0; j < 3; ++j)
        for (int i = 0; i < 3; ++i) {
            const f32x8 apart = own - load<f32x8>(rows.levels[j] + col + i);
            const f32x8 unlike = 0.125f + apart * apart, square = unlike * unlike;
            const f32x8 weight = rows.nearness[pair][j][i] * denominator;
            all = all * square + weight;
            sum = sum * square + weight * load<f32x8>(rows.gains[j] + col + i);
            denominator *= square;
        }
    return sum / all;
}

}  // namespace

Status CellGains::create(QcvParallelPool* pool, Mosaic mosaic, Plane<const int16_t> gains, int black) {
    rows_ = gains.height;
    pitch_ = std::max(gains.width, (mosaic.width + kCell - 1) / kCell) + 1 + kLanes;
    black_ = black;
    levels_ = Buf<float>::alloc(int64_t{pitch_} * rows_);
    gains_ = Buf<float>::alloc(int64_t{pitch_} * rows_);
    if (!levels_ || !gains_) return Status::noMemory;
    forEachRow(pool, rows_, [&](int row) {
        float* const levelLine = levels_.data() + int64_t{row} * pitch_;
        float* const gainLine = gains_.data() + int64_t{row} * pitch_;
        for (int col = 0; col < gains.width; ++col) {
            i32x4 sums{};
            for (int y = kCell * row; y < kCell * (row + 1); ++y) {
                // Eight rows side by side are more than processors foresee.
                if (col % 4 == 0) prefetch(mosaic.row(std::min(y, mosaic.height - 1)) + kCell * (col + 16));
                sums += pairSums(mosaic, kCell * col, y);
            }
            const int light = (sums[0] + sums[1] + sums[2] + sums[3]) / (kCell * kCell / 4) - 4 * black;
            levelLine[col + 1] = kLevel * KME_Gamma_Table8[clampTo(light, 0, 4095)];
            gainLine[col + 1] = gains.at(col, row);
        }
        for (float* line : {levelLine, gainLine}) {
            line[0] = line[1];
            std::fill(line + gains.width + 1, line + pitch_, line[gains.width]);
        }
    });
    return Status::ok;
}

void CellGains::fill(Mosaic mosaic, int y, int x0, int x1, int16_t* line) const {
    CellRows rows;
    for (int j = 0; j < 3; ++j) {
        const int64_t start = int64_t{clampTo(y / kCell + j - 1, 0, rows_ - 1)} * pitch_;
        rows.levels[j] = levels_.data() + start;
        rows.gains[j] = gains_.data() + start;
        for (int pair = 0; pair < kPairs; ++pair)
            for (int i = 0; i < 3; ++i)
                rows.nearness[pair][j][i] = kNearness[y % kCell / 2][j] * kNearness[pair][i];
    }
    for (int col = x0 / kCell; kCell * col < x1; col += kLanes) {
        int32_t levels[kPairs][kLanes], gains[kPairs][kLanes];
        for (int i = 0; i < kLanes; ++i) {
            const int x = kCell * (col + i);
            const i32x4 light = pairSums(mosaic, x, y) + pairSums(mosaic, x, y + 1) - 4 * black_;
            const i32x4 known = vmin(vmax(light, i32x4{}), splat<i32x4>(4095));
            for (int pair = 0; pair < kPairs; ++pair) levels[pair][i] = KME_Gamma_Table8[known[pair]];
        }
        for (int pair = 0; pair < kPairs; ++pair) {
            const f32x8 own = convert<f32x8>(load<i32x8>(levels[pair])) * kLevel;
            const i32x8 gain = convert<i32x8>(meanGain(rows, col, pair, own) + 0.5f);
            store(gains[pair], gain << 16 | (gain & 0xffff));  // for both samples of the pair
        }
        int16_t* const out = line + kCell * col;
        for (int i = 0; i < kLanes; ++i)
            for (int pair = 0; pair < kPairs; ++pair) store(out + kCell * i + 2 * pair, gains[pair][i]);
    }
}

}  // namespace tov
