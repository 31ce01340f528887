/*
 * Follows points from one picture into another and weeds out doubtful results. The first search
 * starts from no displacement; its results vote on a shift per axis, and a second search over the
 * same pyramids starts from that shift. Only the found flags change after that: the ends stay
 * those of the first search. The filter then turns the tracks that are left into matches.
 */
#include "engine/selfcalib/follow_twice.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>

#include "base/numeric.h"

namespace tov {
namespace {

constexpr int kReach = 128;  ///< displacements beyond that don't take part in the vote
constexpr int kEnoughAgreeing = 20;

/// How often each displacement occurs along one axis, in whole pixels.
class Votes {
  public:
    void add(int bin) { ++count_[bin], ++total_; }
    // Moves displacements up by kReach before cutting the fraction, so within reach negative ones
    // round down, too: 3.7 falls into bin 131 and counts as 3, -3.7 into bin 124 and counts as -4.
    static int bin(float displacement) { return truncSat<int>(displacement + kReach); }
    static bool valid(int bin) { return bin >= 0 && bin <= 2 * kReach; }

    int total() const { return total_; }
    int most() const { return *std::max_element(count_, std::end(count_)); }
    int mode() const {
        return static_cast<int>(std::max_element(count_, std::end(count_)) - count_) - kReach;
    }
    /// The largest displacement, but for the outermost twentieth on either side.
    int spread() const {
        // A twentieth of the votes, rounded: 5 of 100. Each walk inwards stops at the bin where
        // its sum exceeds that, here the one with the sixth vote, so up to five strays on a side
        // don't widen the result.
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

/// Forgets the points that end elsewhere on a second search, unless that leaves too few.
Status confirm(QcvParallelPool* pool, const TrackingPyramid& first, const TrackingPyramid& second,
               const AgreementRule& rule, Tracks& tracks) {
    const DominantShift shift = estimateDominantShift(tracks, rule);
    // Zero can only mean that the vote failed, as an accepted shift is at least 5 wide. The first
    // search's results then stand.
    if (shift.x == 0) return Status::ok;
    const int count = tracks.count();
    const Buf<Point> ends = Buf<Point>::alloc(count);
    const Buf<uint8_t> found = Buf<uint8_t>::alloc(count);
    if (!ends || !found) return Status::noMemory;
    // The shift is start minus end, so it is subtracted to get the place where the second search
    // begins.
    for (int i = 0; i < count; ++i)
        ends[i] = {tracks.start[i].x - static_cast<float>(shift.x),
                   tracks.start[i].y - static_cast<float>(shift.y)};
    pyrLKTrack(pool, first, second, {.window = shift.window()}, tracks.start.data(), count, ends.data(),
               found.data());

    const auto agree = [&](int i, float tolerance) {
        return tracks.found[i] && found[i] && std::fabs(ends[i].x - tracks.end[i].x) < tolerance &&
               std::fabs(ends[i].y - tracks.end[i].y) < tolerance;
    };
    // Widens the tolerance by a pixel at a time and takes the first one at which enough points
    // agree. If none does, the flags stay as they were.
    for (float tolerance = rule.leastTolerance; tolerance <= rule.mostTolerance; ++tolerance) {
        int agreeing = 0;
        for (int i = 0; i < count; ++i) agreeing += agree(i, tolerance);
        if (agreeing < kEnoughAgreeing) continue;
        for (int i = 0; i < count; ++i) tracks.found[i] = agree(i, tolerance);
        break;
    }
    return Status::ok;
}

}  // namespace

Status Tracks::alloc(int count) {
    start = Buf<Point>::alloc(count);
    end = Buf<Point>::alloc(count);
    found = Buf<uint8_t>::zeroed(count);
    return start && end && found ? Status::ok : Status::noMemory;
}

MatSize DominantShift::window() const {
    // Setting the lowest bit makes the side odd, and the odd limits keep it so: a spread of 64
    // gives 16, then 17.
    return {clampTo(spreadX / 4 | 1, 11, 21), clampTo(spreadY / 4 | 1, 9, 11)};
}

DominantShift estimateDominantShift(const Tracks& tracks, const AgreementRule& rule) {
    Votes x, y;
    for (int i = 0; i < tracks.count(); ++i) {
        if (!tracks.found[i]) continue;
        const int binX = Votes::bin(tracks.start[i].x - tracks.end[i].x);
        const int binY = Votes::bin(tracks.start[i].y - tracks.end[i].y);
        if (!Votes::valid(binX) || !Votes::valid(binY)) continue;
        x.add(binX);
        y.add(binY);
    }
    const int votes = std::min(x.most(), y.most());
    if (votes < rule.fewestVotes ||
        static_cast<float>(votes) < rule.leastShare * static_cast<float>(x.total()))
        return {};
    int shift = x.mode();
    if (std::abs(shift) < 5) shift = shift < 0 ? -5 : 5;  // so that the second search isn't the first again
    return {shift, y.mode(), x.spread(), y.spread()};
}

Status followTwice(QcvParallelPool* pool, Plane<const uint8_t> first, Plane<const uint8_t> second,
                   const AgreementRule& rule, Tracks& tracks) {
    // The search reads its first guess from the ends, so they must be filled beforehand.
    std::copy(tracks.start.begin(), tracks.start.end(), tracks.end.begin());
    TrackingPyramid from, to;
    TOV_TRY(from.buildPaddedPyramid(pool, first, true));
    TOV_TRY(to.buildPaddedPyramid(pool, second, false));
    pyrLKTrack(pool, from, to, {}, tracks.start.data(), tracks.count(), tracks.end.data(),
               tracks.found.data());
    return confirm(pool, from, to, rule, tracks);
}

bool showsSomething(Plane<const uint8_t> image, Point p, int radius) {
    const int x = truncSat<int>(p.x + 0.5f), y = truncSat<int>(p.y + 0.5f);
    // Tested before rounding, because truncation goes towards zero: -1.2 would become pixel 0. The
    // negated form also turns away NaN.
    if (!(p.x > -0.5f && p.y > -0.5f) || x >= image.width || y >= image.height) return false;
    for (int row = std::max(y - radius, 0); row <= std::min(y + radius, image.height - 1); ++row)
        for (int column = std::max(x - radius, 0); column <= std::min(x + radius, image.width - 1); ++column)
            if (image.at(column, row) == 0) return false;
    return true;
}

Status filterTrackedMatches(Plane<const uint8_t> first, const Tracks& tracks, PointMatch* matches,
                            int& count) {
    // Wrong matches often lie on other rows, more so than the cameras do.
    double sum = 0;
    int found = 0;
    for (int i = 0; i < tracks.count(); ++i)
        if (tracks.found[i]) sum += std::fabs(tracks.start[i].y - tracks.end[i].y), ++found;
    if (found == 0) return Status::outOfRange;
    // Twice the mean vertical offset: with offsets of 1, 1, 1 and 9 the limit is 6, and the last
    // match goes. If all are 0, so is the limit, and the comparison still lets them pass.
    const double most = 2 * sum / found;
    for (int i = 0; i < tracks.count(); ++i) {
        const Point p = tracks.start[i], q = tracks.end[i];
        if (tracks.found[i] && std::fabs(p.y - q.y) <= most && showsSomething(first, p, 2) &&
            showsSomething(first, q, 0))
            matches[count++] = {p.x, p.y, q.x, q.y};
    }
    return Status::ok;
}

void shiftImageReplicate(Plane<const uint8_t> src, Plane<uint8_t> dst, int dx, int dy) {
    const int width = src.width;
    // Columns from left up to right have a source pixel. With a width of 10, a dx of 3 gives 3 and
    // 10, and -3 gives 0 and 7. From a shift of the whole width on, the two are equal, and one
    // edge pixel fills the row.
    const int left = clampTo(dx, 0, width), right = clampTo(width + dx, left, width);
    for (int y = 0; y < dst.height; ++y) {
        const uint8_t* const from = src.row(clampTo(y - dy, 0, src.height - 1));
        uint8_t* const to = dst.row(y);
        std::fill(to, to + left, from[0]);
        std::copy(from + left - dx, from + right - dx, to + left);
        std::fill(to + right, to + width, from[width - 1]);
    }
}

}  // namespace tov
