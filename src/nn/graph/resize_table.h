// Where the samples of a bilinear resize come from: a table for the columns and one for the rows.
//
//     ResizeTables<float> tables;
//     NN_TRY(tables.make(net, op, in.h, in.w, out.h, out.w));
#pragma once

#include <algorithm>
#include <cmath>
#include <type_traits>

#include "base/buf.h"
#include "base/numeric.h"
#include "nn/graph/ops.h"
#include "nn/graph/scratch.h"

namespace tov::nn {

/// An output sample lies between input samples lo and hi, `fraction` of the way from one to the other:
/// a float, or an integer scaled by a power of two.
template <class Fraction>
struct ResizeEntry {
    int32_t lo, hi;
    Fraction fraction;
};
static_assert(sizeof(ResizeEntry<float>) == 12 && sizeof(ResizeEntry<int32_t>) == 12);

/// For `count` outputs from `size` inputs: output i sees input scale i, or scale (i + 0.5) - 0.5 with
/// `centers`. An integer fraction has `bits` bits.
template <class Fraction>
void resizeTable(int size, int count, float scale, bool centers, int bits, ResizeEntry<Fraction>* table) {
    for (int i = 0; i < count; ++i) {
        const float at =
            centers ? scale * (static_cast<float>(i) + 0.5f) - 0.5f : scale * static_cast<float>(i);
        const int32_t below = truncSat<int32_t>(std::floor(at));
        const float fraction = at - static_cast<float>(below);
        // Rounding may put the last sample past the last input.
        table[i].lo = std::clamp(below, 0, size - 1);
        table[i].hi = std::clamp(below + 1, 0, size - 1);
        if constexpr (std::is_floating_point_v<Fraction>) {
            table[i].fraction = fraction;
        } else {
            table[i].fraction = truncSat<Fraction>(std::ldexp(fraction, bits));
        }
    }
}

/// The scale from `size` inputs to `count` outputs. With `corners` the first and last ones coincide.
inline float resizeScale(int size, int count, bool corners) {
    const int inset = corners && count >= 2 ? 1 : 0;
    return static_cast<float>(size - inset) / static_cast<float>(count - inset);
}

/// What a stored network has in the operator's state. One that is meant for a fixed size carries its tables
/// among the weights; it has no scratch area for computing them.
struct ResizeState : TovN_OpEnv_Stru {
    uint32_t tableOffset, scratchOffset;
};

template <class Fraction>
class ResizeTables {
  public:
    using Entry = ResizeEntry<Fraction>;

    /// invalid for stored tables that were made for a larger input.
    NetStatus make(const TovN_Net_Stru* net, const ResizeBilinearOp& op, int inH, int inW, int outH,
                   int outW) {
        const auto* const state = at<ResizeState>(net, op.openv);
        if (op.openv && state->scratchOffset == 0 && state->tableOffset != 0) {
            return readStored(net, state->tableOffset, inH, inW, outH, outW);
        }
        memory_ = Buf<Entry>::alloc(int64_t{outW} + outH, scratch(net));
        if (!memory_) return NetStatus::noMemory;
        const bool corners = op.align_corners != 0, centers = op.half_pixel_centers != 0;
        const int bits = op.frac_bits % 32;
        resizeTable(inW, outW, resizeScale(inW, outW, corners), centers, bits, memory_.data());
        resizeTable(inH, outH, resizeScale(inH, outH, corners), centers, bits, memory_.data() + outW);
        columns = memory_.data();
        rows = columns + outW;
        return NetStatus::ok;
    }

    const Entry *columns = nullptr, *rows = nullptr;

  private:
    NetStatus readStored(const TovN_Net_Stru* net, uint32_t offset, int inH, int inW, int outH, int outW) {
        constexpr uint32_t kBeforeWeights = 8;
        const uint64_t end = offset + (uint64_t(outW) + uint64_t(outH)) * sizeof(Entry);
        const bool inside = offset >= kBeforeWeights && offset % sizeof(float) == 0 &&
                            end <= uint64_t{net->weight_size} + kBeforeWeights;
        if (!inside) return NetStatus::invalid;
        columns = reinterpret_cast<const Entry*>(net->weight_base + offset);
        rows = columns + outW;
        const auto valid = [](const Entry* table, int count, int size) {
            return std::all_of(table, table + count, [size](const Entry& e) {
                return e.lo >= 0 && e.lo < size && e.hi >= 0 && e.hi < size;
            });
        };
        return valid(columns, outW, inW) && valid(rows, outH, inH) ? NetStatus::ok : NetStatus::invalid;
    }

    Buf<Entry> memory_;
};

inline float interpolate(float a, float b, float fraction) { return a + fraction * (b - a); }
inline int interpolate(int a, int b, int fraction, int bits) {
    return a + static_cast<int>((int64_t{b - a} * fraction) >> bits);
}

}  // namespace tov::nn
