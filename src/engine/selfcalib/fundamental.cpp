/*
 * Finds the matches that one geometry of two cameras explains, by fitting a matrix to many drawn
 * samples of eight and keeping the one with the most support. robustInlierFilter drops matches
 * that moved too far and scales the others. ransacFundamentalFit draws the samples, turns them
 * into matrices with eightPointFundamental and lets Judge count the matches that agree. The
 * indices it returns then pick pixel matches, so the scaled copies and the pixel matches must stay
 * in the same order.
 */
#include "engine/selfcalib/fundamental.h"

#include <algorithm>
#include <cmath>

#include "base/buf.h"
#include "calib/svd.h"
#include "engine/selfcalib/sample.h"
#include "imgproc/parallel/bands.h"

namespace tov {
namespace {

constexpr int kSample = 8;
using Sample = int[kSample];

/// The matches, coordinate by coordinate, so that they are judged in whole vectors.
class Judge {
  public:
    // The coordinates lie in four runs of `count` floats: with 100 matches, y1 starts at 100 and
    // x2 at 200. Without memory the object tests false and must not be called.
    Judge(const PointMatch* matches, int count, float threshold)
        : count_(count), square_(threshold * threshold), data_(Buf<float>::alloc(4 * int64_t{count})) {
        if (!data_) return;
        for (int i = 0; i < count; ++i) {
            data_[i] = matches[i].x1;
            data_[count + i] = matches[i].y1;
            data_[2 * count + i] = matches[i].x2;
            data_[3 * count + i] = matches[i].y2;
        }
    }
    explicit operator bool() const { return static_cast<bool>(data_); }

    /// Counts the matches that agree and marks them. The distance is that of the second point from the line
    /// F (x1, y1, 1)^T, without the division.
    int operator()(const Mat3& fundamental, uint8_t* __restrict agrees) const {
        float f[9];
        std::transform(fundamental.m.begin(), fundamental.m.end(), f,
                       [](double v) { return static_cast<float>(v); });
        const float *const x1 = data_.data(), *const y1 = x1 + count_, *const x2 = y1 + count_,
                           *const y2 = x2 + count_;
        int sum = 0;
        for (int i = 0; i < count_; ++i) {
            const float a = f[0] * x1[i] + f[1] * y1[i] + f[2];
            const float b = f[3] * x1[i] + f[4] * y1[i] + f[5];
            const float c = f[6] * x1[i] + f[7] * y1[i] + f[8];
            const float d = a * x2[i] + b * y2[i] + c;
            // The squared distance is d * d / (a * a + b * b), so both sides are multiplied by the
            // divisor. The comparison is strict: a matrix of zeros gives 0 < 0 and wins no match.
            const bool near = d * d < square_ * (a * a + b * b);
            agrees[i] = near;
            sum += near;
        }
        return sum;
    }

  private:
    int count_;
    float square_;
    Buf<float> data_;
};

}  // namespace

void nullVectors(const PointMatch* matches, const int* sample, int count, Mat3& last, Mat3& lastButOne) {
    double a[81] = {}, w[9], v[81], work[9];  // the rows that are left over stay 0
    for (int i = 0; i < count; ++i) {
        const PointMatch& m = matches[sample[i]];
        const double x1 = m.x1, y1 = m.y1, x2 = m.x2, y2 = m.y2;
        const double row[] = {x2 * x1, x2 * y1, x2, y2 * x1, y2 * y1, y2, x1, y1, 1};
        std::copy_n(row, 9, a + 9 * i);
    }
    // Reading columns 8 and 7 of v below relies on the singular values coming out largest first.
    decompose(a, 9, 9, w, v, work);
    for (size_t i = 0; i < 9; ++i) {
        last.m[i] = v[9 * i + 8];
        lastButOne.m[i] = v[9 * i + 7];
    }
}

Mat3 eightPointFundamental(const PointMatch* matches, const int (&sample)[8]) {
    Mat3 f, unused;
    nullVectors(matches, sample, kSample, f, unused);
    double w[3], turn[9], work[3];
    // This overwrites f with the left singular vectors. The sum below leaves out the third
    // singular value, which brings the rank down to 2.
    decompose(f.m.data(), 3, 3, w, turn, work);
    Mat3 result;
    for (int i = 0; i < 3; ++i)
        for (int j = 0; j < 3; ++j)
            result(i, j) = f(i, 0) * w[0] * turn[3 * j] + f(i, 1) * w[1] * turn[3 * j + 1];
    return result;
}

Status ransacFundamentalFit(QcvParallelPool* pool, const PointMatch* matches, int count,
                            const FundamentalRule& rule, int* inliers, FundamentalFit& fit) {
    fit = {};
    // Eight matches would merely confirm the matrix made from them; a ninth is the first that can
    // disagree.
    if (count <= kSample) return Status::outOfRange;
    constexpr BandRule parts = bands(8);
    const Judge judge(matches, count, rule.threshold);
    // Every band has its own row of `count` marks, so that parallel bands don't write over each
    // other.
    const Buf<uint8_t> agrees = Buf<uint8_t>::alloc(parts.count * int64_t{count});
    const Buf<Sample> samples = Buf<Sample>::alloc(rule.samples);
    if (!judge || !agrees || !samples) return Status::noMemory;
    // All samples are drawn before the bands start, so the result doesn't depend on how the
    // threads run.
    Draw draw;
    for (Sample& sample : samples) drawDistinctSorted(sample, kSample, count, draw);

    FundamentalFit bests[parts.count];
    forBands(pool, rule.samples, parts, [&](int first, int end, int band) {
        for (int i = first; i < end; ++i) {
            const Mat3 f = eightPointFundamental(matches, samples[i]);
            const int agreeing = judge(f, agrees.data() + int64_t{band} * count);
            if (agreeing > bests[band].inlierCount) bests[band] = {f, agreeing};
        }
    });
    // Of equals, the first: the bands follow each other as the samples do.
    fit = *std::max_element(bests, bests + parts.count, [](const FundamentalFit& a, const FundamentalFit& b) {
        return a.inlierCount < b.inlierCount;
    });
    if (fit.inlierCount == 0) return Status::ok;
    // The marks still belong to whichever sample each band judged last, so the winner is judged
    // once more.
    judge(fit.fundamental, agrees.data());
    for (int i = 0; i < count; ++i)
        if (agrees[i]) *inliers++ = i;
    return Status::ok;
}

Status robustInlierFilter(QcvParallelPool* pool, MatSize frame, int mostMoved, PointMatch* matches,
                          int& count) {
    // From here on, a failure leaves the caller with a count of 0.
    const int all = std::exchange(count, 0);
    const Buf<PointMatch> scaled = Buf<PointMatch>::alloc(all);
    const Buf<int> inliers = Buf<int>::alloc(all);
    if (!scaled || !inliers) return Status::noMemory;
    // For 1920 x 1080 the unit is 1440 pixels: x then runs from -0.67 to 0.67, and the threshold
    // of 1.5 pixels becomes about 0.001.
    const float toUnit = 1 / std::sqrt(static_cast<float>(frame.width) * static_cast<float>(frame.height));
    const float cx = static_cast<float>(frame.width) / 2, cy = static_cast<float>(frame.height) / 2;
    int near = 0;
    for (int i = 0; i < all; ++i) {
        const PointMatch m = matches[i];
        const float dx = m.x1 - m.x2, dy = m.y1 - m.y2;
        // The limit is a length, the diagonal of a square with side mostMoved: for 100, squares up
        // to 20000 pass. Written with a negation, the test also drops NaN.
        if (!(dx * dx + dy * dy <= static_cast<float>(2 * mostMoved * mostMoved))) continue;
        matches[near] = m;
        scaled[near++] = {(m.x1 - cx) * toUnit, (m.y1 - cy) * toUnit, (m.x2 - cx) * toUnit,
                          (m.y2 - cy) * toUnit};
    }
    FundamentalFit fit;
    TOV_TRY(ransacFundamentalFit(pool, scaled.data(), near, {1.5f * toUnit}, inliers.data(), fit));
    count = fit.inlierCount;
    // The indices ascend, so inliers[i] >= i and no match is overwritten before it is read.
    for (int i = 0; i < count; ++i) matches[i] = matches[inliers[i]];
    return count > 0 ? Status::ok : Status::outOfRange;
}

}  // namespace tov
