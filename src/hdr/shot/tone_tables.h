#pragma once

#include "hdr/shot/context.h"

namespace tov {

/// An S over 12 bits that lowers shadows and raises midtones by up to 1679 `amount`.
int contrastCurve(int level, double amount);

/// 4095 less the power curve at i / count, with a straight toe.
int brightnessCurve(int i, int count, double gamma);

/// Makes `toneTable` of the contrast alone, unless it is that already.
void setContrast(HdrToneTables& tone, int contrast);

/// From linear light straight to the tone: `toneTable` expects levels as the eye sees them, which `levels`
/// gives for 12 bits of light.
std::array<uint8_t, 4096> toneOfLight(const HdrToneTables& tone, const uint8_t* levels);

}  // namespace tov
