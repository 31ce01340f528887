/*
 * Times colour conversions on the pool: YUV with full chroma to BGR and BGR to HSV at the depth
 * map's size, and NV21 to and from BGR for a whole photograph. A benchmark names a set of images
 * and an operation; run() builds the set once and times only the operation. OpenCV's benchmarks
 * use the same sets through matrix headers on the same memory.
 */
#include "mat/colour.h"

#include "images.h"
#include "mat/image_desc.h"

#ifdef TOV_HAVE_OPENCV
#include <opencv2/imgproc.hpp>
#endif

namespace tov::bench {
namespace {

/// Planes at the depth map's size, as the stages convert them.
struct Work {
    // Packed colour is kept as bytes, 3000 to a row of 1000 pixels, and viewed as Bgr where it is
    // used.
    Image<uint8_t> luma{kWorkWidth, kWorkHeight}, colour{3 * kWorkWidth, kWorkHeight},
        other{3 * kWorkWidth, kWorkHeight};
    Image<uint16_t> chroma{kWorkWidth, kWorkHeight};
};

/// A whole photograph, as packed colour and as NV21 with its chroma below the luma.
struct Photo {
    // NV21 takes 4500 rows of 4000 bytes: 3000 of luma, then 1500 of chroma pairs.
    Image<uint8_t> colour{3 * kFullWidth, kFullHeight}, nv21{kFullWidth, kFullHeight * 3 / 2};
    // Both descriptions point into the images above, so they have to be declared after them. A
    // copied Photo would still point at the pixels of the first one.
    __tag_PXFR_OFFSCREEN packed{TOV_BGR888, kFullWidth, kFullHeight, {colour.plane().data}, {3 * kFullWidth}};
    __tag_PXFR_OFFSCREEN planes{TOV_NV21,
                                kFullWidth,
                                kFullHeight,
                                {nv21.plane().data, nv21.plane().row(kFullHeight)},
                                {kFullWidth, kFullWidth}};
};

// The images are default-constructed, and so filled, before the timing starts.
template <class Images, class Operation>
void run(benchmark::State& state, Operation op) {
    Images images;
    for (auto _ : state) op(images);
}

void fullChroma(benchmark::State& state) {
    run<Work>(state, [](Work& w) {
        convertYuvToBgr(pool(), w.luma, w.chroma.plane().as<ChromaPair>(), w.colour.plane().as<Bgr>());
    });
}
void hue(benchmark::State& state) {
    run<Work>(state,
              [](Work& w) { hsvFixedPoint(pool(), w.colour.plane().as<Bgr>(), w.other.plane().as<Bgr>()); });
}
void fromNv21(benchmark::State& state) {
    run<Photo>(state, [&](Photo& p) {
        if (convertNv21ToBgrBanded(pool(), p.planes, p.packed) != Status::ok) state.SkipWithError("refused");
    });
}
void toNv21(benchmark::State& state) {
    run<Photo>(state, [&](Photo& p) {
        if (convertBgrToNv21Banded(pool(), p.packed, p.planes) != Status::ok) state.SkipWithError("refused");
    });
}

}  // namespace

#define COLOUR(name) BENCHMARK(name)->UseRealTime()->Unit(benchmark::kMicrosecond)
COLOUR(fullChroma);
COLOUR(hue);
COLOUR(fromNv21);
COLOUR(toNv21);

#ifdef TOV_HAVE_OPENCV
namespace {

// A header over the image's own bytes, with a third as many columns. No step is passed, which is
// right only because the rows of an Image have no gaps.
cv::Mat threeChannels(Image<uint8_t>& i) {
    const cv::Mat bytes = i.mat(CV_8UC1);
    return {bytes.rows, bytes.cols / 3, CV_8UC3, bytes.data};
}
// The destination comes by value, but its header shares the pixels. The result reaches the image
// as long as size and type fit; otherwise OpenCV would allocate memory that is dropped on return.
void convert(const cv::Mat& from, cv::Mat to, int code) { cv::cvtColor(from, to, code); }

// The source is packed with three channels, while fullChroma reads luma and chroma pairs from two
// planes.
void fullChromaOpenCV(benchmark::State& state) {
    run<Work>(state,
              [](Work& w) { convert(threeChannels(w.other), threeChannels(w.colour), cv::COLOR_YUV2BGR); });
}
void hueOpenCV(benchmark::State& state) {
    run<Work>(state,
              [](Work& w) { convert(threeChannels(w.colour), threeChannels(w.other), cv::COLOR_BGR2HSV); });
}
void fromNv21OpenCV(benchmark::State& state) {
    run<Photo>(state, [](Photo& p) {
        convert(p.nv21.mat(CV_8UC1), threeChannels(p.colour), cv::COLOR_YUV2BGR_NV21);
    });
}
/// Planes instead of pairs, the nearest that there is.
void toI420OpenCV(benchmark::State& state) {
    run<Photo>(state, [](Photo& p) {
        convert(threeChannels(p.colour), p.nv21.mat(CV_8UC1), cv::COLOR_BGR2YUV_I420);
    });
}

}  // namespace
COLOUR(fullChromaOpenCV);
COLOUR(hueOpenCV);
COLOUR(fromNv21OpenCV);
COLOUR(toI420OpenCV);
#endif

}  // namespace tov::bench
