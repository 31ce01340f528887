// What mergeRow calls for each stretch: one class for each way to merge.
#pragma once

#include "hdr/merge/level_kernels.h"

namespace tov {

/// Calls use(std::integral_constant) for the frames that take part.
template <class Use>
void withFrames(int takes, const Use& use) {
    switch (takes) {
        case kBoth:
            return use(std::integral_constant<int, kBoth>());
        case kFirst:
            return use(std::integral_constant<int, kFirst>());
        case kSecond:
            return use(std::integral_constant<int, kSecond>());
        default:
            return use(std::integral_constant<int, kNone>());
    }
}

/// Room for one group, whatever a row has of it.
template <class L, class T>
class GroupBeside {
  public:
    SampleRow<T> row() {
        if constexpr (L::kPlanes == 1) return {samples_, {samples_ + 1, samples_ + 3}};
        return {samples_, {samples_ + 8, samples_ + (L::kPlanes == 2 ? 9 : 12)}};
    }
    /// Beyond `count` columns the last ones are repeated; a single column has no chroma.
    template <class From>
    void take(const SampleRow<From>& from, int count) {
        const SampleRow<T> to = row();
        for (int x = 0; x < kMergeGroup; ++x)
            to.luma[x * L::kLuma] = from.luma[std::min(x, count - 1) * L::kLuma];
        for (size_t kind = 0; kind < 2; ++kind)
            for (int pair = 0; pair < 2; ++pair)
                to.chroma[kind][pair * L::kPair] =
                    count < 2 ? T{128} : from.chroma[kind][std::min(pair, count / 2 - 1) * L::kPair];
    }
    void give(const SampleRow<T>& to, int count) {
        const SampleRow<T> from = row();
        for (int x = 0; x < count; ++x) to.luma[x * L::kLuma] = from.luma[x * L::kLuma];
        for (size_t kind = 0; kind < 2; ++kind)
            for (int pair = 0; pair < count / 2; ++pair)
                to.chroma[kind][pair * L::kPair] = from.chroma[kind][pair * L::kPair];
    }

  private:
    T samples_[16] = {};
};

/// Kernels write whole groups. The last columns of a row that isn't made of such are merged beside it.
template <class L, class T, class Kernel>
void inWholeGroups(int x, int end, const SampleRow<const uint8_t>& reference, const SampleRow<T>& to,
                   const Kernel& kernel) {
    const int rest = (end - x) & (kMergeGroup - 1), whole = end - rest;
    if (whole > x) kernel(x, whole, from<L>(reference, x), from<L>(to, x));
    if (rest == 0) return;
    GroupBeside<L, uint8_t> in;
    GroupBeside<L, T> out;
    in.take(from<L>(reference, whole), rest);
    out.take(from<L>(to, whole), rest);  // not every row writes its chroma
    kernel(whole, end, SampleRow<const uint8_t>(in.row()), out.row());
    out.give(from<L>(to, whole), rest);
}

/// Rows begin at column 0.
template <class T>
struct MergedRows {
    SampleRow<const uint8_t> reference;
    SampleRow<T> to;
    uint16_t* groups;

    const uint16_t* groupsAt(int x, int takes) const {
        return groups + int64_t{x} * (kGroupSize / kMergeGroup) + (takes == kSecond ? kFrameInGroup : 0);
    }
};

/// Of `common`, the stretch itself isn't read. The gain of `out` begins at column 0.
template <class L, class Out>
struct LightRow {
    MergedRows<typename Out::Sample> rows;
    LightStretch common;
    Out out;

    void operator()(int takes, int x, int end, uint32_t* state) const {
        inWholeGroups<L>(x, end, rows.reference, rows.to, [&](int from, int until, auto reference, auto to) {
            LightStretch s = common;
            s.x0 = from;
            s.x1 = until;
            s.groups = rows.groupsAt(from, takes);
            s.state = state;
            Out part = out;
            if constexpr (requires { part.curves; }) part.curves.gain += from;
            withFrames(takes, [&](auto frames) { mergeLight<L, frames()>(s, reference, to, part); });
        });
    }
};

}  // namespace tov
