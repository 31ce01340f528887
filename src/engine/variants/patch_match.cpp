/*
 * Estimates the disparity of two views by giving each pixel a plane and passing good planes on.
 * Each PatchView holds gradients, costs and planes, and writes disparities to the caller's map.
 * Both views are prepared and get random planes, then their costs are computed, and then rounds of
 * spreading within a view and across to the other follow. All spreading goes through offer, which
 * replaces a plane just where the cost falls.
 */
#include "engine/variants/patch_match.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <random>

#include "base/numeric.h"

namespace tov {
namespace {

constexpr int kReach = 3, kRounds = 3;

/// Pixels of other brightness than expected say less about the window; in steps of 10 levels.
const std::array<float, 26> kWeights = [] {
    // The largest difference, 255, falls into step 25, the last entry. A difference of 25 weighs
    // e^-2, about 0.14.
    std::array<float, 26> w;
    for (size_t i = 0; i < w.size(); ++i) w[i] = static_cast<float>(std::exp(-static_cast<double>(i)));
    return w;
}();

float windowCost(const PatchView& view, const PatchView& other, int x, int y, int disparity) {
    const int right = std::min(x + kReach, view.width() - 1),
              bottom = std::min(y + kReach, view.height() - 1);
    float cost = 0;
    for (int j = std::max(y - kReach, 0); j < bottom; ++j) {
        for (int i = std::max(x - kReach, 0); i < right; ++i) {
            // Partners beyond the border are read at the border.
            const int partner = std::clamp(i + view.towardOther * disparity, 0, view.width() - 1);
            const int step = std::abs(view.image.at(i, j) - other.image.at(partner, j));
            const int bend = std::abs(static_cast<int>(view.gradient[view.at(i, j)]) -
                                      static_cast<int>(other.gradient[view.at(partner, j)]));
            // A brightness step of 4 and a gradient difference of 1 cost 0.4 + 0.9 = 1.3. The caps
            // hold a single pixel to 2.8, so outliers can't dominate.
            cost += kWeights[static_cast<size_t>(step / 10)] *
                    static_cast<float>(std::min(step, 10) * 0.1 + std::min(bend, 2) * 0.9);
        }
    }
    return cost;
}

/// Takes the plane over where it fits better. Planes that lead out of the range of disparities don't.
void offer(PatchView& view, const PatchView& other, int x, int y, const DisparityPlane& p) {
    const float exact = p.a * static_cast<float>(x) + p.b * static_cast<float>(y) + p.c;
    // Rounds to the nearest: a = 0.5, b = 0 and c = 10 give 20 at x = 20.
    const int disparity = truncSat<int>(std::floor(exact + 0.5f));
    if (disparity < 0 || disparity > 255) return;
    const float cost = windowCost(view, other, x, y, disparity);
    const int64_t at = view.at(x, y);
    // Equal cost changes nothing. Cost, plane and disparity are replaced together, since later
    // offers compare with this cost.
    if (!(cost < view.cost[at])) return;
    view.cost[at] = cost;
    view.planes[at] = p;
    view.disparity.at(x, y) = static_cast<uint8_t>(disparity);
}

void sweep(PatchView& view, const PatchView& other) {
    for (int y = 1; y < view.height() - 1; ++y) {
        for (int x = 1; x < view.width() - 1; ++x) {
            // Planes are taken over in place, so a good one can travel right and down through the
            // whole view in one pass; the second pass brings it back left and up. Border pixels
            // pass their planes on but aren't changed here.
            offer(view, other, x, y, view.planes[view.at(x - 1, y)]);
            offer(view, other, x, y, view.planes[view.at(x, y - 1)]);
        }
    }
    for (int y = view.height() - 2; y > 0; --y) {
        for (int x = view.width() - 2; x > 0; --x) {
            offer(view, other, x, y, view.planes[view.at(x + 1, y)]);
            offer(view, other, x, y, view.planes[view.at(x, y + 1)]);
        }
    }
}

void carryOver(const PatchView& from, PatchView& to) {
    for (int y = 0; y < from.height(); ++y) {
        for (int x = 0; x < from.width(); ++x) {
            const int there = std::clamp(x + from.towardOther * from.disparity.at(x, y), 0, from.width() - 1);
            // offer evaluates the plane anew at the column there, and the other view judges it by
            // its own cost.
            offer(to, from, there, y, from.planes[from.at(x, y)]);
        }
    }
}

}  // namespace

Status PatchView::prepare() {
    const int64_t size = int64_t{width()} * height();
    gradient = Buf<float>::zeroed(size);
    cost = Buf<float>::zeroed(size);
    planes = Buf<DisparityPlane>::zeroed(size);
    if (!gradient || !cost || !planes) return Status::noMemory;
    // The first row and column have no predecessor and keep gradient 0.
    for (int y = 1; y < height(); ++y) {
        for (int x = 1; x < width(); ++x) {
            const int across = image.at(x, y) - image.at(x - 1, y),
                      down = image.at(x, y) - image.at(x, y - 1);
            gradient[at(x, y)] =
                static_cast<float>(std::sqrt(static_cast<double>(across * across + down * down)));
        }
    }
    return Status::ok;
}

void randomPlaneInit(PatchView& view, int count) {
    // The fixed seed makes results repeatable.
    std::minstd_rand random(1);
    const auto draw = [&] {  // 0 up to 1
        return static_cast<float>(random() - random.min()) / static_cast<float>(random.max());
    };
    for (int y = 0; y < view.height(); ++y) {
        for (int x = 0; x < view.width(); ++x) {
            // In float the largest draw rounds to 1, which would give count itself; hence the
            // upper bound.
            const int d = std::min(static_cast<int>(static_cast<float>(count) * draw()), count - 1);
            view.disparity.at(x, y) = static_cast<uint8_t>(d);
            const float nx = draw(), ny = draw(), nz = draw();
            if (nz == 0) continue;
            const float a = -nx / nz, b = -ny / nz;
            // c is solved so that the plane passes through d at this pixel: d = 20, a = -0.5 and b
            // = 0 at x = 10 give c = 25.
            view.planes[view.at(x, y)] = {
                a, b, static_cast<float>(d) - a * static_cast<float>(x) - b * static_cast<float>(y)};
        }
    }
}

void planeCostInit(PatchView& view, const PatchView& other) {
    for (int y = 0; y < view.height(); ++y) {
        for (int x = 0; x < view.width(); ++x) {
            // Must precede spreading: against the zeroed costs no offer could win.
            view.cost[view.at(x, y)] = windowCost(view, other, x, y, view.disparity.at(x, y));
        }
    }
}

void planeSpatialPropagate(PatchView& first, PatchView& second) {
    // windowCost reads just image and gradient of the other view, so the two sweeps don't depend
    // on each other.
    sweep(first, second);
    sweep(second, first);
}

void planeViewPropagate(PatchView& first, PatchView& second) {
    carryOver(first, second);
    // Already works with what the first call improved in second.
    carryOver(second, first);
}

Status patchMatchStereo(Plane<const uint8_t> left, Plane<const uint8_t> right, int count,
                        Plane<uint8_t> leftDisparity, Plane<uint8_t> rightDisparity) {
    const auto isLike = [&](const auto& p) { return p && p.width == left.width && p.height == left.height; };
    // At most 256 disparities, as they are stored in bytes.
    if (!left || left.width < 1 || left.height < 1 || !isLike(right) || !isLike(leftDisparity) ||
        !isLike(rightDisparity) || count < 1 || count > 256)
        return Status::invalid;
    PatchView first{left, leftDisparity, -1}, second{right, rightDisparity, 1};
    // Both views need their gradients before the first cost is computed.
    for (PatchView* view : {&first, &second}) {
        TOV_TRY(view->prepare());
        randomPlaneInit(*view, count);
    }
    planeCostInit(first, second);
    planeCostInit(second, first);
    for (int i = 0; i < kRounds; ++i) {
        planeSpatialPropagate(first, second);
        planeViewPropagate(first, second);
    }
    return Status::ok;
}

}  // namespace tov
