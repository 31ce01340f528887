// Rewrites a picture with the gains that its scene and each place's light ask for.
#pragma once

#include "retinex/light_image.h"
#include "retinex/light_tables.h"
#include "retinex/local_light.h"
#include "retinex/scene.h"

namespace tov {

/// How an enhancement ends: with a status, or in one of the two ways that only this engine knows.
class [[nodiscard]] LightResult {
  public:
    constexpr LightResult(Status status) : number_(code(status)) {}
    static constexpr LightResult stopped() { return LightResult(KDL_STOPPED); }
    static constexpr LightResult nothingToDo() { return LightResult(KDL_NOTHING_TO_DO); }

    constexpr bool operator==(const LightResult&) const = default;
    constexpr int32_t number() const { return number_; }  ///< as hosts know it

  private:
    constexpr explicit LightResult(int32_t number) : number_(number) {}

    int32_t number_;
};

/// The host's callback.
struct LightProgress {
    KdlProgress call = nullptr;
    void* user = nullptr;

    /// Reports, and returns whether the host wants no more.
    bool stops(int percent) const { return call && call(percent, 0, user) != 0; }
};

/// For a pixel with the logarithm L at a place with the mean M and the deviation s,
///     gain = gains((base - L + 336 (L - M) / s') / 2),
/// with s' the place's deviation in the units of KdlDivTable, and base halfway between the scene's light
/// and the wanted one. With larger blocks, 2 x 2 pixels share a gain, and the light between blocks is
/// interpolated. Status::unsupported for layouts that are measured only, Status::invalid for pictures smaller
/// than a block.
LightResult enhance(QcvParallelPool* pool, const LightImage& image, const _tag_KDLSCENEINFO& scene,
                    const LightGains& gains, const LightProgress& progress,
                    LightBlocks blocks = LightBlocks::of2);

/// The same for KDL_BGR24: a gain for each pixel, which multiplies its three colours.
Status kdlRetinexEnhance_BGR24(QcvParallelPool* pool, const LightImage& image, int logLevel,
                               const LightGains& gains);

/// The logarithm at which a gain of 1 lies, for a wanted luma.
int lightBase(int logLevel, int targetLuma);

}  // namespace tov
