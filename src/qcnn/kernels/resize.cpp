/*
 * Resizes images bilinearly, either interleaved bytes in fixed point or separate planes of floats.
 * Both go through resize, which takes its arithmetic from Bytes or Floats: across blends two
 * samples of a row, down blends two such rows. pairFor chooses the neighbours and weights for both
 * directions. Source and destination must not overlap, because source rows are still read after
 * output has been written.
 */
#include "qcnn/kernels/resize.h"

#include <algorithm>
#include <utility>

#include "base/buf.h"
#include "base/numeric.h"
#include "base/status.h"
#include "qcnn/kernels/log.h"
#include "qcnn/kernels/maps.h"

namespace tov {
namespace {

/// Bytes, with weights in steps of 1/2048. Near the first row and column an enlargement extrapolates, so sums
/// take more than 16 bits.
struct Bytes {
    using Sample = uint8_t;
    using Sum = int32_t;

    // Rounds to the nearest step, halves away from zero, since weights can be negative: 0.25
    // becomes 512 and -0.25 becomes -512.
    static int32_t weight(float w) {
        const float scaled = w * 2048;
        return truncSat<int16_t>(scaled + (scaled < 0 ? -0.5f : 0.5f));
    }
    // Sums keep 7 fractional bits, as 2048 / 16 is 128: two samples of 100 give 12800. down relies
    // on this scale.
    static int32_t across(int a, int wa, int b, int wb) { return (a * wa + b * wb) >> 4; }
    // With weights 1536 and 512, two sums of 12800 give 300 + 100, four times the result; adding 2
    // and shifting rounds it to 100. The clamp is needed because extrapolation can pass 0 or 255.
    static uint8_t down(int a, int wa, int b, int wb) {
        return clampU8((((a * wa) >> 16) + ((b * wb) >> 16) + 2) >> 2);
    }
};

struct Floats {
    using Sample = float;
    using Sum = float;

    static float weight(float w) { return w; }
    static float across(float a, float wa, float b, float wb) { return a * wa + b * wb; }
    static float down(float a, float wa, float b, float wb) { return a * wa + b * wb; }
};

/// Two neighbouring samples and what they count for.
template <class Kind>
struct Pair {
    int first, second;
    typename Kind::Sum weight, secondWeight;
};

// Matches pixel centres. Going from 2 to 4, output 0 falls on -0.25, which the cast cuts to 0, so
// the weights are 1.25 and -0.25; output 1 falls on 0.25 and gets 0.75 and 0.25.
template <class Kind>
Pair<Kind> pairFor(int i, int from, int to) {
    const double scale = static_cast<double>(from) / to;
    const auto place = static_cast<float>((i + 0.5) * scale - 0.5);
    const int first = static_cast<int>(place);
    if (first < from - 1) {
        const float t = place - static_cast<float>(first);
        return {first, first + 1, Kind::weight(1 - t), Kind::weight(t)};
    }
    // From the last sample on, that sample alone counts. The first index still has to be valid
    // since it is read anyway; for a single sample both are 0.
    return {std::max(0, from - 2), from - 1, Kind::weight(0), Kind::weight(1)};
}

/// `channels` interleaved samples a pixel, rows without gaps.
template <class Kind>
Status resize(const typename Kind::Sample* src, int channels, int srcWidth, int srcHeight,
              typename Kind::Sample* dst, int dstWidth, int dstHeight) {
    using Sum = typename Kind::Sum;
    const int length = channels * dstWidth;
    const auto columns = Buf<Pair<Kind>>::alloc(dstWidth);
    const auto rows = Buf<Sum>::alloc(int64_t{2} * length);
    if (!columns || !rows) return Status::noMemory;
    for (int x = 0; x < dstWidth; ++x) columns[x] = pairFor<Kind>(x, srcWidth, dstWidth);

    // Holds one source row already blended across, and its number; -1 matches no row, so the first
    // use always computes.
    struct Row {
        Sum* sums;
        int y;
    } upper{rows.data(), -1}, lower{rows.data() + length, -1};
    const auto interpolate = [&](Row& row, int y) {
        if (row.y == y) return;
        row.y = y;
        const auto* const in = src + static_cast<ptrdiff_t>(y) * srcWidth * channels;
        Sum* out = row.sums;
        for (const Pair<Kind>& p : columns) {
            for (int k = 0; k < channels; ++k) {
                *out++ = Kind::across(in[p.first * channels + k], p.weight, in[p.second * channels + k],
                                      p.secondWeight);
            }
        }
    };
    for (int y = 0; y < dstHeight; ++y, dst += length) {
        const Pair<Kind> p = pairFor<Kind>(y, srcHeight, dstHeight);
        // Moving from source rows 1 and 2 to 2 and 3, the old lower row becomes the upper one and
        // just row 3 is computed. Swapping after the calls below would lose that saving.
        if (lower.y == p.first) std::swap(upper, lower);
        interpolate(upper, p.first);
        interpolate(lower, p.second);
        for (int i = 0; i < length; ++i) {
            dst[i] = Kind::down(upper.sums[i], p.weight, lower.sums[i], p.secondWeight);
        }
    }
    return Status::ok;
}

}  // namespace
}  // namespace tov

uint32_t qcResizeU8_c_Sgl(const uint8_t* src, int32_t channels, int32_t srcWidth, int32_t srcHeight,
                          uint8_t* dst, int32_t dstWidth, int32_t dstHeight) {
    if (!src || !dst) return 610;
    if (channels != 1 && channels != 3 && channels != 4) {
        QCNN_LOG("input_channel = %d : not implemented!\n", channels);
        return 612;
    }
    // Any failure of resize is reported as 611, as its only cause is memory.
    const tov::Status status =
        tov::resize<tov::Bytes>(src, channels, srcWidth, srcHeight, dst, dstWidth, dstHeight);
    return status == tov::Status::ok ? 0 : 611;
}
QCNN_ALSO(qcResizeU8_neon_Sgl, qcResizeU8_c_Sgl);

uint32_t qcResize3D_c_Sgl(const float* src, int32_t channels, int32_t srcHeight, int32_t srcWidth, float* dst,
                          int32_t dstHeight, int32_t dstWidth) {
    const ptrdiff_t from = static_cast<ptrdiff_t>(srcHeight) * srcWidth;
    const ptrdiff_t to = static_cast<ptrdiff_t>(dstHeight) * dstWidth;
    for (int c = 0; c < channels; ++c, src += from, dst += to) {
        // Planes of equal size are copied and need no work space. If a later plane fails, the
        // earlier ones have already been written.
        if (srcHeight == dstHeight && srcWidth == dstWidth) {
            std::copy_n(src, from, dst);
        } else if (tov::resize<tov::Floats>(src, 1, srcWidth, srcHeight, dst, dstWidth, dstHeight) !=
                   tov::Status::ok) {
            return 611;
        }
    }
    return 0;
}
QCNN_ALSO(qcResize3D_neon_Sgl, qcResize3D_c_Sgl);
