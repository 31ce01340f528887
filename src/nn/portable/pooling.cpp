// Pooling over pictures and volumes, and the way back from a maximum to its place.
#include <algorithm>
#include <limits>

#include "base/numeric.h"
#include "nn/graph/pooling_pads.h"
#include "nn/portable/operators.h"

namespace tov::nn::portable {
namespace {

// Slides windows over the depth, height and width of each channel and reduces them to their
// maximum or average, for floats and for 8- and 16-bit integers. windowsOf() turns a record into
// one AxisWindows per axis, forWindows() asks these for the ranges that belong to each output
// element, and maxPool() or averagePool() works on the ranges. Pictures take the same path as
// volumes, with windows of depth 1. The float maximum can also record where it was found, and
// unpooling() uses such indices to put values back.
enum Method : uint32_t { kMax = 0, kAverage = 1 };

/// How windows move along one axis. Positions outside the input count towards a window's size as far as the
/// counted pads reach.
struct AxisWindows {
    // `pad` only shifts the first window; how far padding counts towards the average is set apart
    // from it, below.
    int size, kernel, stride, pad;
    // These stay 0 for the depth axis of pictures, which has no padding.
    int countedBegin = 0, countedEnd = 0;

    struct Window {
        // Not ordered if the window lies wholly outside: `begin` may then exceed `end`, and loops
        // over it do nothing.
        int begin, end;  ///< inside the input
        // At least the length inside the input, plus the counted pads that the window covers.
        int counted;
    };
    // With size 5, kernel 3, stride 2, pad 1 and counted pads of 1, window 0 starts at -1 and ends
    // at 2: it sees [0, 2) and counts 3 positions. Without counted pads it sees the same but
    // counts 2.
    Window at(int i) const {
        const int first = i * stride - pad;
        const int begin = std::max(first, -countedBegin), end = std::min(first + kernel, size + countedEnd);
        return {std::max(begin, 0), std::min(end, size), std::max(end - begin, 0)};
    }
};

struct Windows {
    AxisWindows d, h, w;
};

/// f(n, c, window along D, along H, along W, output) for each element of the output.
template <class T, class F>
void forWindows(const Windows& windows, const Tensor<T>& out, F f) {
    forChannels(out, [&](int n, int c) {
        for (int z = 0; z < out.d; ++z) {
            for (int y = 0; y < out.h; ++y) {
                for (int x = 0; x < out.w; ++x) {
                    f(n, c, windows.d.at(z), windows.h.at(y), windows.w.at(x), out.at(n, c, y, x, z));
                }
            }
        }
    });
}

/// The first maximum wins. `places`, if there, gets its index inside the channel.
template <class T>
void maxPool(const Tensor<T>& in, const Windows& windows, const Tensor<T>& out, const Tensor<float>& places) {
    using Window = AxisWindows::Window;
    // Windows that see nothing write no place below, so the 0 has to be there beforehand.
    if (places) std::fill_n(places.data, places.n * places.item, 0.0f);
    forWindows(windows, out, [&](int n, int c, const Window& d, const Window& h, const Window& w, T& result) {
        // lowest() and not min(), which for floats is the smallest positive number and would beat
        // negative inputs.
        T most = std::numeric_limits<T>::lowest();
        ptrdiff_t place = -1;
        for (int z = d.begin; z < d.end; ++z) {
            for (int y = h.begin; y < h.end; ++y) {
                const T* const row = &in.at(n, c, y, 0, z);
                for (int x = w.begin; x < w.end; ++x) {
                    if (row[x] > most) {
                        most = row[x];
                        // The index runs through the whole channel, depth included. In a picture 5
                        // wide, row 2 and column 3 give 13.
                        place = row + x - in.planeAt(n, c);
                    }
                }
            }
        }
        // The offset of `result` in the output serves for `places` too, since poolFloats() has
        // checked that both have the same size.
        if (places && place >= 0) places.data[&result - out.data] = static_cast<float>(place);
        result = most;
    });
}

/// result(sum, elements summed, elements counted)
template <class Sum, class T, class F>
void averagePool(const Tensor<T>& in, const Windows& windows, const Tensor<T>& out, F result) {
    using Window = AxisWindows::Window;
    forWindows(windows, out, [&](int n, int c, const Window& d, const Window& h, const Window& w, T& to) {
        Sum sum = 0;
        for (int z = d.begin; z < d.end; ++z) {
            for (int y = h.begin; y < h.end; ++y) {
                const T* const row = &in.at(n, c, y, 0, z);
                for (int x = w.begin; x < w.end; ++x) sum += row[x];
            }
        }
        // Clamped one by one, as two negative lengths would otherwise multiply to a positive
        // number of elements.
        const auto length = [](const Window& v) { return std::max(v.end - v.begin, 0); };
        to = result(sum, length(d) * length(h) * length(w), d.counted * h.counted * w.counted);
    });
}

template <class Op>
NetStatus poolFloats(TovN_Net_Stru* net, const Op& op, const Windows& windows) {
    const auto in = tensor<float>(bottom(net, op)), out = tensor<float>(top(net, op));
    if (in.n != out.n || in.c != out.c) return NetStatus::badShape;
    if (op.pool_method == kAverage) {
        // Counted pads add nothing to the sum but do enlarge the divisor: 1 and 2 next to one
        // counted pad give 3 / 3 = 1.
        averagePool<float>(
            in, windows, out,
            // A window that sees nothing gives 0.
            [](float sum, int, int counted) { return sum / static_cast<float>(std::max(counted, 1)); });
        return NetStatus::ok;
    }
    // The second output is optional.
    const auto places = tensor<float>(top(net, op, 1));
    if (places && !sameSize(places, out)) return NetStatus::badShape;
    maxPool(in, windows, out, places);
    return NetStatus::ok;
}

Windows windowsOf(TovN_Net_Stru* net, PoolingOp& op) {
    int32_t unused, left, right, top, bottom;
    // The pads are asked for by the record's offset, so `op` must be the record inside the net and
    // not a copy.
    TovN_GetPoolingPads(net, offsetOf(net, op), &unused, &unused, &unused, &unused, &left, &right, &top,
                        &bottom);
    // Qualified because the local `bottom` hides the function.
    const int32_t* const size = nn::bottom(net, op)->dims;
    // Kernel 1, stride 1 and pad 0 along the depth make window z just [z, z + 1), so slices don't
    // mix.
    return {
        {size[4], 1, 1, 0},
        {size[2], static_cast<int>(op.kernel_h), static_cast<int>(op.stride_h), op.pad_top, top, bottom},
        {size[3], static_cast<int>(op.kernel_w), static_cast<int>(op.stride_w), op.pad_left, left, right}};
}

Windows windowsOf(TovN_Net_Stru* net, Pooling3DOp& op) {
    int32_t unused, front, back, left, right, top, bottom;
    TovN_GetPooling3DPads(net, offsetOf(net, op), &unused, &unused, &unused, &unused, &unused, &unused,
                          &front, &back, &left, &right, &top, &bottom);
    const int32_t* const size = nn::bottom(net, op)->dims;
    return {
        {size[4], static_cast<int>(op.kernel_d), static_cast<int>(op.stride_d), op.pad_front, front, back},
        {size[2], static_cast<int>(op.kernel_h), static_cast<int>(op.stride_h), op.pad_top, top, bottom},
        {size[3], static_cast<int>(op.kernel_w), static_cast<int>(op.stride_w), op.pad_left, left, right}};
}

template <class Op>
NetStatus pool(TovN_Net_Stru* net, Op& op) {
    // Comes before the type check, so an unknown method is reported even for a tensor that would
    // be skipped.
    if (op.pool_method > kAverage) return NetStatus::unsupported;
    return holds<float>(bottom(net, op)) ? poolFloats(net, op, windowsOf(net, op)) : kSkipped;
}

}  // namespace

NetStatus pooling(TovN_Net_Stru* net, PoolingOp& op) { return pool(net, op); }
NetStatus pooling3d(TovN_Net_Stru* net, Pooling3DOp& op) { return pool(net, op); }

NetStatus poolingQuant(TovN_Net_Stru* net, PoolingOp& op) {
    if (op.pool_method > kAverage) return NetStatus::unsupported;
    return forIntegers(bottom(net, op), top(net, op), kSkipped, [&](auto element) {
        using T = decltype(element);
        const auto in = tensor<T>(bottom(net, op)), out = tensor<T>(top(net, op));
        if (in.n != out.n || in.c != out.c) return NetStatus::badShape;
        const Windows windows = windowsOf(net, op);
        if (op.pool_method == kMax) {
            // Integers get no places, even if the record has a second output.
            maxPool(in, windows, out, {});
            return NetStatus::ok;
        }
        averagePool<int64_t>(in, windows, out, [&](int64_t sum, int inside, int counted) {
            // Each counted position outside the input adds pad_value, where the float version adds
            // nothing.
            sum += int64_t{counted - inside} * op.pad_value;
            // Adding half the divisor rounds halves up: a sum of 10 over 4 positions gives (4 +
            // 20) / 8 = 3 for 2.5.
            return static_cast<T>(div0<int64_t>(counted + 2 * sum, 2 * int64_t{counted}));
        });
        return NetStatus::ok;
    });
}

NetStatus unpooling(TovN_Net_Stru* net, UnpoolingOp& op) {
    const auto in = tensor<float>(bottom(net, op)), places = tensor<float>(bottom(net, op, 1)),
               out = tensor<float>(top(net, op));
    if (!holds<float>(bottom(net, op))) return kSkipped;
    if (!places || !sameSize(in, places) || in.n != out.n || in.c != out.c) return NetStatus::badShape;
    // Elements that no place names stay 0.
    std::fill_n(out.data, out.n * out.item, 0.0f);
    for (int n = 0; n < in.n; ++n) {
        for (int c = 0; c < in.c; ++c) {
            for (ptrdiff_t i = 0; i < in.volume; ++i) {
                const int place = truncSat<int32_t>(places.planeAt(n, c)[i]);
                // Checked before the write, against one channel of the output. On failure, what
                // was written so far stays.
                if (place < 0 || place >= out.volume) {
                    return refuse(
                        "UnPooling output index out of range, check scale settings match input "
                        "pooling layer's.",
                        NetStatus::invalid);
                }
                // If overlapping windows name one place twice, the later value stays.
                out.planeAt(n, c)[place] = in.planeAt(n, c)[i];
            }
        }
    }
    return NetStatus::ok;
}

}  // namespace tov::nn::portable
