/*
 * Draws discs, ellipses and polygons into small images and compares the area covered with the
 * formula, then checks the calls that label, fill and choose connected regions. The labellers are
 * held against a slow reference in regionsOf(), and agree() compares the results without regard to
 * the numbers the regions get. Several calls work on 32 bit words, so byte masks are converted
 * before them. Random masks and shapes come from fixed seeds.
 */
#include "tovalin/toolkit/skin_shapes.h"

#include <gtest/gtest.h>

#include <cmath>
#include <functional>
#include <map>
#include <vector>

#include "pictures.h"
#include "tovalin/toolkit/skin_masks.h"

namespace tov::test {
namespace {

TEST(SkinShapes, ShapesCoverWhatTheirPointsSay) {
    constexpr int kSide = 60;
    const OwnImage image(nullptr, kSide, kSide);
    const auto area = [&](auto draw) {
        fill(image, [](int, int) { return 0; });
        draw();
        int n = 0;
        for (int y = 0; y < kSide; ++y)
            n += static_cast<int>(std::count(image->rows[y], image->rows[y] + kSide, 255));
        return n;
    };
    const __tag_point centre{30, 30}, corner{0, 0};
    // An ellipse is given by one end, a point at its widest, and the other end. The slanted one
    // runs from 18, 18 to 42, 42, half of which is 17 long, and its second point is 9.9 from the
    // centre 30, 30, hence 17 * 10.
    const __tag_point wide[] = {{10, 30}, {30, 40}, {50, 30}}, slanted[] = {{18, 18}, {37, 23}, {42, 42}},
                      round[] = {{10, 30}, {30, 50}, {50, 30}}, flat[] = {{10, 30}, {30, 30}, {50, 30}};
    const struct {
        const char* name;
        double expected, tolerance;
        std::function<void()> draw;
    } cases[] = {
        {"disc", M_PI * 400, 30, [&] { kfvideomskd_FillCircle(image.get(), &centre, 20, 255); }},
        {"disc in a corner", M_PI * 100, 40, [&] { kfvideomskd_FillCircle(image.get(), &corner, 20, 255); }},
        // Whole steps make ellipses up to a pixel wider on each side.
        {"ellipse", M_PI * 21 * 11, 40, [&] { kfvideomskd_FillEllipse(image.get(), wide, 255); }},
        {"slanted", M_PI * 17 * 10, 60, [&] { kfvideomskd_FillEllipse(image.get(), slanted, 255); }},
        {"half", M_PI * 21 * 11 / 2, 45, [&] { kfvideomskd_FillEllipseHalf(image.get(), wide, 255); }},
        {"half disc", M_PI * 200, 45, [&] { kfvideomskd_FillEllipseHalf(image.get(), round, 255); }},
        {"flat", 0, 0, [&] { kfvideomskd_FillEllipse(image.get(), flat, 255); }},
    };
    for (const auto& c : cases) EXPECT_NEAR(area(c.draw), c.expected, c.tolerance) << c.name;
    // Index 4 is the case named half, so the order of the table matters here.
    area(cases[4].draw);
    EXPECT_EQ(image->rows[36][30], 255);  // on the side of the second point
    EXPECT_EQ(image->rows[24][30], 0);

    // Fading shapes are brightest in the middle, and say what they cover.
    __tag_rect covered;
    fill(image, [](int, int) { return 0; });
    ASSERT_EQ(kfvideomskd_FillEllipseHalf_Weaken(image.get(), wide, 250, &covered), 0);
    EXPECT_EQ(image->rows[31][30], 242);
    EXPECT_NEAR(image->rows[31][49], 250 * 0.43, 5);
    EXPECT_LE(covered.left, 11);
    EXPECT_GE(covered.right, 50);
    // The half begins on the line between the end points, so the top is exact; the other sides may
    // be wider than the shape.
    EXPECT_EQ(covered.top, 30);
    EXPECT_GE(covered.bottom, 41);

    const __tag_rect clip{12, 5, 40, 50};
    const __tag_point square[] = {{5, 9}, {30, 9}, {30, 29}, {5, 29}};
    // Of columns 5 to 29 clipping leaves 12 to 29, and rows 9 to 28 are covered: the right and
    // lower edges of the polygon are not filled.
    EXPECT_EQ(area([&] {
                  kfvideomskd_FillPolyRgn(nullptr, image->data, static_cast<int32_t>(image->pitch), &clip,
                                          square, 4, 255);
              }),
              18 * 20);
}

/// Regions by repeated spreading, which needs no joining.
std::vector<int> regionsOf(const OwnImage& mask, int first, bool corners) {
    const int w = static_cast<int>(mask->width), h = static_cast<int>(mask->height);
    std::vector<int> label(static_cast<size_t>(w * h));
    const auto at = [&](int x, int y) -> int& { return label[static_cast<size_t>(y * w + x)]; };
    int next = 0;
    for (int y = first; y < h; ++y)
        for (int x = first; x < w; ++x) at(x, y) = mask->rows[y][x] ? ++next : 0;
    // Each set pixel starts with a number of its own and takes the smallest among its neighbours
    // until a pass changes nothing. Labels only go down and never reach 0, so the loop ends.
    for (bool changed = true; changed;) {
        changed = false;
        for (int y = first; y < h; ++y)
            for (int x = first; x < w; ++x)
                for (int dy = -1; dy <= 1; ++dy)
                    for (int dx = -1; dx <= 1; ++dx) {
                        const int i = x + dx, j = y + dy;
                        // Without corners, steps in both directions at once are skipped, which
                        // leaves the four neighbours along rows and columns.
                        if (i < first || j < first || i >= w || j >= h || (!corners && dx && dy)) continue;
                        if (at(x, y) && at(i, j) && at(i, j) < at(x, y)) {
                            at(x, y) = at(i, j);
                            changed = true;
                        }
                    }
    }
    return label;
}

/// Whether two labellings name the same regions.
template <class A, class B>
bool agree(const A* a, const B* b, size_t n) {
    // Two maps are needed, since one direction alone would accept merged regions: 1, 1, 2 against
    // 5, 5, 5 passes in there and fails in back. Background has to match background.
    std::map<int64_t, int64_t> there, back;
    for (size_t i = 0; i < n; ++i) {
        const auto x = static_cast<int64_t>(a[i]), y = static_cast<int64_t>(b[i]);
        if ((x == 0) != (y == 0) || there.try_emplace(x, y).first->second != y ||
            back.try_emplace(y, x).first->second != x) {
            return false;
        }
    }
    return true;
}

TEST(SkinShapes, EveryLabellerFindsTheSameRegions) {
    Random random(11);
    for (int round = 0; round < 200; ++round) {
        const int w = random(1, 40), h = random(1, 30), share = random(20, 70);
        const auto n = static_cast<size_t>(w * h);
        const OwnImage mask(nullptr, w, h), wide(nullptr, w, h, 32), labels(nullptr, w, h, 32),
            wide64(nullptr, w, h, 64), labels64(nullptr, w, h, 64);
        fill(mask, [&](int, int) { return random(0, 99) < share ? 255 : 0; });
        // These labellers leave out the first row and column and join across corners.
        const std::vector<int> expected = regionsOf(mask, 1, true);
        kfvideomskd_U1to_I32(mask.get(), wide.get());
        for (int y = 0; y < h; ++y)
            for (int x = 0; x < w; ++x) reinterpret_cast<int64_t*>(wide64->rows[y])[x] = mask->rows[y][x];

        MskdLabelRgn *found = nullptr, *found64 = nullptr;
        const int64_t count =
            kfvideomskd_Connectivity_labeling2(nullptr, wide.get(), 0, labels.get(), &found);
        // Read as one run of w * h values, so the rows of these wide images must follow each other
        // without padding.
        ASSERT_TRUE(agree(reinterpret_cast<int32_t*>(labels->data), expected.data(), n)) << w << " x " << h;
        EXPECT_EQ(kfvideomskd_Connectivity_labeling(nullptr, wide64.get(), 0, labels64.get(), &found64),
                  count);
        ASSERT_TRUE(agree(reinterpret_cast<int64_t*>(labels64->data), expected.data(), n)) << w << " x " << h;

        MskdMask region{mask->data, static_cast<int32_t>(mask->pitch), w, h, 0, 0, w, h};
        std::vector<uint32_t> own(n);
        MskdConnRgn* connected = nullptr;
        ASSERT_EQ(kfvideomskd_GetAllConnectRgn(nullptr, &region, 0, own.data(), &connected), count);
        ASSERT_TRUE(agree(own.data(), expected.data(), n)) << w << " x " << h;
        for (int64_t i = 0; i < count; ++i) {
            EXPECT_EQ(connected[i].left, found[i].left);
            EXPECT_EQ(connected[i].bottom, found[i].bottom);
            // Region i carries the label i + 1, 0 being the background.
            EXPECT_EQ(connected[i].count, std::count(own.begin(), own.end(), i + 1));
        }
        // The labellers allocate these arrays and leave them to the caller.
        for (void* block :
             {static_cast<void*>(found), static_cast<void*>(found64), static_cast<void*>(connected)})
            PlatMemFree(nullptr, block);

        std::vector<int16_t> colours(n);
        std::vector<MskdLabelLink> table(n + 1);
        kfvideomskd_MaskColor(mask->data, w, h, static_cast<int32_t>(mask->pitch), nullptr, 255,
                              colours.data(), table.data(), static_cast<int32_t>(n) + 1);
        std::vector<int> roots(n);
        for (size_t i = 0; i < n; ++i)
            roots[i] = colours[i] ? 1 + (table[static_cast<size_t>(colours[i] - 1)].link & 0x3FFF) : 0;
        // This one starts at row and column 0 and joins along sides only.
        ASSERT_TRUE(agree(roots.data(), regionsOf(mask, 0, false).data(), n)) << w << " x " << h;
        for (size_t i = 0; i < n; ++i) {
            if (!roots[i]) continue;
            const MskdLabelLink& link = table[static_cast<size_t>(roots[i] - 1)];
            EXPECT_EQ(link.size, std::count(roots.begin(), roots.end(), roots[i]));
        }
    }
}

TEST(SkinShapes, HolesAreFilledAndTheBestRegionStays) {
    const OwnImage mask(nullptr, 40, 30), wide(nullptr, 40, 30, 32);
    // A ring, and a bay that is open to the edge.
    fill(mask, [](int x, int y) {
        const bool ring = x >= 5 && x < 15 && y >= 5 && y < 15 && !(x > 7 && x < 12 && y > 7 && y < 12);
        // The bay, columns 25 to 27 from row 21 down, reaches the lower edge, so filling must
        // leave it open, unlike the hole in the ring.
        return ring || (x >= 20 && x < 34 && y >= 12 && !(x > 24 && x < 28 && y > 20)) ? 255 : 0;
    });
    kfvideomskd_U1to_I32(mask.get(), wide.get());
    ASSERT_EQ(kfvideomskd_Region_Filling(nullptr, wide.get(), 0), 0);
    kfvideomskd_I32to_U1(wide.get(), mask.get());
    EXPECT_EQ(mask->rows[9][9], 255);
    EXPECT_EQ(mask->rows[25][26], 0);
    __tag_rect bounds;
    const __tag_rect face{5, 5, 15, 15};
    // The face lies on the ring, which has 100 pixels once filled, yet the larger region wins with
    // 252 - 27 = 225, and the ring is cleared.
    EXPECT_EQ(kfvideomskd_Maxregion_labeling(nullptr, mask.get(), 0, &bounds, &face), 14 * 18 - 3 * 9);
    EXPECT_EQ(bounds.left, 20);
    EXPECT_EQ(mask->rows[9][9], 0);
    EXPECT_EQ(mask->rows[15][22], 255);
}

TEST(SkinShapes, AnyShapeStaysInside) {
    Random random(17);
    for (int i = 0; i < 3000; ++i) {
        const OwnImage image(nullptr, random(1, 40), random(1, 40));
        // Every other round uses coordinates up to 100000, far beyond the image, where squares no
        // longer fit in 32 bits.
        const int reach = i % 2 ? 60 : 100000;
        const __tag_point shape[] = {random.point(reach), random.point(reach), random.point(reach)};
        const int64_t radius = random(-3, reach);
        __tag_rect covered;
        kfvideomskd_FillCircle(image.get(), shape, radius, 255);
        kfvideomskd_FillCircle_Weaken(image.get(), shape, shape[1], radius, 255);
        kfvideomskd_FillEllipse(image.get(), shape, 255);
        kfvideomskd_FillEllipseHalf(image.get(), shape, 255);
        for (const auto fading : {kfvideomskd_FillEllipseHalf_Weaken, kfvideomskd_FillCircleHalf_Weaken}) {
            // The rectangle starts out uninitialised, so the call has to set it even if the shape
            // misses the image.
            fading(image.get(), shape, 255, &covered);
            EXPECT_TRUE(covered.left >= 0 && covered.right <= image->width &&
                        covered.bottom <= image->height);
        }
        // The polygon call gets no image size, only this rectangle, so it has to be cut to the
        // image beforehand.
        const __tag_rect clip = skin::clipped(random.rect(50), image->width, image->height);
        kfvideomskd_FillPolyRgn(nullptr, image->data, static_cast<int32_t>(image->pitch), &clip, shape, 3, 9);
    }
}

TEST(SkinShapes, HalvesAndFadingDiscs) {
    const OwnImage image(nullptr, 40, 40);
    // The ends and the top of a half disc with radius 10 about 20, 20. The row of the ends belongs
    // to it, the topmost point does not.
    const __tag_point half[] = {{10, 20}, {20, 10}, {30, 20}}, centre{20, 20};
    ASSERT_EQ(kfvideomskd_FillCircleHalf(image.get(), half, 255), 0);
    for (const auto& [x, y, value] :
         {std::array{20, 15, 255}, {20, 25, 0}, {13, 20, 255}, {20, 10, 0}, {5, 15, 0}})
        EXPECT_EQ(image->rows[y][x], value) << x << ", " << y;
    // Brightness falls with the distance from the farther of the points 18, 20 and 22, 20 and ends
    // at 10: 200 * (1 - 2 / 10) = 160. The pixel in column 11 is 11 away from the farther one.
    ASSERT_EQ(kfvideomskd_FillCircle_Weaken2(image.get(), &centre, 18, 20, 22, 20, 10, 200), 0);
    EXPECT_NEAR(image->rows[20][20], 160, 1);  // 2 from either point
    EXPECT_NEAR(image->rows[20][17], 100, 1);  // 5 from the farther one
    EXPECT_EQ(image->rows[20][11], 0);
}

TEST(SkinShapes, GapsCloseAndHolesFillWhereTheyMay) {
    const OwnImage mask(nullptr, 30, 24), where(nullptr, 30, 24), wide(nullptr, 30, 24, 32);
    fill(mask, [](int x, int y) { return y >= 8 && y < 16 && (x < 12 || x >= 15) ? 255 : 0; });
    ASSERT_EQ(kfvideomskd_Region_Contact(nullptr, mask.get(), 255), 0);
    EXPECT_EQ(mask->rows[11][13], 255);
    EXPECT_EQ(mask->rows[7][8], 0);
    EXPECT_EQ(mask->rows[8][8], 255);

    fill(mask, [](int x, int y) {
        return x > 4 && x < 16 && y > 4 && y < 16 && !(x > 7 && x < 13 && y > 7 && y < 13) ? 255 : 0;
    });
    // Only columns 8 and 9 of the hole may be filled, which leaves 3 * 5 pixels of it open.
    fill(where, [](int x, int) { return x < 10 ? 255 : 0; });
    kfvideomskd_U1to_I32(mask.get(), wide.get());
    ASSERT_EQ(kfvideomskd_Fill_FaceRegion(nullptr, wide.get(), 0, where.get()), 0);
    EXPECT_EQ(skin::wordsOf(*wide).at(9, 10), 255);
    EXPECT_EQ(skin::wordsOf(*wide).at(10, 10), 0);

    __tag_rect bounds;
    const __tag_rect face{0, 0, 20, 20};
    EXPECT_EQ(kfvideomskd_Maxregion_labeling2(nullptr, wide.get(), 0, &bounds, &face), 11 * 11 - 3 * 5);
    // Bottom is the last row of the region, not the one after it.
    EXPECT_TRUE(bounds.left == 5 && bounds.bottom == 15);
    EXPECT_EQ(skin::wordsOf(*wide).at(9, 10), 255);
    EXPECT_EQ(skin::wordsOf(*wide).at(10, 10), 64);
    // isforeground is a shared variable and keeps the 1 after this test.
    kfvideomskd_Set_Foreground(1);
    EXPECT_EQ(isforeground, 1);
}

}  // namespace
}  // namespace tov::test
