// What the caller gets to see of the faces held.
#pragma once

#include "face/engine.h"

namespace tov {

/// Tells the listener what has been found so far, in pixels of the image.
void reportProgress(KfdFaceResult& view, KfdTrackList& tracks, KfdFaceEngine& engine,
                    const Listener& listener);

/// From pixels of the reduced image to those of the image.
void scaleBack(KfdFaceResult& faces, const KfdFaceEngine& engine);

}  // namespace tov
