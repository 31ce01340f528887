#include "hdr/merge/cell_gains.h"

#include "base/numeric.h"
#include "base/vec.h"
#include "imgproc/parallel/bands.h"
#include "tovalin/toolkit/hdr_tools.h"

namespace tov {
namespace {

constexpr int kCell = 8;

/// Four samples' light as it looks, so that shadows count as much as the rest.
int levelOf(int light) { return KME_Gamma_Table8[clampTo(light, 0, 4095)]; }

/// By place in a cell, in pairs of samples: weights of the cell before, of its own and of the next one, from
/// a quadratic spline.
constexpr f32x4 kNearness[3] = {{49, 25, 9, 1}, {78, 94, 94, 78}, {1, 9, 25, 49}};

/// How much a cell counts that many levels away.
f32x4 likeness(f32x4 levels) {
    const f32x4 unlike = 1.0f + levels * levels * (1.0f / 300);
    return 1.0f / (unlike * unlike);
}

}  // namespace

Status CellGains::create(QcvParallelPool* pool, Mosaic mosaic, Plane<const int16_t> gains, int black) {
    gains_ = gains;
    black_ = black;
    levels_ = Buf<uint8_t>::alloc(int64_t{gains.width} * gains.height);
    if (!levels_) return Status::noMemory;
    forEachRow(pool, gains.height, [&](int row) {
        for (int col = 0; col < gains.width; ++col) {
            int sum = 0;
            for (int i = 0; i < kCell * kCell; ++i)
                sum += mosaic.at(std::min(kCell * col + i % kCell, mosaic.width - 1),
                                 std::min(kCell * row + i / kCell, mosaic.height - 1));
            levels_[int64_t{row} * gains.width + col] =
                static_cast<uint8_t>(levelOf(sum / (kCell * kCell / 4) - 4 * black));
        }
    });
    return Status::ok;
}

void CellGains::fill(Mosaic mosaic, int y, int x0, int x1, int16_t* line) const {
    const uint16_t* const upper = mosaic.row(y);
    const uint16_t* const lower = mosaic.row(std::min(y + 1, mosaic.height - 1));
    const auto levelAt = [&](int x) {
        const int here = std::min(x, mosaic.width - 1), next = std::min(x + 1, mosaic.width - 1);
        return static_cast<float>(
            levelOf(upper[here] + upper[next] + lower[here] + lower[next] - 4 * black_));
    };
    const int place = y % kCell / 2;
    for (int col = x0 / kCell; kCell * col < x1; ++col) {
        const int x = kCell * col;
        const f32x4 own = {levelAt(x), levelAt(x + 2), levelAt(x + 4), levelAt(x + 6)};
        f32x4 all{}, sum{};
        for (int j = 0; j < 3; ++j) {
            const int row = clampTo(y / kCell + j - 1, 0, gains_.height - 1);
            for (int i = 0; i < 3; ++i) {
                const int near = clampTo(col + i - 1, 0, gains_.width - 1);
                const float level = levels_[int64_t{row} * gains_.width + near];
                const f32x4 weight = kNearness[i] * kNearness[j][place] * likeness(own - level);
                all += weight;
                sum += weight * static_cast<float>(gains_.at(near, row));
            }
        }
        const f32x4 gain = sum / all + 0.5f;
        for (int i = 0; i < kCell; ++i) line[x + i] = static_cast<int16_t>(gain[i / 2]);
    }
}

}  // namespace tov
