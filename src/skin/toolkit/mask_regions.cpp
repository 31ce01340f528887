/*
 * Finds the connected regions of a mask and draws an outline around what belongs to it. One
 * labelling passes over the image once, notes in a table which labels turned out to be the same
 * region, and settles the table at the end; callers have to read a region's size and edge mark
 * through that table, since the labels themselves aren't rewritten. The other labelling hands the
 * work to labelComponents and returns boxes in the mask's coordinates. The outline is found from
 * the first and last column of each row, which are collected before anything is drawn.
 */
#include <cstdlib>

#include "skin/toolkit/components.h"
#include "skin/toolkit/members.h"
#include "tovalin/toolkit/skin_masks.h"

namespace {

using namespace tov::skin;
using tov::Plane;

constexpr int kEdge = 0x4000;  ///< in a link: the region touches the image's edge

/// A table of links in the form that callers read.
struct LinkTable {
    MskdLabelLink* links;
    int32_t room, used = 0;

    // A negative link marks an entry merged into another. For root 5 with the edge bit, ~0x4005 is
    // stored, and rootOf gets 5 back by inverting it and removing the bit.
    static int16_t merged(int root) { return static_cast<int16_t>(~root); }

    // Labels start at 1 and entries at 0. Each link leads to a smaller entry, so the search ends.
    int rootOf(int label) const {
        int i = label - 1;
        while (links[i].link < 0) i = ~links[i].link & ~kEdge;
        return i;
    }
    /// -1 when the table is full.
    int add() {
        // Entries stay below 0x4000, so that an index never runs into the edge bit.
        if (used >= std::min(room, kEdge)) return -1;
        links[used] = {0, static_cast<int16_t>(used)};
        return used++;
    }
    int join(int a, int b) {
        // Needed for more than speed: joined with itself, an entry would count its size twice and
        // link to itself, and rootOf would never return.
        if (a == b) return a;
        const int root = std::min(a, b), other = std::max(a, b);
        const int edge = links[other].link & kEdge;
        links[root].link = static_cast<int16_t>(links[root].link | edge);
        links[root].size = static_cast<uint16_t>(links[root].size + links[other].size);
        // Points straight to the root. Labels already written for `other` stay in the image and
        // are resolved through this link.
        links[other].link = merged(links[root].link);
        return root;
    }
};

/// Draws on the exact line between two pixels, both included.
template <class Draw>
void drawLine(__tag_point a, __tag_point b, Draw draw) {
    // The longer direction is stepped through, so the line has no gaps. From (0, 0) to (4, 2) the
    // rows are 0, 0, 1, 1, 2. Equal points draw nothing, which also keeps dy from dividing as 0.
    const int dx = std::abs(b.x - a.x), dy = std::abs(b.y - a.y);
    if (dy < dx) {
        if (a.x > b.x) std::swap(a, b);
        for (int x = a.x; x <= b.x; ++x) draw(x, a.y + (x - a.x) * (b.y - a.y) / dx);
    } else if (dy > 0) {
        if (a.y > b.y) std::swap(a, b);
        for (int y = a.y; y <= b.y; ++y) draw(a.x + (y - a.y) * (b.x - a.x) / dy, y);
    }
}

}  // namespace

// `labels` has rows of `width` entries without padding, whatever the image's pitch. 0 means that
// the pixel doesn't belong, or that the table was full when it needed a new label.
void kfvideomskd_MaskColor(const uint8_t* image, int32_t width, int32_t height, int32_t pitch,
                           MskdMember member, int32_t value, int16_t* labels, MskdLabelLink* table,
                           int32_t maxLabels) {
    const Members belongs{member, value};
    LinkTable links{table, maxLabels};
    for (int64_t y = 0; y < height; ++y) {
        int16_t* const row = labels + y * width;
        for (int64_t x = 0; x < width; ++x) {
            row[x] = 0;
            if (!belongs(image[y * pitch + x])) continue;
            const int left = x > 0 ? row[x - 1] : 0, up = y > 0 ? row[x - width] : 0;
            // The left neighbour goes first, then the one above; corners don't connect.
            int root = left ? links.rootOf(left) : up ? links.rootOf(up) : links.add();
            if (root < 0) continue;
            // In a U the arms get labels 1 and 2 and meet at the bottom: entry 1 is merged into
            // entry 0, whose size then covers both.
            if (left && up) root = links.join(root, links.rootOf(up));
            MskdLabelLink& link = table[root];
            if (x == 0 || y == 0 || x == width - 1 || y == height - 1)
                link.link = static_cast<int16_t>(link.link | kEdge);
            ++link.size;
            row[x] = static_cast<int16_t>(root + 1);
        }
    }
    // Gives merged entries a copy of their root's, so that table[label - 1] is enough for a
    // caller. Going upwards, the smaller entry that a link leads to is already settled.
    for (int32_t i = 0; i < links.used; ++i)
        if (table[i].link < 0) table[i] = table[links.rootOf(i + 1)];
}

// `labels` is packed to the width of the clipped region, not of the mask. The caller owns the
// array in `regions`, which stays null if nothing is found or an error is returned.
int64_t kfvideomskd_GetAllConnectRgn(PlatMemHandle memory, const MskdMask* mask, uint8_t background,
                                     uint32_t* labels, MskdConnRgn** regions) {
    if (!mask || !mask->data || !labels || !regions) return MSKD_EMPTY;
    *regions = nullptr;
    const __tag_rect r =
        clipped({mask->left, mask->top, mask->right, mask->bottom}, mask->width, mask->height);
    const int width = r.right - r.left, height = r.bottom - r.top;
    if (width < 1 || height < 1) return 0;
    const auto pixels = bytesOf(*mask).window(r.left, r.top, width, height);
    const Components all = labelComponents(memory, Plane<uint32_t>{labels, width, height, int64_t{width} * 4},
                                           std::max<int64_t>(int64_t{width} * height / 32, 1000), 0,
                                           [&](int x, int y) { return pixels.at(x, y) != background; });
    // Values below 1 are passed on as they are.
    if (all.found < 1) return all.found;
    auto result = tov::Buf<MskdConnRgn>::alloc(all.found, memory);
    if (!result) return MSKD_NO_MEMORY;
    for (int64_t i = 0; i < all.found; ++i) {
        const Component& c = all.components[i];
        // The components are relative to the window, so its corner is added.
        result[i] = {r.left + c.left, r.top + c.top, r.left + c.right, r.top + c.bottom, c.count};
    }
    *regions = result.release();
    return all.found;
}

void kfvideomskd_MaskConvex(const MskdMask* mask, MskdMember member, int32_t value, MskdValue draw,
                            int32_t fill) {
    if (!mask) return;
    const Members belongs{member, value};
    const auto m = bytesOf(*mask);
    const __tag_rect region =
        clipped({mask->left, mask->top, mask->right, mask->bottom}, mask->width, mask->height);
    // The outline is drawn over the pixels that it is found from.
    struct Row {
        int first, last;
    };
    const auto rows = tov::Buf<Row>::alloc(m.height);
    if (!rows) return;
    // An empty row has last = -1, which walk uses to pass over it.
    for (Row& row : rows) row = {m.width, -1};
    int top = m.height, bottom = -1, left = m.width, right = -1;
    forPlaces(region, [&](int x, int y) {
        if (!belongs(m.at(x, y))) return;
        // Takes x and y without std::max, and so relies on the places coming row by row from the
        // top, and from left to right.
        rows[y] = {std::min(rows[y].first, x), x};
        top = std::min(top, y);
        bottom = y;
        left = std::min(left, x);
        right = std::max(right, x);
    });
    if (bottom < 0) return;

    const auto line = [&](__tag_point a, __tag_point b) {
        drawLine(a, b, [&](int x, int y) {
            // Lines share their end points, so `draw` can be applied to a pixel more than once.
            m.at(x, y) = static_cast<uint8_t>(draw ? draw(m.at(x, y), fill) : fill);
        });
    };
    // From one end of the mask to where it is widest, over every row that reaches further out than the last.
    // Returns the row that it ends in.
    const auto walk = [&](int from, int step, bool leftSide) {
        __tag_point anchor{leftSide ? rows[from].first : rows[from].last, from};
        // Ends because `left` and `right` were taken from these same rows. With first columns 5,
        // 3, 4, 1 it draws from 5 to 3 and from 3 to 1; the 4 lies further in and is passed over.
        for (int y = from; anchor.x != (leftSide ? left : right);) {
            y += step;
            const int x = leftSide ? rows[y].first : rows[y].last;
            if (rows[y].last < 0 || (leftSide ? x > anchor.x : x < anchor.x)) continue;
            line(anchor, {x, y});
            anchor = {x, y};
        }
        return anchor;
    };
    line({rows[top].first, top}, {rows[top].last, top});
    line({rows[bottom].first, bottom}, {rows[bottom].last, bottom});
    // The walk from the top stops at the first row that reaches the extreme column, the one from
    // the bottom at the last such row; the outer line joins the two.
    line(walk(top, 1, true), walk(bottom, -1, true));
    line(walk(top, 1, false), walk(bottom, -1, false));
}
