/*
 * Turns the counted facts of one region into a verdict by thresholds tried in order. Clear cases
 * of lost detail return first, and the rest goes to judgeRest. There, ghost is tried before
 * largeGhost, and exposure remains if no face speaks against it.
 */
#include "hdr/ghosts/region_verdict.h"

namespace tov {
namespace {

bool isSurelyExposure(const RegionFacts& f) {
    if (f.detail == f.size) return true;
    return f.black <= 1 && f.detail >= 1 && (f.size < 25 || (f.size < 40 && f.brightDiff == 0));
}

/// Where the reference is white, most differences are: small regions more likely.
bool isClipped(const RegionFacts& f, const RegionScene& s) {
    if (f.white <= 2 || f.black >= 10 || f.detail == 0) return false;
    const bool small = 48 * f.size < s.cells && 4 * f.cols < s.cols && 4 * f.rows < s.rows;
    if (small && !s.faces) return true;
    if (f.lights >= 1 && s.night) return true;
    // The more white cells, the larger the region may be: on a grid of 3600, 11 white cells do
    // below a size of 100, 31 below 150 and 51 below 360.
    return (f.white >= 11 && 36 * f.size < s.cells) || (f.white >= 31 && 24 * f.size < s.cells) ||
           (f.white >= 51 && 10 * f.size < s.cells);
}

RegionVerdict judgeRest(const RegionFacts& f, const RegionScene& s) {
    constexpr int kSmall = 101;
    if (f.white > 2 ? f.detail == 0 && f.size < kSmall : f.white <= f.detail || f.size < kSmall)
        return RegionVerdict::ghost;
    if (f.size >= kSmall && (f.black >= 181 || f.black > f.white)) return RegionVerdict::largeGhost;
    if (4 * f.black > f.size && f.black >= 101 && f.size >= kSmall) return RegionVerdict::largeGhost;
    const bool showsFace = f.white >= f.black && s.faceLuma >= kDarkFace;
    return f.face == 0 || showsFace ? RegionVerdict::exposure : RegionVerdict::largeGhost;
}

}  // namespace

RegionVerdict judgeRegion(const RegionFacts& f, const RegionScene& s) {
    return isSurelyExposure(f) || isClipped(f, s) ? RegionVerdict::lostByReference : judgeRest(f, s);
}

}  // namespace tov
