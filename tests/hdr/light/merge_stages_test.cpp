/*
 * Checks two merge drivers, one that writes toned pictures and one that writes 16-bit light,
 * against the functions that merge a single pixel layout. Both paths run over the same prepared
 * scene and the same two bands of rows, and their results must be equal to the last value. Between
 * the two the context is pointed at a new output, or the frame merged in place is restored, so the
 * order of prepare, output and merge matters in each test. The last tests cover negative weights
 * that must be settled before a merge, and a run that may not use the heap.
 */
#include <gtest/gtest.h>

#include <algorithm>

#include "support/fail.h"
#include "support/hdr/merge_scene.h"
#include "tovalin/hdr_frames.h"
#include "tovalin/memory.h"
#include "tovalin/toolkit/hdr_merge.h"
#include "tovalin/toolkit/hdr_motion.h"
#include "tovalin/toolkit/hdr_steps.h"

namespace tov {
namespace {

using test::BandFrames;
using test::callWith;
using test::MergeScene;
using test::OwnedFrame;

// The bands meet at row 128 without a gap and hold 128 and 172 rows, so the second is the larger
// one and ends at a height that is no multiple of 128.
constexpr int kWidth = 72, kHeight = 300, kSplit = 128;
constexpr KmeBandRange kBands[] = {{0, 0, kSplit, 0}, {1, kSplit, kHeight, kSplit}};

/// Calls a layout's own function with the planes of all frames. `count` is empty where it takes none.
template <int planes, class Function, class Head, class... Count, class... More>
int32_t callLayout(Function* function, Head head, MergeScene& s, std::tuple<Count...> count, More... more) {
    const BandFrames<planes> frames = {s.arguments};
    const void* const unread = nullptr;
    // Lines up the arguments in the order the layout functions share. An empty `count` adds
    // nothing to the tuple, so for the tone functions the frames' arguments directly follow plane
    // 0, while the light functions get their 3 in between. What a function wants beyond the shared
    // list goes into `more`.
    const auto all = std::tuple_cat(
        std::tuple(head, s.context.get(), s.arguments.planes[0].data()), count, frames.arguments(),
        std::tuple(static_cast<const int32_t*>(&s.context->extent.mergeRect.left), unread, unread,
                   KmeProgressCallback{}, static_cast<void*>(nullptr), more...));
    return std::apply(function, all);
}

// Merges one scene through `ofLayout` and through the driver and wants equal bytes. It returns
// nothing because ASSERT_EQ leaves with a bare return; a failed status thus ends this comparison,
// not the test that called it.
void expectSameTone(uint32_t format, const auto& ofLayout) {
    for (bool blended : {false, true}) {
        MergeScene s(format, kWidth, kHeight);
        s.prepare(true);
        s.prepareTone(blended);
        // The merges after an openPicture fill the frame it returned. This call therefore has to
        // come before the layout's own function, and the one for `picture` before the driver;
        // without the second call there would be no separate result to compare.
        const OwnedFrame expected = s.openPicture();
        for (const KmeBandRange& band : kBands) ASSERT_EQ(ofLayout(&band, s), TOV_OK);
        const OwnedFrame picture = s.openPicture();
        for (const KmeBandRange& band : kBands)
            ASSERT_EQ(KME_AlignHighDynamicRangeImageToneStage4Thread(nullptr, &band, s.context.get(),
                                                                     s.images.data(), nullptr, nullptr),
                      TOV_OK);
        EXPECT_TRUE(picture.pixels == expected.pixels) << std::hex << format << (blended ? ", blended" : "");
    }
}

TEST(ToneStage, MergesEachLayoutAsItsOwnFunctionDoes) {
    constexpr std::tuple<> none;
    for (uint32_t format : {TOV_NV12, TOV_NV21})
        expectSameTone(format, [&](const KmeBandRange* band, MergeScene& s) {
            // NV12 and NV21 share one function and the same trailing numbers. The other tone
            // functions called below take one such number, not two.
            return callLayout<2>(KME_CombineNV21NV12ToneThread, band, s, none, 21, 0);
        });
    expectSameTone(TOV_LPI422H, [&](const KmeBandRange* band, MergeScene& s) {
        return callLayout<2>(KME_CombineLPI422H4ToneThread, band, s, none, 0);
    });
    expectSameTone(TOV_YUYV, [&](const KmeBandRange* band, MergeScene& s) {
        return callLayout<1>(KME_CombineYUYV422ToneThread, band, s, none, 0);
    });
    expectSameTone(TOV_I420, [&](const KmeBandRange* band, MergeScene& s) {
        return callLayout<3>(KME_CombineI420ToneThread, band, s, none, 0);
    });
}

TEST(ToneStage, MergesMosaicsInPlace) {
    MergeScene s(TOV_BAYER_GRBG, kWidth, kHeight);
    s.prepare(false);
    s.prepareTone(false);
    KmeExpContext& c = *s.context;
    uint8_t* planes[3];
    for (size_t k = 0; k < 3; ++k) {
        planes[k] = s.frames[k].pixels.data();
        // The low byte of a sample comes first, so the odd bytes hold its upper bits: masked with
        // 3, a sample is at most 3 * 256 + 255 = 1023.
        for (size_t i = 1; i < s.frames[k].pixels.size(); i += 2) planes[k][i] &= 3;  // samples have 10 bits
    }
    // The merge writes into frame 0, so its input is kept to give the driver the same start.
    const auto before = s.frames[0].pixels;
    for (const KmeBandRange& band : kBands)
        ASSERT_EQ(
            KME_CombineRAW10_BayerToneThread(nullptr, &band, &c, planes, kWidth, kHeight, 2 * kWidth,
                                             &c.extent.mergeRect.left, nullptr, nullptr, nullptr, nullptr, 0),
            TOV_OK);
    const auto expected = s.frames[0].pixels;
    // Without this check two merges that both did nothing would pass as equal.
    ASSERT_FALSE(expected == before);
    // Only frame 0 is put back, so the comparison also rests on the merge leaving the other two as
    // they were. The plane pointers are read after this assignment, which may move the storage.
    s.frames[0].pixels = before;
    for (size_t k = 0; k < 3; ++k) s.images[k].planes[0] = s.frames[k].pixels.data();
    for (const KmeBandRange& band : kBands)
        ASSERT_EQ(KME_AlignHighDynamicRangeImageToneStage4Thread(nullptr, &band, &c, s.images.data(), nullptr,
                                                                 nullptr),
                  TOV_OK);
    EXPECT_TRUE(s.frames[0].pixels == expected);
}

TEST(ToneStage, RefusesOtherFormatsAndStops) {
    // YV12 and I422H are refused here although the light stage merges them, so the two drivers
    // have different lists of layouts.
    for (uint32_t format : {TOV_YV12, TOV_I422H, TOV_LPI422H_VU, TOV_YVYU, TOV_UYVY}) {
        MergeScene s(format, kWidth, kHeight);
        s.prepareTone(false);
        EXPECT_EQ(KME_AlignHighDynamicRangeImageToneStage4Thread(nullptr, kBands, s.context.get(),
                                                                 s.images.data(), nullptr, nullptr),
                  TOV_UNSUPPORTED)
            << std::hex << format;
    }
    MergeScene s(TOV_NV21, kWidth, kHeight);
    const auto merge = [&](KmeProgressCallback progress) {
        return KME_AlignHighDynamicRangeImageToneStage4Thread(nullptr, kBands, s.context.get(),
                                                              s.images.data(), progress, nullptr);
    };
    // Nothing is prepared for this scene yet, and a supported format then ends with TOV_NO_MEMORY
    // instead of a merge.
    EXPECT_EQ(merge(nullptr), TOV_NO_MEMORY);
    s.prepare(true);
    s.prepareTone(false);
    // Never read, but it has to stay alive while the merge may write to it.
    const OwnedFrame picture = s.openPicture();
    // The 6 from the callback must come back unchanged as the status of the stage.
    EXPECT_EQ(merge([](int32_t, int32_t, void*) { return 6; }), 6);
}

/// Room for merged rows, all of them in one piece.
struct Light {
    // Points the context into its own rows, so the Light made last receives the next merge and has
    // to outlive it. Of the 4 * 72 * 300 = 86400 values the first 43200 are for luma, enough for
    // the two values per pixel of YUYV, and each chroma plane has 21600. All of them start as 1,
    // which shows later where nothing was written.
    explicit Light(KmeExpContext& c) : rows(size_t{4} * kWidth * kHeight, 1) {
        c.merged.mergedOddRows = nullptr;
        c.merged.mergedEvenRows = rows.data();
        c.merged.mergedEvenChroma = {rows.data() + 2 * kWidth * kHeight, rows.data() + 3 * kWidth * kHeight};
        c.merged.mergedLumaPitch = kWidth;
    }
    std::vector<uint16_t> rows;
};

void expectSameLight(uint32_t format, const auto& ofLayout) {
    MergeScene s(format, kWidth, kHeight);
    s.prepare(true);
    KmeExpContext* const c = s.context.get();
    const Light expected(*c);
    for (const KmeBandRange& band : kBands) ASSERT_EQ(ofLayout(&band, s), TOV_OK);
    // Redirects the context to a second buffer; from here on `expected` keeps the result of the
    // layout's own function.
    const Light light(*c);
    for (const KmeBandRange& band : kBands)
        ASSERT_EQ(KME_AlignHighDynamicRangeImage_Stage4_Thread(&band, c, s.images.data(), 0, 3, 0, 0, 0,
                                                               nullptr, nullptr),
                  TOV_OK);
    // Compares the whole buffers, including the 1s no merge has touched, so a stray write by one
    // of the two paths shows up too.
    EXPECT_TRUE(light.rows == expected.rows) << std::hex << format;
}

TEST(LightStage, MergesEachLayoutAsItsOwnFunctionDoes) {
    constexpr std::tuple count(3);
    for (uint32_t format : {TOV_NV12, TOV_NV21})
        expectSameLight(format, [&](const KmeBandRange* band, MergeScene& s) {
            return callLayout<2>(KME_CombineNV21NV12_Stage2_Thread, band, s, count);
        });
    expectSameLight(TOV_LPI422H, [&](const KmeBandRange* band, MergeScene& s) {
        return callLayout<2>(KME_CombineLPI422H_Stage2_Thread, band, s, count);
    });
    expectSameLight(TOV_YUYV, [&](const KmeBandRange* band, MergeScene& s) {
        return callLayout<1>(KME_CombineYUYV422_Stage2_Thread, band, s, count);
    });
    for (uint32_t format : {TOV_I420, TOV_YV12})
        expectSameLight(format, [&](const KmeBandRange* band, MergeScene& s) {
            return callLayout<3>(KME_CombineI420_Stage2_Thread, band, s, count);
        });
    expectSameLight(TOV_I422H, [&](const KmeBandRange* band, MergeScene& s) {
        return callLayout<3>(KME_CombineI422H_Stage2_Thread, band, s, count);
    });
}

// Unlike the tone stage, these stages answer TOV_OK for a layout they don't merge. The status
// alone would hide a wrong merge, hence the look at the rows, which must still be all 1.
TEST(LightStage, LeavesOtherFormatsAlone) {
    for (uint32_t format : {TOV_LPI422H_VU, TOV_YVYU, TOV_UYVY, TOV_BAYER_RGGB}) {
        MergeScene s(format, kWidth, kHeight);
        KmeExpContext* const c = s.context.get();
        const Light light(*c);
        EXPECT_EQ(KME_AlignHighDynamicRangeImage_Stage4_Thread(kBands, c, s.images.data(), 0, 3, 0, 0, 0,
                                                               nullptr, nullptr),
                  TOV_OK);
        EXPECT_EQ(KME_AlignHighDynamicRangeImage_Stage5(nullptr, c, s.images.data(), 0, 3, 0, 0, 0, nullptr,
                                                        nullptr),
                  TOV_OK);
        EXPECT_TRUE(light.rows == std::vector<uint16_t>(light.rows.size(), 1)) << std::hex << format;
    }
}

/// Cells where frames show different things are marked until KME_AlignmentByRef_Local_Post settles them. With
/// marks for weights the merge would read beyond its tables.
TEST(LightStage, LeavesNoMarksToTheMerge) {
    const test::ManyFrames f(640, 480, test::handHeldExposures());
    const test::Context c = test::makeContext();
    const __tag_PXFR_OFFSCREEN* const frames = f.frames.data();
    ASSERT_EQ(
        KME_AlignHighDynamicRangeImage(nullptr, c.get(), frames, 0, 3, nullptr, 0, 0, 0, nullptr, nullptr),
        TOV_OK);
    // Run on their own, these stages stop before the marks are settled, which gives the state this
    // test needs.
    for (const auto stage : {KME_AlignHighDynamicRangeImage_Stage1, KME_AlignHighDynamicRangeImage_Stage2_1,
                             KME_AlignHighDynamicRangeImage_Stage2_2})
        ASSERT_EQ(stage(nullptr, c.get(), frames, 0, 3, 0, 0, 0, nullptr, nullptr), TOV_OK);
    // A mark is a weight below zero; one in any of the grids is enough.
    const auto hasMarks = [&] {
        return std::ranges::any_of(c->cells.weightGrids, [](const Buf<int16_t>& weights) {
            return std::any_of(weights.begin(), weights.end(), [](int16_t w) { return w < 0; });
        });
    };
    EXPECT_TRUE(hasMarks());
    const KmeBandRange band = {0, 0, 480, 0};
    // In this state the merge must refuse. PrepareForTonemapping then clears the marks, so it has
    // to run between the stages above and a merge.
    EXPECT_EQ(
        KME_AlignHighDynamicRangeImage_Stage4_Thread(&band, c.get(), frames, 0, 3, 0, 0, 0, nullptr, nullptr),
        TOV_NO_MEMORY);
    ASSERT_EQ(PrepareForTonemapping(nullptr, c.get(), frames, 3, frames, 0), TOV_OK);
    EXPECT_FALSE(hasMarks());
}

TEST(LightRun, TakesAllItsMemoryFromItsHost) {
    const test::ManyFrames f(640, 480, test::handHeldExposures());
    std::vector<char> block(32 << 20);
    const PlatMemHandle memory = PlatMemMgrCreate(block.data(), std::ssize(block));
    KmeExpContext* c = nullptr;
    ASSERT_EQ(KME_EXP_Init(memory, 0, &c), TOV_OK);
    OwnedFrame picture(TOV_NV21, 640, 480);
    int before = 0;
    // `before` is taken anew in each pass, so the check after the loop covers the second run
    // alone: whatever the first one left on the heap is already counted.
    for (int i = 0; i < 2; ++i) {
        before = test::heapBlocks();  // the first run also opens the pool's queue, which stays
        EXPECT_EQ(KME_AlignHighDynamicRangeImage(memory, c, f.frames.data(), 0, 3, nullptr, 0, 0, 0, nullptr,
                                                 nullptr),
                  TOV_OK);
        EXPECT_EQ(KME_TonemapHighDynamicRangeImage(memory, c, f.frames.data(), 0, &picture.image, 50, 0,
                                                   nullptr, nullptr),
                  TOV_OK);
    }
    EXPECT_EQ(test::heapBlocks(), before);
    // The context was made with this pool and is given back before the pool goes; the block under
    // both is freed last, at the end of the test.
    EXPECT_EQ(KME_EXP_Uninit(memory, c), TOV_OK);
    PlatMemMgrDestroy(memory);
}

}  // namespace
}  // namespace tov
