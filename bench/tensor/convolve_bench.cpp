// Layers as the networks for bodies and portraits have them, on one thread.
#include "tensor/convolve.h"

#include <benchmark/benchmark.h>

#include <random>
#include <vector>

#ifdef TOV_HAVE_DNNL
#include <oneapi/dnnl/dnnl.hpp>
#endif

namespace tov::bench {
namespace {

// The shape of a square convolution layer. With groups equal to in and out, each channel is
// filtered on its own; with 1, every output sees every input.
struct Layer {
    int in, side, out, kernel, stride, groups;
    // Half a kernel of padding on each side, so an odd kernel with stride 1 keeps the size. Side
    // 320, kernel 3 and stride 2 give (320 + 2 - 3) / 2 + 1 = 160.
    int outSide() const { return (side + 2 * (kernel / 2) - kernel) / stride + 1; }
    // One multiplication and one addition per weight and output pixel. The leading 2.0 makes the
    // whole product a double, so that it cannot overflow an int. The first layer below comes to 2
    // * 160 * 160 * 16 * 3 * 3 * 3, about 22 million.
    double operations() const { return 2.0 * outSide() * outSide() * out * kernel * kernel * in / groups; }
};

// The seed is fixed, so each run and each library computes with the same numbers.
std::vector<float> randomFloats(int count) {
    std::mt19937 random(1);
    std::vector<float> v(static_cast<size_t>(count));
    for (float& f : v) f = std::uniform_real_distribution<float>(-1, 1)(random);
    return v;
}

struct Data {
    // An output channel has weights for in / groups inputs only: 72 channels in 72 groups with
    // kernel 3 need 72 * 72 / 72 * 9 = 648. The output is filled too, so its memory has been
    // touched before the clock runs.
    explicit Data(const Layer& l)
        : in(randomFloats(l.in * l.side * l.side)),
          weights(randomFloats(l.out * l.in / l.groups * l.kernel * l.kernel)),
          bias(randomFloats(l.out)),
          out(randomFloats(l.out * l.outSide() * l.outSide())) {}
    std::vector<float> in, weights, bias, out;
};

// Reads the arguments back in the order in which layers() passes them.
Layer layerOf(const benchmark::State& s) {
    const auto arg = [&](int i) { return static_cast<int>(s.range(static_cast<size_t>(i))); };
    return {arg(0), arg(1), arg(2), arg(3), arg(4), arg(5)};
}

// To be called after the loop, when the number of iterations is final. The library divides the
// total by the elapsed time, and 1e-9 turns it into billions.
void count(benchmark::State& state, const Layer& l) {
    state.counters["GFLOPS"] = benchmark::Counter(
        l.operations() * 1e-9 * static_cast<double>(state.iterations()), benchmark::Counter::kIsRate);
}

void convolve(benchmark::State& state) {
    const Layer l = layerOf(state);
    Data d(l);
    const int pad = l.kernel / 2, side = l.outSide();
    const Window window{.height = l.kernel,
                        .width = l.kernel,
                        .strideY = l.stride,
                        .strideX = l.stride,
                        .top = pad,
                        .left = pad};
    for (auto _ : state) {
        // The maps lie densely: one plane is side * side floats from the next, one row side
        // floats.
        const Status status = tov::convolve({d.in.data(), l.in, l.side, l.side, l.side * l.side, l.side},
                                            window, l.groups, d.weights.data(), d.bias.data(),
                                            {d.out.data(), l.out, side, side, side * side, side});
        if (status != Status::ok) state.SkipWithError("");
    }
    count(state, l);
}

#ifdef TOV_HAVE_DNNL
/// With `planar` the maps lie as ours do; otherwise as the other library likes them best, without the time
/// to bring them there.
void other(benchmark::State& state, bool planar) {
    using namespace dnnl;
    using Tag = memory::format_tag;
    // As wide vectors as this build has.
    static const status limited = set_max_cpu_isa(cpu_isa::avx2);
    if (limited != status::success) return state.SkipWithError("instructions not limited");

    const Layer l = layerOf(state);
    Data d(l);
    const engine cpu(engine::kind::cpu, 0);
    stream queue(cpu);
    const int pad = l.kernel / 2, side = l.outSide();
    const auto f32 = memory::data_type::f32;
    // Grouped weights need a leading dimension for the groups, and count channels per group: 72
    // channels in 72 groups with kernel 3 become {72, 1, 1, 3, 3}.
    const memory::dims in{1, l.in, l.side, l.side}, out{1, l.out, side, side},
        weights = l.groups == 1
                      ? memory::dims{l.out, l.in, l.kernel, l.kernel}
                      : memory::dims{l.groups, l.out / l.groups, l.in / l.groups, l.kernel, l.kernel};
    // With any, the library picks the layout itself; the weights below are left to it in both
    // cases.
    const Tag maps = planar ? Tag::nchw : Tag::any;
    const convolution_forward::desc desc(prop_kind::forward_inference, algorithm::convolution_direct,
                                         {in, f32, maps}, {weights, f32, Tag::any}, {{l.out}, f32, Tag::x},
                                         {out, f32, maps}, {l.stride, l.stride}, {pad, pad}, {pad, pad});
    const convolution_forward::primitive_desc chosen(desc, cpu);
    // These are allocated in the layouts that the primitive chose, which may differ from ours.
    memory source(chosen.src_desc(), cpu), kernel(chosen.weights_desc(), cpu), target(chosen.dst_desc(), cpu);
    memory bias(chosen.bias_desc(), cpu, d.bias.data());
    // Only wraps our numbers in their plain order; the reorder below brings them into the chosen
    // layout.
    memory given({in, f32, Tag::nchw}, cpu, d.in.data());
    memory givenWeights({weights, f32, l.groups == 1 ? Tag::oihw : Tag::goihw}, cpu, d.weights.data());
    // Done before the loop, so the time for changing layouts is in neither result.
    reorder(given, source).execute(queue, given, source);
    reorder(givenWeights, kernel).execute(queue, givenWeights, kernel);
    const convolution_forward primitive(chosen);
    for (auto _ : state) {
        primitive.execute(queue, {{DNNL_ARG_SRC, source},
                                  {DNNL_ARG_WEIGHTS, kernel},
                                  {DNNL_ARG_BIAS, bias},
                                  {DNNL_ARG_DST, target}});
        // A stream may return before the work is done; without waiting, the time could miss part
        // of it.
        queue.wait();
    }
    // Names the implementation that the library chose, which helps to explain a surprising time.
    state.SetLabel(chosen.impl_info_str());
    count(state, l);
}
void convolveDnnlPlanar(benchmark::State& state) { other(state, true); }
void convolveDnnlOwnLayout(benchmark::State& state) { other(state, false); }
#endif

// Gives each benchmark the same list, so that their results can be set side by side line by line.
// The order of the names, of the fields of Layer and of Args below must agree with layerOf().
void layers(benchmark::internal::Benchmark* b) {
    b->ArgNames({"in", "side", "out", "kernel", "stride", "groups"});
    for (const Layer& l : {// the portrait networks
                           // Only the first entry names its type; the type of the whole list is
                           // deduced from it, which bare braces would not allow.
                           Layer{3, 320, 16, 3, 2, 1},
                           {16, 160, 16, 1, 1, 1},
                           {16, 160, 16, 3, 2, 16},
                           {16, 160, 16, 3, 1, 16},
                           {16, 80, 16, 1, 1, 1},
                           {16, 80, 72, 1, 1, 1},
                           {16, 80, 16, 3, 1, 16},
                           {72, 80, 72, 3, 2, 72},
                           {72, 40, 24, 1, 1, 1},
                           {24, 40, 88, 1, 1, 1},
                           {88, 40, 88, 3, 1, 88},
                           {88, 40, 24, 1, 1, 1},
                           {128, 40, 24, 1, 1, 1},
                           {96, 40, 96, 5, 2, 96},
                           {96, 20, 32, 1, 1, 1},
                           {96, 20, 96, 5, 1, 96},
                           {32, 20, 128, 1, 1, 1},
                           {128, 20, 128, 5, 1, 128},
                           {128, 20, 32, 1, 1, 1},
                           {128, 1, 32, 1, 1, 1},
                           // those for bodies
                           {3, 256, 16, 3, 2, 1},
                           {16, 128, 16, 3, 1, 16},
                           {72, 64, 72, 5, 2, 72},
                           {24, 32, 24, 3, 1, 1},
                           {128, 8, 128, 5, 1, 128},
                           {128, 8, 128, 1, 1, 1}}) {
        b->Args({l.in, l.side, l.out, l.kernel, l.stride, l.groups});
    }
    b->Unit(benchmark::kMicrosecond);
}

BENCHMARK(convolve)->Apply(layers);
#ifdef TOV_HAVE_DNNL
BENCHMARK(convolveDnnlPlanar)->Apply(layers);
BENCHMARK(convolveDnnlOwnLayout)->Apply(layers);
#endif

}  // namespace
}  // namespace tov::bench
