// What the steps of the ghost stage look at. None of them changes it.
#pragma once

#include "hdr/shot/context.h"

namespace tov {

struct GhostShot : ShotByRole {
    const ShotPeople& people;
    QcvParallelPool* pool;
    int frameCount;
    bool mosaic, night;
    bool faces;  ///< the host knows of some

    explicit GhostShot(const KmeExpContext& c)
        : ShotByRole(c.byRole()),
          people(c.people),
          pool(c.pool),
          frameCount(c.frames.frameCount),
          mosaic(c.frames.bayerInput == 1),
          night(c.atNight()),
          faces(c.faceList && c.faceList->count > 0) {}
};

}  // namespace tov
