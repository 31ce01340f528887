// What this folder decides about a registered shot before its rows are merged, in this order.
#pragma once

#include "hdr/shot/context.h"

namespace tov {

Status maskOfReference(const KmeExpSettings& host, const ShotByRole& shot, ShotPeople& people);
Status makePremasks(QcvParallelPool* pool, const ShotByRole& shot, bool bayer, ShotPremasks& out);
/// Brings the darkest reduced frame to the levels around each place of the reference.
Status matchReduced(KmeExpContext& c);
Status fuseSmall(KmeExpContext& c, const KmeToneParams& tone);
/// The tone tables and gains, for rows of `width` pixels that end up in `out`.
Status setTone(KmeExpContext& c, int width, const __tag_PXFR_OFFSCREEN& out);
Status toneReduced(KmeExpContext& c);
/// What every frame changes by to look like the fused picture, and its refinement.
Status writeChanges(KmeExpContext& c);
Status refineGrids(KmeExpContext& c);
/// What the merging threads read, and room for them; `out` receives the rows. Two threads have rings of rows
/// that wait for each other, and the host hears of them.
Status prepareBands(KmeExpContext& c, const __tag_PXFR_OFFSCREEN* out, int toneOption);
Status prepareHalves(KmeExpContext& c, const __tag_PXFR_OFFSCREEN* out, int toneOption, int width,
                     KmeProgressCallback callback, void* userData);
Status fuseColours(KmeExpContext& c);
Status prepareBlend(KmeExpContext& c);

}  // namespace tov
