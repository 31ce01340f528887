// The steps of the face pass.
#pragma once

#include "engine/mat/percentiles.h"
#include "engine/subject/face_region.h"
#include "engine/subject/layer.h"

namespace tov {

/// The farthest level that the subject may have. `reference` is that of the nearest face.
int subjectLevel(Plane<const uint8_t> map, Plane<const uint8_t> person, Percentiles range, int disparityRange,
                 int reference);

/// Labels what is as near as the subject, but outside its mask. `seeds` are the middles of faces.
Status labelCandidates(QcvParallelPool* pool, PlatMemHandle memory, Plane<const uint8_t> map,
                       Plane<const uint8_t> person, int subjectLevel, const Face& face,
                       Plane<uint8_t> labels);

/// The soft edge of the network's mask around the first face, 0 elsewhere. The larger faces are, the wider it
/// is.
Status findSoftEdge(QcvParallelPool* pool, const PeopleEvidence& evidence, Plane<uint8_t> edge);

/// Gaps that the mask leaves in a person, between an arm and the body for example, show what lies behind
/// them. `closed` marks pixels that stay as they are, `edge` those of the soft edge.
Status fillMaskGaps(QcvParallelPool* pool, const PeopleEvidence& evidence, Plane<const uint8_t> kept,
                    Plane<const uint8_t> edge, int subjectLevel, int farthest, const MatchedDepth& depth);

/// Lets the floor's depth rise as fast as the solver has made the person's. `before` is the map before the
/// solver.
void fadeSide(Plane<const uint8_t> person, Plane<const uint8_t> before, Head head, int reference,
              int disparityRange, Plane<uint8_t> map);

/// The way without a face: seeds are the portrait regions.
Status correctWithoutFaces(QcvParallelPool* pool, PlatMemHandle memory, const PeopleEvidence& evidence,
                           int reference, const MatchedDepth& depth);

}  // namespace tov
