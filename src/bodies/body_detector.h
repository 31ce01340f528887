// Finds bodies in whole frames and follows them from frame to frame.
#pragma once

#include "bodies/body_net.h"
#include "tovalin/bodies.h"

struct TovBodyDetector {
    PlatMemHandle memory;
    HbdNet* wholeFrame;
    HbdNet* surroundings;
    float transform[6];  ///< from the network's input to the frame
    uint8_t orientation;
    int32_t frameWidth, frameHeight;  ///< of the last frame, to which the rest belongs
    __tag_rect last;                  ///< the body that is followed, in the frame
    bool following;
    uint8_t history;  ///< a bit for each of the last eight calls, set when it found somebody
};

namespace tov {

/// What `net` has found becomes the result, and what the detector knows of the body that it follows. `last`
/// is where that one was in the frame before; empty when nobody was.
void report(TovBodyDetector& detector, HbdNet& net, int32_t mode, const __tag_rect& last, HbdResult& result);

}  // namespace tov
