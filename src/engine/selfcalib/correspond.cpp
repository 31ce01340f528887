/*
 * Chains corner detection in the main picture, the two searches in the other and the filter into
 * one list of matches, handing the tracks from step to step; the first failure ends it.
 */
#include "engine/selfcalib/correspond.h"

#include "engine/selfcalib/follow_twice.h"

namespace tov {

Status trackGridCorrespondences(QcvParallelPool* pool, Plane<const uint8_t> main, Plane<const uint8_t> aux,
                                PointMatch* matches, int& count, int* goodCount) {
    count = 0;
    const Buf<TrackCorner> corners = Buf<TrackCorner>::alloc(kMostGridCorners);
    if (!corners) return Status::noMemory;
    int cornerCount;
    TOV_TRY(detectGridCorners(pool, main, {}, corners.data(), cornerCount));
    Tracks tracks;
    TOV_TRY(tracks.alloc(cornerCount));
    for (int i = 0; i < cornerCount; ++i) tracks.start[i] = {corners[i].x, corners[i].y};
    TOV_TRY(followTwice(pool, main, aux, {}, tracks));
    TOV_TRY(filterTrackedMatches(main, tracks, matches, count));
    if (!goodCount) return Status::ok;
    *goodCount = count;
    // A corner that was found but then dropped by the filter is in neither group.
    for (int i = 0; i < cornerCount; ++i)
        if (!tracks.found[i]) matches[count++] = {tracks.start[i].x, tracks.start[i].y, 0, 0, 1};
    return Status::ok;
}

}  // namespace tov
