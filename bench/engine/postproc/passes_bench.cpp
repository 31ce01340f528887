// Every pass that the default matcher runs around its semi-global aggregation, at its usual size and range,
// on a photographed scene. defaultChain is their sum, in the matcher's order.
#include <algorithm>
#include <cmath>
#include <numeric>

#include "base/buf.h"
#include "engine/postproc/aggregate.h"
#include "engine/postproc/arms.h"
#include "engine/postproc/fill_runs.h"
#include "engine/postproc/histogram.h"
#include "engine/postproc/left_right.h"
#include "engine/postproc/near_outliers.h"
#include "engine/postproc/post_process.h"
#include "engine/postproc/region_mean.h"
#include "engine/postproc/smooth.h"
#include "engine/postproc/speckle.h"
#include "engine/postproc/wta.h"
#include "images.h"
#include "imgproc/parallel/bands.h"
#include "mat/colour.h"
#include "support/scene/scene.h"

namespace tov::bench {
namespace {

constexpr int kMinDisp = -15, kDisparities = 128;
constexpr Region kFrame{kWorkWidth, kWorkHeight};

// Holds the inputs and the intermediate images of the passes. The constructor runs the early
// passes once, so that a later one can be timed alone on the input it would have in the chain.
// Passes work on shared members, and reset() restores those that must be fresh.
class Chain {
  public:
    Chain() {
        const scene::Shot shot =
            scene::photograph(scene::livingRoom(), scene::phoneRig(kWorkWidth, kWorkHeight));
        // The luma plane comes first, followed at once by chroma of half its size.
        const uint8_t* const pixels = shot.main.pixels.data();
        std::copy_n(pixels, kWorkWidth * kWorkHeight, luma_.plane().data);
        std::copy_n(pixels + kWorkWidth * kWorkHeight, kWorkWidth * kWorkHeight / 2, chroma_.plane().data);
        // The identity: each column maps to itself, wherever a pass asks for a map of columns.
        std::iota(columns_, columns_ + kWorkWidth, int16_t{0});

        float nearest = 1e9f;
        for (const float z : shot.depth) nearest = std::min(nearest, z);
        for (size_t i = 0; i < shot.depth.size(); ++i) {
            // Disparity in sixteenths of a pixel, inverse to depth. The nearest point gets 80 * 16
            // = 1280, one twice as far 640, which is 40 pixels.
            const auto d = static_cast<int>(80 * 16 * nearest / shot.depth[i]);
            // Eight bits of a multiplicative hash, so the choice looks random but is the same in
            // each run. Of 256 values, 0 to 7 mark a failed pixel and 8 and 9 a wrong one; pixel 0
            // gives 0 and fails, pixel 1 gives 227 and keeps its disparity.
            const int n =
                static_cast<int>(i * 2654435761u >> 20) & 255;  // some pixels failed, some are wrong
            truth_[static_cast<int64_t>(i)] =
                static_cast<int16_t>(n < 8    ? invalidCode(kMinDisp, Invalid::hidden)
                                     : n < 10 ? d / 2 + 16 * n
                                              : d);
        }
        // A linear congruential generator, of which four high bits are kept: costs from 0 to 15,
        // the first of them 12. The sequence repeats exactly from run to run.
        std::generate(volume_.begin(), volume_.end(), [n = 0u]() mutable {
            return static_cast<uint8_t>((n = n * 1664525u + 1013904223u) >> 24 & 15);
        });
        for (int i = 0; i < kPoints; ++i) {
            // Spread over columns 150 to 949 and rows 30 to 719, which must lie within the frame.
            // As a valid disparity is at most 80, the matching point x - d stays at 70 or more.
            const int x = 150 + i * 37 % 800, y = 30 + i * 53 % 690;
            const int d = truth_[int64_t{y} * kWorkWidth + x] >> 4;
            found_[i] = {static_cast<float>(x), static_cast<float>(y), static_cast<float>(x - d),
                         static_cast<float>(y)};
        }
        // The order matters: convert() reads the smoothed luma, arms() the colours that convert()
        // made, and texture() both the smoothed luma and the arms.
        smooth();
        convert();
        arms();
        texture();
        reset();
    }

    // Undoes what passes do to the disparity map and the matched points. The cost volume is not
    // restored: aggregate() works on it in place and goes on from its own last result.
    void reset() {
        std::copy(truth_.begin(), truth_.end(), map_.plane().data);
        std::copy_n(found_, kPoints, points_);
    }

    void smooth() { check(boxMean3x3MT(pool(), luma_, smooth_)); }
    void convert() {
        convertNv21ToBgrQ14(pool(), smooth_, chroma_.plane().as<const ChromaPair>(), bgr_.plane().as<Bgr>());
    }
    void arms() { check(edgeAwarePassMT(pool(), bgr_, cross(), kFrame)); }
    void texture() { check(dispPrepassDriver(pool(), smooth_, cross(), texture_, kFrame)); }
    void aggregate() { check(crossAggregateVH(pool(), costs(), costs(), cross(), kFrame)); }
    void percentiles() {
        check(disparityPercentileDriver(pool(), map_, cross(), kFrame, kMinDisp, kDisparities, 0.3f));
    }
    void speckleBorder() { check(speckleFilter(pool(), map_, kFrame, {kMinDisp}, {23, 23, 135, 38})); }
    void speckle() { check(speckleFilterMT2(pool(), map_, kFrame, {kMinDisp}, {texture_.plane()})); }
    void postProcess() {
        const Guide guide{smooth_.plane(), nullptr, columns_, columns_};
        check(disparityPostProcess(pool(), map_, kFrame, guide, points_, kPoints, kMinDisp, kDisparities,
                                   {0, 60}));
    }
    // Two steps: the first finds the smallest and largest disparity, the second invalidates what
    // lies outside them.
    void range() {
        int min = 0, max = 0;
        disparityMinMax(pool(), map_.plane(), kFrame, kMinDisp, &min, &max);
        invalidateOutOfRangeMT(pool(), map_, kFrame, kMinDisp, min, max);
    }
    void fillRuns() { fillInvalidRunsMT(pool(), map_, mark_, kFrame, kMinDisp, 8192, 1.0f); }

    /// Not part of the chain: what the semi-global winners and method 2 use.
    void rightView() {
        // Each row of the map is written from the same row of costs alone, so rows can be shared
        // out among threads.
        forBandsOfRows([&](int y) {
            rightDisparityWta<uint8_t>(costs().at(0, y), map_.plane().row(y), kWorkWidth, kMinDisp,
                                       kDisparities, map());
        });
    }
    void winners() {
        check(wtaSubpixelMT(pool(), costs(), costs(), cross(), {map_, copy_, right_, mark_}, kFrame, kMinDisp,
                            map()));
    }

    // Smoothing runs twice to stand for the two views, though both times on the same luma. The
    // passes from percentiles() on change one map in turn, so each gets what the one before left.
    void all() {
        for (int view = 0; view < 2; ++view) smooth();
        convert();
        arms();
        texture();
        aggregate();
        for (int i = 0; i < 2; ++i) percentiles();
        speckleBorder();
        speckle();
        postProcess();
        range();
        fillRuns();
    }

  private:
    static constexpr int kPoints = 500;

    // Passes return nothing to the benchmark; a failure is remembered here and stays set for as
    // long as the object lives.
    void check(Status status) { failed_ |= status != Status::ok; }
    template <class Body>
    void forBandsOfRows(Body&& body) {
        forBands(pool(), kWorkHeight, bands(8), [&](int first, int end, int) {
            for (int y = first; y < end; ++y) body(y);
        });
    }
    // Made anew for each call; the arms themselves stay in the members.
    CrossArms cross() { return {left_, rightArm_, up_, down_}; }
    CostVolume<uint8_t> costs() { return {volume_.data(), kDisparities, kWorkWidth * kDisparities}; }
    ColumnMap map() const { return {columns_, columns_, kWorkWidth}; }

    // Gives the working size by default, so that the members below need not repeat it.
    template <class T>
    struct Map : Image<T> {
        Map() : Image<T>(kWorkWidth, kWorkHeight) {}
    };
    Map<uint8_t> luma_, smooth_, texture_, left_, rightArm_, up_, down_;
    Image<uint8_t> chroma_{kWorkWidth, kWorkHeight / 2}, bgr_{3 * kWorkWidth, kWorkHeight};
    Map<int16_t> map_, copy_, right_;
    Map<uint16_t> mark_;
    Buf<int16_t> truth_ = Buf<int16_t>::alloc(kWorkWidth * kWorkHeight);
    // The first factor is widened so that the product is computed in 64 bits.
    Buf<uint8_t> volume_ = Buf<uint8_t>::alloc(int64_t{kWorkWidth} * kWorkHeight * kDisparities);
    int16_t columns_[kWorkWidth];
    PointMatch found_[kPoints], points_[kPoints];
    bool failed_ = false;

  public:
    bool failed() const { return failed_; }
};

// Built at first use and shared by the benchmarks below, as photographing the scene once per
// benchmark would be slow. They therefore also share its buffers and its failure mark.
Chain& theChain() {
    static Chain chain;
    return chain;
}

// The pass is a member function given as a template argument. Its result is only looked at after
// the loop, through failed().
template <auto pass>
void run(benchmark::State& state) {
    Chain& chain = theChain();
    for (auto _ : state) {
        // Copying the map and the points back is no part of the pass, so the clock stands still
        // meanwhile.
        state.PauseTiming();
        chain.reset();
        state.ResumeTiming();
        (chain.*pass)();
    }
    if (chain.failed()) state.SkipWithError("a pass failed");
}

// The name serves twice: as the member to run and, as a string, as the name in the report.
#define PASS(name) BENCHMARK(run<&Chain::name>)->Name(#name)->UseRealTime()->Unit(benchmark::kMillisecond)
PASS(smooth);
PASS(convert);
PASS(arms);
PASS(texture);
PASS(aggregate);
PASS(percentiles);
PASS(speckleBorder);
PASS(speckle);
PASS(postProcess);
PASS(range);
PASS(fillRuns);
// Written out, since the reported name differs from the member's.
BENCHMARK(run<&Chain::all>)->Name("defaultChain")->UseRealTime()->Unit(benchmark::kMillisecond);
PASS(rightView);
PASS(winners);

}  // namespace
}  // namespace tov::bench
