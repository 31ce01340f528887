// Where the pixels of a row lie in a frame that has moved: in groups of four neighbours with one shift.
#pragma once

#include <algorithm>
#include <array>
#include <cstdint>

#include "base/numeric.h"
#include "base/vec.h"
#include "hdr/frames/two_frame_run.h"

namespace tov {

inline constexpr int kGroup = 4;
inline constexpr int kShiftBits = 2 * kHdrWarpCellBits - 4;  // below the 1/16 pixel of a shift

/// A shift along one segment of a row, in 1 / kHdrWarpCell^2 pixel.
struct Ramp {
    int32_t at, step;

    /// From `fx` pixels behind column `col` of the grid on, `fy` rows below grid row `row`.
    Ramp(const ImageMat& grid, int row, int fy, int col, int fx) {
        const int32_t *const upper = grid.row<int32_t>(row) + col, *const lower =
                                                                       grid.row<int32_t>(row + 1) + col;
        const int32_t rise = upper[1] - upper[0], lowerRise = lower[1] - lower[0];
        const int32_t top = upper[0] * kHdrWarpCell + rise * fx,
                      bottom = lower[0] * kHdrWarpCell + lowerRise * fx;
        at = top * kHdrWarpCell + fy * (bottom - top);
        step = kGroup * (rise * kHdrWarpCell + fy * (lowerRise - rise));
    }
};

/// Where the pixels between two columns of the grid come from, a group at a time.
struct MovedGroups {
    static constexpr int kMost = kHdrWarpCell / kGroup;
    int size;                      ///< pixels up to the next column or the frame's end
    int32_t x[kMost], y[kMost];    ///< a pixel that has four right neighbours and a lower one
    int32_t fx[kMost], fy[kMost];  ///< 1/16 of the way to the next

    void find(const HdrWarpGrid& grid, int firstX, int row, int width, int height) {
        // The first node stands half a cell outside.
        const int besideX = firstX + kHdrWarpCell / 2, besideY = row + kHdrWarpCell / 2;
        const int col = besideX >> kHdrWarpCellBits, partX = besideX & (kHdrWarpCell - 1);
        const int gridRow = besideY >> kHdrWarpCellBits, partY = besideY & (kHdrWarpCell - 1);
        size = std::min(kHdrWarpCell - partX, width - firstX);
        const Ramp alongX(grid.x, gridRow, partY, col, partX), alongY(grid.y, gridRow, partY, col, partX);
        const int groups = (size + kGroup - 1) / kGroup;
        for (int i = 0; i < groups; ++i) {
            const int32_t atX = 16 * (firstX + kGroup * i) - ((alongX.at + i * alongX.step) >> kShiftBits);
            const int32_t atY = 16 * row - ((alongY.at + i * alongY.step) >> kShiftBits);
            x[i] = clampTo(atX >> 4, 0, width - kGroup - 1);
            y[i] = clampTo(atY >> 4, 0, height - 2);
            fx[i] = atX & 15;
            fy[i] = atY & 15;
        }
    }
};

/// Weights of four pixels of the upper row and four of the lower one, and of their right neighbours.
inline constexpr auto kWeights = [] {
    std::array<std::array<std::array<uint16_t, 16>, 16>, 16> all{};
    for (int fy = 0; fy < 16; ++fy) {
        for (int fx = 0; fx < 16; ++fx) {
            for (int i = 0; i < 8; ++i) {
                const int vertical = i < 4 ? 16 - fy : fy;
                all[fy][fx][i] = static_cast<uint16_t>((16 - fx) * vertical);
                all[fy][fx][i + 8] = static_cast<uint16_t>(fx * vertical);
            }
        }
    }
    return all;
}();

/// Four pixels and the four below them. GCC widens half a vector in three steps, but interleaves it in one.
inline u16x8 loadRows(const uint8_t* upper, ptrdiff_t pitch) {
    const Vec<uint64_t, 2> both{load<uint32_t>(upper) | uint64_t{load<uint32_t>(upper + pitch)} << 32, 0};
    const u8x16 bytes = reinterpret_cast<u8x16>(both), zero{};
    return reinterpret_cast<u16x8>(
        __builtin_shufflevector(bytes, zero, 0, 16, 1, 17, 2, 18, 3, 19, 4, 20, 5, 21, 6, 22, 7, 23));
}

inline uint32_t lumaOf(Plane<const uint8_t> luma, const MovedGroups& from, int i) {
    const uint8_t* const p = luma.row(from.y[i]) + from.x[i];
    const uint16_t* const weights = kWeights[from.fy[i]][from.fx[i]].data();
    const u16x8 rows = loadRows(p, luma.pitch) * load<u16x8>(weights) +
                       loadRows(p + 1, luma.pitch) * load<u16x8>(weights + 8);
    const u16x8 sum = rows + __builtin_shufflevector(rows, rows, 4, 5, 6, 7, 0, 1, 2, 3);
    const u8x16 bytes = reinterpret_cast<u8x16>(sum);  // the upper one of each two is the pixel
    const auto pixels =
        __builtin_shufflevector(bytes, bytes, 1, 3, 5, 7, 9, 11, 13, 15, 1, 3, 5, 7, 9, 11, 13, 15);
    return reinterpret_cast<Vec<uint32_t, 4>>(pixels)[0];
}

}  // namespace tov
