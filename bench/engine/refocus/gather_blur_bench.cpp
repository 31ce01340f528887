/*
 * Times the parts of a blur that gathers pixels by kernels of varying size: preparing the picture,
 * blurring luma and blurring chroma. BlurScene sets up the kernels, a map of blur levels and the
 * images. A GatherBlur is then made from the scene's refocus object and must be given the picture
 * before any of its blur calls.
 */
#include "engine/refocus/gather_blur.h"

#include "engine/refocus/kernel_setup.h"
#include "images.h"

namespace tov::bench {

/// A picture at the working size of a 12-megapixel one, whose blur grows from left to right.
struct BlurScene {
    static constexpr int kWidth = kFullWidth / 2, kHeight = kFullHeight / 2;

    explicit BlurScene(int levels) {
        refocus.pool = pool();
        // The pool is set first, as this call gets it only through the refocus object.
        ready = setupKernels(refocus, levels) == Status::ok;
        matCreate(refocus.blurLevelMap, kHeight, kWidth, kU8);
        matCreate(refocus.gatherWeights, kHeight, kWidth, kS16);
        for (int y = 0; y < kHeight; ++y)
            for (int x = 0; x < kWidth; ++x) {
                // Rises from 0 in the first column through 128 in the middle and stays below 256,
                // so it fits a byte. The weight below runs from 1 to 128 and is never 0.
                const int level = x * 256 / kWidth;
                refocus.blurLevelMap.row(y)[x] = static_cast<uint8_t>(level);
                refocus.gatherWeights.row<int16_t>(y)[x] = static_cast<int16_t>(level / 2 + 1);
            }
        // Has to follow setupKernels, which makes the shapes counted here. The step shrinks as
        // kernels are added: 127 of them would give 254 / 127 = 2.
        const int kernels = lumaShapeCount(refocus);
        table = resampleTableQ14(1, kernels, 254.0f / static_cast<float>(kernels));
    }

    RefocusObject refocus;
    LevelTable table;
    Image<uint8_t> luma{kWidth, kHeight}, out{kWidth, kHeight};
    Image<uint8_t> chroma{kWidth, kHeight / 2}, outChroma{kWidth, kHeight / 2};
    // A constructor cannot return a status, so the benchmarks check this before they blur.
    bool ready;
};

static void gatherTables(benchmark::State& state) {
    BlurScene s(static_cast<int>(state.range(0)));
    for (auto _ : state) {
        // Made inside the loop, unlike in the other two benchmarks, because building it and
        // handing it the picture is what is timed here.
        GatherBlur blur(s.refocus);
        if (!s.ready || blur.setPicture(s.luma, s.chroma.plane().as<ChromaPair>()) != Status::ok)
            return state.SkipWithError("");
    }
}
BENCHMARK(gatherTables)->Arg(70)->UseRealTime()->Unit(benchmark::kMillisecond);

/// Arguments: the diameter of the largest kernel, whether levels are mixed.
static void gatherLuma(benchmark::State& state) {
    BlurScene s(static_cast<int>(state.range(0)));
    // Made and filled once, so that the loop times the blur alone.
    GatherBlur blur(s.refocus);
    if (!s.ready || blur.setPicture(s.luma, s.chroma.plane().as<ChromaPair>()) != Status::ok)
        return state.SkipWithError("");
    const Plane<const uint8_t> levels = s.refocus.blurLevelMap.plane();
    for (auto _ : state) {
        if (state.range(1))
            blur.integralKernelBlurMT2(levels, s.table, s.luma, s.out);
        else
            blur.integralKernelBlurMT3(levels, s.table, s.luma, s.out);
    }
}
BENCHMARK(gatherLuma)
    ->Args({35, 0})
    ->Args({70, 0})
    ->Args({70, 1})
    ->UseRealTime()
    ->Unit(benchmark::kMillisecond);

static void gatherChroma(benchmark::State& state) {
    BlurScene s(static_cast<int>(state.range(0)));
    GatherBlur blur(s.refocus);
    if (!s.ready || blur.setPicture(s.luma, s.chroma.plane().as<ChromaPair>()) != Status::ok)
        return state.SkipWithError("");
    const int kernels = s.refocus.chromaShapes.count();
    // Chroma has its own set of shapes, hence a table of its own; its step divides by one more
    // than their count. The level map keeps the size of the luma, twice that of the chroma in each
    // direction.
    const LevelTable table = resampleTableQ14(1, kernels, 254.0f / static_cast<float>(kernels + 1));
    for (auto _ : state)
        blur.integralKernelBlurMT4(s.refocus.blurLevelMap.plane(), table, s.chroma.plane().as<ChromaPair>(),
                                   s.outChroma.plane().as<ChromaPair>());
}
BENCHMARK(gatherChroma)->Arg(70)->UseRealTime()->Unit(benchmark::kMillisecond);

}  // namespace tov::bench
