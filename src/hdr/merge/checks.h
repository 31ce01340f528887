// Takes back corrections of the reference's bright end where they would show: of pale and of strong colours,
// and where the darkest frame is white, too.
#pragma once

#include <cstdlib>

#include "hdr/merge/rows.h"
#include "hdr/shot/context.h"

namespace tov {

/// Where the darkest frame can speak against corrections.
struct DarkestView {
    HdrRect valid;   ///< what every frame covers
    HdrShift moved;  ///< how far the darkest one has

    static DarkestView of(const ShotExtent& extent, const ShotAlignment& alignment) {
        return {extent.validRect, alignment.alignOffsets[kDarkest]};
    }
};

struct BrightCheck {
    int firstRow, lastRow;
    bool chroma = true, luma = true;
    bool keepsPale = false;  ///< corrections of rather pale colours stay as they are

    bool covers(int y) const { return y >= firstRow && y <= lastRow; }
};

namespace detail {

inline int16_t scaled(int value, int factor, int shift) {
    return static_cast<int16_t>(value * factor >> shift);
}

template <class Steps>
int saturation(const SampleRow<const uint8_t>& row, int x) {
    const int64_t pair = int64_t{x >> 1} * Steps::kPair;
    return std::abs(row.chroma[0][pair] - 128) + std::abs(row.chroma[1][pair] - 128);
}

}  // namespace detail

/// Rows begin at column 0, `first` is the darkest frame's. Corrections are for the columns of `valid`, where
/// `weight` isn't 0.
template <class Steps>
void checkBrightLines(const HdrRect& valid, const BrightCheck& check, int y, const int16_t* weight,
                      const SampleRow<const uint8_t>& first, const SampleRow<const uint8_t>& reference,
                      int16_t* luma, const std::array<int16_t*, 2>& chroma) {
    if (!check.covers(y)) return;
    for (int x = valid.left; x < valid.left + valid.width; x += kMergeGroup) {
        if (weight[x] == 0) continue;
        if (check.chroma) {
            const int own = detail::saturation<Steps>(reference, x),
                      other = detail::saturation<Steps>(first, x);
            int factor = 0, shift = 0;
            if (own <= 7 && other < 32) {
                factor = own + (other >> 2);
                shift = 4;
            } else if (own >= 33 && own <= 64) {
                factor = 64 - own;
                shift = 5;
            } else if (own <= 32 && check.keepsPale) {
                factor = 1;
            }
            for (int16_t* line : chroma)
                for (int i : {x, x + 2})
                    line[i] = detail::scaled(detail::scaled(line[i], factor, shift), weight[x], 8);
        }
        for (int k = x; k < x + kMergeGroup && check.luma; ++k)
            if (const int below = 256 - first.luma[k * Steps::kLuma]; below < 16)
                luma[k] = detail::scaled(luma[k], below, 4);
    }
}

/// How a family cuts the rows that it checks.
enum class CheckWindow { validInside, valid, validAndNext, shifted, overlap };

inline BrightCheck checkedRows(const DarkestView& darkest, CheckWindow window) {
    const int top = darkest.valid.top, height = darkest.valid.height, dy = darkest.moved.dy;
    switch (window) {
        case CheckWindow::validInside:
            return {top + 4, top + height - 5};
        case CheckWindow::valid:
            return {top, top + height - 1};
        case CheckWindow::validAndNext:
            return {top, top + height};
        case CheckWindow::shifted:
            return {dy + 4, dy + height - 4};
        case CheckWindow::overlap:
            return {top + dy, top - std::abs(dy) + height};
    }
    return {0, -1};
}

/// What the band threads of a layout check.
template <class L>
BrightCheck brightCheck(const DarkestView& darkest, bool toned);

template <>
inline BrightCheck brightCheck<NV21NV12>(const DarkestView& darkest, bool) {
    return checkedRows(darkest, CheckWindow::validInside);
}
template <>
inline BrightCheck brightCheck<LPI422H>(const DarkestView& darkest, bool) {
    return checkedRows(darkest, CheckWindow::shifted);
}
template <>
inline BrightCheck brightCheck<YUYV422>(const DarkestView& darkest, bool toned) {
    BrightCheck check = checkedRows(darkest, toned ? CheckWindow::shifted : CheckWindow::valid);
    check.keepsPale = !toned;
    return check;
}
template <>
inline BrightCheck brightCheck<I422H>(const DarkestView& darkest, bool) {
    BrightCheck check = checkedRows(darkest, CheckWindow::validAndNext);
    check.keepsPale = true;
    return check;
}
template <>
inline BrightCheck brightCheck<I420>(const DarkestView& darkest, bool) {
    return checkedRows(darkest, CheckWindow::overlap);
}

}  // namespace tov
