/*
 * Checks polygon filling, size fitting, matrix inversion and the thinning of outlines from 220 to
 * 95 points against small results worked out by hand. Filled polygons become rows of text, so a
 * failed comparison prints both pictures.
 */
#include <gtest/gtest.h>

#include <array>
#include <string>
#include <vector>

#include "support/guarded_plane.h"
#include "tovalin/toolkit/bitmap.h"

namespace tov {
namespace {

using test::GuardedPlane;

TEST(Shapes, PolygonsStayInsideTheirClip) {
    GuardedPlane<uint8_t> map(10, 10);
    const auto draw = [&](__tag_rect clip, std::vector<__tag_point> points) {
        map.fill('.');
        std::vector<int32_t> crossings(points.size());
        Utils_PolyFill(map.plane().data, static_cast<int32_t>(map.plane().pitch), &clip, points.data(),
                       static_cast<int32_t>(points.size()), crossings.data(), '#');
        std::string text;
        for (int y = 0; y < 10; ++y) text += std::string(map.plane().row(y), map.plane().row(y) + 10) + '\n';
        return text;
    };
    const std::string none = "..........\n", square = "..####....\n";
    EXPECT_EQ(draw({0, 0, 10, 10}, {{2, 2}, {6, 2}, {6, 6}, {2, 6}}),
              none + none + none + square + square + square + square + none + none + none);
    // The clip leaves out its right and bottom edges: {3, 4, 6, 7} lets columns 3 to 5 and rows 4
    // to 6 through.
    const std::string part = "...###....\n";
    EXPECT_EQ(draw({3, 4, 6, 7}, {{-100, -100}, {100, -100}, {100, 100}, {-100, 100}}),
              none + none + none + none + part + part + part + none + none + none);
    // Two teeth: four crossings in a row.
    const std::string teeth = "..###.###.\n";
    // Row 4 cuts the outline at x = 2, 5, 6 and 9, which pair up to columns 2 to 4 and 6 to 8.
    const std::string shape =
        draw({0, 4, 10, 5}, {{2, 0}, {5, 0}, {5, 6}, {6, 6}, {6, 0}, {9, 0}, {9, 9}, {2, 9}});
    EXPECT_EQ(shape, none + none + none + none + teeth + none + none + none + none + none);
    EXPECT_EQ(draw({0, 5, 10, 5}, {{0, 0}, {9, 0}, {9, 9}}).find('#'), std::string::npos);
}

TEST(Shapes, SizesMatricesAndOutlines) {
    int32_t w = 0, h = 0;
    for (const auto& [width, height, fitWidth, fitHeight] :
         {std::array{1000, 500, 240, 120}, {500, 1000, 120, 240}, {7, 7, 240, 240}}) {
        // 1000 x 500 is scaled by 240 / 1000 to 240 x 120, while 7 x 7 is enlarged.
        Utils_getFitInSize(width, height, 240, 240, &w, &h);
        EXPECT_EQ(w, fitWidth);
        EXPECT_EQ(h, fitHeight);
    }

    // The determinant of m is 4. That of flat is 1e-7, which is refused and leaves the output at
    // zero.
    const float m[9] = {2, 0, 1, 0, 4, 0, 1, 0, 1}, flat[9] = {1e-7f, 0, 0, 0, 1, 0, 0, 0, 1};
    float inverse[9] = {};
    EXPECT_EQ(inverseMatrix_3x3(flat, inverse), TOV_INVALID);
    EXPECT_EQ(inverse[0], 0);
    ASSERT_EQ(inverseMatrix_3x3(m, inverse), TOV_OK);
    const float expected[9] = {1, 0, -1, 0, 0.25f, 0, -1, 0, 2};
    for (int i = 0; i < 9; ++i) EXPECT_FLOAT_EQ(inverse[i], expected[i]) << i;

    __tag_point outline[220], reduced[95];
    // Each x is its own index, so reduced[to].x tells which point was taken.
    for (int i = 0; i < 220; ++i) outline[i] = {i, -i};
    ASSERT_EQ(outlineConvert220To95(outline, reduced), TOV_OK);
    // The pairs sit around the changes of step, such as three points from 75 on: 148 + 19 * 3 =
    // 205.
    const std::pair<int, int> places[] = {{0, 0},    {18, 36},  {19, 37}, {74, 147},
                                          {75, 148}, {76, 151}, {94, 205}};
    for (const auto& [to, from] : places) EXPECT_EQ(reduced[to].x, from) << to;
    EXPECT_EQ(Utils_ConvertOutline220To95(nullptr, reduced), TOV_INVALID);
}

}  // namespace
}  // namespace tov
