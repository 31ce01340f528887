/*
 * Searches for the shifts between differently exposed frames of a texture, where the right answer
 * is known. `show` has to fill the frames before `search` hands them to the call for three images;
 * other tests use the calls for two images and for blocks directly. Settings made in the context
 * last for the rest of a test. Two plain tests at the end cover halving a picture and cutting out
 * a grey part of it.
 */
#include "hdr/motion/pyramid_search.h"

#include <gtest/gtest.h>

#include "support/fail.h"
#include "support/hdr/many_frames.h"
#include "support/hdr/shifted_texture.h"
#include "tovalin/toolkit/hdr_motion.h"

namespace tov {
namespace {

struct Found {
    // No test moves a frame by 99, so a 99 that remains means that the result was not written.
    int32_t status, dx2 = 99, dy2 = 99, dx3 = 99, dy3 = 99;
    std::array<int32_t, 4> shifts() const { return {dx2, dy2, dx3, dy3}; }
};

class PyramidSearch : public ::testing::Test {
  protected:
    static constexpr int kWidth = 640, kHeight = 480;

    /// Reference, dark and bright; how the others have to move.
    void show(std::array<int, 4> s, int step = 1, int offset = 0) {
        const double light[] = {1, 0.3, 1.6};
        for (size_t k = 0; k < 3; ++k) {
            // The reference stays in place; frame 1 takes the first pair of shifts and frame 2 the
            // second.
            const int dx = k ? s[2 * k - 2] : 0, dy = k ? s[2 * k - 1] : 0;
            frames_[k] = texture_.plane(kWidth, kHeight, dx, dy, light[k], step);
            // Brings the last bytes to the front, so that each luma sample lies `offset` bytes
            // into its pixel, as in UYVY.
            if (offset) std::rotate(frames_[k].begin(), frames_[k].end() - offset, frames_[k].end());
            // Grown only after the rotation, which would otherwise bring the added zeros to the
            // front.
            frames_[k].resize(frames_[k].size() * 4 / 3 + 64);
        }
    }
    Found search(uint32_t format, int levels, bool inPlace, KmeProgressCallback callback = nullptr,
                 void* user = nullptr, bool third = true) {
        Found f;
        // Starts at 0 for each search, so no state is carried over from other frames.
        int32_t state = 0;
        c_->align.inPlace = inPlace;
        // In bytes: 640 for NV21, but 1280 for YUYV, where luma is every second byte.
        const int pitch = kWidth * searchedLuma(format)->step;
        f.status = KME_DownSampleAlignment3Image(nullptr, c_.get(), frames_[0].data(), frames_[1].data(),
                                                 third ? frames_[2].data() : nullptr, format, 0, kWidth,
                                                 kHeight, pitch, kWidth, kHeight, pitch, &f.dx2, &f.dy2,
                                                 &f.dx3, &f.dy3, &state, levels, 0, callback, user);
        return f;
    }

    test::Texture texture_;
    std::vector<uint8_t> frames_[3];
    test::Context c_ = test::makeContext();
};

TEST_F(PyramidSearch, FindsWholeShiftsOfOtherExposures) {
    const std::array<int, 4> moved{13, -7, -22, 5};
    show(moved);
    for (const int gradients : {0, 1}) {
        c_->align.gradientMaps = gradients;
        c_->align.tilingLevel = 9;
        const Found f = search(TOV_NV21, 4, false);
        EXPECT_EQ(f.status, TOV_OK);
        EXPECT_EQ(f.shifts(), moved) << gradients;
        // Without a third frame its shift is reported as 0 rather than left unwritten.
        const Found two = search(TOV_NV21, 4, false, nullptr, nullptr, false);
        EXPECT_EQ(two.shifts(), (std::array<int, 4>{13, -7, 0, 0})) << gradients;
        // The count makes sure that there were allocations to fail; a search without any would
        // pass unnoticed.
        EXPECT_GT(test::failEachAllocation([&] { return search(TOV_NV21, 3, false).status; }), 3);
    }
}

TEST_F(PyramidSearch, ReadsFramesWhereTheyLieAndDoublesTheLastLevel) {
    // All shifts are even, because a doubled result can't be odd: 14 comes from a 7 on the last
    // level.
    const std::array<int, 4> moved{14, -6, -22, 8};
    for (const uint32_t format : {TOV_I420, TOV_YUYV, TOV_UYVY}) {
        const Samples& luma = *searchedLuma(format);
        show(moved, luma.step, luma.offset);
        EXPECT_EQ(search(format, 5, true).shifts(), moved) << std::hex << format;
    }
}

TEST_F(PyramidSearch, OfTwoFramesTakesTheOneThatTheSceneNeeds) {
    show({9, 4, -3, -10});
    c_->align.tilingLevel = 9;
    // The need also serves as the index of the frame, which works only while kNeedsDark is 1 and
    // kNeedsBright is 2.
    for (const int need : {kNeedsDark, kNeedsBright}) {
        c_->align.exposureNeed = need;
        int32_t dx, dy, state = 0;
        ASSERT_EQ(KME_DownSampleAlignment2Image(nullptr, c_.get(), frames_[0].data(), frames_[need].data(),
                                                TOV_NV12, 0, kWidth, kHeight, kWidth, kWidth, kHeight, kWidth,
                                                &dx, &dy, &state, 4, 0, nullptr, nullptr),
                  TOV_OK);
        EXPECT_EQ(dx, need == kNeedsDark ? 9 : -3);
        EXPECT_EQ(dy, need == kNeedsDark ? 4 : -10);
    }
}

TEST_F(PyramidSearch, SearchesBlocksInTheCallersMemory) {
    show({6, -3, -5, 2});
    std::vector<uint8_t> scratch(200000);
    int32_t used = 0, state = 0, s[4];
    // Row 100, column 200. The block of 256 by 256 ends at row 356 and column 456, well inside the
    // frame.
    const int corner = 100 * kWidth + 200;
    ASSERT_EQ(KME_DownSampleAlignment3ImageLocal(nullptr, c_.get(), frames_[0].data() + corner,
                                                 frames_[1].data() + corner, frames_[2].data() + corner, 0, 0,
                                                 0, 0, kWidth, 256, 256, kWidth, s, s + 1, s + 2, s + 3,
                                                 &state, 3, 0, scratch.data(), &used, 1, nullptr, nullptr),
              TOV_OK);
    EXPECT_EQ(std::vector<int>(s, s + 4), (std::vector<int>{6, -3, -5, 2}));
    // More than 0 shows that the working memory really came out of `scratch`.
    EXPECT_GT(used, 0);
    EXPECT_LE(used, 200000);
}

TEST_F(PyramidSearch, StopsWhenTheCallbackSaysSo) {
    show({2, 2, 2, 2});
    // Captures nothing, as it has to convert to a plain function pointer; the value to stop at
    // comes through `user`.
    const auto stopAt = [](int32_t value, int32_t, void* user) {
        return value == *static_cast<int*>(user) ? 6 : 0;
    };
    for (int stop : {0, 1}) {
        // The context is shared by both rounds and keeps its progress, so the second would
        // otherwise start where the first stopped.
        c_->outcome.progress = 0;
        const Found f = search(TOV_NV21, 5, true, stopAt, &stop);
        EXPECT_EQ(f.status, 6);
        EXPECT_EQ(f.dx2, 99) << "results stay as they were";
    }
}

TEST_F(PyramidSearch, FramesThatShowNothingStayWhereTheyAre) {
    show({13, -7, -22, 5});
    // A black frame offers nothing to match, and the answer has to be 0 instead of some chance
    // shift.
    std::fill(frames_[1].begin(), frames_[1].end(), 0);
    EXPECT_EQ(search(TOV_NV21, 2, false).dx2, 0);
    EXPECT_EQ(search(TOV_NV21, 2, false).dy2, 0);
}

TEST(DownImage, HoldsRoundedMeans) {
    // Two rows of 5 bytes, of which the 99 at the end is padding and must not count. The means are
    // 11 / 4 = 2.75, rounded to 3, and 101 / 4 = 25.25, rounded to 25.
    const uint8_t src[] = {1, 2, 10, 20, 99, 4, 4, 30, 41, 99};
    uint8_t dst[2];
    KME_CreateDownImage(src, 5, 0, dst, 2, 1);
    EXPECT_EQ(dst[0], 3);
    EXPECT_EQ(dst[1], 25);
}

TEST(CropToGray, IsBlackOutsideTheFrame) {
    const test::Texture texture;
    for (const uint32_t format : {TOV_NV21, TOV_UYVY}) {
        const Samples& luma = *searchedLuma(format);
        std::vector<uint8_t> frame = texture.plane(20, 10, 0, 0, 1, luma.step);
        // Puts luma at its offset within the pixel; for an offset of 0 nothing is inserted.
        frame.insert(frame.begin(), static_cast<size_t>(luma.offset), 0);
        // The part hangs over the top left and the bottom right corner, lies fully inside, ending
        // at the last row (3 + 7 = 10), and then misses the frame to the left, to the right and
        // below.
        for (const auto [left, top] : {std::array{-3, -2}, {15, 6}, {4, 3}, {-30, 0}, {25, 0}, {0, 12}}) {
            uint8_t part[8 * 7];
            KME_CropImageToGrayImage(frame.data(), 20, 10, 20 * luma.step, part, 8, 7, 8, left, top, format);
            for (int y = 0; y < 7; ++y)
                for (int x = 0; x < 8; ++x) {
                    const int fx = left + x, fy = top + y;
                    const bool inside = fx >= 0 && fx < 20 && fy >= 0 && fy < 10;
                    ASSERT_EQ(
                        part[8 * y + x],
                        inside ? frame[static_cast<size_t>((20 * fy + fx) * luma.step + luma.offset)] : 0)
                        << left << ' ' << top << ": " << x << ' ' << y;
                }
        }
    }
}

}  // namespace
}  // namespace tov
