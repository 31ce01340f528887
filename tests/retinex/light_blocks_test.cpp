// The enhancer with blocks of 4 x 4 and 8 x 8 pixels.
#include <gtest/gtest.h>

#include <cmath>
#include <random>

#include "picture.h"
#include "retinex/enhance.h"
#include "retinex/up_sample.h"
#include "support/fail.h"
#include "support/pools.h"

namespace tov {
namespace {

using test::Picture;
using test::Yuv;

constexpr int64_t kFormats[] = {KDL_UYVY, KDL_YUY2, KDL_NV12, KDL_NV21, KDL_NV16, KDL_I420, KDL_I422};

TEST(UpSample, HalvesTheWayRoundingDown) {
    const auto row = [](std::vector<int16_t> src, auto upSample, int factor) {
        std::vector<int16_t> out(src.size() * factor, -1);
        upSample(src.data(), static_cast<int>(src.size()), out.data());
        return out;
    };
    using Row = std::vector<int16_t>;
    EXPECT_EQ(row({0, 8}, upSampleRow<4>, 4), (Row{0, 2, 4, 6, 8, 8, 8, 8}));
    EXPECT_EQ(row({9, 0}, upSampleRow<4>, 4), (Row{9, 6, 4, 2, 0, 0, 0, 0}));
    EXPECT_EQ(row({3, 4}, upSampleRow<2>, 2), (Row{3, 3, 4, 4}));
    EXPECT_EQ(row({7}, upSampleRow<4>, 4), (Row{7, 7, 7, 7}));

    const Row mean{0, 8}, variance{3, 4};
    Row pairs(8);
    kdlMeanVarUpSample_4X4(mean.data(), variance.data(), 2, pairs.data());
    EXPECT_EQ(pairs, (Row{0, 3, 4, 3, 8, 4, 8, 4}));
    kdlMeanVarUpSample_2X2(mean.data(), variance.data(), 2, pairs.data());
    EXPECT_EQ(Row(pairs.begin(), pairs.begin() + 4), (Row{0, 3, 8, 4}));
    kdlMeanVarUpSample_Interp_8X8(mean.data(), variance.data(), 1, pairs.data());
    EXPECT_EQ(Row(pairs.begin(), pairs.begin() + 2), (Row{1, 6}));
}

/// Row pairs as a walk over the picture finds them that keeps the last two measured rows, and their middle.
template <int Factor>
std::vector<std::vector<int16_t>> walk(Plane<const int16_t> plane, int height) {
    using Row = std::vector<int16_t>;
    const auto upSampled = [&](int y) {
        Row out(Factor * plane.width);
        upSampleRow<Factor>(plane.row(y), plane.width, out.data());
        return out;
    };
    const auto mean = [](const Row& a, const Row& b) {
        Row out(a.size());
        for (size_t i = 0; i < a.size(); ++i) out[i] = static_cast<int16_t>((a[i] + b[i]) >> 1);
        return out;
    };
    const int block = 2 * Factor;
    Row above = upSampled(0);
    std::vector<Row> pairs{above};
    for (int y = 0; y < height - 2 * block + 1; y += block) {
        const Row below = upSampled(y / block + 1), middle = mean(above, below);
        if (Factor == 4) pairs.push_back(mean(middle, above));
        pairs.push_back(middle);
        if (Factor == 4) pairs.push_back(mean(middle, below));
        pairs.push_back(below);
        above = below;
    }
    while (std::ssize(pairs) < height / 2) pairs.push_back(above);
    return pairs;
}

TEST(LightRows, AgreeWithAWalkOverThePicture) {
    std::mt19937 random(4);
    for (const LightBlocks blocks : {LightBlocks::of4, LightBlocks::of8})
        for (int height = 8; height < 60; height += 2) {
            const int side = 1 << static_cast<int>(blocks), rows = (height + side - 1) / side, width = 5;
            LocalLight light;
            light.pixels = Buf<int16_t>::alloc(3 * rows * width);
            for (int16_t& p : light.pixels) p = static_cast<int16_t>(random() % 5800);
            const auto part = [&](int i) {
                return Plane<int16_t>{light.pixels.data() + i * rows * width, width, rows, 2 * width};
            };
            light.mean = part(0), light.deviation = part(1), light.dark = part(2);
            light.factor = side / 2;
            light.lastRow = height / side - 1;
            const LightRows found(light, 2);
            const auto expected = side == 4 ? walk<2>(light.dark, height) : walk<4>(light.dark, height);
            for (int pair = 0; pair < height / 2; ++pair) {
                const int16_t* const row = found.at(pair, 1).dark;
                ASSERT_TRUE(std::equal(expected[pair].begin(), expected[pair].end(), row))
                    << side << ", " << height << ", " << pair;
            }
        }
}

LightResult light(Picture& picture, LightBlocks blocks, QcvParallelPool* pool = nullptr, int borderReduce = 0,
                  const LightProgress& progress = {}) {
    _tag_KDLSCENEINFO scene;
    scene.borderReduceRate = borderReduce;
    EXPECT_EQ(kdlGetSceneLuminance(picture.image, SceneMeasure::luma, scene), Status::ok);
    return enhance(pool, picture.image, scene, LightGains(1), progress, blocks);
}

/// A dim wall with a pattern, and a white window in it.
Yuv room(int x, int y) {
    if (x >= 60 && x < 100 && y >= 40 && y < 80) return {235, 128, 128};
    return {28 + x / 8 + (x / 4 + y / 4) % 2 * 6, 118, 146};
}

TEST(LightBlocks, BrightenAsTheSmallOnesDo) {
    for (const int64_t format : kFormats)
        for (const LightBlocks blocks : {LightBlocks::of4, LightBlocks::of8}) {
            SCOPED_TRACE(testing::Message() << format << ", " << static_cast<int>(blocks));
            Picture even(format, 64, 48), coarse(format, 160, 120), fine(format, 160, 120);
            even.fill([](int, int) { return Yuv{60, 120, 150}; });
            Picture evenFine(format, 64, 48);
            evenFine.fill([](int, int) { return Yuv{60, 120, 150}; });
            ASSERT_EQ(light(even, blocks), Status::ok);
            ASSERT_EQ(light(evenFine, LightBlocks::of2), Status::ok);
            EXPECT_TRUE(even.pixels() == evenFine.pixels()) << "without places of their own";

            coarse.fill(room);
            fine.fill(room);
            ASSERT_EQ(light(coarse, blocks), Status::ok);
            ASSERT_EQ(light(fine, LightBlocks::of2), Status::ok);
            double off = 0, brightened = 0;
            for (int y = 0; y < 120; ++y)
                for (int x = 0; x < 160; ++x) {
                    off += std::abs(coarse.at(x, y).y - fine.at(x, y).y);
                    brightened += std::abs(fine.at(x, y).y - room(x, y).y);
                }
            EXPECT_LT(off, 0.2 * brightened);
        }
}

TEST(LightBlocks, SpareTheCornersWhereTheLayoutDoes) {
    for (const int64_t format : {KDL_YUY2, KDL_UYVY, KDL_NV21}) {
        const auto corner = [&](int borderReduce) {
            Picture picture(format, 256, 256);
            picture.fill([](int, int) { return Yuv{40, 100, 150}; });
            EXPECT_EQ(light(picture, LightBlocks::of4, nullptr, borderReduce), Status::ok);
            return picture.at(0, 0);
        };
        const Yuv full = corner(0), reduced = corner(80);
        if (format == KDL_UYVY) {
            EXPECT_EQ(full, reduced);
        } else {
            EXPECT_EQ(reduced.y < full.y, format == KDL_YUY2) << "the colour alone in two planes";
            EXPECT_LT(reduced.v, full.v);
        }
    }
}

TEST(LightBlocks, WriteOnlyPixelsWhateverTheSizeAndThreads) {
    test::Pool pool;
    for (const int64_t format : kFormats)
        for (const LightBlocks blocks : {LightBlocks::of4, LightBlocks::of8})
            for (const auto& [width, height] : {std::pair{8, 8}, {10, 14}, {62, 34}, {142, 134}}) {
                Picture alone(format, width, height), threaded(format, width, height);
                alone.fill(room);
                threaded.fill(room);
                EXPECT_EQ(light(alone, blocks, nullptr, 50), Status::ok);
                EXPECT_EQ(light(threaded, blocks, pool, 50), Status::ok);
                EXPECT_TRUE(alone.pixels() == threaded.pixels())
                    << format << ": " << width << " x " << height;
                EXPECT_TRUE(alone.guarded()) << format << ": " << width << " x " << height;
            }
    Picture small(KDL_NV21, 6, 20);
    small.fill(room);
    EXPECT_EQ(light(small, LightBlocks::of8), Status::invalid);
    test::failEachAllocation([](auto fromHere) {
        Picture picture(KDL_NV21, 64, 48);
        picture.fill(room);
        _tag_KDLSCENEINFO scene;
        const LightGains gains(1);
        EXPECT_EQ(kdlGetSceneLuminance(picture.image, SceneMeasure::luma, scene), Status::ok);
        fromHere();
        return enhance(nullptr, picture.image, scene, gains, {}, LightBlocks::of8).number();
    });
}

TEST(LightBlocks, ReportAfterWholeBlocksAndStopOnRequest) {
    struct Host {
        std::vector<int> percents;
        int stopAt;
    };
    const auto listen = [](int64_t percent, int64_t, void* user) -> int64_t {
        Host& host = *static_cast<Host*>(user);
        host.percents.push_back(static_cast<int>(percent));
        return percent >= host.stopAt;
    };
    Picture picture(KDL_NV21, 64, 400);
    picture.fill(room);
    Host patient{{}, 1000}, hasty{{}, 60};
    EXPECT_EQ(light(picture, LightBlocks::of8, nullptr, 0, {listen, &patient}), Status::ok);
    // 30 + 70 y / 400 after the block from row y on.
    EXPECT_EQ(patient.percents, (std::vector<int>{20, 30, 41, 51, 60, 70, 80, 90}));
    EXPECT_EQ(light(picture, LightBlocks::of8, nullptr, 0, {listen, &hasty}), LightResult::stopped());
    EXPECT_EQ(hasty.percents.back(), 60);
}

}  // namespace
}  // namespace tov
