// What the caller gets to see of the faces held.
#pragma once

#include "face/engine.h"

namespace tov {

/// Tells the listener what has been found so far, in pixels of the image.
void reportProgress(KfdFaceResult& view, KfdTrackList& tracks, KfdFaceEngine& engine,
                    const Listener& listener);

/// The cascades look at a face with what surrounds it; callers mean the face alone, from ear to ear. That
/// fills seven tenths of a window's side, as measured on photographs.
__tag_rect faceIn(const __tag_rect& window);
__tag_rect windowAround(const __tag_rect& face);

/// From windows in pixels of the reduced image to faces in those of the image.
void scaleBack(KfdFaceResult& faces, const KfdFaceEngine& engine);

}  // namespace tov
