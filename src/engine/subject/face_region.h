// The depth around people: what the portrait mask and the depth map disagree about.
#pragma once

#include "engine/subject/face_candidates.h"
#include "engine/subject/subject_solver.h"

namespace tov {

/// All planes have the map's size, except for the network's own mask.
struct PeopleEvidence {
    SolverPictures pictures;       ///< chroma of the luma's size, and the mask drawn along edges
    Plane<const uint8_t> plain;    ///< the mask before that
    Plane<const uint8_t> texture;  ///< small where there was little to match
    Plane<const uint8_t> netMask;  ///< the mask at the network's resolution
    __tag_rect netMaskRect;        ///< the part of the image that it covers
    Faces faces;                   ///< largest first
    RectListView extras = {};      ///< regions whose depth isn't the person's
    RectListView portraits = {};   ///< people without a face; none on the way of a request
    int disparityRange = 128;
    bool highAngle = false;    ///< taken from high above: the floor rises to the head
    bool followPerson = true;  ///< the solver goes by the mask rather than by the luma alone
};

/// Lowers the weights of doubtful pixels around people, corrects the depth at the first face, closes gaps
/// that the mask leaves inside people, and smooths people's depth along their outline. Needs a face or a
/// portrait region.
Status faceRegionMaskCorrection(QcvParallelPool* pool, const PeopleEvidence& evidence,
                                const MatchedDepth& depth);

/// The part of it for people at different distances: each keeps its depth.
Status inconsistentFaceSolverPass(QcvParallelPool* pool, const SolverPictures& pictures, int disparityRange,
                                  const MatchedDepth& depth);

}  // namespace tov
