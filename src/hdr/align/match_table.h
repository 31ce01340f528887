// Maps the luma of the dark frame to that of the bright one, from their histograms alone.
#pragma once

#include <array>
#include <cstdint>

namespace tov {

using HdrHistogram = std::array<uint32_t, 256>;
using HdrLevelTable = std::array<uint8_t, 256>;

/// Fits a polynomial of fourth degree to every twentieth of the pixels instead. False, with a table of
/// zeros, when the histograms hold too few levels for one.
bool KME_GetMatchTableByHist(const HdrHistogram& dark, const HdrHistogram& bright, int pixels,
                             HdrLevelTable& table);

/// KME_GetMatchTableY in the shadows and the curve in the highlights, where deciles are coarse; in between,
/// from 64 to 191, one fades into the other. The deciles alone when the curve decreases anywhere.
HdrLevelTable matchBrightness(const HdrHistogram& dark, const HdrHistogram& bright, int pixels);

/// The level above which the dark frame has as many pixels as the bright one has near white.
int findHighlightLevel(const HdrHistogram& dark, const HdrHistogram& bright);

}  // namespace tov
