#include "hdr/light/common_light.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "hdr/fusion/chroma_scale.h"
#include "hdr/shot/statistics.h"

namespace tov {
namespace {

constexpr int kWhite = 4095;

int64_t total(const HdrHistogram& h) { return std::accumulate(h.begin(), h.end(), int64_t{0}); }

/// Levels that one part after another of a histogram's pixels reaches.
class Ranks {
  public:
    Ranks(const HdrHistogram& h, int parts) : h_(h), all_(total(h)), parts_(parts) {}
    int next() {
        for (++part_; level_ < 255 && parts_ * (below_ + h_[level_]) < part_ * all_; ++level_)
            below_ += h_[level_];
        return static_cast<int>(level_);
    }

  private:
    const HdrHistogram& h_;
    int64_t all_, parts_, part_ = 0, below_ = 0;
    size_t level_ = 0;
};

/// How much lighter the reference is than another frame: the middle of what the levels say that equal parts
/// of their pixels reach. `otherwise`: they have no clear levels in common.
double ratioByRank(const HdrHistogram& reference, const HdrHistogram& frame, const uint16_t* light,
                   double otherwise) {
    constexpr int kBlack = 16, kClear = 235, kParts = 64;
    Ranks there(reference, kParts), here(frame, kParts);
    std::array<double, kParts> ratios;
    auto end = ratios.begin();
    for (int k = 1; k < kParts; ++k) {
        const int r = there.next(), v = here.next();
        if (std::min(r, v) >= kBlack && std::max(r, v) <= kClear)
            *end++ = static_cast<double>(light[r]) / std::max<int>(light[v], 1);
    }
    if (end == ratios.begin()) return otherwise;
    const auto middle = ratios.begin() + (end - ratios.begin()) / 2;
    std::nth_element(ratios.begin(), middle, end);
    return *middle;
}

/// Where the reference is burnt out, its light may be anything up to the scene's most. Frames that know
/// better are trusted more.
double burntOut(double light, double most) {
    constexpr double kClear = 0.8;
    const double t = std::max(light - kClear, 0.0) / (1 - kClear);
    return light + (std::sqrt(most) - 1) * t * t;
}

/// Room for what is brighter than white. Light up to the knee stays; from there a hyperbola leads on, as
/// steep as before, and gets to white where `most` is. With `most` at 1 everything stays.
class Shoulder {
  public:
    explicit Shoulder(double most) : reach_((most - kKnee) / (1 - kKnee)) {}
    double operator()(double light) const {
        const double t = (light - kKnee) / (1 - kKnee);
        if (t <= 0) return light;
        return std::min(kKnee + (1 - kKnee) * t * (1 + t / (reach_ * reach_)) / (1 + t), 1.0);
    }

  private:
    static constexpr double kKnee = 0.55;
    double reach_;
};

/// The tone that the reference's light gets, both in units of white. Of two frames its curve is in quarters.
class ReferenceCurve {
  public:
    explicit ReferenceCurve(const ShotExposures& e)
        : curve_(e.frameTables[static_cast<size_t>(e.evMiddleIndex)]),
          white_(e.evMiddleIndex == e.evSmallestIndex ? 4 * kWhite : kWhite) {}
    double operator()(double light) const {
        const double at = std::min(light, 1.0) * kWhite;
        const auto i = static_cast<size_t>(at);
        const double here = curve_[i], next = curve_[std::min<size_t>(i + 1, kWhite)];
        return (here + (next - here) * (at - static_cast<double>(i))) / white_ * std::max(light, 1.0);
    }

  private:
    const std::array<uint16_t, kWhite + 1> curve_;  ///< a copy: the frames' curves are written meanwhile
    const double white_;
};

}  // namespace

std::array<int16_t, 256> shareLight(const KmeExpSettings& host, ShotExposures& exposures) {
    const auto lumas = [&](HdrRole role) -> const HdrHistogram& {
        return exposures.frameHistograms[0][static_cast<size_t>(exposures.frameOf(role))];
    };
    const auto ratio = [&](HdrRole role) {
        const auto value = [&](HdrRole r) {
            return std::max(exposures.frameEvQ10[static_cast<size_t>(exposures.frameOf(r))], 1);
        };
        return role == kReference ? 1
                                  : ratioByRank(lumas(kReference), lumas(role), host.lumWeightTable,
                                                static_cast<double>(value(role)) / value(kReference));
    };
    const HdrHistogram& darkest = lumas(kDarkest);
    const int top = host.lumWeightTable[highlightLevel(darkest.data(), total(darkest) / 1000)];
    const double most = std::max(ratio(kDarkest) * top / kWhite, 1.0);
    const ReferenceCurve toned(exposures);
    const Shoulder shoulder(std::max(toned(most), 1.0));
    // The brightest frame's curve is in quarters. Of two frames that is the reference, and has to come last.
    for (HdrRole role : {kReference, kDarkest, kBrightest}) {
        const int unit = role == kBrightest ? 4 : 1, frame = exposures.frameOf(role);
        const double scale = ratio(role) / kWhite;
        auto& curve = exposures.frameTables[static_cast<size_t>(frame)];
        for (size_t i = 0; i < curve.size(); ++i) {
            const double own = scale * static_cast<double>(i),
                         light = frame == exposures.evMiddleIndex ? burntOut(own, most) : own;
            curve[i] = static_cast<uint16_t>(unit * kWhite * shoulder(toned(light)) + 0.5);
        }
    }
    const auto& light = exposures.frameTables[static_cast<size_t>(exposures.frameOf(kDarkest))];
    std::array<int16_t, 256> growth{};
    for (int v = 1; v < 256; ++v) {
        const int shown = host.gammaTable8[light[host.lumWeightTable[v]]];
        growth[static_cast<size_t>(v)] = static_cast<int16_t>(256 * (chromaLuma(v, shown) - v) / v);
    }
    return growth;
}

}  // namespace tov
