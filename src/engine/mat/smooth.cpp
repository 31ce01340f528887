/*
 * Blurs 8-bit planes with small symmetric windows. For each row, smooth adds up the columns into
 * 16-bit sums and then runs the same weights along these sums; the public functions supply
 * weights, border rule and final rounding. Bands of rows run in parallel, each with its own line
 * of sums. Source and target must not overlap, because source rows above are read again after
 * their results are written.
 */
#include "engine/mat/smooth.h"

#include <algorithm>
#include <array>

#include "base/buf.h"
#include "engine/mat/image_mat.h"
#include "imgproc/parallel/bands.h"

namespace tov {
namespace {

// Under centre, a column outside the image counts as the output pixel's own column, not as the
// edge column; rows outside are still replicated.
enum class Columns { replicate, centre, mirror };

/// Sums each column over the window's rows first, then each row of these sums: both run over whole rows.
template <Columns border, size_t N, class Finish>
Status smooth(QcvParallelPool* pool, Plane<const uint8_t> src, Plane<uint8_t> dst,
              const std::array<int, N>& weights, Finish finish) {
    constexpr int radius = static_cast<int>(N) / 2, taps = static_cast<int>(N);
    constexpr int rowMode = border == Columns::mirror ? kBorderReflect101 : kBorderReplicate;
    const auto weight = [&](int i) { return static_cast<uint32_t>(weights[static_cast<size_t>(i)]); };
    const int width = src.width;
    const BandRule rule = bands(8);
    const int64_t perBand = int64_t{width} + 2 * radius;
    const Buf<uint16_t> sums = Buf<uint16_t>::alloc(rule.count * perBand);
    if (!sums) return Status::noMemory;

    forBands(pool, src.height, rule, [&](int first, int end, int band) {
        // There are radius spare entries on both sides of the row, so sum[-radius] is still inside
        // this band's slice.
        uint16_t* const sum = sums.data() + band * perBand + radius;
        for (int y = first; y < end; ++y) {
            const uint8_t* rows[N];
            // Rows are looked up against the whole image, not the band, so the split into bands
            // doesn't change the result.
            for (int j = 0; j < taps; ++j)
                rows[j] = src.row(borderInterpolate(y + j - radius, src.height, rowMode));
            for (int x = 0; x < width; ++x) {
                int s = 0;
                for (int j = 0; j < taps; ++j) s += static_cast<int>(weight(j)) * rows[j][x];
                // Weights adding up to 256 give at most 256 * 255 = 65280, which still fits 16
                // bits.
                sum[x] = static_cast<uint16_t>(s);
            }
            for (int i = 1; i <= radius; ++i) {
                sum[-i] = sum[borderInterpolate(-i, width, rowMode)];
                sum[width - 1 + i] = sum[borderInterpolate(width - 1 + i, width, rowMode)];
            }
            uint8_t* const out = dst.row(y);
            for (int x = 0; x < width; ++x) {
                uint32_t s = 0;
                for (int i = 0; i < taps; ++i) s += weight(i) * sum[x + i - radius];
                out[x] = finish(s);
            }
            // For x = 1 and radius 3, the two columns left of the image now take sum[1], where the
            // loop above used sum[0]. In a narrow image the two edge loops overlap and repeat the
            // same result.
            if (border == Columns::centre) {
                const auto edge = [&](int x) {
                    uint32_t s = 0;
                    for (int i = 0; i < taps; ++i) {
                        const int at = x + i - radius;
                        s += weight(i) * sum[at < 0 || at >= width ? x : at];
                    }
                    out[x] = finish(s);
                };
                for (int x = 0; x < std::min(radius, width); ++x) edge(x);
                for (int x = std::max(width - radius, 0); x < width; ++x) edge(x);
            }
        }
    });
    return Status::ok;
}

}  // namespace

Status blur3Tap(QcvParallelPool* pool, Plane<const uint8_t> src, Plane<uint8_t> dst) {
    // The weights add up to 4 each way, 16 in all, hence half of 16 and a shift by 4.
    return smooth<Columns::replicate>(pool, src, dst, std::array{1, 2, 1},
                                      [](uint32_t s) { return static_cast<uint8_t>((s + 8) >> 4); });
}

Status blur5Tap(QcvParallelPool* pool, Plane<const uint8_t> src, Plane<uint8_t> dst) {
    return smooth<Columns::replicate>(pool, src, dst, std::array{1, 4, 6, 4, 1},
                                      [](uint32_t s) { return static_cast<uint8_t>((s + 128) >> 8); });
}

Status blur7Tap(QcvParallelPool* pool, Plane<const uint8_t> src, Plane<uint8_t> dst) {
    return smooth<Columns::centre>(pool, src, dst, std::array{8, 28, 56, 72, 56, 28, 8},
                                   [](uint32_t s) { return static_cast<uint8_t>((s + 32768) >> 16); });
}

Status mean3x3Band(QcvParallelPool* pool, Plane<const uint8_t> src, Plane<uint8_t> dst) {
    // Rounded down to 466033, yet the loss is too small to change a result: the largest sum, 9 *
    // 255 = 2295, still gives 255, and its product fits 32 bits.
    constexpr uint32_t ninth = (1u << 22) / 9;
    return smooth<Columns::mirror>(pool, src, dst, std::array{1, 1, 1}, [](uint32_t s) {
        return static_cast<uint8_t>((s * ninth + (1u << 21)) >> 22);
    });
}

}  // namespace tov
