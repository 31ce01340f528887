/*
 * Checks three ways of moving samples between images: splitting interleaved matrices into planes,
 * taking chroma pairs apart on a pool, and copying a corner of one matrix into another.
 */
#include "mat/variants/split.h"

#include "mat/variants/copy_region.h"
#include "support/guarded_plane.h"
#include "support/pools.h"

namespace tov {
namespace {

using test::GuardedPlane;

TEST(Split, GivesEveryChannelItsPlane) {
    for (const int channels : {2, 3}) {
        GuardedPlane<uint8_t> pixels(17 * channels, 5), planes[] = {{17, 5, 2}, {17, 5, 3}, {17, 5, 4}};
        ImageMat src, dst[3];
        const Plane<uint8_t> p = pixels;
        // The matrices only wrap the guarded planes, pitch included, so the split works directly
        // on memory that the planes own.
        matWrapData(src, p.data, 17, 5, static_cast<int>(p.pitch), channels == 2 ? kU8C2 : kU8C3);
        for (int c = 0; c < 3; ++c) {
            const Plane<uint8_t> to = planes[c];
            matWrapData(dst[c], to.data, 17, 5, static_cast<int>(to.pitch), kU8);
        }
        channels == 2 ? matSplit2(src, dst) : matSplit3(src, dst);
        for (int y = 0; y < 5; ++y) {
            for (int i = 0; i < 17 * channels; ++i) {
                // Sample i of a row belongs to channel i % channels of pixel i / channels: with
                // three channels, sample 7 is channel 1 of pixel 2.
                ASSERT_EQ(planes[i % channels].plane().at(i / channels, y), p.at(i, y));
            }
        }
    }
}

TEST(Split, TakesPairsApart) {
    test::Pool pool;
    for (const test::Size s : test::kTrickySizes) {
        GuardedPlane<ChromaPair> src(s.width, s.height);
        GuardedPlane<uint8_t> first(s.width, s.height, 2), second(s.width, s.height, 3);
        deinterleavePlanes(pool, src, first, second);
        for (int y = 0; y < s.height; ++y) {
            for (int x = 0; x < s.width; ++x) {
                // The first plane receives v and the second u; swapping the targets would swap the
                // colours.
                ASSERT_EQ(first.plane().at(x, y), src.plane().at(x, y).v);
                ASSERT_EQ(second.plane().at(x, y), src.plane().at(x, y).u);
            }
        }
    }
}

TEST(CopyRegion, LeavesTheRestAlone) {
    ImageMat src, dst;
    matCreate(src, 5, 9, kU8);
    matCreate(dst, 4, 7, kU8);
    matSetTo(src, {{7}});
    matSetTo(dst, {{1}});
    // The region is given as width and height, 3 x 2, whereas matCreate takes rows before columns.
    // Neither matrix has the region's size, so both strides matter.
    matCopyRegion({3, 2}, src, dst);
    for (int y = 0; y < 4; ++y) {
        for (int x = 0; x < 7; ++x) EXPECT_EQ(dst.row(y)[x], x < 3 && y < 2 ? 7 : 1);
    }
}

}  // namespace
}  // namespace tov
