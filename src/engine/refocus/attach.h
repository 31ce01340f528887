// Connects a rendering with the caller's pictures.
#pragma once

#include "engine/refocus/refocus_object.h"

namespace tov {

/// Unsupported: a format other than those below. Invalid: sizes that differ, or planes that can't hold them.
Status checkPictures(const __tag_PXFR_OFFSCREEN& source, const __tag_PXFR_OFFSCREEN& destination);

/// For the first and every later picture. TOV_NV12 and TOV_NV21 are used in place and must outlive the
/// rendering; TOV_BGR888 and TOV_RGB888 go through an image of our own. Fails like checkPictures.
Status refocusSetYuvImages(RefocusObject& refocus, const __tag_PXFR_OFFSCREEN& source,
                           const __tag_PXFR_OFFSCREEN& destination);
inline constexpr auto& setRefocusImages = refocusSetYuvImages;  ///< the first one

/// Brings the finished picture into the destination's format.
Status refocusWriteOutput(const RefocusObject& refocus, const __tag_PXFR_OFFSCREEN& destination);

/// The source as it is. Unsupported: formats that have no way to each other; the destination then stays.
Status copyUnblurred(QcvParallelPool* pool, const __tag_PXFR_OFFSCREEN& source,
                     const __tag_PXFR_OFFSCREEN& destination);

}  // namespace tov
