// How the merge sees rows of frames in every layout: luma, and the first and second chroma sample of a pair
// of pixels in the order in which the frame stores them.
#pragma once

#include <algorithm>
#include <array>
#include <cstdint>

namespace tov {

/// Elements from one luma sample to the next, and from the chroma of one pair of pixels to that of the next.
struct PairSteps {
    static constexpr int kLuma = 1, kPair = 2;
};
struct PlanarSteps {
    static constexpr int kLuma = 1, kPair = 1;
};
struct PackedSteps {
    static constexpr int kLuma = 2, kPair = 4;
};

/// Two rows of 4:2:0 share one of chroma. Interleaved chroma is read from the pair after an odd column, other
/// chroma from the pair that the column is in.
struct NV21NV12 : PairSteps {
    static constexpr int kChromaShift = 1, kPlanes = 2;
};
struct LPI422H : PairSteps {
    static constexpr int kChromaShift = 0, kPlanes = 2;
};
struct I420 : PlanarSteps {
    static constexpr int kChromaShift = 1, kPlanes = 3;
};
struct I422H : PlanarSteps {
    static constexpr int kChromaShift = 0, kPlanes = 3;
};
struct YUYV422 : PackedSteps {
    static constexpr int kChromaShift = 0, kPlanes = 1;
};

template <class T>
struct SampleRow {
    T* luma = nullptr;
    std::array<T*, 2> chroma{};

    operator SampleRow<const T>() const requires(!std::is_const_v<T>) {
        return {luma, {chroma[0], chroma[1]}};
    }
};

/// Rows as hosts hand them over, with as many pointers as the layout has planes.
template <class T>
SampleRow<T> rowOf(T* luma, T* pairs) {
    return {luma, {pairs, pairs ? pairs + 1 : nullptr}};
}
template <class T>
SampleRow<T> rowOf(T* luma, T* u, T* v) {
    return {luma, {u, v}};
}
template <class T>
SampleRow<T> rowOf(T* packed) {
    return packed ? SampleRow<T>{packed, {packed + 1, packed + 3}} : SampleRow<T>{};
}

/// The row from an even column on.
template <class Steps, class T>
SampleRow<T> from(const SampleRow<T>& row, int column) {
    const int64_t pair = int64_t{column >> 1} * Steps::kPair;
    return {row.luma + int64_t{column} * Steps::kLuma, {row.chroma[0] + pair, row.chroma[1] + pair}};
}

/// Pitches count elements.
template <class T>
struct SamplePlanes {
    SampleRow<T> first;
    int64_t lumaPitch = 0;
    std::array<int64_t, 2> chromaPitch{};

    template <class Layout>
    SampleRow<T> row(int y) const {
        const int64_t c = y >> Layout::kChromaShift;
        return {first.luma + y * lumaPitch,
                {first.chroma[0] + c * chromaPitch[0], first.chroma[1] + c * chromaPitch[1]}};
    }
    /// Where two rows share chroma, the last one of an odd height has none of its own, and gets that above
    /// it.
    template <class Layout>
    SampleRow<T> row(int y, int height) const {
        SampleRow<T> r = row<Layout>(y);
        if (Layout::kChromaShift && y >= (height & ~1)) r.chroma = row<Layout>(std::max(y - 1, 0)).chroma;
        return r;
    }
};
using FramePlanes = SamplePlanes<const uint8_t>;

template <class T>
SamplePlanes<T> samplePlanes(T* luma, T* pairs, int lumaPitch, int pairPitch) {
    return {rowOf(luma, pairs), lumaPitch, {pairPitch, pairPitch}};
}
template <class T>
SamplePlanes<T> samplePlanes(T* luma, T* u, T* v, int lumaPitch, int uPitch, int vPitch) {
    return {rowOf(luma, u, v), lumaPitch, {uPitch, vPitch}};
}
template <class T>
SamplePlanes<T> samplePlanes(T* packed, int pitch) {
    return {rowOf(packed), pitch, {pitch, pitch}};
}

/// The merge takes four columns at once.
inline constexpr int kMergeGroup = 4;
/// In place of a frame's weight in the group before: its own counts from the group's first pixel on.
inline constexpr uint32_t kNoGroupBefore = UINT32_MAX;

}  // namespace tov
