// Things that move may look like what is behind them; their corners tell.
#include <cmath>
#include <span>

#include "hdr/ghosts/differences.h"

namespace tov {
namespace {

// A half-open range, cut to the plane less its margin: x = 2 with reach 4 and margin 1 gives
// columns 1 to 5. A box can be empty near or beyond the border; any() is then false and loops over
// it do nothing.
struct Box {
    int left, top, right, bottom;

    Box(int x, int y, int reach, int margin, ConstMask plane)
        : left(std::max(x - reach, margin)),
          top(std::max(y - reach, margin)),
          right(std::min(x + reach, plane.width - margin)),
          bottom(std::min(y + reach, plane.height - margin)) {}

    template <class Predicate>
    bool any(const Predicate& predicate) const {
        for (int y = top; y < bottom; ++y)
            for (int x = left; x < right; ++x)
                if (predicate(x, y)) return true;
        return false;
    }
};

bool movedBy(const HdrResidual& r, float least) {
    return std::fabs(r.dx) >= least || std::fabs(r.dy) >= least;
}

/// Lets large differences flow to the right and down, pixel by pixel: the order matters.
void spread(const FrameDifferences& d, const Box& box) {
    // Each mean already contains the new values above and to the left. In a box of one row, a lone
    // 255 among zeros gives 64, 16, 4 and 1 to its right, but a single 64 to its left. Neighbours
    // are read without a check, so the box needs a margin of 1.
    for (int y = box.top; y < box.bottom; ++y)
        for (int x = box.left; x < box.right; ++x) {
            const int around =
                d.plain.at(x, y - 1) + d.plain.at(x, y + 1) + d.plain.at(x - 1, y) + d.plain.at(x + 1, y);
            const auto mean = static_cast<uint8_t>((around + 2) >> 2);
            d.near.at(x, y) = std::max(d.near.at(x, y), mean);
            d.plain.at(x, y) = std::max(d.plain.at(x, y), mean);
        }
}

/// The reference's corners, found again in one frame.
struct FoundCorners {
    const FeatureTrack& track;
    std::span<const HdrResidual> residuals;

    /// Calls each(x, y, residual) for every corner that was found with a distance below `looks`.
    template <class Each>
    void forEach(int looks, const Each& each) const {
        // Residuals belong to corners by index, and the shorter list sets the end.
        for (int i = 0; i < std::min(track.count(), static_cast<int>(residuals.size())); ++i) {
            const HdrResidual& r = residuals[static_cast<size_t>(i)];
            if (r.looks < 1 || r.looks > looks) continue;
            each(static_cast<int>(std::lround(track[i].x)), static_cast<int>(std::lround(track[i].y)), r);
        }
    }
};

int addDark(const FoundCorners& corners, const FrameDifferences& d) {
    int moved = 0;
    // Only close matches that moved by 1.5 or more decide whether anything happens. Once there is
    // one, less certain corners spread as well, but they don't enter the returned count.
    corners.forEach(25, [&](int, int, const HdrResidual& r) { moved += movedBy(r, 1.5f); });
    if (moved == 0) return 0;
    corners.forEach(30, [&](int x, int y, const HdrResidual& r) {
        if (!movedBy(r, 0.5f)) return;
        // The longer axis sets the reach, 32 per unit and at most 128: dx = 1.2 and dy = -3 give
        // 96.
        const float farthest = std::min(std::max(std::fabs(r.dx), std::fabs(r.dy)), 4.0f);
        spread(d, Box(x, y, static_cast<int>(farthest * 32), 1, d.plain));
    });
    return moved;
}

void addBright(const FoundCorners& corners, ConstMask luma, ConstMask lights, const FrameDifferences& d) {
    constexpr int kLooks = 30, kWhite = 241, kReach = 4;
    // What looks less alike, or lies where the frame has turned white, is another corner: nothing has moved.
    const auto forMoved = [&](float least, const auto& each) {
        corners.forEach(kLooks, [&](int x, int y, const HdrResidual& r) {
            const Box box(x, y, kReach, 0, d.plain);
            const auto lost = [&](int px, int py) { return luma.at(px, py) >= kWhite || lights.at(px, py); };
            if (movedBy(r, least) && !box.any(lost)) each(x, y, box);
        });
    };
    int moved = 0;
    forMoved(0.5f, [&](int, int, const Box& box) {
        ++moved;
        for (int y = box.top; y < box.bottom; ++y)
            for (int x = box.left; x < box.right; ++x) d.near.at(x, y) = d.plain.at(x, y) = 255;
    });
    // A single moved corner keeps its filled box but spreads nothing. The second pass waits until
    // all boxes are filled, since their 255s are what it carries outwards.
    if (moved < 2) return;
    forMoved(0.25f, [&](int x, int y, const Box&) { spread(d, Box(x, y, 64, 1, d.plain)); });
}

}  // namespace

int addMovedCorners(const GhostShot& shot, const ShotAlignment& alignment, ConstMask lights,
                    const GhostDifferences& d) {
    const auto foundIn = [&](HdrRole role) {
        return FoundCorners{alignment.track, alignment.residuals[shot.frameOf(role)]};
    };
    // The result counts only corners in the darkest frame. With two frames, d.bright is left as it
    // is.
    const int moved = addDark(foundIn(kDarkest), d.dark);
    if (shot.frameCount > 2) addBright(foundIn(kBrightest), shot.reduced(kBrightest), lights, d.bright);
    return moved;
}

}  // namespace tov
