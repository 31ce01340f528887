// Rewrites a picture with the gains that its scene and each place's light ask for.
#pragma once

#include "retinex/light_image.h"
#include "retinex/light_tables.h"
#include "retinex/scene.h"

namespace tov {

/// The host's callback. Any of its answers but 0 becomes kLightStopped.
struct LightProgress {
    KdlProgress call = nullptr;
    void* user = nullptr;

    Status report(int percent) const;
};
constexpr Status kLightStopped{KDL_STOPPED};

/// For a pixel with the logarithm L at a place with the mean M and the deviation s,
///     gain = gains((base - L + 336 (L - M) / s') / 2),
/// with s' the place's deviation in the units of KdlDivTable, and base halfway between the scene's light
/// and the wanted one. Status::unsupported for layouts that are measured only.
Status enhance(PlatMemHandle memory, QcvParallelPool* pool, const LightImage& image,
               const _tag_KDLSCENEINFO& scene, const LightGains& gains, const LightProgress& progress);

/// The same for KDL_BGR24: a gain for each pixel, which multiplies its three colours.
Status kdlRetinexEnhance_BGR24(PlatMemHandle memory, QcvParallelPool* pool, const LightImage& image,
                               int logLevel, const LightGains& gains);

/// The logarithm at which a gain of 1 lies, for a wanted luma.
int lightBase(int logLevel, int targetLuma);

}  // namespace tov
