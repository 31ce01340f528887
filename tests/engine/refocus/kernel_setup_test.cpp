#include "engine/refocus/kernel_setup.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <functional>

namespace tov {
namespace {

TEST(KernelSetup, ForgetsTheRenderingBefore) {
    const struct { int method, effect; } cases[] = {{0, 0}, {0, 4}, {1, 0}, {1, 2}, {1, 4}, {2, 0}};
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

TEST(KernelSetup, BoundsTheLargestKernel) {
    RefocusObject r;
    r.settings.refocusMethod = 0;
    ASSERT_EQ(setupKernels(r, 100000), Status::ok);
    EXPECT_EQ(r.lumaKernelSize, 421);
    r.settings.refocusMethod = 2;
    r.settings.refocusEffectMode = 2;
    EXPECT_EQ(setupKernels(r, 50), Status::unsupported);
}

}  // namespace
}  // namespace tov
