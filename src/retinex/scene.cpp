/*
 * Derives from a histogram how a picture is to be brightened and writes it into the scene. First
 * come the maps of luma and chroma, then the histogram is passed through the luma map, and the
 * later measures describe the mapped picture. From these follow the log level, the target, the
 * strength and at last the tone curve. The order matters: faces are measured through the finished
 * map, and setTone both reads and lowers the strength.
 */
#include "retinex/scene.h"

#include <algorithm>
#include <cmath>

#include "base/numeric.h"
#include "retinex/histogram.h"
#include "retinex/light_tables.h"

namespace tov {
namespace {

using Map = std::array<uint8_t, 256>;

Map identity() {
    Map map;
    for (size_t i = 0; i < map.size(); ++i) map[i] = static_cast<uint8_t>(i);
    return map;
}

/// Lets a dull picture use the whole range, unless the host has wishes of its own. False when it already
/// does.
bool stretchRange(const LightHistogram& h, _tag_KDLSCENEINFO& scene) {
    // About one pixel in 10000, rounded: 100 for a million.
    const int64_t few = (countOf(h) + 5000) / 10000;
    const int low = darkEnd(h, few, 255);
    int high = brightEnd(h, few, 128);
    if (high < 128) high = 128;
    if (high <= low || (low == 0 && high == 255)) return false;
    // The check comes before the maps are written, so a false result leaves them as they were.
    if (scene.contrastSlope != 128 || scene.saturation != 32) return false;
    const auto range = static_cast<float>(high - low);
    for (int i = 0; i < 256; ++i) {
        // With low 20 and high 220, luma 120 becomes 127.5 + 0.5 = 128. Chroma is stretched about
        // 128 by the same factor, so 148 becomes 154 and colours keep pace with luma.
        const float luma = static_cast<float>((i - low) * 255) / range + 0.5f;
        const float chroma = static_cast<float>((i - 128) * 255) / range + 128.5f;
        scene.lumaMap[static_cast<size_t>(i)] = i < low ? 0 : i > high ? 255 : clampU8(truncSat<int>(luma));
        scene.chromaMap[static_cast<size_t>(i)] = clampU8(truncSat<int>(chroma));
    }
    return true;
}

struct Point {
    int x, y;
};

/// A quadratic Bezier curve in place of a corner of the map.
void roundCorner(Map& map, Point from, Point corner, Point to) {
    // The curve gives both the index and the value. With ends at most 128 apart and the corner
    // between them, x grows by at most 1 a step, so no entry on the way is skipped. t stops short
    // of 1, so `to` itself may not be written.
    for (int k = 0; k < 256; ++k) {
        const float t = static_cast<float>(k) / 256;
        const auto along = [t](int a, int b, int c) {
            return clampU8(truncSat<int>((1 - t) * (1 - t) * static_cast<float>(a) +
                                         (1 - t) * (t * 2 * static_cast<float>(b)) +
                                         t * t * static_cast<float>(c) + 0.5f));
        };
        map[along(from.x, corner.x, to.x)] = along(from.y, corner.y, to.y);
    }
}

/// A steeper line about the mean, with soft ends where it would clip.
void kdlSceneCurveFromHistogram(const LightHistogram& h, int slope, Map& map) {
    int64_t sum = 0;
    for (int i = 0; i < 256; ++i) sum += i * h[static_cast<size_t>(i)];
    // The pivot is held within 50 to 128, so a very dark or bright picture doesn't push the line
    // too far to one side.
    const int mean = static_cast<int>(std::clamp<int64_t>(div0(sum, countOf(h)), 50, 128));
    for (int i = 0; i < 256; ++i) {
        // A slope of 128 means 1 to 1. With mean 100 and slope 192, level 120 becomes 130 and
        // level 20 falls below 0 and is clamped.
        map[static_cast<size_t>(i)] = clampU8(mean + ((slope * (i - mean)) >> 7));
    }
    // Finds the last level still at 0, where the line would bend sharply; in the example above it
    // is 33. The curve then runs from 0 to 128 with that point as its corner.
    const auto lit = std::find_if(map.begin(), map.end(), [](uint8_t v) { return v > 0; }) - map.begin();
    const int low = static_cast<int>(std::max<ptrdiff_t>(lit - 1, 0));
    roundCorner(map, {0, 0}, {low, map[static_cast<size_t>(low)]}, {128, 128});
    // Likewise the first level of the run at 255, here 204. Both curves meet at 128, which maps to
    // itself.
    int high = 255;
    while (high > 0 && map[static_cast<size_t>(high)] == 255) --high;
    high = std::min(high + 1, 255);
    roundCorner(map, {128, 128}, {high, map[static_cast<size_t>(high)]}, {255, 255});
}

int lumaAt(const LightImage& image, int x, int y) {
    if (image.format != KDL_BGR24) return image.luma.at(x, y);
    const uint8_t* const p = image.planes[0].row(y) + 3 * x;
    // The weights add up to 128, so a grey pixel keeps its value.
    return (83 * p[1] + 32 * p[2] + 13 * p[0]) >> 7;
}

/// The mean of every other pixel in the middle of a face; 0 where the face lies outside the picture.
int64_t faceLuma(const LightImage& image, const Map& map, __tag_rect face) {
    const int left = std::max(face.left, 0), top = std::max(face.top, 0);
    const int width = std::min(face.right, image.width) - left,
              height = std::min(face.bottom, image.height) - top;
    if (width <= 0 || height <= 0) return 0;
    // Covers about three quarters of each side in steps of two. A face 80 wide from x = 100 gives
    // 30 columns, from 108 to 166.
    const int columns = 3 * width / 4 / 2, rows = 3 * height / 4 / 2;
    const int x0 = (left + columns / 4 + 1) & ~1, y0 = (top + rows / 4 + 1) & ~1;
    int64_t sum = 0;
    for (int j = 0; j < rows; ++j) {
        for (int i = 0; i < columns; ++i) {
            sum += map[static_cast<size_t>(lumaAt(image, x0 + 2 * i, y0 + 2 * j))];
        }
    }
    return div0(sum, int64_t{columns} * rows);
}

int64_t facesLuma(const LightImage& image, const _tag_KDLSCENEINFO& scene) {
    if (scene.faceCount == 0) return 0;
    int64_t sum = 0;
    for (int i = 0; i < scene.faceCount; ++i) {
        // A face outside the picture adds 0 but still counts in the division: 120 and such a face
        // give 60.
        sum += faceLuma(image, scene.lumaMap, scene.faceRects[static_cast<size_t>(i)]);
    }
    return sum / scene.faceCount;
}

struct Statistics {
    int64_t total, mean;
    int low, high;  ///< without half a per cent of the pixels at either end
};

Statistics statisticsOf(const LightHistogram& h) {
    const int64_t total = countOf(h), few = (5 * total + 500) / 1000;
    int64_t sum = 0;
    for (int i = 0; i < 256; ++i) sum += i * h[static_cast<size_t>(i)];
    return {total, div0(sum, total), darkEnd(h, few, 255), brightEnd(h, few, 0)};
}

int meanLog(const LightHistogram& h, int64_t total) {
    if (total == 0) return 0;
    int64_t sum = 0;
    // The shift by 10 bits is undone by the factor of 1024 below, so the result is in the table's
    // own units, less the fractions dropped at each level.
    for (size_t i = 0; i < h.size(); ++i) sum += (h[i] * kdl_log_table()[i]) >> 10;
    return truncSat<int>(static_cast<double>(sum) / static_cast<double>(total) * 1024 + 0.5);
}

/// The share of nearly dark levels, from `first` on, in per cent.
int darkShare(const LightHistogram& h, int first, int64_t total) {
    int64_t dark = 0;
    for (int i = first; i < 60; ++i) dark += h[static_cast<size_t>(i)];
    return total == 0 ? 0
                      : truncSat<int>(100.0 * static_cast<double>(dark) / static_cast<double>(total) + 0.5);
}

/// By colours: the further the mean lies below the middle of the range, the stronger.
int colourStrength(const LightHistogram& h, const Statistics& s, int spread) {
    // Low 10, high 209 and mean 60 give a lean of about 0.5, which turns a dark share of 20 into
    // 28. A spread of 150 makes that 42, and 80 is the limit.
    const double lean = static_cast<double>(s.low + s.high - 2 * s.mean) / (s.high - s.low + 1);
    const int wanted = truncSat<int>(std::exp2(lean) * darkShare(h, 2, s.total) + 0.5);
    return static_cast<int>(std::clamp<int64_t>(int64_t{spread} * wanted / 100, 0, 80));
}

int lumaStrength(const LightHistogram& h, const Statistics& s, int target) {
    const int strength = std::clamp(darkShare(h, std::max(s.low, 4), s.total), 0, 50);
    // From a mean of 65 up the strength fades as the mean nears the target: target 128, mean 96
    // and strength 50 give 25. A target at or below the mean leaves it whole. The divisor is at
    // least 2 here, since the target exceeds 65.
    if (s.mean < 65 || target <= s.mean) return strength;
    return static_cast<int>((target - s.mean) * strength / (target - 64));
}

/// Multiplies x (0 to 1) so that it becomes ln(1 + a x) / ln(1 + a).
std::array<int32_t, 256> toneGains(double a) {
    std::array<int32_t, 256> gains;
    gains.fill(16384);
    // With a = 0 the formula would divide by ln 1 = 0, so the gains stay neutral.
    if (a <= 0) return gains;
    for (int k = 1; k < 256; ++k) {
        const double x = k / 255.0;
        gains[static_cast<size_t>(k)] =
            truncSat<int>(std::log(a * x + 1) * (1 / std::log(1 + a)) * 16384 / x + 0.5);
    }
    // Level 0 can't be computed, as x would be the divisor, so it takes its neighbour's gain.
    gains[0] = gains[1];
    return gains;
}

/// Faces that stand out from a darker scene are lit already: less strength and a flatter curve for them.
void setTone(int64_t mean, int64_t faces, int tonePercent, _tag_KDLSCENEINFO& scene) {
    if (scene.faceCount == 0) {
        scene.toneGain = toneGains(tonePercent / 100.0 - 1);
    } else if (mean > faces || faces < 60) {
        scene.toneGain = toneGains(1);
    } else {
        // Faces are at least 60 here, so the division is sound. Strength 60, mean 50 and faces 100
        // give max(30, 40) = 40: at most about a third is taken away.
        scene.strengthPercent = static_cast<int>(
            std::max(mean * scene.strengthPercent / faces, int64_t{2} * scene.strengthPercent / 3));
        scene.toneGain = toneGains(faces >= 129 ? 0.2 : 0.5);
    }
}

}  // namespace

Status kdlGetSceneLuminance(const LightImage& image, SceneMeasure how, _tag_KDLSCENEINFO& scene) {
    const bool colours = how == SceneMeasure::colours;
    LightHistogram found;
    if (colours) {
        // A failure returns before anything in the scene is changed.
        TOV_TRY(colourHistogram(image, found));
    } else {
        found = kdlSampleSceneLuminance(image);
    }
    const int spread = peakSpread(found);

    // Both maps need a valid start, because stretchRange may decline and the curve below changes
    // luma alone.
    scene.lumaMap = scene.chromaMap = identity();
    const bool stretched = colours && stretchRange(found, scene);
    if (!stretched && scene.contrastSlope > 128) {
        kdlSceneCurveFromHistogram(found, scene.contrastSlope, scene.lumaMap);
    }
    LightHistogram mapped{};
    // Several levels can land on the same one, so counts are added up. This spares a second pass
    // over the picture.
    for (size_t i = 0; i < found.size(); ++i) mapped[scene.lumaMap[i]] += found[i];

    if (image.format == KDL_Y8_PACKED) scene.faceCount = 0;  // only measured, never enhanced
    const int64_t faces = facesLuma(image, scene);
    const Statistics s = statisticsOf(mapped);
    scene.logLevel = meanLog(mapped, s.total);
    // Falls as the bright end rises: high 129 still gives 17408, while 255 gives 17408 - 256 * 30
    // = 9728.
    scene.targetLuma = s.high < 129 ? 17408 : 17408 - 256 * ((30 * s.high - 3840) / 127);

    // Nothing is brightened when the mean, and the faces if there are any, already reach the
    // target and the spread is small.
    const bool bright = spread <= 100 && s.mean >= scene.targetBrightness &&
                        (scene.faceCount == 0 || faces >= scene.targetBrightness);
    if (bright) {
        scene.strengthPercent = 0;
    } else {
        scene.strengthPercent =
            colours ? colourStrength(mapped, s, spread) : lumaStrength(mapped, s, scene.targetBrightness);
    }
    // By luma, a strength of 0 gives 100 and thus a neutral curve. By colours the value runs from
    // 110 at strength 0 to 150 at 80, so a mild curve remains. Both count only without faces.
    const int lumaTone = scene.strengthPercent != 0 ? 110 : 100;
    const int colourTone = truncSat<int>((scene.strengthPercent * (1.5 - 1.1) / 80 + 1.1) * 100 + 0.5);
    setTone(s.mean, faces, colours ? colourTone : lumaTone, scene);
    return Status::ok;
}

}  // namespace tov
