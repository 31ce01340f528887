/*
 * Converts between camera words, depth bytes and disparities, and uses each to correct the other.
 * Planes of different sizes are matched by scaling positions to the nearest sample. Unpacking
 * comes first, as the later steps take depth bytes in which 0 means no value. The comparison and
 * the depth shift both gather statistics over a whole plane before they change anything, and leave
 * their planes alone if there is nothing to go by.
 */
#include "engine/variants/depth_tools.h"

#include <algorithm>
#include <cfloat>
#include <cmath>
#include <cstdlib>

#include "base/buf.h"
#include "base/numeric.h"
#include "mat/percentiles.h"

namespace tov {
namespace {

/// Position i of `from` samples among `to` others.
int scaled(int i, int from, int to) {
    // Position 9 of 10 samples among 4 lands at 3.6, rounds to 4 and is clamped to 3, the last
    // one.
    const float at = static_cast<float>(i) * static_cast<float>(to) / static_cast<float>(from);
    return std::clamp(truncSat<int>(at + 0.5f), 0, to - 1);
}

struct Spread {
    int64_t count = 0;
    double mean = 0;
    Percentiles range;  ///< without a tenth at each end
};

/// Of all values but 0.
Spread spreadOf(Plane<const uint8_t> map) {
    // Zeros add nothing to the sum, so only the count has to leave them out. A map of zeros keeps
    // a mean of 0.
    Spread s;
    for (int y = 0; y < map.height; ++y) {
        for (int x = 0; x < map.width; ++x) {
            s.count += map.at(x, y) != 0;
            s.mean += map.at(x, y);
        }
    }
    if (s.count > 0) s.mean /= static_cast<double>(s.count);
    s.range = mapPercentileRange(map, 100);
    return s;
}

template <class Change>
void forDisparities(Plane<int16_t> disparity, Change change) {
    for (int y = 0; y < disparity.height; ++y) {
        for (int x = 0; x < disparity.width; ++x) {
            // Negative codes mark pixels without a disparity and must stay as they are.
            if (int16_t& d = disparity.at(x, y); d >= 0) d = static_cast<int16_t>(change(int{d}));
        }
    }
}

/// Pushes the disparities of what lies in front of the mean depth, or behind it in very near scenes.
void pushApart(Plane<int16_t> disparity, Plane<uint8_t> depth, SizeRatio rows, SizeRatio columns,
               const Spread& s) {
    // Far scenes raise the disparity of pixels nearer than the mean by 80, or 5 pixels, and lower
    // their depth by 8, 18 or 30: a high end of 50 gives 18. Very near scenes instead lower the
    // disparity of pixels beyond the mean by 4 pixels and add 20 to their depth. The mean was
    // taken beforehand, so these changes don't shift the test.
    const bool far = s.range.high >= 21;
    const int nearer = s.range.high > 60 ? 30 : s.range.high > 40 ? 18 : 8;
    for (int y = 0; y < depth.height; ++y) {
        // Positions are scaled by the sizes in the ratio, which may exceed the plane's, hence the
        // second limit.
        const int v = std::min(scaled(y, rows.depth, rows.disparity), disparity.height - 1);
        for (int x = 0; x < depth.width; ++x) {
            uint8_t& a = depth.at(x, y);
            if (a == 0 || (far ? !(a < s.mean) : !(a > s.mean))) continue;
            int16_t& d =
                disparity.at(std::min(scaled(x, columns.depth, columns.disparity), disparity.width - 1), v);
            d = static_cast<int16_t>(d + (far ? 80 : -64));
            a = clampU8(a + (far ? -nearer : 20));
        }
    }
}

}  // namespace

void unpackDepthBelow(Plane<const uint16_t> words, int ceiling, Plane<uint8_t> depth,
                      Plane<uint8_t> confidence) {
    for (int y = 0; y < words.height; ++y) {
        for (int x = 0; x < words.width; ++x) {
            // 26576 is 3 * 8192 + 2000: 2000 mm become 62 and confidence 3 becomes 96. The largest
            // 13-bit depth, 8191, gives 255, so the shift alone fits a byte.
            const int word = words.at(x, y), millimetres = word & 0x1fff;
            depth.at(x, y) = static_cast<uint8_t>(millimetres < ceiling ? millimetres >> 5 : 0);
            confidence.at(x, y) = static_cast<uint8_t>(word >> 13 << 5);
        }
    }
}

void unpackInfrared(Plane<const uint16_t> words, Plane<uint8_t> infrared) {
    for (int y = 0; y < words.height; ++y) {
        for (int x = 0; x < words.width; ++x) infrared.at(x, y) = clampU8(words.at(x, y));
    }
}

Status disparityToDepthByte(Plane<const int16_t> disparity, int minDisp, DepthScale fit, ImageMat& depth) {
    if (!matTryCreate(depth, disparity.height, disparity.width, kU8)) return Status::noMemory;
    // The loop skips pixels without a disparity, so they have to be 0 beforehand.
    matSetTo(depth, {});
    for (int y = 0; y < disparity.height; ++y) {
        for (int x = 0; x < disparity.width; ++x) {
            const int d = disparity.at(x, y);
            if (d < 16 * minDisp) continue;
            // Only whole pixels count: with scale 1000 and offset -5, a disparity of 330 is 20
            // pixels and gives 1000 / 25 = 40. Past the offset the quotient turns negative and
            // ends as 0.
            const float value = fit.scale / (static_cast<float>(d >> 4) - fit.offset);
            depth.row(y)[x] = clampU8(truncSat<int>(value));
        }
    }
    return Status::ok;
}

void disparityMaskMeanResampled(Plane<const int16_t> disparity, int minDisp, Plane<const uint8_t> depth,
                                Plane<const uint8_t> excluded, Plane<uint8_t> predicted, DepthScale& fit,
                                bool& matchAgain) {
    double found = 0, expected = 0;
    int count = 0;
    for (int y = 0; y < depth.height; ++y) {
        const int v = scaled(y, depth.height, disparity.height);
        for (int x = 0; x < depth.width; ++x) {
            const int d = disparity.at(scaled(x, depth.width, disparity.width), v);
            // Depth 0 is left out also because the next lines divide by it.
            if (d < 16 * minDisp || depth.at(x, y) == 0 || excluded.at(x, y) != 0) continue;
            found += d >> 4;
            expected += fit.scale / static_cast<float>(depth.at(x, y));
            ++count;
        }
    }
    if (count == 0) return;
    // Disparity minus scale / depth is the offset that a pixel suggests, so this is the mean
    // offset measured, to be compared with the one in fit.
    const auto mean = static_cast<float>((found - expected) / count);
    const float difference = std::fabs(fit.offset - mean);
    // The flag is only ever cleared here, so the caller has to set it before the call.
    if (difference > 3) matchAgain = false;
    if (!(difference > 1 && difference <= 3)) return;
    // With an offset of 2 and a measured 4.5, the difference of 2.5 is cut to 2 and the offset
    // becomes 4.
    const int shift = static_cast<int>(difference) * (fit.offset < mean ? 1 : -1);
    fit.offset += static_cast<float>(shift);
    for (int y = 0; y < predicted.height; ++y) {
        for (int x = 0; x < predicted.width; ++x) {
            // 0 stands for no prediction, so it must not be shifted into a value.
            if (uint8_t& p = predicted.at(x, y)) p = clampU8(p + shift);
        }
    }
}

void priorConfidenceMap(Plane<const uint8_t> depth, Plane<const uint8_t> amplitude, float k,
                        Plane<uint8_t> confidence) {
    const auto certainty = [&](int a, int b) {
        if (a == 0 || b == 0) return 1.0;
        const double noise = std::sqrt(b * 0.5) * 0.7952242, error = noise * k / (a * a - noise * noise);
        // Falls in a straight line from 1 at an error of 0.5 to 0 at 3; 1.75 gives 0.5.
        return error <= 0.5 ? 1.0 : error < 3 ? (3 - error) / 2.5 : 0.0;
    };
    // Adds up an eighth of each depth step to the neighbours, and a fixed amount for each
    // neighbour without depth. One neighbour a level off leaves 1 - 0.125 / 0.3, about 0.58; three
    // of them reach 0.375 and give 0. At the border the window shrinks, and what lies outside adds
    // nothing.
    const auto evenness = [&](int x, int y) {
        double steps = 0;
        for (int j = std::max(y - 1, 0); j <= std::min(y + 1, depth.height - 1); ++j) {
            for (int i = std::max(x - 1, 0); i <= std::min(x + 1, depth.width - 1); ++i) {
                const int near = depth.at(i, j);
                steps += near ? std::abs(near - depth.at(x, y)) * 0.125 : 0.046874999301508076;
            }
        }
        return steps < 0.3 ? 1 - steps / 0.3 : 0.0;
    };
    for (int y = 0; y < depth.height; ++y) {
        for (int x = 0; x < depth.width; ++x) {
            // Both factors lie in 0 to 1, so the rounded product fits a byte, and either one at 0
            // rules the pixel out.
            const double value = certainty(depth.at(x, y), amplitude.at(x, y)) * evenness(x, y);
            confidence.at(x, y) = static_cast<uint8_t>(value * 255 + 0.5);
        }
    }
}

void priorDepthShiftLegacy(Plane<int16_t> disparity, Plane<uint8_t> depth, SizeRatio rows, SizeRatio columns,
                           DepthScale fit) {
    const Buf<uint8_t> memory = Buf<uint8_t>::zeroed(int64_t{disparity.width} * disparity.height);
    // Without memory the planes stay unchanged. The depth sizes must be at least 1, since
    // positions are divided by them.
    if (!memory || rows.depth < 1 || columns.depth < 1) return;
    const Plane<uint8_t> whole = memory.plane(disparity.width, disparity.height);
    double sum = 0;
    int64_t count = 0;
    for (int y = 0; y < whole.height; ++y) {
        for (int x = 0; x < whole.width; ++x) {
            if (disparity.at(x, y) < 0) continue;
            whole.at(x, y) = static_cast<uint8_t>(disparity.at(x, y) >> 4);
            sum += whole.at(x, y);
            ++count;
        }
    }
    if (count == 0) return;
    const double mean = sum / static_cast<double>(count);
    const Percentiles found = mapPercentileRange(whole, 100);
    const auto depthOf = [&](double d) {
        // The lower limit keeps the divisor positive for disparities at or below the offset.
        return fit.scale / std::max(static_cast<float>(d) - fit.offset, FLT_MIN);
    };
    // Low disparities are far, so low minus high is the depth range, taken relative to the mean's
    // depth. With scale 1000, offset 0 and disparities of 20, 25 and a mean of 22, it is (50 - 40)
    // / 45.5, about 0.22: flat enough to go on.
    const float spread = (depthOf(found.low) - depthOf(found.high)) / depthOf(mean);
    if (!(spread < 0.25f)) return;
    const Spread s = spreadOf(depth);
    // The camera's depth decides only if more than half of its pixels have a value and the high
    // end is below 100. Otherwise the disparities alone must do: under 0.15 they all take the
    // whole part of the mean, and from there to 0.25 those above the mean gain 5 pixels.
    if (static_cast<double>(s.count) > 0.5 * depth.width * depth.height && s.range.high < 100) {
        pushApart(disparity, depth, rows, columns, s);
    } else if (spread < 0.15f) {
        forDisparities(disparity, [&](int) { return static_cast<int>(mean) * 16; });
    } else {
        forDisparities(disparity, [&](int d) { return (d >> 4) > mean ? d + 80 : d; });
    }
}

}  // namespace tov
