// Operators of the vector back end beside the portable ones that they stand for, each on 16 maps of 128 x
// 128.
#include <benchmark/benchmark.h>

#include "nn/portable/classes.h"
#include "nn/vector/classes.h"
#include "support/nn/operator_net.h"

namespace tov::nn::bench {
namespace {

using test::Dims;
using test::noise;
using test::Storage;

constexpr int kMaps = 16, kSide = 128;

/// Runs a class of either back end again and again; `setUp` fills in the record and adds constants.
template <class T, class Op, class SetUp>
void compare(const char* name, uint32_t portableId, uint32_t vectorId, Dims out, SetUp setUp) {
    const auto add = [=](const char* backEnd, ClassList classes, Storage storage, uint32_t id) {
        const std::string title = std::string(name) + (sizeof(T) == 1 ? "/bytes/" : "/floats/") + backEnd;
        // The body runs after `compare` has returned, so it captures by value. The title may go at
        // the end of `add`, as the library keeps its own copy.
        benchmark::RegisterBenchmark(title.c_str(), [=](benchmark::State& state) {
            test::OperatorNet<Op> net(classes, storage);
            const Dims in{1, kMaps, kSide, kSide};
            net.input(in, noise<T>(in.count(), 0, 100));
            net.template output<T>(out);
            // Dense storage marks the portable back end here; deconvolution lays out its weights
            // by this flag.
            setUp(net, storage == Storage::dense);
            for (auto _ : state) {
                if (net.run(id) != NetStatus::ok) state.SkipWithError("refused");
            }
        })->Unit(benchmark::kMicrosecond);
    };
    add("portable", portable::classes(), Storage::dense, portableId);
    add("vector", vector::classes(), Storage::padded, vectorId);
}

auto pooling(uint32_t method, uint32_t kernel, uint32_t stride) {
    return [=](auto& net, bool) {
        net.op.pool_method = method;
        net.op.kernel_h = net.op.kernel_w = kernel;
        net.op.stride_h = net.op.stride_w = stride;
        // The output sizes in compareSized rest on this padding: 3 x 3 at stride 1 keeps 128 + 2 -
        // 3 + 1 = 128, and 2 x 2 at stride 2 without padding gives 64.
        net.op.pad_top = net.op.pad_left = net.op.pad_bottom = net.op.pad_right = stride == 1 ? 1 : 0;
    };
}

/// To two maps.
template <class T>
auto deconvolution(int kernel, uint32_t stride) {
    return [=](auto& net, bool inputsFirst) {
        net.op.group = net.op.dilation_h = net.op.dilation_w = 1;
        net.op.kernel_h = net.op.kernel_w = static_cast<uint32_t>(kernel);
        net.op.stride_h = net.op.stride_w = stride;
        // The first two dimensions change places between the back ends; the count, 16 x 2 x kernel
        // x kernel, stays the same.
        const Dims taps{inputsFirst ? kMaps : 2, inputsFirst ? 2 : kMaps, kernel, kernel};
        net.constant(taps, noise<T>(taps.count(), 0, 100));
    };
}

template <class T>
void compareSized(uint32_t pooling0, uint32_t deconv0, uint32_t resize0, uint32_t softmax0) {
    // Without padding a deconvolution makes (128 - 1) * stride + kernel pixels a side: 256 for
    // 2x2/2, 258 for 4x4/2 and 130 for 3x3/1, and the sides given below have to agree. The
    // portable classes have one id for floats and another for bytes, hence the parameters; the
    // vector ids serve both.
    const auto side = [](int n, int maps = kMaps) { return Dims{1, maps, n, n}; };
    compare<T, PoolingOp>("greatest of 3x3", pooling0, 110, side(kSide), pooling(0, 3, 1));
    compare<T, PoolingOp>("mean of 2x2", pooling0, 110, side(kSide / 2), pooling(1, 2, 2));
    compare<T, DeConvOp>("deconvolution 2x2/2", deconv0, 132, side(2 * kSide, 2), deconvolution<T>(2, 2));
    compare<T, DeConvOp>("deconvolution 4x4/2", deconv0, 132, side(2 * kSide + 2, 2), deconvolution<T>(4, 2));
    compare<T, DeConvOp>("deconvolution 3x3/1", deconv0, 132, side(kSide + 2, 2), deconvolution<T>(3, 1));
    compare<T, ResizeBilinearOp>("twice as large", resize0, 260, side(2 * kSide),
                                 [](auto& net, bool) { net.op.half_pixel_centers = 1; });
    compare<T, SoftmaxOp>("softmax", softmax0, 134, side(kSide), [](auto& net, bool) {
        // The softmax runs across the 16 maps at each pixel: there is one block outside axis 1,
        // and 128 x 128 = 16384 positions inside it.
        net.op.axis = net.op.outer = 1;
        net.op.inner = kSide * kSide;
        // Ones and not exponentials; the output isn't looked at here, just the time.
        std::fill(std::begin(net.op.exp_table), std::end(net.op.exp_table), 1);
    });
}

// Runs while the program's globals are set up, so the benchmarks are registered before main starts
// them. The variable exists for the effect of its initializer, hence maybe_unused.
[[maybe_unused]] const bool registered = [] {
    compareSized<float>(16, 120, 118, 20);
    compareSized<uint8_t>(17, 62, 119, 21);
    return true;
}();

}  // namespace
}  // namespace tov::nn::bench
