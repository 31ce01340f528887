/*
 * Grows the four support arms of each pixel in a region, 32 pixels at a time, and adjusts finished
 * arms. edgeAwarePassMT first splits the image into colour planes and tables of neighbour steps,
 * then sets walls at the region's borders, and only then grows arms, which read rows of other
 * bands and so need the tables complete. The remaining functions shorten arms or raise them to a
 * minimum without looking at colours again.
 */
#include "engine/postproc/arms.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>

#include "base/buf.h"
#include "base/independent.h"
#include "base/vec.h"
#include "engine/postproc/spans.h"

namespace tov {
namespace {

constexpr int kGroup = 32;       ///< pixels of a row whose arms grow together
// Steps must be less than an 8-bit threshold to be crossed, and 255 is less than none of them.
constexpr uint8_t kWall = 0xff;  ///< a step that no arm crosses

/// The image's channels on planes of their own, and the colour steps between neighbours: `hSteps` between
/// columns x - 1 and x, `vSteps` between rows y - 1 and y. Steps out of the region are walls, so that arms
/// need no other test for it. Room around the planes takes what a group reads past its dead pixels.
class Steps {
  public:
    // The margin covers the longest reach plus one whole group on either side. The two extra rows
    // are -1 and `height`: a vertical arm loads the colours of its next row before the wall stops
    // it.
    Steps(int width, int height, int reach)
        : margin_(reach + kGroup),
          pitch_(int64_t{width} + 2 * margin_),
          plane_((int64_t{height} + 2) * pitch_),
          block_(Buf<uint8_t>::alloc(5 * plane_)) {}

    explicit operator bool() const { return bool(block_); }
    ptrdiff_t pitch() const { return pitch_; }
    uint8_t* blue(int y) const { return row(0, y); }
    uint8_t* green(int y) const { return row(1, y); }
    uint8_t* red(int y) const { return row(2, y); }
    uint8_t* hSteps(int y) const { return row(3, y); }
    uint8_t* vSteps(int y) const { return row(4, y); }

  private:
    // Rows from -1 to `height` are valid. With a width of 100 and a reach of 17, the margin is 49
    // and the pitch 198, so row 0 of the first plane starts at 198 + 49 = 247.
    uint8_t* row(int plane, int y) const {
        return block_.data() + plane * plane_ + (y + 1) * pitch_ + margin_;
    }

    // The order matters: the constructor derives each member from those declared before it.
    int margin_;
    int64_t pitch_, plane_;
    Buf<uint8_t> block_;
};

uint8_t colourStep(const uint8_t* p, const uint8_t* q) {
    return static_cast<uint8_t>(
        std::max({std::abs(p[0] - q[0]), std::abs(p[1] - q[1]), std::abs(p[2] - q[2])}));
}

void fillStepsRow(Plane<const uint8_t> bgr, int y, Range span, const Steps& steps) {
    const int width = bgr.width / 3;
    const uint8_t* const at = bgr.row(y);
    uint8_t *const blue = steps.blue(y), *const green = steps.green(y), *const red = steps.red(y);
    for (int x = 0; x < width; ++x) {
        blue[x] = at[3 * x];
        green[x] = at[3 * x + 1];
        red[x] = at[3 * x + 2];
    }
    uint8_t* const across = steps.hSteps(y);
    for (int x = 1; x < width; ++x) across[x] = colourStep(at + 3 * x - 3, at + 3 * x);
    // Set after the loop, which would overwrite them. The entry at span.end may lie one past the
    // last column, in the margin.
    across[span.begin] = across[span.end] = kWall;
    // Row 0 has no row above to compare with; its vertical steps get their walls from
    // edgeAwarePassMT.
    if (y == 0) return;
    const uint8_t* const above = bgr.row(y - 1);
    uint8_t* const down = steps.vSteps(y);
    for (int x = 0; x < width; ++x) down[x] = colourStep(above + 3 * x, at + 3 * x);
}

void colourGradientMaps(Plane<const uint8_t> bgr, const Region& region, int first, int end,
                        const Steps& steps) {
    for (int y = first; y < end; ++y) fillStepsRow(bgr, y, region.span(y), steps);
}

// Unsigned lanes would wrap if subtracted the wrong way round: 10 - 200 gives 66, while the
// maximum less the minimum gives 190.
u8x32 difference(u8x32 a, u8x32 b) { return vmax(a, b) - vmin(a, b); }

bool any(u8x32 v) {
    const auto parts = load<Vec<uint64_t, 4>>(&v);
    return (parts[0] | parts[1] | parts[2] | parts[3]) != 0;
}

/// Grows one arm of each pixel of a group whose lane of `growing` is set. Neighbouring pixels of the arm are
/// `stride` apart, and so are the steps between them; `step` is the first one.
u8x32 growArms(const Steps& steps, int x, int y, ptrdiff_t stride, const uint8_t* step, u8x32 growing,
               const ArmRule& rule) {
    const uint8_t *blue = steps.blue(y) + x, *green = steps.green(y) + x, *red = steps.red(y) + x;
    const u8x32 blue0 = load<u8x32>(blue), green0 = load<u8x32>(green), red0 = load<u8x32>(red);
    const auto inner = splat<u8x32>(rule.tau1), outer = splat<u8x32>(rule.tau2);
    u8x32 length{};
    // The same rule as armLength, for 32 pixels at once, and again with at most len2 - 1 pixels to
    // an arm.
    for (int k = 1; k < rule.len2; ++k, step += stride) {
        blue += stride;
        green += stride;
        red += stride;
        const u8x32 colour =
            vmax(vmax(difference(load<u8x32>(blue), blue0), difference(load<u8x32>(green), green0)),
                 difference(load<u8x32>(red), red0));
        // A lane that has failed stays cleared, so its arm can't resume behind an edge. Dead lanes
        // go on loading pixels, but what they read no longer counts.
        growing &= (u8x32)(colour < (k <= rule.len1 ? inner : outer)) & (u8x32)(load<u8x32>(step) < inner);
        if (!any(growing)) break;
        length -= growing;  // set lanes are -1
    }
    return length;
}

void growRow(const Steps& steps, int y, Range span, const CrossArms& arms, const ArmRule& rule) {
    u8x32 lane;
    for (int i = 0; i < kGroup; ++i) lane[i] = static_cast<uint8_t>(i);
    for (int x = span.begin; x < span.end; x += kGroup) {
        const int count = std::min(span.end - x, kGroup);
        // Switches off the lanes past the span's end. A span from 10 to 50 takes a full group at
        // 10 and one with 8 live lanes at 42.
        const auto inside = (u8x32)(lane < splat<u8x32>(count));
        const auto grow = [&](Plane<uint8_t> out, ptrdiff_t stride, const uint8_t* step) {
            const u8x32 length = growArms(steps, x, y, stride, step + x, inside, rule);
            // Copies just the live lanes, so that pixels outside the span keep their values and
            // nothing is written past the end of a row.
            std::memcpy(out.row(y) + x, &length, static_cast<size_t>(count));
        };
        grow(arms.left, -1, steps.hSteps(y));
        // Entry x is the step between x - 1 and x, so an arm to the right begins with entry x + 1.
        // In the same way the arm down begins with the steps of row y + 1.
        grow(arms.right, 1, steps.hSteps(y) + 1);
        grow(arms.up, -steps.pitch(), steps.vSteps(y));
        grow(arms.down, steps.pitch(), steps.vSteps(y + 1));
    }
}

void crossArmsRows(const Steps& steps, const Region& region, int first, int end, const CrossArms& arms,
                   const ArmRule& rule) {
    for (int y = first; y < end; ++y) growRow(steps, y, region.span(y), arms, rule);
}

// Stops at 0 instead of wrapping: shortened by 5, an arm of 9 becomes 4 and an arm of 3 becomes 0.
void shortenRow(const uint8_t* from, Range span, int by, uint8_t* to) {
    TOV_INDEPENDENT
    for (int x = span.begin; x < span.end; ++x) to[x] = static_cast<uint8_t>(std::max(from[x] - by, 0));
}

/// `to` may be `from`.
void raiseRow(const uint8_t* from, int begin, int end, uint8_t least, uint8_t* to) {
    TOV_INDEPENDENT
    for (int x = begin; x < end; ++x) to[x] = from[x] < least ? least : from[x];
}

}  // namespace

Status edgeAwarePassMT(QcvParallelPool* pool, Plane<const uint8_t> bgr, const CrossArms& arms,
                       const Region& region, const ArmRule& rule) {
    const Steps steps(region.width, region.height, rule.len2);
    if (!steps) return Status::noMemory;
    forBands(pool, region.height, bands(8),
             [&](int first, int end, int) { colourGradientMaps(bgr, region, first, end, steps); });
    // Has to follow the bands above, which write the vertical steps over the full width and would
    // erase these walls. A column that ends at the frame's bottom puts its wall into the extra row
    // `height`.
    for (int x = 0; x < region.width; ++x) {
        const Range column = region.column(x);
        steps.vSteps(column.begin)[x] = steps.vSteps(column.end)[x] = kWall;
    }
    forBands(pool, region.height, splitRowsByWork(region),
             [&](int first, int end, int) { crossArmsRows(steps, region, first, end, arms, rule); });
    return Status::ok;
}

// Works within the spans only; elsewhere `out` keeps what it held.
void fourPlaneSubSatMT(QcvParallelPool* pool, const CrossArms& in, const CrossArms& out, const Region& region,
                       int by) {
    forBands(pool, region.height, splitRowsByWork(region), [&](int first, int end, int) {
        for (int y = first; y < end; ++y) {
            const Range span = region.span(y);
            shortenRow(in.left.row(y), span, by, out.left.row(y));
            shortenRow(in.right.row(y), span, by, out.right.row(y));
            shortenRow(in.up.row(y), span, by, out.up.row(y));
            shortenRow(in.down.row(y), span, by, out.down.row(y));
        }
    });
}

void fourPlanePassMT(QcvParallelPool* pool, const CrossArms& in, const CrossArms& out, int minArm) {
    const auto floor = static_cast<uint8_t>(minArm);
    const auto pass = [&](Plane<uint8_t> from, Plane<uint8_t> to) {
        forBands(pool, from.height, bands(8), [&](int first, int end, int) {
            for (int y = first; y < end; ++y) {
                const uint8_t* const source = from.row(y);
                uint8_t* const row = to.row(y);
                // The whole row is carried over first, so pixels near the frame's edge keep their
                // arms. memmove allows `out` to be `in`.
                std::memmove(row, source, static_cast<size_t>(from.width));
                // Only pixels with minArm pixels on all four sides are raised, so no raised arm
                // leaves the frame. With 100 rows and a minArm of 2 these are rows 2 to 97, and
                // row 97 just reaches row 99. In a frame too small for that, nothing is raised.
                if (y < minArm || y >= from.height - minArm) continue;
                raiseRow(source, minArm, from.width - minArm, floor, row);
            }
        });
    };
    pass(in.left, out.left);
    pass(in.right, out.right);
    pass(in.up, out.up);
    pass(in.down, out.down);
}

// Measures the room against the region's spans instead of the frame, and writes nothing outside
// them.
void armFloorSpansMT(QcvParallelPool* pool, const CrossArms& in, const CrossArms& out, const Region& region,
                     int minArm) {
    forBands(pool, region.height, splitRowsByWork(region), [&](int first, int end, int) {
        for (int y = first; y < end; ++y) {
            const Range span = region.span(y);
            for (int x = span.begin; x < span.end; ++x) {
                const Range column = region.column(x);
                const auto raise = [&](Plane<uint8_t> from, Plane<uint8_t> to, bool hasRoom) {
                    const uint8_t arm = from.at(x, y);
                    to.at(x, y) = hasRoom ? std::max(arm, static_cast<uint8_t>(minArm)) : arm;
                };
                // Left and right are raised together, where both sides have room: for a span from
                // 10 to 50 and a minArm of 2, at columns 12 to 47. Up and down each look at their
                // own side of the column.
                const bool hasRoom = x - span.begin >= minArm && x < span.end - minArm;
                raise(in.left, out.left, hasRoom);
                raise(in.right, out.right, hasRoom);
                raise(in.up, out.up, y - column.begin >= minArm);
                raise(in.down, out.down, column.end - 1 - y >= minArm);
            }
        }
    });
}

}  // namespace tov
