// Layers as the portrait network has them, run by the portable back end on one thread.
#include <benchmark/benchmark.h>

#include "nn/portable/classes.h"
#include "support/nn/operator_net.h"

namespace tov::nn::bench {
namespace {

using test::Dims;
using test::noise;

/// A network of one operator that runs again and again.
template <class Op>
void repeat(benchmark::State& state, test::OperatorNet<Op>& net, uint32_t id) {
    // Callers set up the operator and its tensors beforehand, so the loop holds nothing but runs.
    for (auto _ : state) {
        if (net.run(id) != NetStatus::ok) state.SkipWithError("refused");
    }
}

// The fields stand in the order of the benchmark's arguments; layerOf, ArgNames and the Args in
// `layers` all depend on it.
struct Layer {
    int in, side, out, kernel, stride, groups;
};

Layer layerOf(const benchmark::State& s) {
    const auto arg = [&](int i) { return static_cast<int>(s.range(static_cast<size_t>(i))); };
    return {arg(0), arg(1), arg(2), arg(3), arg(4), arg(5)};
}

template <class T>
void convolve(benchmark::State& state) {
    const Layer l = layerOf(state);
    const int side = l.side / l.stride;
    // Weights have the output maps first. A layer of 96 maps in 96 groups has 96 / 96 = 1 input
    // map per filter.
    const Dims in{1, l.in, l.side, l.side}, taps{l.out, l.in / l.groups, l.kernel, l.kernel};
    using Weight = std::conditional_t<std::is_same_v<T, float>, float, uint8_t>;
    test::OperatorNet<ConvOp> net(portable::classes());
    net.op.group = static_cast<uint32_t>(l.groups);
    net.op.kernel_h = net.op.kernel_w = static_cast<uint32_t>(l.kernel);
    net.op.stride_h = net.op.stride_w = static_cast<uint32_t>(l.stride);
    net.op.dilation_h = net.op.dilation_w = 1;
    // With kernel - stride pixels of padding the output side is side / stride, provided that
    // stride divides side. For 256, kernel 3 and stride 2 it is one pixel, none at the top and one
    // at the bottom: (256 + 1 - 3) / 2 + 1 = 128.
    const int pads = l.kernel - l.stride;
    net.op.pad_top = net.op.pad_left = pads / 2;
    net.op.pad_bottom = net.op.pad_right = pads - pads / 2;
    net.op.shift = 8;
    net.input(in, noise<T>(in.count(), 0, 100));
    net.constant(taps, noise<Weight>(taps.count(), 0, 100));
    net.output<T>({1, l.out, side, side});
    repeat(state, net, std::is_same_v<T, float> ? 12 : 13);
    // One multiplication and one addition per weight and output pixel. The first layer has 16 x 3
    // x 3 x 3 = 432 weights on 128 x 128 pixels, so a run makes 2 x 432 x 16384 operations, about
    // 14.2 million; kIsRate divides by the time.
    state.counters["GFLOPS"] = benchmark::Counter(
        2e-9 * side * side * static_cast<double>(taps.count()) * static_cast<double>(state.iterations()),
        benchmark::Counter::kIsRate);
}

void layers(benchmark::internal::Benchmark* b) {
    b->ArgNames({"in", "side", "out", "kernel", "stride", "groups"})->Unit(benchmark::kMicrosecond);
    b->Args({3, 256, 16, 3, 2, 1});
    b->Args({16, 128, 16, 3, 2, 16});
    b->Args({96, 32, 96, 5, 1, 96});
    b->Args({24, 64, 88, 1, 1, 1});
    b->Args({96, 16, 576, 1, 1, 1});
}
BENCHMARK(convolve<float>)->Apply(layers);
BENCHMARK(convolve<uint8_t>)->Apply(layers);

void deconvolve(benchmark::State& state) {
    test::OperatorNet<DeConvOp> net(portable::classes());
    net.op.group = 1;
    net.op.stride_h = net.op.stride_w = 2;
    net.op.dilation_h = net.op.dilation_w = 1;
    // Here the 16 input maps come first in the weights and the 2 outputs second. A 2 x 2 kernel at
    // stride 2 makes (128 - 1) * 2 + 2 = 256 pixels a side.
    const Dims in{1, 16, 128, 128}, taps{16, 2, 2, 2};
    net.input(in, noise<float>(in.count(), -1, 1));
    net.constant(taps, noise<float>(taps.count(), -1, 1));
    net.output<float>({1, 2, 256, 256});
    repeat(state, net, 120);
}
BENCHMARK(deconvolve)->Unit(benchmark::kMicrosecond);

/// An operator without parameters, on 16 maps.
template <class Op, uint32_t kClass, int kFrom, int kTo>
void change(benchmark::State& state) {
    test::OperatorNet<Op> net(portable::classes());
    const Dims in{1, 16, kFrom, kFrom};
    // HardSwish is zero below -3 and the identity above 3, so values from -4 to 4 reach all three
    // of its pieces.
    net.input(in, noise<float>(in.count(), -4, 4));
    // The type of `net` depends on Op, so the compiler has to be told that `output` is a template.
    net.template output<float>({1, 16, kTo, kTo});
    repeat(state, net, kClass);
}
BENCHMARK(change<HardSwishOp, 344, 128, 128>)->Name("HardSwish")->Unit(benchmark::kMicrosecond);
BENCHMARK(change<SigmoidOp, 39, 128, 128>)->Name("Sigmoid")->Unit(benchmark::kMicrosecond);
BENCHMARK(change<ResizeBilinearOp, 118, 64, 128>)->Name("ResizeBilinear")->Unit(benchmark::kMicrosecond);

}  // namespace
}  // namespace tov::nn::bench
