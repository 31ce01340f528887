// Follows points from one picture into another by the method of Lucas and Kanade: from coarse to fine, each
// point's window is moved until both pictures agree best.
#pragma once

#include <array>

#include "base/buf.h"
#include "base/plane.h"
#include "base/status.h"
#include "mat/image_mat.h"
#include "tovalin/parallel.h"

namespace tov {

struct Point {
    float x, y;
};

/// A picture at full, half, quarter ... size, with room around each level for windows that reach over its
/// edge: the picture goes on mirrored there.
class TrackingPyramid {
  public:
    static constexpr int kMostLevels = 4;
    static constexpr MatSize kMostWindow = {21, 11};  ///< every level is larger than this

    struct Level {
        Plane<const uint8_t> image;
        Plane<const int16_t> dx, dy;  ///< of pictures that points are followed from; 0 outside
    };

    /// Invalid when the picture is too small even for one level.
    Status buildPaddedPyramid(QcvParallelPool* pool, Plane<const uint8_t> picture, bool withDerivatives);

    int levels() const { return levels_; }
    const Level& operator[](int i) const { return parts_[static_cast<size_t>(i)]; }

  private:
    std::array<Level, kMostLevels> parts_;
    std::array<Buf<uint8_t>, kMostLevels> pixels_;
    std::array<Buf<int16_t>, kMostLevels> derivatives_;
    int levels_ = 0;
};

struct TrackRule {
    MatSize window = TrackingPyramid::kMostWindow;  ///< odd sides, 3 to kMostWindow
    int mostLevels = TrackingPyramid::kMostLevels;  ///< 1: only the full size
    int mostSteps = 30;                             ///< for a point, on each level
    float smallStep = 0.01f;                        ///< pixels; a point that moves less has arrived
    /// Smallest eigenvalue of the sum of (dx, dy)^T (dx, dy) over the window, for each pixel.
    float leastStructure = 1e-4f;
};

/// Where points of `from` are in `to`, a picture of the same size. The search begins at the places that `end`
/// holds. `found` is 1, or 0 for points without structure around them and those that left the picture.
/// `structure`, if wanted, is what leastStructure judges, at full size; 0 for points outside.
void pyrLKTrack(QcvParallelPool* pool, const TrackingPyramid& from, const TrackingPyramid& to,
                const TrackRule& rule, const Point* start, int count, Point* end, uint8_t* found,
                float* structure = nullptr);

}  // namespace tov
