// The first stage of a merge into light, and the last ones.
#pragma once

#include "hdr/merge/bands.h"
#include "hdr/motion/progress.h"
#include "hdr/shot/context.h"

namespace tov {

/// Measures two or three frames at their full size, puts them in order, and finds how they have moved.
Status measureShot(KmeExpContext& c, const __tag_PXFR_OFFSCREEN* frames, int count,
                   const HostProgress& progress);

constexpr int kSplitRows = 2;  ///< a way to lay out light: even and odd rows apart

/// Light has no gaps between its rows. Over frames that have some, that of the lower half gets to where the
/// upper half is still read: one has to be merged after the other.
bool lightOvertakes(const KmeExpContext& c, const __tag_PXFR_OFFSCREEN* frames, int count);

/// Over frames that have no room for their light, rows are refused. Settles the weights, the light that
/// frames share, and where merged rows go.
Status openMerge(KmeExpContext& c, const __tag_PXFR_OFFSCREEN* frames, const __tag_PXFR_OFFSCREEN* rows,
                 int option, const HostCallback& host);
/// Merges a band of rows, and joins the bands in the end. The format is one that has a merge into light.
Status mergeRows(const KmeBandRange& band, KmeExpContext& c, const __tag_PXFR_OFFSCREEN* frames,
                 const HostCallback& host);
Status joinRows(KmeExpContext& c, uint32_t format);

}  // namespace tov
