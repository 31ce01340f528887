// What the decoders of module calibration share: they read a container's doubles and lay them out anew.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>

#include "base/status.h"
#include "tovalin/calibration.h"

namespace tov {

/// The first camera pair of a container, from its directory or, where that is damaged, from its start. What
/// the container doesn't have is 0. `type` says how the record means itself; 0 when nothing tells.
Status calDataDecodeDoubles(const void* container, std::span<double> out, uint16_t& type);

/// A segment as it is stored; what `out` has room for behind it becomes 0.
Status calDataReadSegment(const void* container, std::span<double> out, uint32_t index, size_t& bytes);
/// The first one whole.
inline Status calDataReadFirstSegment(const void* container, double (&out)[256], size_t& bytes) {
    return calDataReadSegment(container, out, 0, bytes);
}

/// What stands behind the exported decoders, for callers who tell themselves what went wrong: a pair from a
/// container, from a container or a raw layout of `size` bytes, and one with a depth camera.
Status decodePair(const void* container, bool swapCameras, CalibRecordD24& out);
Status decodePair(const void* blob, int32_t size, bool swapCameras, CalibRecordF24& out);
Status decodeDepthPair(const void* container, _tagCALIBRATIONDATA& out);

/// A layout is a list of where each of its values comes from.
template <size_t N>
using Places = std::array<uint8_t, N>;
inline constexpr uint8_t kZero = 255;  ///< comes from nowhere

/// Neighbours that stay neighbours. A single place is just its number.
struct Run {
    uint8_t first;
    int count;
    constexpr Run(uint8_t from, int n = 1) : first(from), count(n) {}
};

/// Doesn't compile unless the runs make up exactly N values.
template <size_t N, class... Runs>
consteval Places<N> places(Runs... runs) {
    Places<N> all{};
    size_t to = 0;
    for (const Run& r : {Run(runs)...}) {
        for (int i = 0; i < r.count; ++i) all.at(to++) = r.first == kZero ? kZero : r.first + i;
    }
    if (to != N) throw "values are missing";
    return all;
}

template <size_t N, class From, class To>
void arrange(const Places<N>& layout, const From* from, To* to) {
    for (const uint8_t place : layout) *to++ = place == kZero ? To{0} : static_cast<To>(from[place]);
}

/// A pair with a depth camera, `count` doubles: 32 as in a CalibRecord32, and newer ones the odd-order
/// coefficients behind them.
void calDataRgbdToFloatRecord(const double* values, size_t count, _tagCALIBRATIONDATA& out);

}  // namespace tov
