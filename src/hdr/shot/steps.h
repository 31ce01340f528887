// What is decided about a registered shot before its rows are merged, in this order.
#pragma once

#include "hdr/shot/context.h"

namespace tov {

/// How the light and the colours of blocks differ between frames (hdr/motion).
Status adjustImages(KmeExpContext& c, const __tag_PXFR_OFFSCREEN* frames);
Status maskOfReference(const KmeExpSettings& host, const ShotByRole& shot, ShotPeople& people);
Status makePremasks(QcvParallelPool* pool, const ShotByRole& shot, bool bayer, ShotPremasks& out);
/// Brings the darkest reduced frame to the levels around each place of the reference.
Status matchReduced(KmeExpContext& c);
/// From which frame each place comes (hdr/ghosts).
Status findGhosts(KmeExpContext& c);
Status fuseSmall(KmeExpContext& c, const KmeToneParams& tone);
/// The tone tables and gains, for rows of `width` pixels that end up in `out`.
Status setTone(KmeExpContext& c, int width, const __tag_PXFR_OFFSCREEN& out);
Status toneReduced(KmeExpContext& c);
/// What every frame changes by to look like the fused picture, and its refinement.
Status writeChanges(KmeExpContext& c);
Status refineGrids(KmeExpContext& c);
/// What every frame covers, by how far each has moved as a whole (hdr/run).
void setExtent(KmeExpContext& c, const std::array<HdrShift, 3>& moved, int count, int width, int height);
/// What the merging threads read, and room for them; `out` receives the rows. Two threads have rings of rows
/// that wait for each other, and the host hears of them.
Status prepareBands(KmeExpContext& c, const __tag_PXFR_OFFSCREEN* out, int toneOption);
Status prepareHalves(KmeExpContext& c, const __tag_PXFR_OFFSCREEN* out, int toneOption, int width,
                     KmeProgressCallback callback, void* userData);
/// Both of it for bands, with lines for the tone (hdr/run).
Status prepareMerge(KmeExpContext& c, const __tag_PXFR_OFFSCREEN& frame, int count,
                    const __tag_PXFR_OFFSCREEN* out, int toneOption);
Status fuseColours(KmeExpContext& c);
Status prepareBlend(KmeExpContext& c);

}  // namespace tov
