// How the pooling operator moves its window over planes of floats or bytes.
#pragma once

#include <algorithm>
#include <limits>

#include "base/numeric.h"
#include "nn/vector/op.h"

namespace tov::nn::vector::pooling {

enum Type : uint32_t { kGreatest = 0, kMean = 1 };

/// How windows lie along one axis. Positions count from the source's first cell.
struct Windows {
    int size;  ///< cells of the source
    int kernel, stride;
    int first;               ///< where the first window begins
    int countFrom, countTo;  ///< cells that count towards a mean

    int begin(int i) const { return first + i * stride; }
    int from(int i) const { return std::max(begin(i), 0); }
    int to(int i) const { return std::min(begin(i) + kernel, size); }
    /// The source's cell that is nearest to cell `k` of a window.
    int nearest(int i, int k) const { return std::clamp(begin(i) + k, 0, size - 1); }
    int counted(int i) const {
        return std::max(std::min(begin(i) + kernel, countTo) - std::max(begin(i), countFrom), 0);
    }
    /// The outputs from `low` up to `high` have windows that lie inside and count in full.
    void whole(int outputs, int& low, int& high) const {
        const int least = std::max(0, countFrom), most = std::min(size, countTo) - kernel;
        low = first >= least ? 0 : std::min((least - first + stride - 1) / stride, outputs);
        high = most < first ? low : std::clamp((most - first) / stride + 1, low, outputs);
    }
};

/// What one run over the planes of an image needs.
template <class T>
struct Job {
    const T* in;
    ptrdiff_t inRow, inPlane;
    Windows y, x;
    T* out;
    int channels, outHeight, outWidth;
    ptrdiff_t outRow, outPlane;
    int padValue = 0;

    /// From this column on outputs are computed one by one, and not four at a time: some means are rounded
    /// otherwise there.
    int firstSingle() const { return outWidth / 4 * 4; }
    const T* window(int c, int oy, int ox) const {
        return in + c * inPlane + y.begin(oy) * inRow + x.begin(ox);
    }
    /// f(cell) for those of a window that lie inside.
    template <class F>
    void forCells(int c, int oy, int ox, F f) const {
        for (int v = y.from(oy); v < y.to(oy); ++v) {
            for (int u = x.from(ox); u < x.to(ox); ++u) f(in[c * inPlane + v * inRow + u]);
        }
    }
};

/// The two ways to pool for windows whose size is known: over a whole one, and over one that hangs over the
/// source's edge.
template <class T, int KH, int KW>
struct Greatest {
    using Element = T;
    static constexpr int kHeight = KH, kWidth = KW;
    static T whole(const T* in, ptrdiff_t row) {
        T most = *in;
        for (int v = 0; v < KH; ++v) {
            for (int u = 0; u < KW; ++u) most = most > in[v * row + u] ? most : in[v * row + u];
        }
        return most;
    }
    static T single(const T* in, ptrdiff_t row) { return whole(in, row); }
    /// Beyond the edge lies the nearest cell.
    static T part(const Job<T>& job, int c, int oy, int ox) {
        T most = std::numeric_limits<T>::lowest();
        for (int v = job.y.nearest(oy, 0); v <= job.y.nearest(oy, KH - 1); ++v) {
            for (int u = job.x.nearest(ox, 0); u <= job.x.nearest(ox, KW - 1); ++u)
                most = std::max(most, job.in[c * job.inPlane + v * job.inRow + u]);
        }
        return most;
    }
};

/// With kNinths every cell counts, whatever the pads.
template <class T, int KH, int KW, bool kNinths = false>
struct Mean {
    using Element = T;
    static constexpr int kHeight = KH, kWidth = KW;
    static constexpr float kFactor = !kNinths ? 1.0f / (KH * KW) : sizeof(T) == 1 ? 1.0f / 9 : 0.111111f;

    static T finish(float mean) {
        if constexpr (sizeof(T) == 1) return toByte(mean + 0.5f);
        return static_cast<T>(mean);
    }
    static T finishWhole(float sum) { return finish(sum * kFactor); }
    static T finishSingle(float sum) {
        if constexpr (sizeof(T) == 1) return finishWhole(sum);
        return static_cast<T>(kNinths ? double{sum} * 0.11111 : sum / (KH * KW));
    }
    static T whole(const T* in, ptrdiff_t row) { return finishWhole(total(in, row)); }
    static T single(const T* in, ptrdiff_t row) { return finishSingle(total(in, row)); }
    static float total(const T* in, ptrdiff_t row) {
        std::conditional_t<sizeof(T) == 1, int, float> sum = 0;
        for (int v = 0; v < KH; ++v) {
            decltype(sum) across = 0;
            for (int u = 0; u < KW; ++u) across += in[v * row + u];
            sum += across;
        }
        return static_cast<float>(sum);
    }
    static T part(const Job<T>& job, int c, int oy, int ox) {
        float sum = 0;
        int outside = KH * KW;
        for (int v = job.y.from(oy); v < job.y.to(oy); ++v) {
            float across = 0;
            for (int u = job.x.from(ox); u < job.x.to(ox); ++u, --outside)
                across += job.in[c * job.inPlane + v * job.inRow + u];
            sum += across;
        }
        sum += static_cast<float>(outside * job.padValue);
        const int counted = job.y.counted(oy) * job.x.counted(ox);
        if (kNinths) return ox < job.firstSingle() ? finishWhole(sum) : finishSingle(sum);
        return counted > 0 ? finish(sum / static_cast<float>(counted)) : T{0};
    }
};

template <class Cell, int kStride, class T = typename Cell::Element>
void pool(const Job<T>& job) {
    int left, right, top, bottom;
    job.x.whole(job.outWidth, left, right);
    job.y.whole(job.outHeight, top, bottom);
    for (int c = 0; c < job.channels; ++c) {
        for (int y = 0; y < job.outHeight; ++y) {
            T* const out = job.out + c * job.outPlane + y * job.outRow;
            const bool inside = y >= top && y < bottom;
            const int from = inside ? left : job.outWidth, to = inside ? right : job.outWidth;
            for (int x = 0; x < from; ++x) out[x] = Cell::part(job, c, y, x);
            if (from < to) {
                const T* const in = job.window(c, y, 0);
                const int single = std::clamp(job.firstSingle(), from, to);
                for (int x = from; x < single; ++x) out[x] = Cell::whole(in + x * kStride, job.inRow);
                for (int x = single; x < to; ++x) out[x] = Cell::single(in + x * kStride, job.inRow);
            }
            for (int x = to; x < job.outWidth; ++x) out[x] = Cell::part(job, c, y, x);
        }
    }
}

/// A kernel and the windows that it is for.
template <class T>
struct Kernel {
    uint32_t type;
    int height, width, stride;
    void (*run)(const Job<T>&);
};

template <class Cell, int kStride>
constexpr Kernel<typename Cell::Element> kernel(uint32_t type) {
    return {type, Cell::kHeight, Cell::kWidth, kStride, pool<Cell, kStride>};
}

template <class T>
constexpr Kernel<T> kKernels[] = {
    kernel<Greatest<T, 2, 2>, 2>(kGreatest), kernel<Greatest<T, 3, 3>, 1>(kGreatest),
    kernel<Greatest<T, 3, 3>, 2>(kGreatest), kernel<Greatest<T, 5, 5>, 1>(kGreatest),
    kernel<Mean<T, 2, 2>, 2>(kMean),         kernel<Mean<T, 3, 3, true>, 1>(kMean),
    kernel<Mean<T, 3, 3>, 2>(kMean),         kernel<Mean<T, 5, 4>, 4>(kMean),
};

/// Windows of any size. Nothing lies outside the source for a greatest value.
template <class T>
void poolAny(const Job<T>& job, uint32_t type) {
    for (int c = 0; c < job.channels; ++c) {
        for (int y = 0; y < job.outHeight; ++y) {
            for (int x = 0; x < job.outWidth; ++x) {
                T& out = job.out[c * job.outPlane + y * job.outRow + x];
                if (type == kGreatest) {
                    T most = std::numeric_limits<T>::lowest();
                    job.forCells(c, y, x, [&](T value) { most = std::max(most, value); });
                    out = most;
                    continue;
                }
                const int counted = job.y.counted(y) * job.x.counted(x);
                std::conditional_t<sizeof(T) == 1, int64_t, float> sum = 0;
                int outside = counted;
                job.forCells(c, y, x, [&](T value) {
                    sum += value;
                    --outside;
                });
                if constexpr (sizeof(T) == 1) {
                    sum += int64_t{outside} * job.padValue;
                    out = clampU8(static_cast<int>(div0<int64_t>(2 * sum + counted, 2 * counted)));
                } else {
                    out = counted > 0 ? sum / static_cast<float>(counted) : 0;
                }
            }
        }
    }
}

}  // namespace tov::nn::vector::pooling
