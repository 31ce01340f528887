// A whole detection on a 12-megapixel frame, one thread, in all directions; beside a published cascade that
// looks for upright faces of the same smallest size. Without colours nothing can be left out for not being
// skin.
#include "tovalin/faces.h"

#include <benchmark/benchmark.h>

#include "face/portrait.h"
#include "support/scene/scene.h"

#ifdef TOV_HAVE_OPENCV
#include <opencv2/objdetect.hpp>
#endif

namespace tov::bench {
namespace {

// Given to the detector, and used by detectFacesOpenCV as the part of the image width that the
// smallest face takes: a width of 4000 would give 250.
constexpr int kScale = 16;

/// The living room, empty or with a portrait on the wall.
const __tag_PXFR_OFFSCREEN& frame(bool withFace) {
    // One picture for each value of withFace, made at its first use; empty pixels mean it is not
    // there yet.
    static scene::Frame frames[2];
    scene::Frame& f = frames[withFace];
    if (f.pixels.empty()) {
        f = photograph(scene::livingRoom(), scene::phoneRig()).main;
        if (withFace) {
            test::ColorPicture portrait = test::portrait();
            const test::Encoded face(portrait.enlarged(10), TOV_NV21);
            // Luma first, then the interleaved chroma with half as many rows but, at two bytes for
            // two pixels, the same 1000 bytes in each.
            for (int p = 0; p < 2; ++p) {
                // The portrait's top left corner lies at (2200, 800): row 800 of the luma plane
                // and row 400 of the chroma plane. Byte 2200 fits both, since it is even and so
                // begins a chroma pair.
                for (int y = 0; y < 1000 >> p; ++y)
                    std::copy_n(face.image.planes[p] + y * face.image.pitches[p], 1000,
                                f.image.planes[p] + (800 / (p + 1) + y) * f.image.pitches[p] + 2200);
            }
        }
    }
    return f.image;
}

void detectFaces(benchmark::State& state) {
    // A copy of the description, so that a change of format does not reach the kept frame; the
    // pixels are shared.
    __tag_PXFR_OFFSCREEN image = frame(state.range(0));
    if (state.range(1)) image.format = TOV_GRAY8;
    KfdFaceHandle* detector = nullptr;
    KFD_InitialFaceEngine(nullptr, &detector, KFD_ALL_DIRECTIONS, kScale, 5);
    __tag_rect rects[5];
    int32_t codes[5];
    // faces only points at the two arrays, which have as many entries as the 5 given to the
    // engine.
    KfdFaceResult faces{rects, 0, codes};
    for (auto _ : state) KFD_StillImageFaceDetection(nullptr, detector, &image, &faces, nullptr, nullptr);
    state.counters["faces"] = faces.count;
    KFD_UninitialFaceEngine(nullptr, detector);
}
BENCHMARK(detectFaces)
    ->ArgNames({"face", "gray"})
    ->ArgsProduct({{0, 1}, {0, 1}})
    ->Unit(benchmark::kMillisecond);

void makeDetector(benchmark::State& state) {
    // An engine is made and freed in each pass, so the time covers both.
    for (auto _ : state) {
        KfdFaceHandle* detector = nullptr;
        KFD_InitialFaceEngine(nullptr, &detector, KFD_ALL_DIRECTIONS, kScale, 5);
        KFD_UninitialFaceEngine(nullptr, detector);
    }
}
BENCHMARK(makeDetector)->Unit(benchmark::kMillisecond);

#ifdef TOV_HAVE_OPENCV
void detectFacesOpenCV(benchmark::State& state) {
    const __tag_PXFR_OFFSCREEN& image = frame(state.range(0));
    cv::setNumThreads(1);
    cv::CascadeClassifier cascade;
    if (!cascade.load("/usr/share/opencv4/haarcascades/haarcascade_frontalface_alt.xml"))
        return state.SkipWithError("install opencv-data");
    const cv::Mat luma(image.height, image.width, CV_8UC1, image.planes[0],
                       static_cast<size_t>(image.pitches[0]));
    const int smallest = image.width / kScale;
    std::vector<cv::Rect> faces;
    for (auto _ : state) cascade.detectMultiScale(luma, faces, 1.2, 3, 0, {smallest, smallest});
    state.counters["faces"] = static_cast<double>(faces.size());
}
BENCHMARK(detectFacesOpenCV)->ArgName("face")->Arg(0)->Arg(1)->Unit(benchmark::kMillisecond);
#endif

}  // namespace
}  // namespace tov::bench
