/*
 * Replaces pixel values inside a mask's region, either wherever a pixel belongs or only in the
 * area that hangs together with a seed. The seed fills keep their open work on an explicit stack
 * instead of recursing: one holds single pixels and marks those seen, the other holds spans of a
 * row and relies on filled pixels no longer matching. Both gather the bounds of what they changed
 * relative to the searched region, and then write them back as the mask's new region. A later call
 * on the same mask therefore searches only within those bounds.
 */
#include <cstdlib>

#include "skin/toolkit/members.h"
#include "skin/toolkit/records.h"
#include "tovalin/toolkit/skin_masks.h"

namespace {

using namespace tov::skin;
using tov::Plane;

// Right and bottom are exclusive. The clipping keeps a region that reaches beyond the mask from
// leading outside its pixels.
__tag_rect insideOf(const MskdMask& m) {
    return clipped({m.left, m.top, m.right, m.bottom}, m.width, m.height);
}

/// Bounds that grow with each pixel, relative to the region that was searched.
struct Bounds {
    int left, top, right, bottom;

    void add(int x, int y) {
        left = std::min(left, x);
        top = std::min(top, y);
        right = std::max(right, x);
        bottom = std::max(bottom, y);
    }
    // right and bottom are the last pixels found, so 1 is added to make them exclusive: columns 2
    // to 5 in a region that starts at 10 give 12 and 16.
    void become(MskdMask& mask, __tag_rect searched) const {
        mask.left = searched.left + left;
        mask.top = searched.top + top;
        mask.right = std::min(searched.left + right + 1, mask.width);
        mask.bottom = std::min(searched.top + bottom + 1, mask.height);
    }
};

bool contains(__tag_rect r, int x, int y) { return x >= r.left && x < r.right && y >= r.top && y < r.bottom; }

/// The scan-line fill. A span waits with its first and last column and with its row, whose sign tells the
/// direction in which to go on.
struct ScanLines {
    Plane<uint8_t> pixels;  ///< of the region
    uint8_t value, fill;
    int64_t* stack;
    int64_t room, used = 0, count = 0;
    Bounds bounds;

    // Only x is checked; y has to be a valid row, which push sees to.
    bool matches(int64_t x, int64_t y) const {
        return x >= 0 && x < pixels.width && pixels.at(static_cast<int>(x), static_cast<int>(y)) == value;
    }
    void paint(int64_t x, int64_t y) {
        const int px = static_cast<int>(x), py = static_cast<int>(y);
        pixels.at(px, py) = fill;
        bounds.add(px, py);
        ++count;
    }
    /// Fills from x on in one direction, and returns the last column.
    int64_t run(int64_t x, int64_t y, int step) {
        for (; matches(x, y); x += step) paint(x, y);
        // Steps back to the last column painted. If not even x matched, that is the column before
        // it, which is what the caller started from.
        return x - step;
    }
    void push(int64_t first, int64_t last, int64_t row) {
        // A span takes three words. One that finds no room is dropped, so a small stack can leave
        // parts of the area unfilled.
        if (std::llabs(row) >= pixels.height || used >= room - 3) return;
        stack[used++] = first;
        stack[used++] = last;
        stack[used++] = row;
    }
    void next() {
        // Taken off in the reverse order of push. With s = 5, s + 1 goes on to row 6 and 1 - s =
        // -4 turns back to row 4; with s = -5 they give -4 and 6. So s + 1 keeps the direction and
        // 1 - s reverses it.
        const int64_t s = stack[--used], last = stack[--used], first = stack[--used], y = std::llabs(s);
        // Only what continues the row hangs together with it; a corner doesn't.
        const bool toLeft = matches(first, y) && matches(first - 1, y),
                   toRight = matches(last, y) && matches(last + 1, y);
        // What lies beyond the ends of the span has no painted row behind it, so it's followed
        // both ways. The span itself needs only s + 1 below, since it was reached from the row
        // behind.
        if (toLeft) {
            const int64_t left = run(first - 1, y, -1);
            push(left, first - 1, s + 1);
            push(left, first - 1, 1 - s);
        }
        if (toRight) {
            const int64_t right = run(last + 1, y, 1);
            push(last + 1, right, s + 1);
            push(last + 1, right, 1 - s);
        }
        for (int64_t x = first; x <= last; ++x) {
            if (!matches(x, y)) continue;
            int64_t end = x;
            while (end <= last && matches(end, y)) paint(end++, y);
            push(x, end - 1, s + 1);
            // The pixel at `end` is known not to match or to lie beyond the span, so ++x may skip
            // it.
            x = end;
        }
    }
};

}  // namespace

// Counts each pixel that belongs, even where the new value equals the old one. The mask's region
// stays as it is.
int64_t kfvideomskd_MaskFill(const MskdMask* mask, MskdMember member, int32_t value, MskdValue fillBy,
                             int32_t fill) {
    if (!mask) return 0;
    const Members belongs{member, value};
    const auto m = bytesOf(*mask);
    int64_t count = 0;
    forPlaces(insideOf(*mask), [&](int x, int y) {
        if (!belongs(m.at(x, y))) return;
        m.at(x, y) = static_cast<uint8_t>(fillBy ? fillBy(m.at(x, y), fill) : fill);
        ++count;
    });
    return count;
}

// Returns 0 however many pixels were filled.
int64_t kfvideomskd_MaskFill_Spec(const MskdMask* mask, uint8_t value, uint8_t fill) {
    kfvideomskd_MaskFill(mask, nullptr, value, nullptr, fill);
    return 0;
}

// Fills over the four direct neighbours, not over corners. Returns 0 when memory runs out, with
// the mask unchanged.
int64_t kfvideomskd_MaskFillBySeed(PlatMemHandle memory, MskdMask* mask, int32_t seedX, int32_t seedY,
                                   MskdMember member, int32_t value, MskdValue fillBy, int32_t fill) {
    if (!mask) return 0;
    const __tag_rect region = insideOf(*mask);
    if (!contains(region, seedX, seedY)) return 0;
    const auto m = bytesOf(*mask);
    const int64_t area = int64_t{region.right - region.left} * (region.bottom - region.top);
    // Every pixel waits at most once.
    const auto stack = tov::Buf<__tag_point>::alloc(area, memory);
    const auto seen = tov::Buf<bool>::zeroed(area, memory);
    if (!stack || !seen) return 0;
    const Members belongs{member, value};
    int64_t waiting = 0, count = 0;
    const auto visit = [&](int x, int y) {
        if (!contains(region, x, y) || !belongs(m.at(x, y))) return;
        // Marked when it is put on the stack, not when it is filled; this keeps the stack within
        // `area` entries, and ends the fill even if the new value still belongs.
        bool& known = seen[int64_t{y - region.top} * (region.right - region.left) + x - region.left];
        if (!known) stack[waiting++] = {x, y};
        known = true;
    };
    // The bounds start at the seed, so a seed that doesn't belong still shrinks the mask's region
    // to that one pixel.
    Bounds bounds{seedX - region.left, seedY - region.top, seedX - region.left, seedY - region.top};
    visit(seedX, seedY);
    while (waiting > 0) {
        const auto [x, y] = stack[--waiting];
        uint8_t& pixel = m.at(x, y);
        const auto filled = static_cast<uint8_t>(fillBy ? fillBy(pixel, fill) : fill);
        // A pixel that the fill doesn't change isn't counted, and the fill doesn't spread from it.
        if (pixel == filled) continue;
        pixel = filled;
        bounds.add(x - region.left, y - region.top);
        ++count;
        visit(x - 1, y);
        visit(x + 1, y);
        visit(x, y - 1);
        visit(x, y + 1);
    }
    bounds.become(*mask, region);
    return count;
}

int64_t kfvideomskd_MaskFillBySeed_ScanLine_Spec(MskdMask* mask, int32_t seedX, int32_t seedY, uint8_t value,
                                                 uint8_t fill, int64_t* stack, int64_t stackWords) {
    // With value equal to fill a painted pixel would go on matching, and run and next would have
    // nothing to stop them from painting it again.
    if (!mask || !stack || value == fill) return 0;
    const __tag_rect region = insideOf(*mask);
    if (!contains(region, seedX, seedY)) return 0;
    const int x = seedX - region.left, y = seedY - region.top;
    ScanLines lines{bytesOf(*mask).window(region.left, region.top, region.right - region.left,
                                          region.bottom - region.top),
                    value,
                    fill,
                    stack,
                    stackWords,
                    0,
                    0,
                    {x, y, x, y}};
    // Unlike in MaskFillBySeed, the region is left alone if the seed doesn't match.
    if (!lines.matches(x, y)) return 0;
    // The second run starts at x + 1 because the first has painted x. With matching columns 3 to 8
    // and a seed at 5 they return 3 and 8.
    const int64_t first = lines.run(x, y, -1), last = lines.run(x + 1, y, 1);
    if (y + 1 < lines.pixels.height) lines.push(first, last, y + 1);
    // Negative or zero, for going up: from row 4 it is -3. In row 0 the expression would be 1, the
    // row below, hence the condition.
    if (y > 0) lines.push(first, last, 1 - y);
    while (lines.used > 0) lines.next();
    lines.bounds.become(*mask, region);
    return lines.count;
}
