/*
 * Matches brightness by taking histograms of two images, deriving a table of 256 entries from them
 * and sending the target's pixels through it. The functions that go by the mean fill a Sample for
 * each image, stop if the means are alike, and otherwise try curves on the target's histogram
 * alone, so that no pixel changes before the final table is known. histogramMatch compares
 * cumulative shares instead. Both ways smooth their table before it is applied.
 */
#include "mat/tone.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <numeric>

#include "base/numeric.h"
#include "mat/map_pixels.h"

namespace tov {
namespace {

/// A sample of about 480 rows and columns.
struct Sample {
    std::array<int64_t, 256> histogram{};
    int64_t sum = 0;
    int64_t count = 0;

    // A longer side of 1000 gives step 2 and so 500 samples along it; below 960 every pixel
    // counts.
    static int stepOf(const ImageMat& m) {
        const int side = std::max(m.rows, m.cols);
        return side > 480 ? side / 480 : 1;
    }
    void addRow(const uint8_t* row, int begin, int end, int step) {
        for (int x = begin; x < end; x += step) {
            ++histogram[row[x]];
            sum += row[x];
            ++count;
        }
    }
    void add(const Sample& other) {
        for (size_t i = 0; i < 256; ++i) histogram[i] += other.histogram[i];
        sum += other.sum;
        count += other.count;
    }
    // The extra 1 gives an empty sample the mean 0 instead of a division by zero.
    int mean() const { return static_cast<int>(sum / (count + 1)); }

    /// The mean after every value has gone through the table.
    int64_t meanThrough(const ToneTable& table) const {
        int64_t total = 0;
        for (size_t i = 0; i < 256; ++i) total += histogram[i] * table[i];
        return count ? total / count : 0;
    }
};

// Each band adds to its own part, so the tasks share no counters; the parts are summed after all
// bands are done.
Sample measure(QcvParallelPool* pool, const ImageMat& m) {
    constexpr BandRule kBands = bands(8);
    Sample parts[kBands.count], all;
    const int step = Sample::stepOf(m);
    forBands(pool, (m.rows + step - 1) / step, kBands, [&](int first, int end, int band) {
        for (int i = first; i < end; ++i) parts[band].addRow(m.row(i * step), 0, m.cols, step);
    });
    for (const Sample& part : parts) all.add(part);
    return all;
}

uint8_t level(double x) { return truncSat<uint8_t>(x + 0.5); }

// At i = white the logarithm's argument is x, so the quotient is 1 and the entry 255. x must not
// be 1, whose logarithm, the divisor, is 0. Entry 0 copies entry 1, so black is lifted with its
// neighbour.
ToneTable logCurve(double x, double white) {
    ToneTable t;
    for (int i = 1; i < 256; ++i) {
        t[static_cast<size_t>(i)] =
            level(std::log((x - 1) * (i / 255.0) * (255 / white) + 1) / std::log(x) * 255);
    }
    t[0] = t[1];
    return t;
}

void smoothTable(ToneTable& table) {
    const ToneTable raw = table;
    for (int i = 1; i < 254; ++i) {
        // The window shrinks toward the ends to stay centred and within 0 to 254: i = 5 averages
        // entries 0 to 10. Entries 0, 254 and 255 keep their values.
        const int radius = std::min({i, 20, 254 - i});
        int sum = 0;
        for (int k = i - radius; k <= i + radius; ++k) sum += raw[static_cast<size_t>(k)];
        table[static_cast<size_t>(i)] = static_cast<uint8_t>(sum / (2 * radius + 1));
    }
}

/// Tries stronger and stronger curves until the target's mean has reached the reference's, with smaller steps
/// from 10 % before it.
ToneTable toneCurveSearch(const Sample& reference, const Sample& target) {
    const int64_t goal = reference.count ? reference.sum / reference.count : 0;
    // The divisor is the goal plus 1, so a black reference doesn't divide by zero: goal 99 and
    // mean 105 give 105.
    const auto percent = [&](const ToneTable& t) { return target.meanThrough(t) * 100 / (goal + 1); };
    ToneTable table;
    if (reference.mean() <= target.mean()) {
        float step = 0.1f;
        // A larger g lowers the mean. With goal 99, a mean of 105 halves the step and one of 100
        // ends the search; past 2.2 the last curve is taken as it is.
        for (float g = 1.1f;; g += step) {
            table = gammaLut(g);
            const int64_t ratio = percent(table);
            if (ratio < 101) break;
            if (ratio < 110) step = 0.05f;
            if (g > 2.2f) break;
        }
    } else {
        float step = 0.2f;
        // Here the mean climbs from below: 92 percent halves the step, 100 ends the search, and
        // past 30 the last curve is taken.
        for (float x = 1.2f;; x += step) {
            table = logCurve(x, 248);
            const int64_t ratio = percent(table);
            if (ratio > 99) break;
            if (100 - ratio < 10) step = 0.1f;
            if (x > 30) break;
        }
    }
    smoothTable(table);
    return table;
}

/// Which share of every second pixel is at most i.
std::array<double, 256> distribution(const ImageMat& m) {
    Sample s;
    for (int y = 0; y < m.rows; y += 2) s.addRow(m.row(y), 0, m.cols, 2);
    std::array<double, 256> f;
    double sum = 0;
    for (size_t i = 0; i < 256; ++i)
        f[i] = sum += static_cast<double>(s.histogram[i]) * (1.0 / static_cast<double>(s.count));
    return f;
}

// Relative to the first mean: 100 and 104 are alike (80 < 100), 100 and 105 are not (100 < 100).
bool alike(const Sample& a, const Sample& b) { return 20 * std::abs(a.mean() - b.mean()) < a.mean(); }

// This also rejects an intersection that came out reversed because its two spans don't meet.
bool usable(RowSpan s) { return s.x_begin >= 0 && s.x_begin < s.x_end; }

}  // namespace

void toneMatchLut(QcvParallelPool* pool, const ImageMat& reference, ImageMat& target) {
    toneMatchMatrices(pool, reference, target, {0, 0, target.cols, target.rows});
}

void toneMatchMatrices(QcvParallelPool* pool, const ImageMat& reference, ImageMat& target, MatRect window) {
    ImageMat part;
    matWrapRoi(part, target, window);
    if (part.empty() || reference.empty()) return;
    const Sample from = measure(pool, reference), to = measure(pool, part);
    // Only the window was measured, but the table goes over the whole target.
    if (!alike(from, to)) applyTone(pool, toneCurveSearch(from, to), target.plane());
}

void toneMatchApply(const ImageMat& reference, ImageMat& target, const RowSpan* referenceSpans,
                    const RowSpan* targetSpans) {
    Sample from, to;
    const int fromStep = Sample::stepOf(reference), toStep = Sample::stepOf(target);
    for (int y = 0; y < reference.rows; y += fromStep) {
        const RowSpan s = referenceSpans[y];
        if (usable(s))
            from.addRow(reference.row(y), s.x_begin, std::min<int>(s.x_end, reference.cols), fromStep);
    }
    const int rows = std::min(reference.rows, target.rows);
    for (int y = 0; y < rows; y += toStep) {
        RowSpan s = referenceSpans[y];
        if (targetSpans[y].x_begin > 0) {
            s = {std::max(s.x_begin, targetSpans[y].x_begin), std::min(s.x_end, targetSpans[y].x_end)};
        }
        if (usable(s)) to.addRow(target.row(y), s.x_begin, std::min<int>(s.x_end, target.cols), toStep);
    }
    if (from.count == 0 || to.count == 0 || alike(from, to)) return;
    const ToneTable table = toneCurveSearch(from, to);
    // Pixels outside the spans keep their values; a brightening table could lift even the black
    // ones among them.
    for (int y = 0; y < target.rows; ++y) {
        const RowSpan s = targetSpans[y];
        if (!usable(s)) continue;
        uint8_t* const row = target.row(y);
        for (int x = s.x_begin; x < std::min<int>(s.x_end, target.cols); ++x) row[x] = table[row[x]];
    }
}

void histogramMatch(const ImageMat& reference, ImageMat& target) {
    if (reference.empty() || target.empty()) return;
    const auto from = distribution(reference), to = distribution(target);
    ToneTable raw{};
    for (size_t i = 0; i < 256; ++i) {
        // Looks for the lowest reference value whose share reaches that of i: for to[i] = 0.30 and
        // shares 0.10, 0.28, 0.35 it is 2. Rounding can leave the last shares just below to[i];
        // then the previous entry is repeated.
        const auto fits = [&](double f) { return f >= to[i] && f - to[i] < 1; };
        const auto j = std::find_if(from.begin(), from.end(), fits);
        raw[i] = j != from.end() ? static_cast<uint8_t>(j - from.begin()) : raw[i - (i > 0)];
    }
    // Noise decides what the darkest values match; a ramp doesn't tear them apart.
    for (size_t i = 0; i < 16; ++i) raw[i] = static_cast<uint8_t>((i * raw[16] + 8) >> 4);
    ToneTable table;
    for (size_t i = 1; i < 255; ++i)
        table[i] = static_cast<uint8_t>((raw[i - 1] + 2 * raw[i] + raw[i + 1] + 2) >> 2);
    table[0] = static_cast<uint8_t>((raw[0] + raw[1] + 1) >> 1);
    table[255] = static_cast<uint8_t>((raw[254] + raw[255] + 1) >> 1);
    applyTone(nullptr, table, target.plane());
}

ToneTable toneGammaLut(double x, double white) {
    if (x > 1) return logCurve(x, white);
    ToneTable t;
    std::iota(t.begin(), t.end(), uint8_t{0});
    return t;
}

ToneTable gammaLut(float g) {
    ToneTable t;
    for (int i = 0; i < 256; ++i) {
        // For positive g the power stays within 0 to 1, so adding 0.5 rounds without leaving 8
        // bits.
        const float value = std::pow(static_cast<float>(i) / 255.0f, g) * 255.0f;
        t[static_cast<size_t>(i)] = static_cast<uint8_t>(value + 0.5f);
    }
    return t;
}

void applyTone(QcvParallelPool* pool, const ToneTable& table, Plane<uint8_t> plane) {
    mapPixels(pool, plane, plane, [&table](uint8_t p) { return table[p]; });
}

}  // namespace tov
