/*
 * Times this library's resize and scale routines on the shared pool and, where OpenCV is built in,
 * cv::resize on the same sizes. An Operation picks both the call and its pair of images, so the
 * switches in `run` and `openCV` have to stay in step with the enum and with each other. The
 * images are made ahead of the timed loop, so their allocation isn't measured. The registering
 * macros name rows after the enumerators, which sets ours/kArea beside openCV/kArea.
 */
#include "mat/resize.h"

#include "images.h"
#include "mat/scale.h"

#ifdef TOV_HAVE_OPENCV
#include <opencv2/imgproc.hpp>
#endif

namespace tov::bench {

enum Operation {
    kArea,
    kBilinearUp,
    kBilinearUpChroma,
    kBilinearDown,
    kNearest,
    kQuarter,
    kHalf,
    kHalfChroma,
    kDouble,
    kDoubleChroma
};

void run(Operation op, benchmark::State& state) {
    // No call is told a factor; it lies in the sizes of the two images. So 2000 x 1500 has to stay
    // half of the full size for kHalf and kDouble, and the work size a quarter of it for kQuarter.
    // From a full width of 4000, `odd` makes a ratio of 4000 / 1080, about 3.7, which isn't whole.
    Image<uint8_t> full(kFullWidth, kFullHeight), work(kWorkWidth, kWorkHeight), odd(1080, 810),
        half(2000, 1500);
    Image<uint16_t> chroma(2000, 1500), chromaWork(kWorkWidth, kWorkHeight);
    // The chroma routines take planes of ChromaPair, while the images hold a pair as one uint16_t.
    const auto pairs = [](Image<uint16_t>& i) { return i.plane().as<ChromaPair>(); };
    for (auto _ : state) {
        Status status = Status::ok;
        switch (op) {
            case kArea:
                status = resizeArea8(pool(), full.plane(), odd.plane());
                break;
            case kBilinearUp:
                status = resizeBilinear(pool(), work.plane(), full.plane());
                break;
            case kBilinearUpChroma:
                status = resizeBilinear(pool(), pairs(chromaWork), pairs(chroma));
                break;
            case kBilinearDown:
                status = resizeBilinear(pool(), full.plane(), odd.plane());
                break;
            case kNearest:
                resizeNearest8(pool(), work, full);
                break;
            case kHalfChroma:
                downscale2xChroma(pool(), pairs(chroma), pairs(chromaWork));
                break;
            case kDoubleChroma:
                upscale2xCopy(pool(), pairs(chromaWork), pairs(chroma));
                break;
            case kQuarter:
                downscale4xAverage(pool(), full, work);
                break;
            case kHalf:
                downscale2xAverage(pool(), full.plane(), half.plane());
                break;
            case kDouble:
                upscale2xBilinear(pool(), half, full);
                break;
        }
        // Calls that return nothing leave the ok from above. DoNotOptimize makes the compiler
        // treat the word as used.
        benchmark::DoNotOptimize(status);
    }
}

// The work is spread over the pool's threads, so the wall clock counts; the calling thread's
// processor time would leave out the others.
#define OPERATION(op) BENCHMARK_CAPTURE(ours, op, op)->UseRealTime()->Unit(benchmark::kMillisecond)
static void ours(benchmark::State& state, Operation op) { run(op, state); }
OPERATION(kArea);
OPERATION(kBilinearUp);
OPERATION(kBilinearUpChroma);
OPERATION(kBilinearDown);
OPERATION(kNearest);
OPERATION(kQuarter);
OPERATION(kHalf);
OPERATION(kHalfChroma);
OPERATION(kDouble);
OPERATION(kDoubleChroma);

#ifdef TOV_HAVE_OPENCV
static void openCV(benchmark::State& state, Operation op) {
    Image<uint8_t> full(kFullWidth, kFullHeight), work(kWorkWidth, kWorkHeight), odd(1080, 810),
        half(2000, 1500);
    Image<uint16_t> chroma(2000, 1500), chromaWork(kWorkWidth, kWorkHeight);
    cv::Mat f = full.mat(CV_8UC1), w = work.mat(CV_8UC1), o = odd.mat(CV_8UC1), h = half.mat(CV_8UC1);
    // The same 16-bit elements as two channels of 8 bits, which is how OpenCV takes a chroma pair.
    cv::Mat c = chroma.mat(CV_8UC2), cw = chromaWork.mat(CV_8UC2);
    const auto resize = [](const cv::Mat& from, cv::Mat& to, int mode) {
        // Asked for the size that `to` already has, OpenCV writes into its memory and allocates
        // nothing in the loop.
        cv::resize(from, to, to.size(), 0, 0, mode);
    };
    for (auto _ : state) {
        switch (op) {
            case kArea:
                resize(f, o, cv::INTER_AREA);
                break;
            case kBilinearUp:
                resize(w, f, cv::INTER_LINEAR);
                break;
            case kBilinearUpChroma:
                resize(cw, c, cv::INTER_LINEAR);
                break;
            case kBilinearDown:
                resize(f, o, cv::INTER_LINEAR);
                break;
            case kNearest:
                resize(w, f, cv::INTER_NEAREST);
                break;
            case kHalfChroma:
                resize(c, cw, cv::INTER_AREA);
                break;
            case kDoubleChroma:
                resize(cw, c, cv::INTER_LINEAR);
                break;
            case kQuarter:
                resize(f, w, cv::INTER_AREA);
                break;
            case kHalf:
                resize(f, h, cv::INTER_AREA);
                break;
            case kDouble:
                resize(h, f, cv::INTER_LINEAR);
                break;
        }
    }
}
#define OPENCV(op) BENCHMARK_CAPTURE(openCV, op, op)->UseRealTime()->Unit(benchmark::kMillisecond)
OPENCV(kArea);
OPENCV(kBilinearUp);
OPENCV(kBilinearUpChroma);
OPENCV(kBilinearDown);
OPENCV(kNearest);
OPENCV(kQuarter);
OPENCV(kHalf);
OPENCV(kHalfChroma);
OPENCV(kDouble);
OPENCV(kDoubleChroma);
#endif

}  // namespace tov::bench
