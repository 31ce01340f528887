// Follows points into the other picture of a pair, twice, and keeps what both searches agree on: a single
// search is easily caught by a repeating pattern.
#pragma once

#include "base/buf.h"
#include "base/status.h"
#include "engine/postproc/point_match.h"
#include "engine/selfcalib/track.h"

namespace tov {

/// Points of the first picture, and where they are in the second.
struct Tracks {
    Buf<Point> start, end;
    Buf<uint8_t> found;

    Status alloc(int count);
    int count() const { return static_cast<int>(start.size()); }
};

/// The displacement from the second picture to the first that most points share, in whole pixels, and how
/// large displacements get, but for the outermost twentieth on either side. All 0 when there is none.
struct DominantShift {
    int x = 0, y = 0;
    int spreadX = 0, spreadY = 0;

    /// What a second search needs to cover.
    MatSize window() const;
};

/// When a second search is worthwhile, and how far apart the two may end.
struct AgreementRule {
    int fewestVotes = 4;       ///< for the most frequent displacement along each axis
    float leastShare = 0;      ///< the same, as a part of all votes
    float leastTolerance = 2;  ///< pixels; grows while fewer than 20 points agree
    float mostTolerance = 5;
};

DominantShift estimateDominantShift(const Tracks& tracks, const AgreementRule& rule);

/// Fills `end` and `found` for all starts. When too few agree, the first search counts alone. Invalid when
/// the pictures, which have one size, are too small to search in.
Status followTwice(QcvParallelPool* pool, Plane<const uint8_t> first, Plane<const uint8_t> second,
                   const AgreementRule& rule, Tracks& tracks);

/// Whether the pixels around a point are in the picture and not black.
bool showsSomething(Plane<const uint8_t> image, Point p, int radius);

/// Appends the points that were found, but for those on far more different rows than the rest, and those with
/// an end at or beside black of the first picture, which counts as outside. outOfRange when none was found.
Status filterTrackedMatches(Plane<const uint8_t> first, const Tracks& tracks, PointMatch* matches,
                            int& count);

/// dst(x, y) = src(x - dx, y - dy), with the edge pixels repeated outside. The planes have one size and don't
/// overlap.
void shiftImageReplicate(Plane<const uint8_t> src, Plane<uint8_t> dst, int dx, int dy);
inline constexpr auto& shiftImageByOffset = shiftImageReplicate;

}  // namespace tov
