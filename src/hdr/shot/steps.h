// What is decided about a registered shot before its rows are merged, in this order.
#pragma once

#include "hdr/shot/context.h"

namespace tov {

Status maskOfReference(const KmeExpSettings& host, const ShotByRole& shot, ShotPeople& people);
Status makePremasks(QcvParallelPool* pool, const ShotByRole& shot, bool bayer, ShotPremasks& out);
/// Brings the darkest reduced frame to the levels around each place of the reference.
Status matchReduced(KmeExpContext& c);
/// From which frame each place comes (hdr/ghosts).
Status findGhosts(KmeExpContext& c);
Status fuseSmall(KmeExpContext& c, const KmeToneParams& tone);
Status toneReduced(KmeExpContext& c);
/// What every frame changes by to look like the fused picture, and its refinement.
Status writeChanges(KmeExpContext& c);
Status refineGrids(KmeExpContext& c);
Status fuseColours(KmeExpContext& c);
Status prepareBlend(KmeExpContext& c);

}  // namespace tov
