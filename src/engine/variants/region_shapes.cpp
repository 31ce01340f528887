/*
 * Changes support arms and masks in place, and splits a map into numbered connected surfaces. The
 * three jobs are independent and share no state. Arms are shortened from their tips inwards, masks
 * trimmed by columns before rows, and surfaces grown by a flood with a stack of its own.
 */
#include "engine/variants/region_shapes.h"

#include <algorithm>
#include <cstdlib>

#include "base/buf.h"

namespace tov {
namespace {

/// Clears `count` elements from each end of what isn't 0 in a line.
void trimLine(uint8_t* line, int length, ptrdiff_t step, int count) {
    const auto trim = [&](int begin, int end, int direction) {
        int i = begin;
        while (i != end && line[i * step] == 0) i += direction;
        for (int k = 0; k < count && i != end; ++k, i += direction) line[i * step] = 0;
    };
    trim(0, length, 1);
    trim(length - 1, -1, -1);
}

// Arm 3, value 100 and threshold 5 with 103, 104, 120 along the arm give 2; with 103, 0, 120 the 0
// ends the search and the result is 3 again. The tip is read unchecked, so arms must end inside
// the plane.
int trimmed(int arm, int value, int threshold, const uint8_t* at, ptrdiff_t step) {
    for (int length = arm; length > 0; --length) {
        const int end = at[length * step];
        if (end == 0) break;
        if (std::abs(end - value) <= threshold) return length;
    }
    return arm;
}

}  // namespace

void armTrimByValue(const CrossArms& arms, Plane<const uint8_t> values, int threshold) {
    for (int y = 0; y < values.height; ++y) {
        for (int x = 0; x < values.width; ++x) {
            const uint8_t* const at = values.row(y) + x;
            if (*at == 0) continue;
            const auto trim = [&](const Plane<uint8_t>& arm, ptrdiff_t step) {
                arm.at(x, y) = static_cast<uint8_t>(trimmed(arm.at(x, y), *at, threshold, at, step));
            };
            trim(arms.left, -1);
            trim(arms.right, 1);
            trim(arms.up, -values.pitch);
            trim(arms.down, values.pitch);
        }
    }
}

void trimMaskEdges(Plane<uint8_t> mask, int margin) {
    for (int x = 0; x < mask.width; ++x) trimLine(mask.data + x, mask.height, mask.pitch, margin + 1);
    for (int y = 0; y < mask.height; ++y) trimLine(mask.row(y), mask.width, 1, margin + 1);
}

Status regionLabelByStep(Plane<const uint8_t> map, int step, Plane<uint32_t> labels, uint32_t& count) {
    struct Pixel {
        int32_t x, y;
    };
    const Buf<Pixel> stack = Buf<Pixel>::alloc(int64_t{map.width} * map.height);  // each enters once
    if (!stack) return Status::noMemory;
    count = 0;
    for (int y = 0; y < map.height; ++y) {
        for (int x = 0; x < map.width; ++x) {
            if (labels.at(x, y) != 0) continue;
            int64_t waiting = 0;
            const uint32_t label = labels.at(x, y) = ++count;
            stack[waiting++] = {x, y};
            while (waiting > 0) {
                const Pixel p = stack[--waiting];
                for (const Pixel q : {Pixel{p.x - 1, p.y}, {p.x + 1, p.y}, {p.x, p.y - 1}, {p.x, p.y + 1}}) {
                    if (q.x < 0 || q.y < 0 || q.x >= map.width || q.y >= map.height) continue;
                    // Compared with the pixel it was reached from, not with the first one: 10, 12,
                    // 14 are one surface with step 2.
                    if (labels.at(q.x, q.y) != 0 || std::abs(map.at(q.x, q.y) - map.at(p.x, p.y)) > step)
                        continue;
                    // Labelled when pushed, not when taken, so no pixel is pushed twice and the
                    // stack can't overflow.
                    labels.at(q.x, q.y) = label;
                    stack[waiting++] = q;
                }
            }
        }
    }
    return Status::ok;
}

}  // namespace tov
