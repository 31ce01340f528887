#include "tovalin/skin.h"

#include <benchmark/benchmark.h>

#include "skin/people.h"

namespace tov::bench {
namespace {

/// One face, 60 pixels wide, as the HDR engine asks for it.
void extractFace(benchmark::State& state) {
    const test::Head head;
    test::OwnPicture image(nullptr);
    test::fillPicture(image, MSKD_NV21, test::Head::kSide, test::Head::kSide, head);
    __tag_rect face = head.face();
    const MskdFaceInfo faces{&face, nullptr, nullptr, 1};
    KseEngine* engine = nullptr;
    KSE_Create(nullptr, &engine);
    MskdMsk mask{};
    for (auto _ : state) KSE_Image_SkinExtract(engine, &image, &faces, &mask);
    KSE_Release(engine);
}
BENCHMARK(extractFace)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace tov::bench
