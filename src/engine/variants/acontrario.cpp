/*
 * Estimates a fundamental matrix from matches of which some are wrong, without a fixed inlier
 * threshold. Contrario::run draws samples, turns each into geometries, sorts all matches by
 * distance to each one and asks a judge for the count of nearest matches that chance explains
 * least. The two public fits share that loop and differ in sample size, judge and acceptance rule.
 * Contrario::alloc must succeed before run, and each measured geometry overwrites the sorted
 * distances that search() and within() read.
 */
#include "engine/variants/acontrario.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <utility>

#include "base/buf.h"
#include "calib/svd.h"
#include "engine/selfcalib/fundamental.h"
#include "engine/selfcalib/sample.h"

namespace tov {
namespace {

struct Distance {
    float square;
    int match;

    bool operator<(const Distance& o) const {
        // Equal distances are ordered by match index, since std::sort does not keep the order of
        // equals. Without this the inlier order, and with it later samples, could vary.
        return std::pair(square, match) < std::pair(o.square, o.match);
    }
};

/// How many of the nearest matches to take, and log10 of how often chance would do as well.
struct Verdict {
    // 0 means that there was no count to consider, and run() then skips the geometry.
    int count = 0;
    double logChance = 0;
};

/// The parts of the logarithm that depend on counts alone.
class ChanceTable {
  public:
    Status build(int count, int sample) {
        all_ = Buf<double>::zeroed(count + 1);
        samples_ = Buf<double>::zeroed(count + 1);
        if (!all_ || !samples_) return Status::noMemory;
        for (int k = 0; k <= count; ++k) {
            all_[k] = logBinomial(count, k);
            // Entries up to `sample` stay 0, which is also right for k equal to `sample`, as there
            // is one way to choose them all.
            if (k > sample) samples_[k] = logBinomial(k, sample);
        }
        return Status::ok;
    }
    double operator()(int k) const { return all_[k] + samples_[k]; }

  private:
    static double logBinomial(int n, int k) {
        // lgamma(n + 1) is ln n!, so factorials too big for a double are never formed. Choosing 2
        // of 10 gives log10(45), about 1.65.
        return (std::lgamma(n + 1.) - std::lgamma(k + 1.) - std::lgamma(n - k + 1.)) / std::numbers::ln10;
    }
    Buf<double> all_, samples_;
};

/// One run over one set of matches.
class Contrario {
  public:
    Contrario(const PointMatch* matches, int count, int sample, int models, const ContrarioRule& rule)
        : matches_(matches),
          count_(count),
          sample_(sample),
          rule_(rule),
          logTests_(std::log10(static_cast<double>(models) * (count - sample))) {}

    Status alloc() {
        distances_ = Buf<Distance>::alloc(count_);
        pool_ = Buf<int>::alloc(count_);
        if (!distances_ || !pool_) return Status::noMemory;
        for (int i = 0; i < count_; ++i) pool_[i] = i;
        poolCount_ = count_;
        return table_.build(count_, sample_);
    }

    /// modelsOf(sample, models) makes the geometries of a sample, judge(*this) finds the best count for one
    /// of them, and accepts(verdict, chance) decides whether that replaces the best so far.
    template <size_t kSample, class ModelsOf, class Judge, class Accepts>
    void run(ModelsOf modelsOf, Judge judge, Accepts accepts, int* inliers, ContrarioFit& fit) {
        // A tenth of the samples is held back until some geometry does better than chance: of 300,
        // 270 are tried at first.
        int budget = rule_.samples - rule_.samples / 10;
        double best = 0.001;
        bool meaningful = false;
        Draw draw;
        for (int i = 0; i < budget; ++i) {
            int sample[kSample];
            drawDistinctSorted(sample, kSample, poolCount_, draw);
            // The draw gives positions in the pool, which have to be turned into match indices,
            // because the pool may by now hold inliers only.
            for (int& s : sample) s = pool_[s];
            Mat3 models[3];
            const int modelCount = modelsOf(sample, models);
            for (int m = 0; m < modelCount; ++m) {
                measure(models[m]);
                const Verdict verdict = judge(*this);
                if (verdict.count == 0 || !accepts(verdict, best)) continue;
                best = verdict.logChance;
                // The matches are sorted, so the last one taken is the farthest and its distance
                // is the threshold. This has to be copied before the next measure().
                fit = {models[m], std::sqrt(distances_[verdict.count - 1].square), verdict.count};
                for (int k = 0; k < verdict.count; ++k) inliers[k] = distances_[k].match;
                if (best >= 0) continue;
                // From now on, samples come from what agrees, and there are some more of them.
                refill_ = verdict.count;
                if (!std::exchange(meaningful, true)) budget = rule_.samples;
            }
            if (refill_ > 0) {
                // Waiting until all models of the sample are judged means that the pool is copied
                // once, from the latest accepted inliers. Both judges return at least one match
                // more than a sample needs, so the pool stays large enough to draw from.
                poolCount_ = std::exchange(refill_, 0);
                std::copy_n(inliers, poolCount_, pool_.data());
            }
        }
    }

    /// The best count from `first` to `last`.
    Verdict search(int first, int last) const {
        Verdict best;
        for (int k = first; k <= last; ++k) {
            // The floor keeps the logarithm finite for matches that lie exactly on their line.
            const double square = std::max(distances_[k - 1].square, 1e-30f);
            const double chance =
                logTests_ + table_(k) + (k - sample_) * (0.5 * std::log10(square) + rule_.logAlpha0);
            if (best.count == 0 || chance < best.logChance) best = {k, chance};
        }
        return best;
    }
    /// How many matches are nearer than the squared distance, or as near.
    int within(float square) const {
        return static_cast<int>(std::upper_bound(distances_.begin(), distances_.end(), square,
                                                 [](float s, const Distance& d) { return s < d.square; }) -
                                distances_.begin());
    }

  private:
    void measure(const Mat3& f) {
        for (int i = 0; i < count_; ++i) {
            const PointMatch& m = matches_[i];
            const Vec3 line = f * Vec3{m.x1, m.y1, 1};
            const double off = dot(line, {m.x2, m.y2, 1}), slope = line[0] * line[0] + line[1] * line[1];
            // This is the squared distance of the second point from the line that the first one
            // gives. Line (3, 4, -5) and point (3, 4) give 20 * 20 / 25 = 16. A line without
            // direction gives infinity and so sorts last.
            distances_[i] = {slope > 0 ? static_cast<float>(off * off / slope) : INFINITY, i};
        }
        std::sort(distances_.begin(), distances_.end());
    }

    const PointMatch* matches_;
    int count_, sample_;
    ContrarioRule rule_;
    double logTests_;
    ChanceTable table_;
    Buf<Distance> distances_;  ///< of the last geometry, the nearest first
    Buf<int> pool_;            ///< what samples are drawn from
    int poolCount_ = 0, refill_ = 0;
};

/// The real roots of a x^3 + b x^2 + c x + d.
int solveCubic(double a, double b, double c, double d, double (&roots)[3]) {
    if (a == 0) return 0;
    b /= a, c /= a, d /= a;
    const double q = (b * b - 3 * c) / 9, r = (2 * b * b * b - 9 * b * c + 27 * d) / 54;
    const double rest = q * q * q - r * r;
    if (rest < 0) {
        // Adding the magnitudes before the cube root avoids cancellation, and `size` is above 0
        // here, so the division below is defined. For x^3 - 8, r is -4 and rest is -16, which
        // gives a size and a root of 2.
        const double size = std::cbrt(std::fabs(r) + std::sqrt(-rest)), root = r > 0 ? -size : size;
        roots[0] = root + q / root - b / 3;
        return 1;
    }
    // Rounding can push the ratio slightly past 1, where acos would give NaN. For x^3 - x the
    // angle is a right one and the roots come out as -1, 1 and 0. Repeated roots are returned
    // repeatedly.
    const double angle = q > 0 ? std::acos(std::clamp(r / std::sqrt(q * q * q), -1.0, 1.0)) : 0;
    for (int i = 0; i < 3; ++i)
        roots[i] =
            -2 * std::sqrt(std::max(q, 0.0)) * std::cos((angle + 2 * std::numbers::pi * i) / 3) - b / 3;
    return 3;
}

double determinant(const Mat3& m) {
    return dot({m(0, 0), m(0, 1), m(0, 2)}, cross({m(1, 0), m(1, 1), m(1, 2)}, {m(2, 0), m(2, 1), m(2, 2)}));
}

}  // namespace

int sevenPointFundamental(const PointMatch* matches, const int (&sample)[7], Mat3 (&models)[3]) {
    Mat3 f[2];
    nullVectors(matches, sample, 7, f[0], f[1]);
    // Every such mixture fits the seven matches. A fundamental matrix must also be singular, so
    // the wanted t are the roots of the determinant.
    const auto mixed = [&](double t) {
        Mat3 m;
        for (size_t i = 0; i < 9; ++i) m.m[i] = f[0].m[i] + t * (f[1].m[i] - f[0].m[i]);
        return m;
    };
    // The determinant is a cubic: four of its values give the coefficients.
    const double at0 = determinant(mixed(0)), at1 = determinant(mixed(1)), atMinus1 = determinant(mixed(-1)),
                 at2 = determinant(mixed(2));
    // The sum of the values at 1 and -1 leaves 2b + 2d, and half their difference is a + c. Values
    // 0, 0, 0 and 6 at 0, 1, -1 and 2 give b = 0, a = 1 and c = -1, that is t^3 - t.
    const double b = (at1 + atMinus1) / 2 - at0, odd = (at1 - atMinus1) / 2;
    const double a = (at2 - at0 - 4 * b - 2 * odd) / 6;
    double roots[3];
    const int count = solveCubic(a, b, odd - a, at0, roots);
    for (int i = 0; i < count; ++i) models[i] = mixed(roots[i]);
    return count;
}

Status acRansacFit(const PointMatch* matches, int count, const ContrarioRule& rule, int* inliers,
                   ContrarioFit& fit) {
    if (count < 9) return Status::outOfRange;
    fit = {};
    Contrario contrario(matches, count, 8, 1, rule);
    TOV_TRY(contrario.alloc());
    int previous = 0;
    contrario.run<8>(
        [&](const int(&sample)[8], Mat3(&models)[3]) {
            models[0] = eightPointFundamental(matches, sample);
            return 1;
        },
        [&](const Contrario& c) {
            // The next smaller float makes the limit exclusive: a match at exactly mostDistance is
            // left out.
            const int most = c.within(std::nextafter(rule.mostDistance * rule.mostDistance, 0.f));
            const int certain = std::max(c.within(rule.leastDistance * rule.leastDistance) - 1, 8);
            if (most <= 8) return Verdict{};
            // Only the upper part of the plausible counts is searched. With 100 matches under the
            // limit and few certain ones, it runs from 85 to 100, and it never starts below 9.
            return c.search(std::max(static_cast<int>(0.85 * (most - 1)), certain) + 1, most);
        },
        // A few more matches are worth more than slightly better ones.
        [&](const Verdict& v, double best) {
            // `previous` moves only on a clear gain, so repeated small losses cannot add up. From
            // 50, a count of 55 wins whatever its chance, while 54 down to 46 must also have a
            // lower chance.
            const bool more = 0.92 * v.count > previous;
            if (more) previous = v.count;
            return more || (v.logChance < best && 0.92 * previous <= v.count);
        },
        inliers, fit);
    return Status::ok;
}

Status acRansacFitSevenPoint(const PointMatch* matches, int count, const ContrarioRule& rule, int* inliers,
                             ContrarioFit& fit) {
    if (count < 8) return Status::outOfRange;
    fit = {};
    Contrario contrario(matches, count, 7, 3, rule);
    TOV_TRY(contrario.alloc());
    contrario.run<7>(
        [&](const int(&sample)[7], Mat3(&models)[3]) {
            return sevenPointFundamental(matches, sample, models);
        },
        [&](const Contrario& c) { return c.search(8, c.within(rule.mostDistance * rule.mostDistance)); },
        [](const Verdict& v, double best) { return v.logChance < best; }, inliers, fit);
    return Status::ok;
}

}  // namespace tov
