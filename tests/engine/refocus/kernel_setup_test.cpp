/*
 * Checks how a number of levels and the settings become the kernels kept in a RefocusObject.
 * setupKernels() goes by method and effect, and the setupScaleMaps functions are also called
 * directly to look at their diameters, shapes and images. The object carries settings in and
 * kernels out, so a second setup on it has to replace what the first one left.
 */
#include "engine/refocus/kernel_setup.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <functional>

namespace tov {
namespace {

TEST(KernelSetup, ForgetsTheRenderingBefore) {
    const struct { int method, effect; } cases[] = {{0, 0}, {0, 4}, {1, 0}, {1, 2}, {1, 4}, {2, 0}};
    // The four-iterator form of std::equal also fails if the lengths differ, so leftover or
    // missing kernels are noticed.
    const auto same = [](const auto& a, const auto& b, auto equal) {
        return std::equal(a.begin(), a.end(), b.begin(), b.end(), equal);
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << "method " << c.method << ", effect " << c.effect);
        RefocusObject used, fresh;
        for (RefocusObject* r : {&used, &fresh}) {
            r->settings.refocusMethod = c.method;
            r->settings.refocusEffectMode = c.effect;
        }
        // A small setup first, then a large one: whatever survived from 20 levels would differ
        // from the object that has seen only 300.
        ASSERT_EQ(setupKernels(used, 20), Status::ok);
        ASSERT_EQ(setupKernels(used, 300), Status::ok);
        ASSERT_EQ(setupKernels(fresh, 300), Status::ok);
        EXPECT_TRUE(same(used.lumaShapes.shapes, fresh.lumaShapes.shapes,
                         [](const auto& a, const auto& b) { return a.area == b.area; }));
        EXPECT_TRUE(same(used.kernelImages.pixels, fresh.kernelImages.pixels, std::equal_to<>()));
        // Without a mask, every effect still blurs.
        EXPECT_GT(used.lumaShapes.shapes[used.lumaShapes.count() - 1].area, 100);
    }
}

TEST(KernelSetup, TakesDiametersFromTheLevels) {
    // Diameters are odd, so that a kernel has a centre pixel: 4 levels give 5. Chroma gets half
    // the luma diameter, made odd and at least 3: 35 gives 17, 45 gives 22 and so 23, and 5 gives
    // 2 and so 3.
    const struct {
        Status (*setup)(RefocusObject&, int);
        int levels, luma, chroma;
    } cases[] = {{setupScaleMapsStandard, 3, 3, 3},      {setupScaleMapsStandard, 4, 5, 3},
                 {setupScaleMapsStandard, 35, 35, 17},   {setupScaleMapsMode4, 34, 35, 17},
                 {setupScaleMapsMode2, 35, 35, 17},      {setupScaleMapsStandardAlt, 10, 7, 3},
                 {setupScaleMapsStandardAlt, 70, 45, 23}};
    for (const auto& c : cases) {
        RefocusObject r;
        ASSERT_EQ(c.setup(r, c.levels), Status::ok);
        EXPECT_EQ(r.lumaKernelSize, c.luma) << c.levels;
        EXPECT_EQ(r.chromaKernelSize, c.chroma) << c.levels;
        // One shape for each radius from 1 up: a diameter of 35 has 35 / 2 = 17.
        EXPECT_EQ(r.lumaShapes.count(), c.luma / 2);
        EXPECT_EQ(r.chromaShapes.count(), c.chroma / 2);
    }
    for (const auto setup : {setupScaleMapsShared, setupScaleMapsMode2Tail}) {
        RefocusObject r;
        ASSERT_EQ(setup(r, 9), Status::ok);
        EXPECT_EQ(r.kernelImages.count, 4);
    }
}

// A pixel that gathers from above receives the light of what lies above it, so a light there
// spreads downwards. For lights to have the mask's form, the gathering shape must be the mask
// turned by half a circle, while the painted image is the mask itself.
TEST(KernelSetup, PaintsLightsTheOtherWayRoundThanItGathers) {
    // Where the mask's filled third points after 0 to 3 quarter turns: up, left, down, right, with
    // y growing downwards.
    const struct { int x, y; } painted[] = {{0, -1}, {-1, 0}, {0, 1}, {1, 0}};
    for (int degree = 0; degree < 4; ++degree) {
        RefocusObject r;
        matCreate(r.vyrBokehMask, 71, 71, kU8);
        matSetTo(r.vyrBokehMask, {});
        std::fill_n(r.vyrBokehMask.row(0), 24 * 71, uint8_t{255});  // its upper third
        r.settings.vyrBokehDegree = degree;
        // The first call makes the shapes for gathering, the second the images for painting.
        ASSERT_EQ(setupScaleMapsMode4(r, 41), Status::ok);
        ASSERT_EQ(setupScaleMapsShared(r, 41), Status::ok);

        int x = 0, y = 0;
        const KernelShape& shape = r.lumaShapes.shapes[r.lumaShapes.count() - 1];
        for (const KernelRect* k = r.lumaShapes.begin(shape); k != r.lumaShapes.end(shape); ++k) {
            const int area = (k->right - k->left) * (k->bottom - k->top);
            // Sums up the rectangles' centres weighted by area. The right side is exclusive:
            // columns 3 to 7 are left 3 and right 8, with the centre (3 + 8 - 1) / 2 = 5.
            x += area * (k->left + k->right - 1) / 2;
            y += area * (k->top + k->bottom - 1) / 2;
        }
        // Integer division by 10 leaves only the direction: a mean offset of 13 pixels becomes 1,
        // and anything below 10 becomes 0.
        EXPECT_EQ(x / shape.area / 10, -painted[degree].x) << degree;
        EXPECT_EQ(y / shape.area / 10, -painted[degree].y) << degree;

        const Plane<uint8_t> image = r.kernelImages[r.kernelImages.count - 1];
        const int middle = image.width / 2;
        // In an image 41 pixels wide, 12 from the middle is row 20 - 12 = 8, well inside a filled
        // third of about 13 rows. The opposite side must be empty.
        EXPECT_EQ(image.at(middle + 12 * painted[degree].x, middle + 12 * painted[degree].y), 255) << degree;
        EXPECT_EQ(image.at(middle - 12 * painted[degree].x, middle - 12 * painted[degree].y), 0) << degree;
    }
}

TEST(KernelSetup, BoundsTheLargestKernel) {
    RefocusObject r;
    r.settings.refocusMethod = 0;
    ASSERT_EQ(setupKernels(r, 100000), Status::ok);
    // The diameter stops growing here, however many levels are asked for.
    EXPECT_EQ(r.lumaKernelSize, 421);
    r.settings.refocusMethod = 2;
    r.settings.refocusEffectMode = 2;
    EXPECT_EQ(setupKernels(r, 50), Status::unsupported);
}

}  // namespace
}  // namespace tov
