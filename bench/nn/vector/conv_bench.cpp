// Convolutions of the vector back end on bytes and floats. The float arithmetic is timed beside another
// library in bench/tensor.
#include <benchmark/benchmark.h>

#include "nn/portable/classes.h"
#include "nn/vector/classes.h"
#include "support/nn/operator_net.h"

namespace tov::nn::bench {
namespace {

using test::Dims;
using test::noise;

// One body for both back ends: `id` has to name a class in `classes`, and `storage` has to suit
// it. The vector back end gets padded tensors and the same id for floats and bytes, the portable
// one dense tensors.
template <class T>
void convolve(benchmark::State& state, ClassList classes, test::Storage storage, uint32_t id) {
    const auto arg = [&](size_t i) { return static_cast<int>(state.range(i)); };
    const int maps = arg(0), side = arg(1), out = arg(2), kernel = arg(3), stride = arg(4), groups = arg(5);
    const Dims in{1, maps, side, side}, taps{out, maps / groups, kernel, kernel};
    using Weight = std::conditional_t<std::is_same_v<T, float>, float, uint8_t>;
    test::OperatorNet<ConvOp> net(classes, storage);
    net.op.group = static_cast<uint32_t>(groups);
    net.op.kernel_h = net.op.kernel_w = static_cast<uint32_t>(kernel);
    net.op.stride_h = net.op.stride_w = static_cast<uint32_t>(stride);
    // An odd pixel of padding goes to the bottom and right: kernel 3 at stride 2 leaves one, so 0
    // at the top and 1 below. pad_bottom is worked out from pad_top, which therefore has to be set
    // first.
    net.op.pad_top = net.op.pad_left = (kernel - stride) / 2;
    net.op.pad_bottom = net.op.pad_right = kernel - stride - net.op.pad_top;
    net.op.multiplier = 1, net.op.shift = 8;
    net.input(in, noise<T>(in.count(), 0, 100));
    net.constant(taps, noise<Weight>(taps.count(), 0, 100));
    net.output<T>({1, out, side / stride, side / stride});
    for (auto _ : state) {
        if (net.run(id) != NetStatus::ok) state.SkipWithError("refused");
    }
}

void layers(benchmark::internal::Benchmark* b) {
    b->ArgNames({"in", "side", "out", "kernel", "stride", "groups"})->Unit(benchmark::kMicrosecond);
    b->Args({3, 320, 16, 3, 2, 1});
    b->Args({16, 80, 72, 1, 1, 1});
    b->Args({88, 40, 88, 3, 1, 88});
    b->Args({128, 20, 128, 5, 1, 128});
    b->Args({128, 20, 32, 1, 1, 1});
    b->Args({24, 40, 24, 3, 1, 1});
    // Differs from the row above in its side alone; 41 is odd, so a line doesn't split into whole
    // vectors.
    b->Args({24, 41, 24, 3, 1, 1});
    // On a single pixel a convolution is a matrix times a vector: 128 x 32 = 4096 products here
    // and 16 x 8 = 128 in the last row, where the cost of the call itself weighs more.
    b->Args({128, 1, 32, 1, 1, 1});
    b->Args({32, 1, 128, 1, 1, 1});
    b->Args({16, 1, 8, 1, 1, 1});
}

void floats(benchmark::State& state) {
    convolve<float>(state, vector::classes(), test::Storage::padded, 109);
}
void bytes(benchmark::State& state) {
    convolve<uint8_t>(state, vector::classes(), test::Storage::padded, 109);
}
// Takes the same layers as `bytes`, so rows with equal arguments set the two back ends side by
// side.
void bytesPortable(benchmark::State& state) {
    convolve<uint8_t>(state, portable::classes(), test::Storage::dense, 13);
}
BENCHMARK(floats)->Apply(layers);
BENCHMARK(bytes)->Apply(layers);
BENCHMARK(bytesPortable)->Apply(layers);

}  // namespace
}  // namespace tov::nn::bench
