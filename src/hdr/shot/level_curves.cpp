/*
 * Builds lookup curves that give each level of the fused picture a new level, so that its
 * histogram lies like that of the reference. Each curve starts as the identity and is then
 * overdrawn by straight pieces between knots; if the ends leave no range, the identity remains.
 * Histograms have 256 bins, so bins are shifted up to the depth of the curve.
 */
#include "hdr/shot/level_curves.h"

#include <algorithm>
#include <numeric>

#include "hdr/align/deciles.h"

namespace tov {
namespace {

struct Knot {
    int from, to;
};

/// Entries from `a` up to `b`, without `b`.
void line(uint16_t* curve, Knot a, Knot b) {
    // Nothing is drawn unless `b` lies right of `a`, so the divisor is positive. From (0, 0) to
    // (4, 10) the entries are 0, 2, 5, 7.
    for (int i = a.from; i < b.from; ++i)
        curve[i] = static_cast<uint16_t>(a.to + int64_t{i - a.from} * (b.to - a.to) / (b.from - a.from));
}

int64_t total(const uint32_t* histogram, int first = 0) {
    return std::accumulate(histogram + first, histogram + 256, int64_t{0});
}

/// The first bin from `first` on at which more than `many` have been met; 0 when there are fewer.
int binAbove(const uint32_t* histogram, int first, int64_t many) {
    int64_t sum = 0;
    for (int bin = first; bin < 256; ++bin)
        if ((sum += histogram[bin]) > many) return bin;
    return 0;
}

}  // namespace

void stretchCurve(const CurveLevels& l, uint16_t* curve) {
    const int top = (1 << l.depth) - 1;
    const Knot low = {l.fusedEnds.shadow, l.referenceEnds.shadow},
               high = {l.fusedEnds.highlight, l.referenceEnds.highlight};
    std::iota(curve, curve + top + 1, uint16_t{0});
    if (high.from <= low.from) return;
    line(curve, {0, 0}, low);
    line(curve, low, high);
    line(curve, high, {top, top});
    // line() leaves out its end, so a highlight on the last entry needs this.
    if (high.from == top) curve[top] = static_cast<uint16_t>(high.to);
}

void buildLevelCurve16(const CurveLevels& l, int percent, uint16_t* curve) {
    const int shift = l.depth - 8;
    const int64_t pixels = std::max<int64_t>(total(l.fused), 1), many = pixels * percent / 100;
    // Where both pictures reach the same share of pixels. Bins 60 and 45 at 10 bits make a knot
    // from 240 to 180.
    const Knot knot = {binAbove(l.fused, std::clamp(l.fusedEnds.shadow >> shift, 0, 255), many) << shift,
                       binAbove(l.reference, 0, many) << shift};
    const int64_t blacks = std::accumulate(l.reference, l.reference + 17, int64_t{0});
    const Knot low = {l.fusedEnds.shadow, l.referenceEnds.shadow},
               high = {l.fusedEnds.highlight, l.referenceEnds.highlight};
    stretchCurve(l, curve);
    // On an end it still turns the curve: much of the picture may have the darkest level.
    if (knot.from < knot.to || 100 * blacks / pixels >= 11 || knot.from < low.from || knot.from > high.from)
        return;
    line(curve, low, knot);
    line(curve, knot, high);
}

void decileCurve(const CurveLevels& l, uint16_t* curve) {
    const int shift = l.depth - 8, top = (1 << l.depth) - 1;
    const int low = std::max(l.fusedEnds.shadow, 0),
              high = std::min(l.fusedEnds.highlight, l.referenceEnds.highlight);
    std::iota(curve, curve + top + 1, uint16_t{0});
    if (high <= low) return;
    std::fill_n(curve, low, uint16_t{0});
    line(curve, {low, 0}, {high, l.referenceEnds.highlight});
    line(curve, {high, l.referenceEnds.highlight}, {top, top});
    const int first = low >> shift;
    const Deciles fused = quantiles<10>(l.fused, total(l.fused, first), first),
                  reference = quantiles<10>(l.reference, total(l.reference));
    Knot last = {low, 0};
    // Equal deciles draw nothing, and the later target counts for the next piece.
    for (size_t k = 1; k <= 10; ++k) {
        const Knot next = {fused[k] << shift, k == 10 ? top : reference[k] << shift};
        line(curve, last, next);
        last = next;
    }
    // From the last decile on all is white, including the last entry, which line() never writes.
    std::fill(curve + last.from, curve + top + 1, static_cast<uint16_t>(top));
}

}  // namespace tov
