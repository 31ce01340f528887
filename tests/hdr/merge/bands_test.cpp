/*
 * Merges small synthetic pictures through the band functions of five layouts and checks the 16-bit
 * planes that come out. MergeScene supplies the frames and the context, a Result owns the output
 * and makes the context write there, and a Family carries the functions of one layout into the
 * shared checks. A Result therefore has to be made after the scene and before the merge whose
 * output it is to hold. The checks cover bands against one pass, equal frames, the first columns
 * of a row, and the codes returned for failures.
 */
#include "hdr/merge/bands.h"

#include <gtest/gtest.h>

#include "support/hdr/merge_scene.h"

namespace tov {
namespace {

using test::BandFrames;
using test::callWith;
using test::MergeScene;

/// Merged rows as one plane each, or split by parity.
struct Result {
    // Aims the context's output pointers at this object's own buffers. The next Result on the same
    // context takes the pointers over, which leaves the earlier one's samples as they were, so two
    // merges can be compared. The object must live as long as merges write to it.
    Result(KmeExpContext& c, const Layout& layout, bool split) : split_(split) {
        c.merged.mergedLumaPitch = c.frames.frameWidth;
        for (size_t p = 0; p < static_cast<size_t>(layout.planes); ++p) {
            // Counted in samples. At 72 columns a packed plane has 144, luma and paired chroma 72,
            // and each chroma plane of a three-plane layout 36.
            pitch_[p] =
                c.frames.frameWidth * (layout.planes == 1 ? 2 : 1) / (p && layout.planes == 3 ? 2 : 1);
            rows_[p] = p ? layout.u.row(c.frames.frameHeight) : c.frames.frameHeight;
            // Both halves get the full number of rows and one more, though a split merge fills
            // about half of each. The 1 marks samples that no merge has written.
            for (int i = 0; i < 2; ++i)
                planes_[p][i].assign(static_cast<size_t>(pitch_[p]) * static_cast<size_t>(rows_[p] + 1), 1);
        }
        c.merged.mergedEvenRows = planes_[0][0].data();
        // A null pointer for the odd rows asks for luma as one plane. The chroma pointers below
        // are set in either case.
        c.merged.mergedOddRows = split ? planes_[0][1].data() : nullptr;
        for (size_t p = 1; p < 3; ++p) {
            c.merged.mergedEvenChroma[p - 1] = planes_[p][0].data();
            c.merged.mergedOddChroma[p - 1] = planes_[p][1].data();
        }
    }
    // Puts split rows back into picture order so that both kinds of output compare directly. Row 5
    // is odd, so it comes from the second half, at its row 5 / 2 = 2.
    std::vector<uint16_t> plane(size_t p) const {
        if (!split_) return {planes_[p][0].begin(), planes_[p][0].begin() + int64_t{pitch_[p]} * rows_[p]};
        std::vector<uint16_t> all;
        for (int y = 0; y < rows_[p]; ++y) {
            const auto row = planes_[p][y % 2].begin() + int64_t{pitch_[p]} * (y / 2);
            all.insert(all.end(), row, row + pitch_[p]);
        }
        return all;
    }

  private:
    bool split_;
    int pitch_[3] = {}, rows_[3] = {};
    std::vector<uint16_t> planes_[3][2];
};

// `planes` picks how callWith spreads the chroma planes over the arguments, by way of BandFrames.
// The function types are parameters because the signatures differ between layouts.
template <int planes, class Stage, class Post, class Whole>
struct Family {
    uint32_t format;
    Stage* stage;
    Post* post;
    Whole* whole;  ///< some have none
};

// Takes a merge in one band as the truth, then expects the same planes from two bands with the
// post stage after them, and from the function that does it all, where there is one.
template <int planes, class Stage, class Post, class Whole>
void checkBands(Family<planes, Stage, Post, Whole> f) {
    const Layout& layout = *layoutOf(f.format);
    for (int height : {24, 200, 256, 300, 384, 1000}) {
        MergeScene s(f.format, 72, height);
        s.prepare(true);
        KmeExpContext* const c = s.context.get();
        const int32_t* const rect = &c->extent.mergeRect.left;
        const void* const unread = nullptr;
        const KmeProgressCallback silent = nullptr;
        void* const user = nullptr;
        const uint8_t* const* const luma = s.arguments.planes[0].data();
        const BandFrames<planes> frames = {s.arguments};
        // The context says where the bands meet. Any other row would not be the seam that the post
        // stage deals with.
        const int split = c->extent.toneSplitRow;
        const auto merge = [&](const KmeBandRange& band) {
            ASSERT_EQ(callWith(f.stage, &band, c, luma, 3, &frames, rect, unread, unread, silent, user),
                      TOV_OK);
        };

        // This merge covers all rows and needs no post stage, since it has no seam.
        const Result direct(*c, layout, false);
        merge({0, 0, height, 0});
        const Result banded(*c, layout, true);
        // The lower band goes first, so its rows can't lean on anything that the upper band would
        // have left behind. The post stage has to wait for both.
        merge({1, split, height, split});
        merge({0, 0, split, 0});
        ASSERT_EQ(callWith(f.post, PlatMemHandle{}, c, luma, 3, &frames, rect, unread, unread, silent, user),
                  TOV_OK);
        for (size_t p = 0; p < planes; ++p)
            EXPECT_TRUE(direct.plane(p) == banded.plane(p))
                << std::hex << f.format << std::dec << ", " << height << " rows, plane " << p;
        // With `void` there is no function to call, and the call wouldn't even compile; `if
        // constexpr` drops it.
        if constexpr (!std::is_same_v<Whole, void>) {
            // Made anew, so rows that the function left out would show as 1 and not as the result
            // of the bands.
            const Result whole(*c, layout, true);
            ASSERT_EQ(
                callWith(f.whole, PlatMemHandle{}, c, luma, 3, &frames, rect, unread, unread, silent, user),
                TOV_OK);
            for (size_t p = 0; p < planes; ++p)
                EXPECT_TRUE(direct.plane(p) == whole.plane(p))
                    << std::hex << f.format << std::dec << ", " << height << " rows, plane " << p;
        }
    }
}

// Pastes the layout's name into those of its functions. Taking the pointer off the type of `whole`
// gives a function type for a real function and `void` for `none`, which is how checkBands learns
// that there is nothing to call.
#define FAMILY(layout, format, planes, whole)                                                    \
    Family<planes, decltype(KME_Combine##layout##_Stage2_Thread),                                \
           decltype(KME_Combine##layout##_Stage_Post), std::remove_pointer_t<decltype(whole)>> { \
        format, KME_Combine##layout##_Stage2_Thread, KME_Combine##layout##_Stage_Post, whole     \
    }

TEST(MergeBands, MeetWithoutASeam) {
    void* const none = nullptr;
    checkBands(FAMILY(NV21NV12, TOV_NV21, 2, &KME_CombineNV21NV12));
    checkBands(FAMILY(LPI422H, TOV_LPI422H, 2, none));
    checkBands(FAMILY(YUYV422, TOV_YUYV, 1, &KME_CombineYUYV422));
    checkBands(FAMILY(I420, TOV_I420, 3, &KME_CombineI420));
    checkBands(FAMILY(I422H, TOV_I422H, 3, none));
}

/// Whatever the weights: light is the table's, colours are as they were.
template <int planes, class Stage, class Post, class Whole>
void checkEqualFrames(Family<planes, Stage, Post, Whole> f) {
    // With the same pixels in all frames, a weighted mean gives these pixels back as long as the
    // weights add up to the whole. Any weight that is lost or counted twice shows as a wrong
    // level.
    MergeScene s(f.format, 72, 40);
    for (size_t k : {1u, 2u}) s.frames[k].pixels = s.frames[0].pixels;
    // The planes of each frame are found at the first frame's offsets, within the frame's own copy
    // of the pixels.
    for (size_t k = 0; k < 3; ++k)
        for (size_t p = 0; p < 3; ++p)
            if (s.images[k].planes[p])
                s.arguments.planes[p][k] =
                    s.frames[k].pixels.data() + (s.images[0].planes[p] - s.images[0].planes[0]);
    s.prepare(false, true);
    KmeExpContext* const c = s.context.get();
    // Equal frames stay equal at a place only if none of them is read from a shifted one.
    for (auto* grids : {&c->shifts.localDxGrids, &c->shifts.localDyGrids})
        for (auto& grid : *grids) grid = {};
    const Layout& layout = *layoutOf(f.format);
    const Result out(*c, layout, false);
    const KmeBandRange band = {0, 0, 40, 0};
    const BandFrames<planes> frames = {s.arguments};
    const void* const unread = nullptr;
    const KmeProgressCallback silent = nullptr;
    void* const user = nullptr;
    const int32_t* const rect = &c->extent.mergeRect.left;
    ASSERT_EQ(callWith(f.stage, &band, c, s.arguments.planes[0].data(), 3, &frames, rect, unread, unread,
                       silent, user),
              TOV_OK);
    const auto luma = out.plane(0);
    for (int y = 0; y < 40; ++y)
        for (int x = 0; x < 72; ++x) {
            const int level = s.images[0].planes[0][y * s.images[0].pitches[0] + layout.y.column(x)];
            // Merged luma is the table's value times 4. In a packed layout `step` skips the chroma
            // samples between two pixels.
            ASSERT_EQ(luma[static_cast<size_t>((y * 72 + x) * layout.y.step)], 4 * c->lumWeightTable[level])
                << x << ", " << y;
        }
    // U and V may share a plane, so each is found through its own plane, row and column.
    for (const Samples* kind : {&layout.u, &layout.v}) {
        const auto plane = out.plane(static_cast<size_t>(kind->plane));
        const int pitch = planes == 1 ? 144 : planes == 2 ? 72 : 36;
        // Every picture row is looked up, so a chroma row that serves two of them is checked
        // twice. Columns go by pairs, which share one sample. Merged chroma is 64 times the 8-bit
        // level: grey, 128, becomes 8192.
        for (int y = 0; y < 40; ++y)
            for (int x = 0; x < 72; x += 2)
                ASSERT_EQ(
                    plane[static_cast<size_t>(kind->row(y) * pitch + kind->column(x))],
                    64 * s.images[0].planes[kind->plane][kind->row(y) * s.images[0].pitches[kind->plane] +
                                                         kind->column(x)]);
    }
}

TEST(MergeBands, GiveBackEqualFrames) {
    void* const none = nullptr;
    checkEqualFrames(FAMILY(NV21NV12, TOV_NV12, 2, none));
    checkEqualFrames(FAMILY(LPI422H, TOV_LPI422H, 2, none));
    checkEqualFrames(FAMILY(YUYV422, TOV_YUYV, 1, none));
    checkEqualFrames(FAMILY(I420, TOV_I420, 3, none));
    checkEqualFrames(FAMILY(I422H, TOV_I422H, 3, none));
}

/// There is nothing to the left of the first columns that other frames could fade in from.
TEST(MergeBands, BeginRowsWithAllFrames) {
    MergeScene s(TOV_NV21, 72, 40);
    // The frames are flat at 60, 100 and 140, in luma and chroma alike. Any change of the weights
    // along a row would therefore show as a change of level.
    for (size_t k = 0; k < 3; ++k)
        std::fill(s.frames[k].pixels.begin(), s.frames[k].pixels.end(), static_cast<uint8_t>(60 + 40 * k));
    s.prepare(false);
    KmeExpContext* const c = s.context.get();
    // Bit 0 gives the darkest frame a weight and bit 1 the brightest. The reference has one in
    // each case.
    for (const int others : {1, 2, 3}) {  // the darkest frame, the brightest, both
        std::fill(c->cells.weightGrids[kReference].begin(), c->cells.weightGrids[kReference].end(),
                  int16_t{100});
        std::fill(c->cells.weightGrids[kDarkest].begin(), c->cells.weightGrids[kDarkest].end(),
                  static_cast<int16_t>(others & 1 ? 100 : 0));
        std::fill(c->cells.weightGrids[kBrightest].begin(), c->cells.weightGrids[kBrightest].end(),
                  static_cast<int16_t>(others & 2 ? 100 : 0));
        const Result out(*c, *layoutOf(TOV_NV21), false);
        const KmeBandRange band = {0, 0, 40, 0};
        const BandFrames<2> frames = {s.arguments};
        const void* const unread = nullptr;
        const KmeProgressCallback silent = nullptr;
        void* const user = nullptr;
        const int32_t* const rect = &c->extent.mergeRect.left;
        ASSERT_EQ(callWith(KME_CombineNV21NV12_Stage2_Thread, &band, c, s.arguments.planes[0].data(), 3,
                           &frames, rect, unread, unread, silent, user),
                  TOV_OK);
        for (size_t plane : {0u, 1u}) {
            const auto merged = out.plane(plane);
            // Column 20 stands for the settled mixture. If the other frames faded in from nothing,
            // the first columns would be nearer to the reference.
            for (size_t x = 0; x < 16; ++x) EXPECT_EQ(merged[x], merged[20]) << others << ' ' << x;
        }
    }
}

TEST(MergeBands, SayWhatIsMissingAndStop) {
    MergeScene s(TOV_NV21, 72, 100);
    KmeExpContext* const c = s.context.get();
    const Layout& layout = *layoutOf(TOV_NV21);
    const KmeBandRange band = {0, 0, 100, 0};
    int32_t rect[] = {0, 0, 72, 100};
    // Calls the function without callWith, so that a test can change `rect` and pass its own
    // progress callback.
    const auto merge = [&](KmeProgressCallback progress) {
        const auto& a = s.arguments;
        return KME_CombineNV21NV12_Stage2_Thread(&band, c, a.planes[0].data(), 3, 72, 100, a.pitches[0],
                                                 a.planes[1].data(), a.pitches[1], rect, nullptr, nullptr,
                                                 progress, nullptr);
    };
    // The scene isn't prepared yet, and the merge has to report this before it writes through
    // output pointers that no Result has set.
    EXPECT_EQ(merge(nullptr), TOV_NO_MEMORY);
    s.prepare(true);
    const Result out(*c, layout, false);
    // What the callback returns ends the merge and comes back unchanged; 6 is just a number to
    // recognise.
    EXPECT_EQ(merge([](int32_t, int32_t, void*) { return 6; }), 6);
    EXPECT_EQ(out.plane(0)[0], 1) << "nothing is merged after that";
    EXPECT_EQ(merge(nullptr), TOV_OK);
    // The rectangle now runs from column 2 to 76, past the frames' 72 columns, and is turned down.
    rect[2] = 76;
    rect[0] = 2;
    EXPECT_EQ(merge(nullptr), TOV_INVALID);
}

}  // namespace
}  // namespace tov
