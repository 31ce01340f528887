// Regions that hang together, corners included: one pass gives labels, which are joined where regions meet.
#pragma once

#include "skin/toolkit/records.h"

namespace tov::skin {

struct Component {
    int32_t parent;  ///< another label of the same region, or the own one
    int32_t left, top, right, bottom;
    int64_t count, sumX, sumY;  ///< over the pixels that are counted
};

/// `components` are `found` regions in the order in which they begin. Without memory, `found` is kNoMemory;
/// with more labels than there is room for, kTooMany.
struct Components {
    static constexpr int64_t kNoMemory = -201, kTooMany = -1;
    int64_t found;
    Buf<Component> components;
};

/// Labels from 1 on where isSet(x, y); other labels stay as they are. The first row and column are left out;
/// the last `uncounted` ones are labelled, but not counted.
template <class Label, class IsSet>
Components labelComponents(PlatMemHandle memory, Plane<Label> labels, int64_t room, int uncounted,
                           IsSet isSet) {
    auto all = Buf<Component>::alloc(room, memory);
    if (!all) return {Components::kNoMemory, {}};
    const auto rootOf = [&](int64_t label) {
        while (all[label].parent != label) label = all[label].parent;
        return label;
    };
    const auto join = [&](int64_t a, int64_t b) {
        const int64_t ra = rootOf(a), rb = rootOf(b), root = std::min(ra, rb);
        for (const int64_t label : {ra, rb, a, b}) all[label].parent = static_cast<int32_t>(root);
        return root;
    };
    const auto counts = [&](int x, int y) { return x >= 1 && y >= 1 && x < labels.width && isSet(x, y); };

    int64_t used = 1;
    forPlaces({1, 1, labels.width, labels.height}, [&](int x, int y) {
        if (used == room || !isSet(x, y)) return;
        const auto label = [&](int dx, int dy) { return static_cast<int64_t>(labels.at(x + dx, y + dy)); };
        const bool left = counts(x - 1, y), upLeft = counts(x - 1, y - 1);
        int64_t own;
        if (counts(x, y - 1)) {
            own = label(0, -1);
        } else if (counts(x + 1, y - 1)) {
            own = label(1, -1);
            if (upLeft || left) own = join(own, upLeft ? label(-1, -1) : label(-1, 0));
        } else if (upLeft || left) {
            own = upLeft ? label(-1, -1) : label(-1, 0);
        } else {
            own = used++;
            if (used == room) return;
            all[own] = {static_cast<int32_t>(own), x, y, x, y, 0, 0, 0};
        }
        labels.at(x, y) = static_cast<Label>(own);
    });
    if (used == room) return {Components::kTooMany, {}};

    // A root comes before the labels that hang on it, so that each finds the final number of its parent. The
    // first `found` entries are free by then.
    auto number = Buf<int32_t>::alloc(used, memory);
    if (!number) return {Components::kNoMemory, {}};
    int32_t found = 0;
    for (int64_t i = 1; i < used; ++i) {
        const bool isRoot = all[i].parent == i;
        number[i] = isRoot ? ++found : number[all[i].parent];
        if (isRoot) all[found - 1] = all[i];
    }
    forPlaces({1, 1, labels.width, labels.height}, [&](int x, int y) {
        if (!isSet(x, y)) return;
        const int32_t final = number[static_cast<int64_t>(labels.at(x, y))];
        labels.at(x, y) = static_cast<Label>(final);
        Component& c = all[final - 1];
        c.left = std::min(c.left, x);
        c.right = std::max(c.right, x);
        c.bottom = std::max(c.bottom, y);
        if (x >= labels.width - uncounted || y >= labels.height - uncounted) return;
        ++c.count;
        c.sumX += x;
        c.sumY += y;
    });
    return {found, std::move(all)};
}

}  // namespace tov::skin
