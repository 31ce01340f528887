// What the caller gets to see: the faces held, or why there are none.
#pragma once

#include "face/engine.h"

namespace tov {

/// Tells the listener what has been found so far, in pixels of the image.
void reportProgress(KfdFaceResult& view, KfdTrackList& tracks, KfdFaceEngine& engine,
                    const Listener& listener);

/// From pixels of the reduced image to those of the image.
void scaleBack(KfdFaceResult& faces, const FacePicture& picture);

/// TOV_INVALID; the system's log says why.
int32_t refuse(const char* why);

}  // namespace tov
