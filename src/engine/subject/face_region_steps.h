// The steps of the face pass.
#pragma once

#include "engine/subject/face_region.h"
#include "engine/subject/layer.h"
#include "mat/percentiles.h"

namespace tov {

/// The farthest level that the subject may have. `reference` is that of the nearest face.
int subjectLevel(Plane<const uint8_t> map, Plane<const uint8_t> person, Percentiles range, int disparityRange,
                 int reference);

/// What of a mask isn't thin: 7 pixels wide and high, once gaps of up to 2 pixels are closed.
Status solidParts(QcvParallelPool* pool, Plane<const uint8_t> mask, Layer& solid);

/// Which pixels of the person's mask make candidates.
struct CandidateRule {
    int outside = 128;          ///< below, a pixel lies outside the person
    int connects = 32;          ///< from here on, far pixels connect candidates too
    bool personIsSolid = true;  ///< what touches the person isn't thin
};
/// Labels what is as near as the subject, but outside its mask.
Status labelCandidates(QcvParallelPool* pool, Plane<const uint8_t> map, Plane<const uint8_t> person,
                       int subjectLevel, const Face& face, Plane<uint8_t> labels,
                       const CandidateRule& rule = {});

/// Lowers the weights of candidates without structure to match by, except where `edge` isn't 0.
void doubtCandidates(const PeopleEvidence& evidence, Plane<const uint8_t> labels, Plane<const uint8_t> edge,
                     Plane<uint32_t> weights);

/// The soft edge of the network's mask around the first face, 0 elsewhere. The larger faces are, the wider it
/// is.
Status findSoftEdge(QcvParallelPool* pool, const PeopleEvidence& evidence, Plane<uint8_t> edge);

enum class GapArea {
    insideMargins,
    wholeImage  ///< and gaps that run into the edge stop there
};
/// Gaps that the mask leaves in a person, between an arm and the body for example, show what lies behind
/// them. `kept` marks pixels that stay as they are, `edge` those of the soft edge.
Status fillMaskGaps(QcvParallelPool* pool, const PeopleEvidence& evidence, Plane<const uint8_t> kept,
                    Plane<const uint8_t> edge, int subjectLevel, int farthest, const MatchedDepth& depth,
                    GapArea area = GapArea::insideMargins);

/// Lets the floor's depth rise as fast as the solver has made the person's. `before` is the map before the
/// solver.
void fadeSide(Plane<const uint8_t> person, Plane<const uint8_t> before, Head head, int reference,
              int disparityRange, Plane<uint8_t> map);

/// The way without a face: seeds are the portrait regions.
Status correctWithoutFaces(QcvParallelPool* pool, const PeopleEvidence& evidence, int reference,
                           const MatchedDepth& depth);

}  // namespace tov
