// The layers between convolutions, on maps as the body networks have them: 96 channels of 32 x 32. They
// should take as long as the memory they touch; a copy of the map stands beside them.
#include <benchmark/benchmark.h>

#include <algorithm>
#include <vector>

#include "qcnn/kernels/kernels.h"

namespace tov::bench {
namespace {

constexpr int kChannels = 96, kSide = 32;

// A map together with the record that the kernels take. The record points into `floats`, which is
// declared first so that it exists when the record is built. At the usual side it holds 96 x 32 x
// 32 = 98304 floats, 384 KB.
struct Map {
    explicit Map(int side = kSide)
        : floats(static_cast<size_t>(kChannels * side * side), 0.5f),
          record{3, 0, kChannels, side, side, side * side, floats.data()} {}
    std::vector<float> floats;
    QCNNIMG record;
};

/// `layer` returns the kernel's word.
template <class Layer>
void run(benchmark::State& state, Layer layer) {
    for (auto _ : state) {
        if (layer() != 0) state.SkipWithError("refused");
        // Makes the compiler treat the written maps as read, so that it can't drop the copy.
        benchmark::ClobberMemory();
    }
}

void copyMap(benchmark::State& state) {
    Map in, out;
    run(state, [&] {
        std::copy(in.floats.begin(), in.floats.end(), out.floats.begin());
        return 0;
    });
}
void reluInPlace(benchmark::State& state) {
    Map map;
    float slope = 0;
    const QCNNVECT slopes{1, &slope};
    // Source and target are one map. Its values stay 0.5 through any number of runs, as ReLU
    // leaves positive ones alone.
    run(state, [&] { return qcReluImgNeon_Sgl(&map.record, &slopes, 0, &map.record); });
}
void sumOfTwo(benchmark::State& state) {
    Map a, b, out;
    // Copies of the records, not of the values: they still point into `a` and `b`.
    QCNNIMG maps[] = {a.record, b.record};
    const QCNNTENS in{2, maps}, result{1, &out.record};
    const QCNNVECT none{};
    run(state, [&] { return qcEltWiseInter_neon_Sgl(&in, &none, 1, &result); });
}
void upSampling(benchmark::State& state) {
    // From 16 x 16 to 32 x 32, with a weight of 1 for each of the 96 channels.
    Map in(kSide / 2), out;
    std::vector<float> weights(kChannels, 1);
    const QCNNVECT weight{kChannels, weights.data()};
    run(state, [&] { return qcUpSampling2x2_neon_Sgl(&in.record, 2, 2, &weight, &out.record); });
}
void maximumOf2x2(benchmark::State& state) {
    // 2 x 2 windows at stride 2 turn a side of 32 into 16.
    Map in, out(kSide / 2);
    QCNNPOOLPARAM p = {};
    p.iStrideWth = p.iStrideHgt = p.iKernelWth = p.iKernelHgt = 2;
    p.enFramework = 17;
    run(state, [&] { return qcPooling_neon_Sgl(&in.record, &p, &out.record); });
}
void sigmoid(benchmark::State& state) {
    // With a second map for the result, each run starts from 0.5 again; in place, the values would
    // pass through the sigmoid over and over.
    Map in, out;
    run(state, [&] { return qcSigmoidImg_neon_Sgl(&in.record, &out.record); });
}

BENCHMARK(copyMap)->Unit(benchmark::kMicrosecond);
BENCHMARK(reluInPlace)->Unit(benchmark::kMicrosecond);
BENCHMARK(sumOfTwo)->Unit(benchmark::kMicrosecond);
BENCHMARK(upSampling)->Unit(benchmark::kMicrosecond);
BENCHMARK(maximumOf2x2)->Unit(benchmark::kMicrosecond);
BENCHMARK(sigmoid)->Unit(benchmark::kMicrosecond);

}  // namespace
}  // namespace tov::bench
