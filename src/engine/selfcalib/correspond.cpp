#include "engine/selfcalib/correspond.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>

#include "base/buf.h"
#include "base/numeric.h"
#include "engine/selfcalib/track.h"

namespace tov {
namespace {

constexpr int kReach = 128;  ///< displacements beyond that don't take part in the vote
constexpr int kFewestVotes = 4;
constexpr int kEnoughAgreeing = 20;
constexpr float kLeastTolerance = 2, kMostTolerance = 5;

/// Where points were found again.
struct Tracks {
    Buf<Point> end;
    Buf<uint8_t> found;

    Status alloc(int count) {
        end = Buf<Point>::alloc(count);
        found = Buf<uint8_t>::alloc(count);
        return end && found ? Status::ok : Status::noMemory;
    }
};

/// How often each displacement occurs along one axis, in whole pixels.
class Votes {
  public:
    void add(int bin) { ++count_[bin], ++total_; }
    static int bin(float displacement) { return truncSat<int>(displacement + kReach); }
    static bool valid(int bin) { return bin >= 0 && bin <= 2 * kReach; }

    int most() const { return *std::max_element(count_, std::end(count_)); }
    int mode() const {
        return static_cast<int>(std::max_element(count_, std::end(count_)) - count_) - kReach;
    }
    /// The largest displacement, but for the outermost twentieth on either side.
    int spread() const {
        const int few = (50 * total_ + 500) / 1000;
        int low = 0, high = 2 * kReach;
        for (int sum = count_[0]; low < 2 * kReach && sum <= few;) sum += count_[++low];
        for (int sum = count_[2 * kReach]; high > 0 && sum <= few;) sum += count_[--high];
        return std::max(std::abs(low - kReach), std::abs(high - kReach));
    }

  private:
    int count_[2 * kReach + 1] = {};
    int total_ = 0;
};

/// The displacement from the second picture to the first that most points share, and how large it gets.
struct DominantShift {
    int x = 0, y = 0;
    int spreadX = 0, spreadY = 0;
};

DominantShift estimateDominantShift(const Point* start, const Tracks& tracks) {
    Votes x, y;
    for (int i = 0; i < tracks.found.size(); ++i) {
        if (!tracks.found[i]) continue;
        const int binX = Votes::bin(start[i].x - tracks.end[i].x);
        const int binY = Votes::bin(start[i].y - tracks.end[i].y);
        if (!Votes::valid(binX) || !Votes::valid(binY)) continue;
        x.add(binX);
        y.add(binY);
    }
    if (x.most() < kFewestVotes || y.most() < kFewestVotes) return {};
    int shift = x.mode();
    if (std::abs(shift) < 5) shift = shift < 0 ? -5 : 5;  // so that the second search isn't the first again
    return {shift, y.mode(), x.spread(), y.spread()};
}

/// Follows the points once more and forgets those that end elsewhere, unless that leaves too few.
Status confirm(QcvParallelPool* pool, const TrackingPyramid& main, const TrackingPyramid& aux,
               const Point* start, Tracks& tracks) {
    const DominantShift shift = estimateDominantShift(start, tracks);
    if (shift.x == 0) return Status::ok;
    const auto count = static_cast<int>(tracks.found.size());
    Tracks again;
    TOV_TRY(again.alloc(count));
    for (int i = 0; i < count; ++i)
        again.end[i] = {start[i].x - static_cast<float>(shift.x), start[i].y - static_cast<float>(shift.y)};
    const MatSize window{clampTo(shift.spreadX / 4 | 1, 11, 21), clampTo(shift.spreadY / 4 | 1, 9, 11)};
    pyrLKTrack(pool, main, aux, window, start, count, again.end.data(), again.found.data());

    const auto agree = [&](int i, float tolerance) {
        return tracks.found[i] && again.found[i] && std::fabs(again.end[i].x - tracks.end[i].x) < tolerance &&
               std::fabs(again.end[i].y - tracks.end[i].y) < tolerance;
    };
    for (float tolerance = kLeastTolerance; tolerance <= kMostTolerance; ++tolerance) {
        int agreeing = 0;
        for (int i = 0; i < count; ++i) agreeing += agree(i, tolerance);
        if (agreeing < kEnoughAgreeing) continue;
        for (int i = 0; i < count; ++i) tracks.found[i] = agree(i, tolerance);
        break;
    }
    return Status::ok;
}

/// Whether the pixels around a point are in the picture and not black.
bool showsSomething(Plane<const uint8_t> image, Point p, int radius) {
    const int x = truncSat<int>(p.x + 0.5f), y = truncSat<int>(p.y + 0.5f);
    if (!(p.x > -0.5f && p.y > -0.5f) || x >= image.width || y >= image.height) return false;
    for (int row = std::max(y - radius, 0); row <= std::min(y + radius, image.height - 1); ++row)
        for (int column = std::max(x - radius, 0); column <= std::min(x + radius, image.width - 1); ++column)
            if (image.at(column, row) == 0) return false;
    return true;
}

}  // namespace

Status trackGridCorrespondences(QcvParallelPool* pool, Plane<const uint8_t> main, Plane<const uint8_t> aux,
                                PointMatch* matches, int& count) {
    count = 0;
    const Buf<FeaturePoint> corners = Buf<FeaturePoint>::alloc(kMostGridCorners);
    if (!corners) return Status::noMemory;
    int cornerCount;
    TOV_TRY(detectGridCorners(pool, main, corners.data(), cornerCount));
    if (cornerCount == 0) return Status::outOfRange;
    const Buf<Point> start = Buf<Point>::alloc(cornerCount);
    Tracks tracks;
    if (!start) return Status::noMemory;
    TOV_TRY(tracks.alloc(cornerCount));
    for (int i = 0; i < cornerCount; ++i) tracks.end[i] = start[i] = {corners[i].x, corners[i].y};

    TrackingPyramid from, to;
    TOV_TRY(from.build(pool, main, true));
    TOV_TRY(to.build(pool, aux, false));
    pyrLKTrack(pool, from, to, TrackingPyramid::kMostWindow, start.data(), cornerCount, tracks.end.data(),
               tracks.found.data());
    TOV_TRY(confirm(pool, from, to, start.data(), tracks));

    // Wrong matches often lie on other rows, more so than the cameras do.
    double sum = 0;
    int found = 0;
    for (int i = 0; i < cornerCount; ++i)
        if (tracks.found[i]) sum += std::fabs(start[i].y - tracks.end[i].y), ++found;
    if (found == 0) return Status::outOfRange;
    const double most = 2 * sum / found;
    for (int i = 0; i < cornerCount; ++i) {
        const Point p = start[i], q = tracks.end[i];
        if (tracks.found[i] && std::fabs(p.y - q.y) <= most && showsSomething(main, p, 2) &&
            showsSomething(aux, q, 0))
            matches[count++] = {p.x, p.y, q.x, q.y};
    }
    return Status::ok;
}

}  // namespace tov
