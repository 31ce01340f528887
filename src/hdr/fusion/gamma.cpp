/*
 * Fills lookup tables with power curves whose foot is replaced, so that they don't rise without
 * limit near 0. `GammaCurve` works out the curve from 0 to 1, and `fillGammaTable` samples and
 * rounds it. The exported functions either take a gamma as given or derive one from two
 * histograms.
 */
#include "hdr/fusion/gamma.h"

#include <algorithm>
#include <numeric>

#include "base/numeric.h"
#include "tovalin/toolkit/hdr_tools.h"

namespace tov {

GammaCurve::GammaCurve(float g) : gamma_(g), exponent_(1 / g) {
    // Where the slope of x^(1/g) is 32 / (1/g), doubled.
    foot_ = 2 * std::pow(32.0f, static_cast<float>(1.0 / (exponent_ - 1.0)));
    footValue_ = std::pow(foot_, exponent_);
    slope_ = static_cast<float>(exponent_ * std::pow(static_cast<double>(foot_), exponent_ - 1.0));
}

float GammaCurve::encode(float x) const {
    if (x > foot_) return std::pow(x, exponent_);
    const double s = x / foot_, t = (foot_ - x) / foot_;
    // A cubic that leaves 0 with slope 32 and meets the power curve at the foot in both value and
    // slope; `decode` has a straight line there, so the two aren't exact inverses within the foot.
    return static_cast<float>(((2 - s + t) * footValue_ - foot_ * slope_ * t) * s * s +
                              static_cast<double>(foot_) * 32 * s * t * t);
}

float GammaCurve::decode(float x) const {
    return x > footValue_ ? std::pow(x, gamma_) : foot_ * x / footValue_;
}

void fillGammaTable(uint16_t* table, int count, float gamma, GammaWay way) {
    const GammaCurve curve(gamma);
    const float top = static_cast<float>(count - 1), unit = 1 / top;
    for (int i = 0; i < count; ++i) {
        const float x = static_cast<float>(i) * unit;
        const float y = way == GammaWay::encode ? curve.encode(x) : curve.decode(x);
        table[i] = truncSat<uint16_t>(y * top + 0.5f);
    }
}

void fillGammaTable(uint16_t* table, int count, float gamma) {
    if (gamma > 1.00001f) return fillGammaTable(table, count, gamma, GammaWay::encode);
    // 0.5 becomes a decode with 2, that is x squared. What isn't a number fails both tests and
    // gets the plain levels.
    if (gamma < 0.99999f) return fillGammaTable(table, count, 1 / gamma, GammaWay::decode);
    std::iota(table, table + count, uint16_t{0});
}

namespace {

/// The level below which a quarter of the pixels lie; 256 when the histogram holds fewer.
int quartile(const uint32_t* histogram, int64_t quarter) {
    int64_t sum = 0;
    for (int level = 0; level < 256; ++level)
        if ((sum += histogram[level]) > quarter) return level;
    return 256;
}

/// 1 for what isn't a number, as for equal quartiles.
float matchingGamma(int from, int to, float strength) {
    // Solves from^(1/g) = to on a scale of 0 to 1: 64 and 100 give about 1.48. A quartile of 0
    // gives an infinite logarithm, which the clamp or the test below catches.
    float g = std::log(static_cast<float>(from) / 255.0f) / std::log(static_cast<float>(to) / 255.0f);
    if (strength < 1) g /= strength;
    return std::isnan(g) ? 1 : std::clamp(g, 0.5f, 2.0f);
}

void fillTable(uint16_t* table, uint32_t bits, float gamma, GammaWay way) {
    if (table && bits >= 1 && bits <= 16 && gamma > 0) fillGammaTable(table, 1 << bits, gamma, way);
}

}  // namespace
}  // namespace tov

using namespace tov;

void GammaEncode(uint16_t* table, uint32_t bits, float gamma) {
    fillTable(table, bits, gamma, GammaWay::encode);
}
void DegammaEncode(uint16_t* table, uint32_t bits, float gamma) {
    fillTable(table, bits, gamma, GammaWay::decode);
}

void KME_CalGammaTable(uint16_t* table, const uint32_t* refHist, const uint32_t* hist,
                       const __tag_PXFR_OFFSCREEN* image, int32_t mode, float strength) {
    if (!table) return;
    float gamma = 1;
    if (mode != 256 && refHist && hist && image) {
        const int64_t quarter = int64_t{image->width} * image->height / 4;
        gamma = matchingGamma(quartile(hist, quarter), quartile(refHist, quarter), strength);
    }
    // This table runs past 8 bits: entry 255 is 382.
    if (mode == 1 && gamma > 1.00001f) {
        for (int i = 0; i < 256; ++i) table[i] = static_cast<uint16_t>(3 * i / 2);
        return;
    }
    // In mode 3 a brightening below 1.3 is dropped, and the levels stay as they are.
    const bool tooLittle = mode == 3 && gamma > 1.00001f && gamma < 1.3f;
    fillGammaTable(table, 256, tooLittle ? 1 : gamma);
}
