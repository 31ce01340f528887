// The marks of cells where something has moved, before they become regions: shaped, and gaps in them closed.
#pragma once

#include "hdr/light/cell_maps.h"

namespace tov {

/// Closes short gaps in rows where the row above is marked throughout: between marks of the darkest frame,
/// and full weights between ghosts of the brightest one.
void closeDarkGaps(CellMap map);
void closeBrightGaps(CellMap map);

/// Takes over what isn't settled already: all but marks and clipped cells; all but mismatches, takeovers and
/// clipped cells; or all but mismatches and clipped cells, where a takeover also gives the reference its full
/// weight. The last one returns how many takeovers that kept out.
void takeUnmarked(CellMap from, CellMap to);
void takeGhosts(CellMap from, CellMap to);
int takeTakeovers(CellMap from, CellMap to, CellMap reference);

}  // namespace tov
