/*
 * Runs whole refocus calls through the public functions and compares the pictures they give. One
 * rendered room serves all tests; for each of them SetUp makes a new context, loads a depth map a
 * quarter the room's size and fills out_ with the source. refocus then renders from the room into
 * out_, which destination describes as an image. Many tests render the same request twice, under
 * conditions that must not matter, and ask for equal bytes: a used and a new context, another
 * pool, memory that was missing for a while.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <functional>
#include <numeric>
#include <utility>
#include <vector>

#include "engine/context/context.h"
#include "engine/refocus.h"
#include "engine/refocus/attach.h"
#include "mat/box_filter.h"
#include "support/fail.h"
#include "support/scene/scene.h"

namespace tov {
namespace {

constexpr int kWidth = 1200, kHeight = 900;

/// A photographed room with its true depth, as a host loads it: no matching involved.
class Refocus : public testing::Test {
  protected:
    static void SetUpTestSuite() {
        // Rendered once for the whole suite, so tests only read it; those that need other pixels
        // change a copy.
        shot_ = new scene::Shot(photograph(scene::livingRoom(), scene::phoneRig(kWidth, kHeight)));
    }
    static void TearDownTestSuite() { delete shot_; }

    void SetUp() override {
        // Some tests call SetUp themselves to get an unused context. It overwrites context_, so
        // they first call TearDown or keep the old pointer.
        ASSERT_EQ(TOVZVK_Init(&context_, 1), 0);
        ASSERT_EQ(load(context_, 4, false), 0);
        // As out_ begins as the source, a call that writes nothing looks like a sharp copy. Tests
        // that care about this fill out_ with something else first.
        out_ = shot_->main.pixels;
    }
    /// The depth of every `step`th pixel, or with near and far exchanged.
    static int32_t load(TovZvkContext* context, int step, bool inverted) {
        const int width = kWidth / step, height = kHeight / step;
        std::vector<uint8_t> depth(static_cast<size_t>(width) * height);
        for (int y = 0; y < height; ++y)
            for (int x = 0; x < width; ++x) {
                // The depth is held at 900 or more, so near is at most 222 and both forms fit into
                // a byte: 255 - 222 = 33 and 30 + 222 = 252. Without inversion near things get
                // small values; at a depth of 2000 it is 155, or 130 when inverted.
                const float near = 200000 / std::max(trueDepth(step * x, step * y), 900.0f);
                depth[y * width + x] = static_cast<uint8_t>(inverted ? 30 + near : 255 - near);
            }
        __tag_PXFR_OFFSCREEN map{};
        map.format = TOV_GRAY8;
        map.width = map.pitches[0] = width;
        map.height = height;
        // The vector ends with this function, so later renderings rely on the context having its
        // own copy.
        map.planes[0] = depth.data();
        return TOVZVK_LoadDisparityMap(context, &map);
    }
    void TearDown() override { TOVZVK_Uninit(&context_); }

    static float trueDepth(int x, int y) { return shot_->depth[y * kWidth + x]; }
    const __tag_PXFR_OFFSCREEN& source() const { return shot_->main.image; }
    // Describes out_ in the layout of the source, with each plane at the same offset. The pointers
    // hold for out_ as it is now, so it has to be called again after out_ has been assigned a new
    // vector.
    __tag_PXFR_OFFSCREEN destination() {
        __tag_PXFR_OFFSCREEN image = source();
        for (int i = 0; i < 2; ++i)
            image.planes[i] = out_.data() + (source().planes[i] - shot_->main.pixels.data());
        return image;
    }
    int32_t refocus(_tag_REFOCUS_PARAM request) {
        const __tag_PXFR_OFFSCREEN to = destination();
        return TOVZVK_DoRefocus(context_, nullptr, 0, &source(), &request, &to);
    }
    /// How much detail a patch of 40 x 40 pixels has left.
    double detail(const __tag_PXFR_OFFSCREEN& image, int left, int top) const {
        // Sums the steps from each pixel to its right and lower neighbour, so it is 0 for an even
        // patch. It reads one column and one row beyond the patch, which therefore has to stay
        // clear of the picture's edge.
        double sum = 0;
        for (int y = top; y < top + 40; ++y)
            for (int x = left; x < left + 40; ++x) {
                const uint8_t* const p = image.planes[0] + y * image.pitches[0] + x;
                sum += std::abs(p[0] - p[1]) + std::abs(p[0] - p[image.pitches[0]]);
            }
        return sum;
    }

    static inline scene::Shot* shot_;
    TovZvkContext* context_ = nullptr;
    std::vector<uint8_t> out_;
};

constexpr __tag_point kSubject{400, 620}, kWall{800, 60};

TEST_F(Refocus, KeepsTheFocusAndBlursTheRest) {
    for (const int method : {0, 1, 2}) {
        SCOPED_TRACE(method);
        ASSERT_EQ(TOVZVK_SetRefocusMethod(context_, method), 0);
        ASSERT_EQ(refocus({kSubject.x, kSubject.y, 80}), 0);
        const auto blurred = destination();
        // What is in focus has to be the source byte by byte, not just similar.
        for (int y = kSubject.y; y < kSubject.y + 40; ++y)
            for (int x = kSubject.x; x < kSubject.x + 40; ++x)
                ASSERT_EQ(blurred.planes[0][y * blurred.pitches[0] + x],
                          source().planes[0][y * source().pitches[0] + x])
                    << x << " " << y;
        EXPECT_LT(detail(blurred, kWall.x, kWall.y), 0.1 * detail(source(), kWall.x, kWall.y));

        // The same two patches with their roles exchanged, so neither can pass for being plain or
        // detailed by itself.
        ASSERT_EQ(refocus({kWall.x, kWall.y, 80}), 0);
        EXPECT_GT(detail(destination(), kWall.x, kWall.y), 0.95 * detail(source(), kWall.x, kWall.y));
        EXPECT_LT(detail(destination(), kSubject.x, kSubject.y),
                  0.3 * detail(source(), kSubject.x, kSubject.y));
    }
}

/// With the range of a measured depth, the strength follows from how far things are from the focus.
TEST_F(Refocus, MeasuredDepthDecidesTheStrength) {
    Depth& depth = context_->depth;
    const Plane<uint8_t> map = depth.disparityMap8.plane();
    int farthest = 0;
    for (int y = 0; y < map.height; ++y)
        farthest = std::max<int>(farthest, *std::max_element(map.row(y), map.row(y) + map.width));
    // Raises the whole map so that its farthest value becomes 255. Differences stay as they are,
    // and no value can wrap because the largest just reaches the limit.
    for (int y = 0; y < map.height; ++y)
        for (int x = 0; x < map.width; ++x) map.at(x, y) += 255 - farthest;
    depth.disparityRange = 40;
    depth.disparityOffset = 10;

    // Where every pixel within 8 belongs to the subject, but not within 16.
    const float subject = trueDepth(kSubject.x, kSubject.y);
    ImageMat mask, near, far;
    ASSERT_TRUE(matTryCreate(mask, kHeight, kWidth, kU8) && matTryCreate(near, kHeight, kWidth, kU8) &&
                matTryCreate(far, kHeight, kWidth, kU8));
    for (int y = 0; y < kHeight; ++y)
        for (int x = 0; x < kWidth; ++x)
            mask.row(y)[x] = std::fabs(trueDepth(x, y) - subject) < 200 ? 255 : 0;
    ASSERT_EQ(boxFilter(nullptr, mask.plane(), near.plane(), 8), Status::ok);
    ASSERT_EQ(boxFilter(nullptr, mask.plane(), far.plane(), 16), Status::ok);

    ASSERT_EQ(refocus({kSubject.x, kSubject.y, 80}), 0);
    const float fromSubject = context_->autoBlurFactor;
    int rim = 0, changed = 0;
    for (int y = 0; y < kHeight; ++y)
        for (int x = 0; x < kWidth; ++x) {
            // Near is 255 only where the whole box of radius 8 lies on the subject, and far is
            // less where the wider box doesn't. That leaves a band some 8 to 16 pixels inside the
            // subject's border. Fewer than one in 50 of its pixels may change by more than 8, so
            // of 10000 fewer than 200.
            if (near.row(y)[x] < 255 || far.row(y)[x] == 255) continue;
            const auto at = static_cast<size_t>(y * kWidth + x);
            ++rim;
            changed += std::abs(out_[at] - shot_->main.pixels[at]) > 8;
        }
    EXPECT_GT(rim, 10000);
    EXPECT_LT(changed, rim / 50);

    ASSERT_EQ(refocus({kWall.x, kWall.y, 80}), 0);
    // The factor was saved before this rendering, which sets it anew. With the wall in focus it
    // has to come out at least a tenth lower than with the subject.
    EXPECT_LT(context_->autoBlurFactor, 0.9f * fromSubject);
}

TEST_F(Refocus, OtherFormatsGiveTheSamePicture) {
    const _tag_REFOCUS_PARAM request{kSubject.x, kSubject.y, 60};
    ASSERT_EQ(refocus(request), 0);
    const std::vector<uint8_t> expected = out_;
    std::vector<uint8_t> memory[2];
    const auto image = [&](int i, uint32_t format) {
        // The packed formats take 3 bytes a pixel in one plane; the others have rows of luma
        // followed by a plane of interleaved chroma with the same pitch. The buffer is sized for
        // the larger need and serves both.
        const bool packed = format == TOV_BGR888 || format == TOV_RGB888;
        memory[i].resize(3 * kWidth * kHeight);
        __tag_PXFR_OFFSCREEN m{};
        m.format = format;
        m.width = kWidth;
        m.height = kHeight;
        m.planes[0] = memory[i].data();
        m.planes[1] = packed ? nullptr : m.planes[0] + kWidth * kHeight;
        m.pitches[0] = packed ? 3 * kWidth : kWidth;
        m.pitches[1] = packed ? 0 : kWidth;
        return m;
    };
    for (const uint32_t from : {TOV_NV12, TOV_NV21, TOV_BGR888, TOV_RGB888})
        for (const uint32_t to : {TOV_NV12, TOV_NV21, TOV_BGR888, TOV_RGB888}) {
            SCOPED_TRACE(testing::Message() << std::hex << from << " to " << to);
            const auto in = image(0, from), out = image(1, to);
            // The source is converted to the one format, rendered into the other and converted
            // back to its own, so all 16 pairs can be compared with the same expected bytes.
            ASSERT_EQ(copyUnblurred(nullptr, source(), in), Status::ok);
            ASSERT_EQ(TOVZVK_DoRefocus(context_, nullptr, 0, &in, &request, &out), 0);
            ASSERT_EQ(copyUnblurred(nullptr, out, destination()), Status::ok);
            double difference = 0;
            for (size_t i = 0; i < expected.size(); ++i) difference += std::abs(expected[i] - out_[i]);
            // Colours are rounded on each way.
            EXPECT_LT(difference / static_cast<double>(expected.size()), 1);
        }
}

/// What is kept of a picture must not outlive it, also when it has only got a date stamp.
TEST_F(Refocus, NoticesASmallEdit) {
    // The copied image still points into the pixels of the room. Its planes are moved to the copy,
    // or the edit below would change the room for all later tests.
    scene::Frame edited = shot_->main;
    for (int i = 0; i < 2; ++i)
        edited.image.planes[i] = edited.pixels.data() + (source().planes[i] - shot_->main.pixels.data());
    const _tag_REFOCUS_PARAM request{kSubject.x, kSubject.y, 80};
    const auto render = [&] {
        const __tag_PXFR_OFFSCREEN to = destination();
        EXPECT_EQ(TOVZVK_DoRefocus(context_, nullptr, 0, &edited.image, &request, &to), 0);
        return out_;
    };
    render();
    // A white box of 200 x 28 pixels, small beside the 1200 x 900 of the picture. The second
    // rendering has to take it in, although all else is as before.
    for (int y = 34; y < 62; ++y) std::fill_n(edited.image.planes[0] + y * kWidth + 500, 200, uint8_t{255});
    const std::vector<uint8_t> again = render();
    // A new context has kept nothing of the unedited picture, so it shows what the second
    // rendering should have been.
    TearDown();
    SetUp();
    EXPECT_TRUE(render() == again);
}

TEST_F(Refocus, ColoursReachTheEdgesOfOddSides) {
    // With odd sides the last column and the last row have no partner for a chroma pixel of 2 x 2.
    // A white picture has to stay white there too, both when it is only copied at strength 0 and
    // when it is blurred.
    constexpr int kOddWidth = 401, kOddHeight = 301;
    std::vector<uint8_t> white(3 * kOddWidth * kOddHeight, 255), out(white.size());
    const __tag_PXFR_OFFSCREEN from{TOV_RGB888, kOddWidth, kOddHeight, {white.data()}, {}};
    for (const int strength : {0, 60}) {
        for (const uint32_t format : {TOV_RGB888, TOV_BGR888}) {
            const __tag_PXFR_OFFSCREEN to{format, kOddWidth, kOddHeight, {out.data()}, {}};
            const _tag_REFOCUS_PARAM request{130, 200, strength};
            // Zeros make a byte that isn't written fail the check of the minimum.
            std::fill(out.begin(), out.end(), uint8_t{0});
            ASSERT_EQ(TOVZVK_DoRefocus(context_, nullptr, 0, &from, &request, &to), 0);
            EXPECT_GT(*std::min_element(out.begin(), out.end()), 250) << strength;
        }
    }
}

TEST_F(Refocus, TakesPitchZeroForRowsWithoutGaps) {
    const _tag_REFOCUS_PARAM request{kSubject.x, kSubject.y, 60};
    ASSERT_EQ(refocus(request), 0);
    // Puts the source back into out_, so the second call can't pass on what the first one left.
    // The destination is described after that, when the new pixels are in place.
    const std::vector<uint8_t> expected = std::exchange(out_, shot_->main.pixels);
    __tag_PXFR_OFFSCREEN from = source(), to = destination();
    for (__tag_PXFR_OFFSCREEN* const image : {&from, &to}) {
        // Zero can stand for this pitch only because the rows have no gaps.
        ASSERT_EQ(image->pitches[0], kWidth);
        image->pitches[0] = image->pitches[1] = 0;
    }
    ASSERT_EQ(TOVZVK_DoRefocus(context_, nullptr, 0, &from, &request, &to), 0);
    EXPECT_TRUE(out_ == expected);
}

TEST_F(Refocus, EarlierPicturesLeaveNothingBehind) {
    const struct {
        const char* name;
        std::function<int32_t(TovZvkContext*)> change;
    } steps[] = {
        {"new", [](auto) { return 0; }},
        {"another method", [](auto c) { return TOVZVK_SetRefocusMethod(c, 0); }},
        {"painted lights", [](auto c) { return TOVZVK_SetRefocusMethod(c, 1); }},
        {"coloured lights", [](auto c) { return TOVZVK_SetEnhanceColorSpotLevel(c, 2); }},
        {"lights as they are", [](auto c) { return TOVZVK_SetEnhanceColorSpotLevel(c, 0); }},
        {"trails", [](auto c) { return TOVZVK_SetRefocusEffectMode(c, 2); }},
        {"discs", [](auto c) { return TOVZVK_SetRefocusEffectMode(c, 0); }},
        {"few lights", [](auto c) { return TOVZVK_SetRemoveLargeShineArea(c, 1); }},
        {"larger lights",
         [](auto c) { return TOVZVK_SetRemoveLargeShineAreaParam(c, 25, 50, 9, 5, 0.2f, 2); }},
        {"quarter size", [](auto c) { return TOVZVK_SetbBigBokeh(c, 1); }},
        {"full size", [](auto c) { return TOVZVK_SetbBigBokeh(c, 0) + TOVZVK_SetbRefocusNoDownScale(c, 1); }},
        {"soft edges", [](auto c) { return TOVZVK_SetShineMode(c, 1); }},
        {"stronger", [](auto c) { return TOVZVK_SetMaxBlurLevel(c, 300); }},
        {"a wide range", [](auto c) { return TOVZVK_SetDOFRangeChangePara(c, 1, 100, 20, 5); }},
        {"the usual range", [](auto c) { return TOVZVK_SetDOFRangeChangePara(c, 0, 100, 20, 5); }},
        {"another depth", [](auto c) { return load(c, 4, true); }},
        {"a larger one", [](auto c) { return load(c, 3, false); }},
        {"a focus by value", [](auto c) { return TOVZVK_SetFocusDepthVal(c, 120); }},
        {"a larger one again", [](auto c) { return load(c, 2, true); }},
    };
    const _tag_REFOCUS_PARAM requests[] = {{kSubject.x, kSubject.y, 90}, {kWall.x, kWall.y, 20}};
    // This context lives through all steps and collects their settings. In each round SetUp puts a
    // new one into context_, where steps 0 to i are replayed, and TearDown releases that one
    // before the used context is put back.
    TovZvkContext* const used = context_;
    for (size_t i = 0; i < std::size(steps); ++i) {
        SCOPED_TRACE(steps[i].name);
        const _tag_REFOCUS_PARAM request = requests[i % 2];
        ASSERT_EQ(steps[i].change(used), 0);
        context_ = used;
        // Renders the first request before the one that counts, so that the used context holds
        // results of its own. In even rounds both requests are the same, in odd ones focus and
        // strength change.
        ASSERT_EQ(refocus(requests[0]), 0);
        ASSERT_EQ(refocus(request), 0);
        // Copied because SetUp resets out_.
        const std::vector<uint8_t> again = out_;

        SetUp();
        for (size_t k = 0; k <= i; ++k) ASSERT_EQ(steps[k].change(context_), 0);
        ASSERT_EQ(refocus(request), 0);
        EXPECT_TRUE(out_ == again);
        TearDown();
        context_ = used;
    }
}

TEST_F(Refocus, SeesThatThePictureIsAnotherOne) {
    const _tag_REFOCUS_PARAM request{kSubject.x, kSubject.y, 90};
    ASSERT_EQ(refocus(request), 0);
    std::vector<uint8_t> darker = shot_->main.pixels;
    // Takes a quarter off each byte, 200 becoming 150, in luma and chroma alike.
    for (uint8_t& p : darker) p -= p / 4;
    __tag_PXFR_OFFSCREEN other = source();
    for (int i = 0; i < 2; ++i)
        other.planes[i] = darker.data() + (source().planes[i] - shot_->main.pixels.data());
    std::vector<uint8_t> pictures[2];
    // The first pass runs with what the context kept of the brighter picture, the second after
    // that has been released. Equal results show that nothing of the other picture was used.
    for (std::vector<uint8_t>& picture : pictures) {
        const __tag_PXFR_OFFSCREEN to = destination();
        ASSERT_EQ(TOVZVK_DoRefocus(context_, nullptr, 0, &other, &request, &to), 0);
        picture = out_;
        releaseRefocusObject(*context_);
    }
    EXPECT_TRUE(pictures[0] == pictures[1]);
}

TEST_F(Refocus, TakesPicturesOfAnySize) {
    const struct {
        int width, height;
    } sizes[] = {{1199, 899}, {1198, 897}, {601, 450}, {299, 224}, {64, 48}, {17, 13}, {3, 2}, {2, 2}};
    for (const int method : {0, 1, 2})
        for (const bool big : {false, true})
            for (const auto& size : sizes) {
                SCOPED_TRACE(testing::Message()
                             << size.width << " x " << size.height << ", method " << method);
                ASSERT_EQ(TOVZVK_SetRefocusMethod(context_, method) + TOVZVK_SetbBigBokeh(context_, big), 0);
                // Planes and pitches stay those of the large picture, so each size is its upper
                // left corner, with rows that have wide gaps. The focus is a third across and two
                // thirds down: (1, 1) for 3 x 2 and (0, 1) for 2 x 2.
                __tag_PXFR_OFFSCREEN from = source(), to = destination();
                from.width = to.width = size.width;
                from.height = to.height = size.height;
                const _tag_REFOCUS_PARAM request{size.width / 3, size.height * 2 / 3, 80};
                std::fill(out_.begin(), out_.end(), uint8_t{0});
                const int32_t status = TOVZVK_DoRefocus(context_, nullptr, 0, &from, &request, &to);
                const int at = request.focusY * from.pitches[0] + request.focusX;
                EXPECT_EQ(status, 0);
                // In the smallest, transitions leave no room for anything sharp.
                if (size.width > 100) {
                    EXPECT_EQ(to.planes[0][at], from.planes[0][at]);
                }
                // out_ was cleared before, so a value other than 0 in the last column and row
                // shows that the picture was written to its very end.
                EXPECT_NE(to.planes[0][(size.height - 1) * to.pitches[0] + size.width - 1], 0);
            }
}

TEST_F(Refocus, ThreadsChangeNothing) {
    for (const int method : {0, 1, 2}) {
        std::vector<uint8_t> threaded;
        for (const bool alone : {false, true}) {
            TearDown();
            SetUp();
            QcvParallelPool *const pool = context_->bandPool, *const one = qcvParallelInit(nullptr, 1);
            // The second pass uses a pool made for one thread. Noise is switched on as well, so
            // its bands have to come out the same however they are shared out.
            if (alone) context_->bandPool = one;
            ASSERT_EQ(TOVZVK_SetRefocusMethod(context_, method) + TOVZVK_SetAddNoiseMode(context_, 2), 0);
            ASSERT_EQ(refocus({kSubject.x, kSubject.y, 90}), 0);
            // The context gets its own pool back before the other one is released, so that it
            // isn't left with a dead pool and TearDown finds the one it began with.
            context_->bandPool = pool;
            qcvParallelUninit(one);
            if (!alone) threaded = out_;
        }
        EXPECT_TRUE(out_ == threaded) << method;
    }
}

TEST_F(Refocus, FailuresLeaveTheSourceInTheDestination) {
    const auto unblurred = [&] { return out_ == shot_->main.pixels; };
    // The filling of 7 shows that the source has really been copied, since out_ holds it from the
    // start. A strength of 0 is no failure, but ends in the same copy.
    std::fill(out_.begin(), out_.end(), uint8_t{7});
    EXPECT_EQ(refocus({0, 0, 0}), 0);
    EXPECT_TRUE(unblurred());

    std::fill(out_.begin(), out_.end(), uint8_t{7});
    ASSERT_EQ(TOVZVK_SetRefocusEffectMode(context_, 2), 0);
    EXPECT_EQ(refocus({0, 0, 50}), TOV_UNSUPPORTED);
    EXPECT_TRUE(unblurred());

    matSetTo(context_->depth.disparityMap8, {{90}});
    std::fill(out_.begin(), out_.end(), uint8_t{7});
    // The unsupported effect mode is still set here, so a flat depth map is reported before it.
    EXPECT_EQ(refocus({0, 0, 50}), TOV_FLAT_DEPTH);
    EXPECT_TRUE(unblurred());

    ASSERT_EQ(TOVZVK_Reset(context_), 0);
    EXPECT_EQ(refocus({0, 0, 50}), TOV_BAD_DISPARITY);
}

TEST_F(Refocus, RecoversFromMissingMemory) {
    __tag_PXFR_OFFSCREEN from = source(), to = destination();
    from.width = to.width = 320;
    from.height = to.height = 240;
    // Takes the visible part of each row only, leaving out what lies beyond a width of 320 in rows
    // that are 1200 long.
    const auto luma = [](const __tag_PXFR_OFFSCREEN& image) {
        std::vector<uint8_t> rows;
        for (int y = 0; y < image.height; ++y) {
            const uint8_t* const row = image.planes[0] + y * image.pitches[0];
            rows.insert(rows.end(), row, row + image.width);
        }
        return rows;
    };
    const auto render = [&] {
        const _tag_REFOCUS_PARAM request{100, 160, 90};
        std::fill(out_.begin(), out_.end(), uint8_t{0});
        return TOVZVK_DoRefocus(context_, nullptr, 0, &from, &request, &to);
    };
    for (const int method : {0, 1, 2}) {
        SCOPED_TRACE(method);
        ASSERT_EQ(TOVZVK_SetRefocusMethod(context_, method) + TOVZVK_SetbBigBokeh(context_, method == 1), 0);
        context_->depth.faces.faceCount = 1;
        context_->depth.faces.face[0] = {{70, 120, 130, 180}, Head::up};
        ASSERT_EQ(render(), 0);
        const std::vector<uint8_t> expected = out_;
        int failures = 0;
        for (int n = 1;; ++n) {
            // Drops all that the last rendering has kept, so that each round allocates everything
            // anew and the nth allocation is the same one every time.
            releaseRefocusObject(*context_);
            int32_t status;
            {
                // The inner block ends the failing before the rendering further down, which has to
                // succeed. The loop is left at the first n that a rendering doesn't reach.
                test::FailAllocation fail(n);
                status = render();
                if (!fail.happened()) break;
            }
            // Some steps only polish the picture; it is blurred without them, too.
            ASSERT_TRUE(status == TOV_OK || status == TOV_NO_MEMORY) << n << ": " << status;
            failures += status != TOV_OK;
            if (status != TOV_OK) {
                ASSERT_TRUE(luma(to) == luma(from)) << n;
            } else {
                // Counts the bytes that are more than 8 off. Both pictures were rendered into a
                // cleared out_, so what lies outside the 320 x 240 adds nothing.
                const int spoilt = static_cast<int>(
                    std::inner_product(out_.begin(), out_.end(), expected.begin(), 0, std::plus<>(),
                                       [](int a, int b) { return std::abs(a - b) > 8 ? 1 : 0; }));
                ASSERT_LT(spoilt, 100) << n;
            }
            // Repeated without releasing anything: what a failed or reduced rendering left in the
            // context must not show in the next one.
            ASSERT_EQ(render(), 0) << n;
            ASSERT_TRUE(out_ == expected) << n;
        }
        // Guards against a loop that ends early or sees no failures, and so would prove nothing.
        EXPECT_GT(failures, 50);
    }
}

TEST_F(Refocus, AnyStrengthBeyondTheLargestIsTheLargest) {
    for (const int64_t big : {0, 1}) {
        SCOPED_TRACE(big);
        ASSERT_EQ(TOVZVK_SetbBigBokeh(context_, big), 0);
        // 1000 is already beyond the largest strength. INT32_MAX has to give the same bytes, so
        // the limit must apply before any arithmetic that could overflow.
        ASSERT_EQ(refocus({kSubject.x, kSubject.y, 1000}), 0);
        const std::vector<uint8_t> largest = out_;
        EXPECT_NE(largest, shot_->main.pixels);
        ASSERT_EQ(refocus({kSubject.x, kSubject.y, INT32_MAX}), 0);
        EXPECT_TRUE(out_ == largest);
    }
}

TEST_F(Refocus, MasksTellWhatIsInFocus) {
    std::vector<uint8_t> pixels(600 * 450);
    __tag_PXFR_OFFSCREEN mask{};
    mask.width = mask.pitches[0] = 600;
    mask.height = 450;
    mask.planes[0] = pixels.data();
    // The mask has half the picture's size, so both coordinates are halved: the subject at (400,
    // 620) is read at (200, 310). Values up to the threshold are in focus, larger ones are not.
    const auto at = [&](__tag_point p) { return pixels[p.y / 2 * 600 + p.x / 2]; };
    const _tag_REFOCUS_PARAM request{kSubject.x, kSubject.y, 80};
    int32_t threshold = 0;
    ASSERT_EQ(TOVZVK_GetDepthMask(context_, nullptr, 0, &source(), &request, &mask, &threshold), 0);
    EXPECT_LE(at(kSubject), threshold);
    EXPECT_GT(at(kWall), threshold);

    // A rendering that has failed leaves no levels.
    int32_t width, height;
    TOVZVK_SetRefocusMethod(context_, 2);
    TOVZVK_SetRefocusEffectMode(context_, 2);
    // The failure has to withdraw the levels as a whole, so all three questions about them are
    // refused rather than answered from an earlier result.
    ASSERT_EQ(refocus({kSubject.x, kSubject.y, 80}), TOV_UNSUPPORTED);
    EXPECT_EQ(TOVZVK_GetDepthMaskAfterRefocus(context_, &mask), TOV_INVALID);
    EXPECT_EQ(TOVZVK_GetDepthMaskSizeAfterRefocus(context_, &width, &height), TOV_INVALID);
    EXPECT_EQ(TOVZVK_GetDepthMaskThresholdAfterRefocus(context_), TOV_INVALID);

    TOVZVK_SetRefocusEffectMode(context_, 0);
    ASSERT_EQ(refocus({kSubject.x, kSubject.y, 80}), 0);
    ASSERT_EQ(TOVZVK_GetDepthMaskSizeAfterRefocus(context_, &width, &height), 0);
    ASSERT_EQ(width, 600);
    ASSERT_EQ(height, 450);
    // Changed after the rendering. The mask and the threshold read next still have to agree on
    // what is in focus.
    context_->disparitySpread = 10;
    ASSERT_EQ(TOVZVK_GetDepthMaskAfterRefocus(context_, &mask), 0);
    threshold = TOVZVK_GetDepthMaskThresholdAfterRefocus(context_);
    EXPECT_LE(at(kSubject), threshold);
    EXPECT_GT(at(kWall), threshold);
}

}  // namespace
}  // namespace tov
