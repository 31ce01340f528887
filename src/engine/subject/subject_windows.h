// Where the passes look for a subject: around the only face or the picture's middle, and along the top.
#pragma once

#include "engine/context/context.h"

namespace tov {

/// The surroundings of the only face, when its head points across the picture's shorter side, or else the
/// middle half of the picture. Empty with several faces and with a face outside.
MatRect subjectWindowRect(MatSize image, Faces faces);
/// The same whichever way the head points. `centre` is the middle of the face, or of the picture, counted
/// from the window's corner.
MatRect faceWindowRect(MatSize image, Faces faces, __tag_point* centre = nullptr);
/// With more around it.
MatRect wideFaceWindowRect(MatSize image, Faces faces, __tag_point* centre = nullptr);
/// As the first, with more around it.
MatRect faceSearchRect(MatSize image, Faces faces);

/// The middle of the scene's top fifth in an image that was turned clockwise by `degree`. `inner` leaves out
/// what lies at the picture's edge. Both are empty unless the degree is 0, 90, 180 or 270.
struct TopBand {
    MatRect outer, inner;
};
TopBand topBandRects(MatSize image, int degree);

}  // namespace tov
