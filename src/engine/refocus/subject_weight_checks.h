// Whether a face is in focus, and whether the depth map knows its outline well enough to be refined by the
// picture. `threshold` is the level below which a pixel counts as in focus.
#pragma once

#include "mat/image_mat.h"
#include "tovalin/parallel.h"

namespace tov {

/// Whether the middle half of a face holds enough sharp levels, up to `sharpest`. With a `dofRange` above 0
/// more of it has to be sharp.
bool faceCentreInFocus(Plane<const uint8_t> levels, const __tag_rect& face, int sharpest, float dofRange);

/// The same for a whole rectangle.
bool faceRectInFocus(Plane<const uint8_t> levels, const __tag_rect& rect, int sharpest, float dofRange);

/// Whether what is in focus is one piece that doesn't fill the whole window.
Status focusBlobsAreFew(QcvParallelPool* pool, Plane<const uint8_t> levels, int threshold, bool& few);

/// Whether its outline has few thin parts.
Status focusMaskHasFewSpurs(QcvParallelPool* pool, Plane<const uint8_t> levels, int threshold, bool& few);

/// Where depth and silhouette contradict each other over more than 0.5 % of the window.
struct FocusConflicts {
    bool focusOutsideMask = true;
    bool maskAwayFromFocus = true;

    bool any() const { return focusOutsideMask || maskAwayFromFocus; }
};
Status findFocusMaskConflicts(QcvParallelPool* pool, Plane<const uint8_t> mask, Plane<const uint8_t> levels,
                              int threshold, FocusConflicts& found);

/// Whether silhouette and focus differ nowhere by more than a thin fringe.
Status focusMaskMatchesMask(QcvParallelPool* pool, Plane<const uint8_t> mask, Plane<const uint8_t> levels,
                            int threshold, bool& matches);

}  // namespace tov
