/*
 * Checks that functions merging a single row give exactly what the band functions produce for it.
 * A band is merged down to the picture's last row, and that row is then merged again from the
 * weights and corrections still lying in the first band's buffers, so the band has to run first.
 * LastRow and LastToneRow build the argument lists for one, two or three planes, and rowOf picks
 * the band's result out of its planes. Clearing run counts lets the functions for fewer frames be
 * compared with the one for all three. Toned bands are also compared with differently divided
 * bands and with calls for the whole rectangle.
 */
#include "hdr/merge/lines.h"

#include <gtest/gtest.h>

#include "hdr/merge/row_lines.h"
#include "support/hdr/merge_scene.h"

namespace tov {
namespace {

using test::BandFrames;
using test::callWith;
using test::MergeScene;
using test::OwnedFrame;

constexpr int kWidth = 72, kHeight = 66;

/// The picture's last row, as the band's own lines leave it, merged once more by the line functions.
template <int planes>
struct LastRow {
    // It has to be the last row, since later rows would replace the lines in the band's buffers.
    // An even height makes it odd, 65, which is the row of a pair that may come without chroma of
    // its own.
    static constexpr int kRow = kHeight - 1;
    template <class T>
    using Row = test::Row<
        std::conditional_t<planes == 1, PackedSteps, std::conditional_t<planes == 2, PairSteps, PlanarSteps>>,
        planes, T>;

    explicit LastRow(MergeScene& scene) : s(scene), c(scene.context.get()) {
        // Regroups the pointers by plane, then by frame in the order of exposures: largest,
        // smallest, middle. The tuples below point into this array and into `motion`, so they hold
        // only while this object lives.
        const auto order = {c->exposures.evLargestIndex, c->exposures.evSmallestIndex,
                            c->exposures.evMiddleIndex};
        for (size_t p = 0; p < 3; ++p)
            std::transform(order.begin(), order.end(), ordered[p].begin(),
                           [&](int k) { return s.arguments.planes[p][static_cast<size_t>(k)]; });
        const auto& growth = c->shifts.offsetDiffGrids;
        // Grids 0 are left out, and the two others lie side by side for each quantity. That is why
        // input() can pass four pairs as m, m + 2, m + 4 and m + 6.
        motion = {c->shifts.localDxGrids[1].data(),
                  c->shifts.localDxGrids[2].data(),
                  c->shifts.localDyGrids[1].data(),
                  c->shifts.localDyGrids[2].data(),
                  growth[0][1].data(),
                  growth[0][2].data(),
                  growth[1][1].data(),
                  growth[1][2].data()};
    }
    struct Arguments {
        const LastRow& r;
        auto arguments() const { return r.input(); }
    };
    // The shorter list for functions that merge the reference alone: it has neither motion nor
    // pitches.
    struct Alone {
        const LastRow& r;
        auto arguments() const { return std::tuple_cat(r.planePointers(), r.tables(), r.offsets()); }
    };
    // Each branch returns a tuple of another type, which works because `if constexpr` discards the
    // branches that do not fit `planes`.
    auto planePointers() const {
        if constexpr (planes == 1) return std::tuple(ordered[0].data());
        if constexpr (planes == 2) return std::tuple(ordered[0].data(), ordered[1].data());
        if constexpr (planes == 3) return std::tuple(ordered[0].data(), ordered[1].data(), ordered[2].data());
    }
    // `table` starts as null and is read anew on each call, so it must be set before a line
    // function is called.
    auto tables() const { return std::tuple(static_cast<const uint16_t*>(table), c->matching.mergeShift); }
    auto offsets() const {
        const auto& pitch = s.arguments.pitches;
        // The layout turns the luma row into a chroma row: for NV21, where two rows share chroma,
        // row 65 leads to row 32.
        const int chromaRow = layoutOf(c->frames.frameFormat)->u.row(kRow);
        if constexpr (planes == 1) return std::tuple(kRow * pitch[0]);
        if constexpr (planes == 2) return std::tuple(kRow * pitch[0], chromaRow * pitch[1]);
        if constexpr (planes == 3)
            return std::tuple(kRow * pitch[0], chromaRow * pitch[1], chromaRow * pitch[2]);
    }
    auto input() const {
        const auto& pitch = s.arguments.pitches;
        const auto pitches = [&] {
            if constexpr (planes == 1) return std::tuple(pitch[0]);
            if constexpr (planes == 2) return std::tuple(pitch[0], pitch[1]);
            if constexpr (planes == 3) return std::tuple(pitch[0], pitch[1], pitch[2]);
        }();
        const int32_t* const* const m = motion.data();
        // The grid position is given as a cell of 256 rows and a place within it, after moving by
        // half a cell: 65 + 128 = 193 gives cell 0 and place 193.
        return std::tuple_cat(
            std::tuple(c, kRow, static_cast<const int32_t*>(&c->extent.mergeRect.left), (kRow + 128) >> 8,
                       (kRow + 128) & 255, c->shifts.localGridCols, m, m + 2, m + 4, m + 6),
            pitches, planePointers(), tables(), offsets(), std::tuple(0, 0));
    }
    // Refers to the band's buffers without copying them, so a change made to them between two
    // calls is seen by the second.
    struct Weights {
        const HdrBandBuffers& b;
        auto arguments() const {
            return std::tuple(b.group.data(), reinterpret_cast<const int16_t*>(b.gainLines.data()),
                              b.w0.data(), b.w1.data(), b.w2.data(), b.b.data());
        }
    };
    // Stands where the functions without a tone take their output row. The toned functions get
    // null pointers there, one for each plane, and their output row comes last.
    struct Skipped {
        auto arguments() const {
            const void* const unread = nullptr;
            if constexpr (planes == 1) return std::tuple(unread);
            if constexpr (planes == 2) return std::tuple(unread, unread);
            if constexpr (planes == 3) return std::tuple(unread, unread, unread);
        }
    };

    MergeScene& s;
    KmeExpContext* c;
    const uint16_t* table = nullptr;
    std::array<std::array<const uint8_t*, 3>, 3> ordered{};
    std::array<const int32_t*, 8> motion{};
};

template <class Row>
void expectSame(Row& a, Row& b, const char* what) {
    // Compares the kWidth columns of the picture and leaves out the four spare ones. A failure
    // ends this function, not its caller.
    for (int x = 0; x < kWidth; ++x) {
        ASSERT_EQ(a.y(x), b.y(x)) << what << " at " << x;
        for (int k = 0; k < 2; ++k) ASSERT_EQ(a.chroma(k, x), b.chroma(k, x)) << what << " at " << x;
    }
}

/// A row as the frame's or merged planes have it.
template <class Row, class T>
Row rowOf(const Layout& layout, const std::array<const T*, 3>& planes, const std::array<int, 3>& pitches) {
    Row row(kWidth + 4);
    // NV21 stores V before U, so chroma 0 of the row is V there and U in the other formats.
    const bool swapped = layout.format == TOV_NV21;
    for (int x = 0; x < kWidth; ++x) {
        row.y(x) = planes[0][(kHeight - 1) * pitches[0] + layout.y.column(x)];
        for (int k = 0; k < 2; ++k) {
            const Samples& s = (k == 0) != swapped ? layout.u : layout.v;
            const auto p = static_cast<size_t>(s.plane);
            row.chroma(k, x) = planes[p][s.row(kHeight - 1) * pitches[p] + s.column(x)];
        }
    }
    return row;
}

template <int planes, class Stage, class Line, class One, class None>
void checkLight(uint32_t format, Stage* stage, Line* line, One* one, None* none) {
    MergeScene s(format, kWidth, kHeight);
    s.prepare(true);
    KmeExpContext* const c = s.context.get();
    c->matching.darkestColours.fill(100);
    // Three regions of 2 * kWidth * kHeight values each, enough for a packed row of 2 * kWidth.
    // With no separate place for odd rows, all rows are looked up in the first region.
    std::vector<uint16_t> merged(3 * 2 * kWidth * kHeight);
    c->merged.mergedOddRows = nullptr;
    c->merged.mergedEvenRows = merged.data();
    c->merged.mergedEvenChroma = {merged.data() + 2 * kWidth * kHeight, merged.data() + 4 * kWidth * kHeight};
    c->merged.mergedLumaPitch = kWidth;
    const KmeBandRange band = {0, 0, kHeight, 0};
    const BandFrames<planes> frames = {s.arguments};
    const void* const unread = nullptr;
    const KmeProgressCallback silent = nullptr;
    void* const user = nullptr;
    const int32_t* const rect = &c->extent.mergeRect.left;
    ASSERT_EQ(callWith(stage, &band, c, s.arguments.planes[0].data(), 3, &frames, rect, unread, unread,
                       silent, user),
              TOV_OK);

    using Last = LastRow<planes>;
    // Made after the stage has run, because the weights below are whatever it left in band 0.
    Last last(s);
    last.table = c->matching.mergeTable.data();
    const typename Last::Arguments input = {last};
    const typename Last::Weights weights = {c->merged.bands[0]};
    using Row = typename Last::template Row<uint16_t>;
    // Pitches count values, not bytes. Packed rows hold luma and chroma together, hence 2 *
    // kWidth; paired chroma takes kWidth and planar chroma half of that.
    Row expected = rowOf<Row, uint16_t>(
        *layoutOf(format), {merged.data(), c->merged.mergedEvenChroma[0], c->merged.mergedEvenChroma[1]},
        {planes == 1 ? 2 * kWidth : kWidth, planes == 2 ? kWidth : kWidth / 2, kWidth / 2});
    Row out(kWidth + 4), single(kWidth + 4);
    callWith(line, &input, &out, &weights, 0);
    expectSame(out, expected, "line");

    HdrBandBuffers& b = c->merged.bands[0];
    const auto counts = b.runCounts;
    // With `which` at 1 the first frame is merged, and the same result is expected of the full
    // line once count 1, that of the second frame, is zero. Counts are restored on each pass
    // because the one before cleared the other entry. The function for one frame runs while both
    // counts are intact, which shows that it leaves the other frame out by itself.
    for (int which : {1, 0}) {
        b.runCounts = counts;
        callWith(one, &input, &single, &weights, which, 0);
        b.runCounts[which ? 1 : 0] = 0;
        callWith(line, &input, &out, &weights, 0);
        expectSame(single, out, which ? "first alone" : "second alone");
    }
    // With no runs for either frame, the full line has to come down to the reference.
    b.runCounts = {};
    callWith(line, &input, &out, &weights, 0);
    const typename Last::Alone alone = {last};
    callWith(none, static_cast<const KmeExpContext*>(c), 0, rect, &alone, &single,
             reinterpret_cast<const int16_t*>(b.gainLines.data()), static_cast<const int16_t*>(b.b.data()));
    expectSame(single, out, "reference alone");
}

#define CHECK_LIGHT(layout, format, planes)                                                     \
    checkLight<planes>(format, KME_Combine##layout##_Stage2_Thread, KME_Combine##layout##_Line, \
                       KME_Combine##layout##_Line2, KME_Combine##layout##_Line3)

TEST(MergeLines, AreWhatBandsCall) {
    CHECK_LIGHT(NV21NV12, TOV_NV21, 2);
    CHECK_LIGHT(LPI422H, TOV_LPI422H, 2);
    CHECK_LIGHT(YUYV422, TOV_YUYV, 1);
    CHECK_LIGHT(I420, TOV_I420, 3);
    CHECK_LIGHT(I422H, TOV_I422H, 3);
}

/// The same with a tone.
template <int planes>
struct LastToneRow : LastRow<planes> {
    using Last = LastRow<planes>;
    using Row = typename Last::template Row<uint8_t>;

    // Copies the tone tables, so the scene's tone must be prepared before this object is made.
    LastToneRow(MergeScene& scene, bool blended) : Last(scene) {
        const KmeExpContext* const context = this->c;
        this->table = blended ? context->matching.mergeTableTone.data() : context->matching.mergeTable.data();
        // Light goes through the tone table as the eye sees it, levels as they are.
        const bool levels = blended && layoutOf(context->frames.frameFormat)->u.shiftY;
        for (size_t i = 0; i < luma.size(); ++i)
            luma[i] = context->tone.toneTable[levels ? i : size_t{16} * context->gammaTable8[i]];
        // The line functions take both colour tables through one pointer, the second starting at
        // entry 4096.
        std::copy_n(context->tone.saturationTableA.begin(), 4096, chroma.begin());
        std::copy_n(context->tone.saturationTableB.begin(), 4096, chroma.begin() + 4096);
    }
    HdrBandBuffers& band() const { return this->c->merged.bands[0]; }
    const int16_t* corrections() const { return reinterpret_cast<const int16_t*>(band().gainLines.data()); }
    const uint16_t* gain() const { return band().toneLine.data(); }

    template <class Line, class... Which>
    void merge(Line* line, Row& to, Which... which) const {
        const typename Last::Arguments input = {*this};
        const typename Last::Weights weights = {band()};
        callWith(line, &input, &skipped, &weights, which..., 0, gain(), luma.data(), chroma.data(), &to);
    }
    template <class None>
    void alone(None* none, Row& to) const {
        const typename Last::Alone input = {*this};
        callWith(none, static_cast<const KmeExpContext*>(this->c), Last::kRow,
                 static_cast<const int32_t*>(&this->c->extent.mergeRect.left), &input, &skipped,
                 corrections(), static_cast<const int16_t*>(band().b.data()), 0, gain(), luma.data(),
                 chroma.data(), &to);
    }

    std::array<uint8_t, 4096> luma;
    std::array<uint8_t, 8192> chroma;
    typename Last::Skipped skipped;
};

/// Lines for fewer frames do what the line for all of them does where the others have no weight. Leaves the
/// reference alone in `out`.
template <int planes, class Line, class One, class None>
void checkFewerFrames(const LastToneRow<planes>& last, typename LastToneRow<planes>::Row& out, Line* line,
                      One* one, None* none) {
    // A copy rather than an empty row: where the functions write no chroma, both rows must already
    // hold the same values there.
    auto single = out;
    HdrBandBuffers& b = last.band();
    const auto counts = b.runCounts;
    for (int which : {1, 0}) {
        b.runCounts = counts;
        last.merge(one, single, which);
        b.runCounts[which ? 1 : 0] = 0;
        last.merge(line, out);
        expectSame(single, out, which ? "first alone" : "second alone");
    }
    b.runCounts = {};
    last.merge(line, out);
    last.alone(none, single);
    expectSame(single, out, "reference alone");
}

/// `merge` runs a band of the tone thread.
template <int planes, class Merge, class Line, class One, class None>
void checkTone(uint32_t format, bool blended, const Merge& merge, Line* line, One* one, None* none) {
    MergeScene s(format, kWidth, kHeight);
    s.prepare(true);
    s.prepareTone(blended);
    // The lower band goes first, so neither band may depend on the other having run. Row 24 is
    // even, which keeps rows that share chroma in one band. The run over the whole height must
    // come last, as it leaves row 65 in the buffers of band 0 for the line functions.
    const OwnedFrame banded = s.openPicture();
    merge(s, KmeBandRange{1, 24, kHeight, 24});
    merge(s, KmeBandRange{0, 0, 24, 0});
    const OwnedFrame whole = s.openPicture();
    merge(s, KmeBandRange{0, 0, kHeight, 0});
    EXPECT_TRUE(banded.pixels == whole.pixels) << std::hex << format;

    const LastToneRow<planes> last(s, blended);
    using Row = typename LastToneRow<planes>::Row;
    const auto& p = whole.image.planes;
    const auto& pitch = whole.image.pitches;
    Row expected = rowOf<Row, uint8_t>(*layoutOf(format), {p[0], p[1], p[2]}, {pitch[0], pitch[1], pitch[2]});
    Row out(kWidth + 4);
    // Odd rows of shared chroma have luma alone.
    if (blended && layoutOf(format)->u.shiftY)
        for (int x = 0; x < kWidth; ++x)
            for (int k = 0; k < 2; ++k) out.chroma(k, x) = expected.chroma(k, x);
    last.merge(line, out);
    expectSame(out, expected, "line");
    checkFewerFrames(last, out, line, one, none);
}

// Keeps the thread function and its trailing arguments by value, so that formats with different
// endings can be run through the same call.
template <int planes, class Thread, class... More>
auto toneThread(Thread* thread, More... more) {
    return [=](MergeScene& s, const KmeBandRange& band) {
        const BandFrames<planes> frames = {s.arguments};
        KmeExpContext* const c = s.context.get();
        const void* const unread = nullptr;
        const KmeProgressCallback silent = nullptr;
        void* const user = nullptr;
        ASSERT_EQ(callWith(thread, &band, c, s.arguments.planes[0].data(), &frames,
                           static_cast<const int32_t*>(&c->extent.mergeRect.left), unread, unread, silent,
                           user, more...),
                  TOV_OK);
    };
}

// This function takes each plane next to its pitch and has no progress callback, so it cannot go
// through toneThread.
void stageTone2(MergeScene& s, const KmeBandRange& band) {
    const auto& a = s.arguments;
    ASSERT_EQ(
        KME_CombineI422H_StageTone2_Thread(&band, s.context.get(), a.planes[0].data(), 3, a.width, a.height,
                                           a.pitches[0], a.planes[1].data(), a.pitches[1], a.planes[2].data(),
                                           a.pitches[2], &s.context->extent.mergeRect.left),
        TOV_OK);
}

// Expands to three arguments, for all frames, for one other frame and for none, in the order that
// checkTone and checkFewerFrames take them.
#define LINES(layout, name) \
    KME_Combine##layout##_Line##name, KME_Combine##layout##_Line##name##2, KME_Combine##layout##_Line##name##3

TEST(MergeLines, SetTheToneAsBandsDo) {
    for (bool blended : {false, true}) {
        checkTone<2>(TOV_NV21, blended, toneThread<2>(KME_CombineNV21NV12ToneThread, 21, 0),
                     LINES(NV21NV12, Tone));
        checkTone<2>(TOV_LPI422H, blended, toneThread<2>(KME_CombineLPI422H4ToneThread, 0),
                     LINES(LPI422H, Tone));
        checkTone<1>(TOV_YUYV, blended, toneThread<1>(KME_CombineYUYV422ToneThread, 0), LINES(YUYV422, Tone));
        checkTone<3>(TOV_I420, blended, toneThread<3>(KME_CombineI420ToneThread, 0), LINES(I420, Tone));
    }
    checkTone<3>(TOV_I422H, false, stageTone2, LINES(I422H, Tone));
}

TEST(MergeLines, StrengthenColours) {
    MergeScene s(TOV_I422H, kWidth, kHeight);
    s.prepare(true);
    s.prepareTone(false);
    const OwnedFrame picture = s.openPicture();
    stageTone2(s, {0, 0, kHeight, 0});
    const LastToneRow<3> last(s, false);
    LastToneRow<3>::Row out(kWidth + 4), normal(kWidth + 4);
    // Both functions read the same buffers and tables, so any difference in colour comes from the
    // functions themselves, while luma has to agree exactly.
    last.merge(KME_CombineI422H_LineTone, normal);
    last.merge(KME_CombineI422H_LineToneVyr, out);
    EXPECT_TRUE(out.luma == normal.luma);
    EXPECT_FALSE(out.c0 == normal.c0);
    EXPECT_FALSE(out.c1 == normal.c1);
    checkFewerFrames(last, out, LINES(I422H, ToneVyr));

    LastToneRow<3>::Row kernel(kWidth + 4);
    const Image& reference = s.images[0];
    const auto row = [&](int p) { return reference.planes[p] + LastRow<3>::kRow * reference.pitches[p]; };
    const int16_t* const d = last.corrections();
    const int pitch = correctionPitch(last.c->frames.frameWidth);
    // The comparison relies on checkFewerFrames having left the reference alone in `out`.
    // Corrections lie one line after another at a distance of `pitch`, and the three from the
    // second on are used. One row number serves all three planes because I422H has chroma on every
    // row.
    KME_CombineI422H_mergecombine3_matchTone1(0, 0, kWidth, row(0), row(1), row(2), last.table + 512,
                                              last.c->matching.mergeShift, d + pitch, d + 2 * pitch,
                                              d + 3 * pitch, last.band().b.data(), last.c->lumWeightTable,
                                              last.gain(), last.luma.data(), nullptr, last.chroma.data(),
                                              kernel.luma.data(), kernel.c0.data(), kernel.c1.data());
    expectSame(kernel, out, "kernel");
}

/// The whole rectangle in one call is one band.
template <int planes, class Whole, class Merge>
void checkWhole(uint32_t format, bool blended, Whole* whole, const Merge& mergeBand) {
    MergeScene s(format, kWidth, kHeight);
    s.prepare(true);
    s.prepareTone(blended);
    KmeExpContext* const c = s.context.get();
    // Each result gets a picture of its own, opened just before the call that fills it, so the two
    // can be compared whole.
    const OwnedFrame expected = s.openPicture();
    mergeBand(s, KmeBandRange{0, 0, kHeight, 0});
    const OwnedFrame out = s.openPicture();
    const BandFrames<planes> frames = {s.arguments};
    const void* const unread = nullptr;
    const KmeProgressCallback silent = nullptr;
    void* const user = nullptr;
    ASSERT_EQ(callWith(whole, PlatMemHandle{}, c, s.arguments.planes[0].data(), 3, &frames,
                       static_cast<const int32_t*>(&c->extent.mergeRect.left), unread, unread, silent, user),
              TOV_OK);
    EXPECT_TRUE(out.pixels == expected.pixels) << std::hex << format << (blended ? ", blended" : "");
}

TEST(MergeLines, SetTheToneOfTheWholeRectangleAtOnce) {
    for (bool blended : {false, true})
        checkWhole<2>(TOV_NV21, blended, KME_CombineNV21NV12Tone,
                      toneThread<2>(KME_CombineNV21NV12ToneThread, 21, 0));
    // Otherwise bands make new lines less often.
    checkWhole<2>(TOV_LPI422H, true, KME_CombineLPI422HTone, toneThread<2>(KME_CombineLPI422H4ToneThread, 0));
    checkWhole<3>(TOV_I422H, false, KME_CombineI422HTone, stageTone2);
}

}  // namespace
}  // namespace tov
