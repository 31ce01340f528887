/*
 * Checks a blur made of three box means, the single box pass over a stripe of rows, the row steps
 * that pass is built from, and the pass run as a task from a record. Expected values come from the
 * arithmetic of the box, or from comparing two ways to the same result: own or given work memory,
 * whole image or stripes, direct call or task.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <vector>

#include "support/fail.h"
#include "support/guarded_plane.h"
#include "support/pools.h"
#include "tovalin/toolkit/bitmap.h"

namespace tov {
namespace {

using test::GuardedPlane;

TEST(Blur, ThreeMeansOverRepeatedEdges) {
    const test::Pool pool;
    GuardedPlane<uint8_t> src(37, 23), a(37, 23, 2), b(37, 23, 3);
    const auto blur = [&](GuardedPlane<uint8_t>& from, GuardedPlane<uint8_t>& to, int kernel, uint8_t* work,
                          int size) {
        const auto p = from.plane(), q = to.plane();
        return Utils_GaussianBlur(nullptr, pool, p.data, p.width, p.height, static_cast<int32_t>(p.pitch),
                                  q.data, static_cast<int32_t>(q.pitch), kernel, work, size);
    };
    src.fill(0);
    src.plane().at(18, 11) = 255;
    std::vector<uint8_t> work(50 * 33);
    // Kernel 4 must act like kernel 5, and the function finds its own work memory when it gets
    // none.
    ASSERT_EQ(blur(src, a, 4, nullptr, 0), TOV_OK);
    ASSERT_EQ(blur(src, b, 5, work.data(), static_cast<int>(work.size())), TOV_OK);
    EXPECT_EQ(a.pixels(), b.pixels());
    EXPECT_NEAR(a.plane().at(18, 11), 255 * (19 / 125.0) * (19 / 125.0),
                1.5);  // the middle of 1/5 three times
    // Three passes of radius 2 reach 6 pixels, but the weight there is 1/125, and 255 * (19 / 125)
    // / 125 is about 0.3.
    EXPECT_EQ(a.plane().at(18, 11 + 6), 0);

    src.fill(9);
    // The kernel is larger than the image and the result goes over the source; an even picture
    // must still stay even.
    ASSERT_EQ(blur(src, src, 60, nullptr, 0), TOV_OK);
    EXPECT_EQ(src.pixels(), std::vector<uint8_t>(37 * 23, 9));
    ASSERT_EQ(blur(src, a, 1, nullptr, 0), TOV_OK);
    EXPECT_EQ(a.pixels(), src.pixels());
    const test::FailAllocation fail(1);
    EXPECT_EQ(blur(src, b, 7, nullptr, 0), TOV_NO_MEMORY);
}

TEST(Blur, StripesJoinWithoutSeams) {
    GuardedPlane<uint8_t> src(29, 18), whole(29, 18, 2), cut(29, 18, 3);
    const auto stripe = [&](GuardedPlane<uint8_t>& to, int first, int end, int r) {
        // One sum for each column, with r more on both sides and one extra. The odd start value
        // shows that a stripe must clear them itself.
        std::vector<uint32_t> sums(static_cast<size_t>(29 + 2 * r + 1), 12345);
        const auto p = src.plane(), q = to.plane();
        ImageBoxBlur_Stripe(p.data, 29, 18, static_cast<int32_t>(p.pitch), q.data,
                            static_cast<int32_t>(q.pitch), first, end, r, sums.data());
    };
    for (const int r : {0, 1, 7}) {
        stripe(whole, 0, 18, r);
        stripe(cut, 0, 5, r);
        stripe(cut, 5, 18, r);
        EXPECT_EQ(cut.pixels(), whole.pixels());
        if (r == 0) {
            EXPECT_EQ(whole.pixels(), src.pixels());
        }
    }
    src.fill(9);
    stripe(whole, 0, 18, 1);
    EXPECT_EQ(whole.plane().at(5, 5), 8);  // rounded down

    // The same by its parts.
    std::vector<uint32_t> sums(29 + 3);
    // Row 0 counts twice because it stands in for the row above the image. The next call then
    // moves the window from row 0 to row 1 by adding row 2 and taking one row 0 away.
    for (const int y : {0, 0, 1}) boxBlurProcessRow_add(sums.data(), src.plane().row(y), 29, 1);
    boxBlurProcessRow_add_sub(sums.data(), src.plane().row(2), src.plane().row(0), 29, 1);
    // The factor is 2^22 / 9 rounded down, 466033. Nine nines make 81, and 81 * 466033 is just
    // short of 9 * 2^22, hence the 8 above.
    boxBlurProcessRow(cut.plane().row(1), nullptr, sums.data(), 29, 1, (1 << 22) / 9);
    EXPECT_TRUE(std::equal(cut.plane().row(1), cut.plane().row(1) + 29, whole.plane().row(1)));
}

TEST(Blur, RunsAsATask) {
    uint8_t src[25] = {}, direct[25] = {}, byTask[25] = {};
    // The centre of the 5 x 5 image. With radius 1 it reaches index 6, at (1, 1), with about 200 /
    // 9 = 22; checking that for more than zero rules out two untouched buffers that merely agree.
    src[12] = 200;
    uint32_t sums[8];
    ImageBoxBlur_Stripe(src, 5, 5, 5, direct, 5, 1, 4, 1, sums);
    ImageBoxBlurStripeRec record = {0, 9, 5, 5, src, 5, byTask, 5, 1, 4, 1, sums};
    thread_image_box_blur(&record);
    EXPECT_EQ(record.result, 0);
    EXPECT_GT(byTask[6], 0);
    EXPECT_TRUE(std::equal(direct, direct + 25, byTask));
}

}  // namespace
}  // namespace tov
