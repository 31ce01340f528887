/*
 * Computes horizontal gradients of an image in three forms (shifted and clipped, as a strength, or
 * signed) and box means of signed 16-bit values. The gradient passes work on each row alone, with
 * the edge columns set apart from the loop. The mean instead keeps running column sums down a
 * band, so its rows must be taken in order within the band, and each band needs its own sums.
 */
#include "engine/postproc/gradient.h"

#include <algorithm>
#include <cstdlib>

#include "base/buf.h"
#include "engine/postproc/mirror.h"
#include "engine/postproc/sobel.h"
#include "engine/postproc/spans.h"

namespace tov {
namespace {

/// Adds sign * row to the column sums, whose edge columns repeat `radius` times.
void addRow(const int16_t* row, int width, int radius, int sign, int32_t* column) {
    // The repeated edge values let the caller sum a full window at every x without testing for
    // borders. Adding and removing a row must treat them alike, or the sums would drift.
    for (int i = 0; i < radius; ++i) column[i] += sign * row[0];
    for (int x = 0; x < width; ++x) column[radius + x] += sign * row[x];
    for (int i = 0; i < radius; ++i) column[radius + width + i] += sign * row[width - 1];
}

void clipRow(const SobelRows rows, int begin, int end, int cap, uint8_t* __restrict out) {
    // Adding cap makes the result unsigned: with cap 31, gradients -50, 0 and 50 give 0, 31 and
    // 62. 2 * cap has to fit in a byte.
    for (int x = begin; x < end; ++x) out[x] = static_cast<uint8_t>(std::clamp(rows.at(x), -cap, cap) + cap);
}

void strengthRow(const SobelRows rows, int begin, int end, int deadZone, int cap, uint8_t* __restrict out) {
    for (int x = begin; x < end; ++x) {
        // With a dead zone of 10 and cap 60, gradient -5 gives 0 and -200 gives 60.
        const int strength = std::min(std::abs(rows.at(x)), cap);
        out[x] = static_cast<uint8_t>(strength < deadZone ? 0 : strength);
    }
}

}  // namespace

void sobelClipPrefilterMT(QcvParallelPool* pool, Plane<const uint8_t> src, Plane<uint8_t> dst,
                          const Region& region, int cap) {
    const auto flat = static_cast<uint8_t>(cap);
    forBands(pool, region.height, splitRowsByWork(region), [&](int first, int end, int) {
        for (int y = first; y < end; ++y) {
            const SobelRows rows(src, region.sourceRow(y));
            uint8_t* const out = dst.row(y);
            const Range span = region.span(y);
            // The bounds keep the gradient off the first and last column and stay ordered for
            // empty spans: (0, 0) gives begin = stop = 1, and the two fills cover the whole row
            // with the value of a zero gradient.
            const int begin = std::min(std::max(span.begin, 1), src.width);
            const int stop = std::max(std::min(span.end, src.width - 1), begin);
            std::fill_n(out, begin, flat);
            clipRow(rows, begin, stop, cap, out);
            std::fill(out + stop, out + src.width, flat);
        }
    });
}

void sobelAbsClipMT(QcvParallelPool* pool, Plane<const uint8_t> src, Plane<uint8_t> dst, int deadZone,
                    int cap) {
    forBands(pool, src.height, bands(8), [&](int first, int end, int) {
        for (int y = first; y < end; ++y) {
            uint8_t* const out = dst.row(y);
            strengthRow({src, y}, 1, src.width - 1, deadZone, cap, out);
            out[0] = out[src.width - 1] = static_cast<uint8_t>(cap);
        }
    });
}

void sobelXMT(QcvParallelPool* pool, Plane<const uint8_t> src, Plane<int16_t> dst) {
    forBands(pool, src.height, bands(8), [&](int first, int end, int) {
        for (int y = first; y < end; ++y) {
            const SobelRows rows(src, y);
            int16_t* const out = dst.row(y);
            for (int x = 1; x < src.width - 1; ++x) out[x] = static_cast<int16_t>(rows.at(x));
            out[0] = out[src.width - 1] = 0;
        }
    });
}

Status boxMeanS16MT(QcvParallelPool* pool, Plane<const int16_t> src, Plane<int16_t> dst, int radius) {
    const BandRule rule = bands(8);
    const int side = 2 * radius + 1;
    const int64_t perBand = int64_t{src.width} + 2 * radius;
    // One slice of column sums per band, zeroed because bands only add to them. The same rule must
    // size this and drive forBands. On failure dst is still untouched.
    const Buf<int32_t> scratch = Buf<int32_t>::zeroed(rule.count * perBand);
    if (!scratch) return Status::noMemory;
    const auto source = [&](int y) { return src.row(std::clamp(y, 0, src.height - 1)); };
    forBands(pool, src.height, rule, [&](int first, int end, int band) {
        int32_t* const column = scratch.data() + band * perBand;
        // Loads the 2 * radius rows before the first window's last one; the loop below adds that
        // one. Rows above the image repeat row 0.
        for (int y = first - radius; y < first + radius; ++y) {
            addRow(source(y), src.width, radius, 1, column);
        }
        for (int y = first; y < end; ++y) {
            addRow(source(y + radius), src.width, radius, 1, column);
            int16_t* const out = dst.row(y);
            for (int x = 0; x < src.width; ++x) {
                int32_t sum = 0;
                // column[x] lies `radius` columns left of pixel x. With radius 2, out[0] sums row
                // values 0, 0, 0, 1 and 2 by column. The quotient is cut towards zero: -30 / 25
                // gives -1.
                for (int i = 0; i < side; ++i) sum += column[x + i];
                // A double's quotient never rounds up to the next whole number here.
                out[x] = static_cast<int16_t>(static_cast<int32_t>(double(sum) / (side * side)));
            }
            // Drops the window's top row before moving down. It is read from src again after dst
            // was written, so the two mustn't share memory.
            addRow(source(y - radius), src.width, radius, -1, column);
        }
    });
    return Status::ok;
}

}  // namespace tov
