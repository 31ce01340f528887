/*
 * Compares the row kernels of five layouts with Plain, a model that merges one pixel at a time in
 * 64-bit integers. Scene draws random samples, weights and tables; Family turns them into one
 * layout's arguments, and the two macros call each kernel through it. expectRow then compares the
 * samples, and expectState the weights that the kernel hands to the next stretch. These weights
 * are both input and output, so begin() must set them before each call. The kernels either leave
 * 16-bit light or go on through gain and curves to 8 bits.
 */
#include "hdr/merge/kernels.h"

#include <gtest/gtest.h>

#include <functional>

#include "support/hdr/merge_rows.h"

namespace tov {
namespace {

// The first column of a stretch, which is also the start of a group of four, and the number of
// columns after the end that must stay untouched.
constexpr int kFrom = 8, kRoom = 8;

/// Three frames' samples, lines and tables at random, by column of the picture. Weights of a frame may be 0.
struct Scene {
    // The longest stretch, 106 pixels, is written as 108. With kRoom that makes 116 columns from
    // kFrom, 124 in all.
    static constexpr int kColumns = 128;

    explicit Scene(uint32_t seed) : random(seed) {
        const auto fill = [&](auto& line, int low, int high) {
            for (auto& v : line)
                v = static_cast<std::decay_t<decltype(v)>>(std::uniform_int_distribution(low, high)(random));
        };
        for (auto& frame : luma) fill(frame, 0, 255);
        // Levels at and next to 16, 32, 192 and 224, where corrections begin, blend or take over.
        // About half of the samples are replaced, since chance alone would seldom hit these.
        constexpr uint8_t kTurns[] = {0, 15, 16, 31, 32, 33, 191, 192, 193, 200, 222, 223, 224, 225, 255};
        for (auto& frame : luma)
            for (size_t x = 0; x < kColumns; ++x)
                if (random() % 2) frame[x] = kTurns[random() % std::size(kTurns)];
        for (auto& frame : chroma)
            for (auto& kind : frame) fill(kind, 0, 255);
        // Three weights of 85 add up to 255 at most, which keeps the sum within the table of
        // reciprocals.
        for (auto& w : weights) fill(w, 0, 85);
        fill(darkLuma, -40, 40);
        fill(brightLuma, -60, 60);
        for (auto& d : brightChroma) fill(d, -50, 50);
        fill(b, 0, 256);
        // The kernels read `b` at the start of a group. Each twelfth column is one, so every third
        // group has no correction of highlights.
        for (size_t x = 0; x < kColumns; x += 12) b[x] = 0;
        fill(tables, 0, 16383);
        // How much a level is trusted, with 256 for full trust.
        for (size_t i = 768; i < 1024; ++i) tables[i] = static_cast<uint16_t>(random() % 257);
        // Reciprocals of 32768, to divide by a sum of weights. A sum of 0 gives 0, so frames
        // without any weight get no share instead of a division by zero.
        for (size_t i = 1024; i < tables.size(); ++i)
            tables[i] = static_cast<uint16_t>(i == 1024 ? 0 : 32768 / (i - 1024));
        // Up to 4095, which light() multiplies by 4 to reach the range of the light tables.
        fill(match, 0, 4095);
        fill(gain, 300, 4000);
        fill(lumaCurve, 0, 255);
        fill(chromaCurve, 0, 255);
        for (int x = 0; x + 3 < kColumns; x += 4)
            for (size_t f = 0; f < 2; ++f)
                for (int k = 0; k < 4; ++k) {
                    // Four pixels take 16 elements, 8 for the first frame and then 8 for the
                    // second. Each 8 hold luma and chroma in turn: y0, u0, y1, v0, y2, u1, y3, v1.
                    // The reference isn't in here, as kernels read it from its own row.
                    const auto i = static_cast<size_t>(x + k), pair = static_cast<size_t>((x + k) / 2);
                    uint16_t* const sample = &groups[4 * static_cast<size_t>(x) + 8 * f];
                    sample[2 * k] = luma[f][i];
                    sample[2 * k + 1] = chroma[f][static_cast<size_t>(k % 2)][pair];
                }
        // The same samples as bytes, for kernels that take them so; none is above 255.
        std::copy(groups.begin(), groups.end(), byteGroups.begin());
    }

    std::mt19937 random;
    /// Of the first, the second and the reference frame.
    std::array<std::array<uint8_t, kColumns>, 3> luma;
    // By frame, kind and pair of columns.
    std::array<std::array<std::array<uint8_t, kColumns / 2>, 2>, 3> chroma;
    std::array<std::array<int16_t, kColumns>, 3> weights;
    std::array<int16_t, kColumns> darkLuma, brightLuma, b;
    std::array<std::array<int16_t, kColumns>, 2> brightChroma;
    // Four tables in one: light by level at 0, 256 and 512 for the three frames, trust by level
    // from 768, and reciprocals from 1024. Kernels get one pointer and find the parts by these
    // offsets.
    std::array<uint16_t, 2048> tables;
    std::array<uint16_t, 256> match;
    // Counted from the start of the stretch, unlike the lines above, which go by column of the
    // picture.
    std::array<uint16_t, kColumns> gain;
    std::array<uint8_t, 4096> lumaCurve;
    // Two curves of 4096 entries. Some kernels take the second one for the first kind of chroma.
    std::array<uint8_t, 8192> chromaCurve;
    std::array<uint16_t, 4 * kColumns> groups;
    std::array<uint8_t, 4 * kColumns> byteGroups;
};

// Whether very dark and very bright levels use their plain table value or are corrected towards
// the other frames.
enum class Ends { ignored, matched };

/// The same merge for one pixel at a time.
struct Plain {
    // `takes` has bit 0 for the first frame and bit 1 for the second. The reference takes part in
    // each merge and has no bit.
    const Scene& s;
    int takes;
    Ends ends;
    int shift;
    std::array<int64_t, 2> before{};  ///< weights ahead of the stretch

    static constexpr int64_t clamp(int64_t v, int64_t most = 255) { return v < 0 ? 0 : v > most ? most : v; }

    /// A frame's weight at the end of the group at x, of 32768.
    int64_t groupWeight(size_t frame, int x) const {
        if (!(takes >> frame & 1)) return 0;
        // There is no group ahead of the first one, so the fade starts from what the stretch
        // before has left.
        if (x < kFrom) return before[frame];
        int64_t sum = 0, own = 0;
        for (size_t f = 0; f < 3; ++f) {
            if (f < 2 && !(takes >> f & 1)) continue;
            // Trust comes from the group's last pixel, the weight from its first.
            const int64_t trust = s.tables[768 + s.luma[f][static_cast<size_t>(x + 3)]];
            // Rounded up, so a small weight with some trust doesn't vanish: 50 * 100 / 256 is 19.5
            // and becomes 20.
            const int64_t share = (s.weights[f][static_cast<size_t>(x)] * trust + 255) / 256;
            sum += share;
            if (f == frame) own = share;
        }
        // With a share of 20 in a sum of 60 this is 20 * 546 = 10920, about a third of 32768.
        return own * s.tables[static_cast<size_t>(1024 + sum)];
    }
    int64_t weight(size_t frame, int x) const {
        // The reference gets what the others leave, including what their divisions cut off. The
        // three therefore add up to exactly 32768, and where no frame has any weight the reference
        // has it all.
        if (frame == 2) return 32768 - weight(0, x) - weight(1, x);
        const int group = (x - kFrom) / 4 * 4 + kFrom;
        const int64_t p = groupWeight(frame, group - 4), g = groupWeight(frame, group);
        // The weight moves from the last group's to this one's over four pixels, so groups don't
        // show as steps. From 0 to 32768 it takes 8192, 16384, 24576 and 32768. The second step
        // alone is cut off without rounding.
        const int64_t steps[] = {(3 * p + g + 2) / 4, (p + g) / 2, (p + 3 * g + 2) / 4, g};
        return steps[x - group];
    }

    int64_t brightness(int x) const {  // of corrections
        // One value serves a whole group. With the second frame alone `b` isn't read, and
        // corrections apply in full.
        return takes == kSecond ? 256 : s.b[static_cast<size_t>((x - kFrom) / 4 * 4 + kFrom)];
    }
    int64_t light(size_t frame, int x) const {
        const auto i = static_cast<size_t>(x);
        const int64_t y = s.luma[frame][i], own = s.tables[256 * frame + static_cast<size_t>(y)];
        // The correction shifts the level before the look-up, and the clamp keeps the index within
        // the table's 256 entries.
        const auto corrected = [&](int d) { return 4 * int64_t{s.match[static_cast<size_t>(clamp(y + d))]}; };
        if (ends == Ends::ignored) return own;
        // Shadows of the first frame: corrected below 16, then blended back to the plain value,
        // which is reached at 32. At 20 it is (12 * m + 4 * own) / 16.
        if (frame == 0 && y <= 32) {
            const int64_t m = corrected(s.darkLuma[i]);
            return y < 16 ? m : ((32 - y) * m + (y - 16) * own) / 16;
        }
        // Highlights of the reference, the other way round: the correction sets in at 192 and is
        // whole from 224. At 200 it has 8 of 32 parts. After that `b` decides how much of the
        // result counts, of 256.
        if (frame == 2 && y >= 192 && brightness(x) > 0) {
            int64_t m = corrected(s.brightLuma[i]);
            if (y < 224) m = ((224 - y) * own + (y - 192) * m) / 32;
            return ((256 - brightness(x)) * own + brightness(x) * m) / 256;
        }
        return own;
    }
    int64_t lightSum(int x) const {
        int64_t sum = 0;
        for (size_t f = 0; f < 3; ++f) sum += weight(f, x) * light(f, x);
        // The weights add up to 2^15, so at shift 0 the result is four times the light. The
        // largest, 16383, becomes 65532 and still fits 16 bits.
        return sum >> (shift + 13);
    }
    /// Times 32768; `x` is the first pixel of the pair.
    int64_t chromaSum(int kind, int x, bool paleSecond) const {
        const auto k = static_cast<size_t>(kind), i = static_cast<size_t>(x);
        int64_t sum = 0;
        for (size_t f = 0; f < 3; ++f) {
            int64_t c = s.chroma[f][k][i / 2];
            const int64_t y = s.luma[f][i], d = s.brightChroma[k][i];
            // Chroma is corrected along with luma, by the level of the pair's first pixel. At 200
            // a quarter of `d` is added, from 224 all of it. Without the first frame but with the
            // second there is no such correction, and the kernels get null for its lines.
            if (f == 2 && ends == Ends::matched && takes != kSecond && brightness(x) > 0 && y > 192)
                c = clamp(c + (y <= 224 ? (y - 192) * d >> 5 : d));
            // Leaves three quarters of the distance from grey: 168 becomes 128 + 30 = 158.
            if (f == 1 && paleSecond) c = 128 + ((6 * c - 768) >> 3);
            // A pair has one weight, that of its second pixel, though its level is read at the
            // first.
            sum += weight(f, x + 1) * c;
        }
        return sum;
    }
    int64_t tone(int x) const {
        // A gain of 4096 would change nothing; 2048 takes 2000 to 1000. The clamp keeps the index
        // within the curve.
        return s.lumaCurve[static_cast<size_t>(
            clamp(lightSum(x) * s.gain[static_cast<size_t>(x - kFrom)] >> 12, 4095))];
    }
};

/// What the result should be at each place, and where the stretch ends.
struct Expected {
    // Both take columns of the picture, while rows of output start at 0 for kFrom.
    std::function<int64_t(int)> luma;
    std::function<int64_t(int, int)> chroma;  ///< kind, first column
};

template <class Row>
void expectRow(Row& out, int end, const Expected& expected, const char* name) {
    // Kernels finish the group they are in, so 37 pixels are written as 40 and a single one as 4.
    // The added ones are checked as well.
    const int written = (end - kFrom + 3) / 4 * 4;
    for (int x = 0; x < written; ++x) {
        ASSERT_EQ(out.y(x), expected.luma(kFrom + x)) << name << " luma " << x;
        for (int kind = 0; kind < 2 && x % 2 == 0; ++kind)
            ASSERT_EQ(out.chroma(kind, x), expected.chroma(kind, kFrom + x)) << name << " chroma " << x;
    }
    // 77 is what an output row holds where no kernel has written.
    for (int x = written; x < written + kRoom; x += 2) {
        ASSERT_EQ(out.y(x), 77) << name << " beyond the end";
        ASSERT_EQ(out.chroma(0, x), 77) << name << " beyond the end";
    }
}

template <class Steps, int planes>
test::Row<Steps, planes, uint8_t> referenceRow(const Scene& s) {
    test::Row<Steps, planes, uint8_t> row(Scene::kColumns);
    for (int x = kFrom; x < Scene::kColumns; ++x) {
        // The row starts at the first pixel of the stretch, so kernels see the reference from
        // there and not from column 0.
        row.y(x - kFrom) = s.luma[2][static_cast<size_t>(x)];
        for (int kind = 0; kind < 2; ++kind)
            row.chroma(kind, x - kFrom) = s.chroma[2][static_cast<size_t>(kind)][static_cast<size_t>(x / 2)];
    }
    return row;
}

/// All kernels of a layout. An empty `Gap` stands for the argument that some layouts don't have.
struct NoArgument {
    std::tuple<> arguments() const { return {}; }
};

template <class Steps, int planes, class Gap, class CurveGap>
struct Family {
    template <class T>
    using Out = test::Row<Steps, planes, T>;
    Scene& s;
    int end, shift;
    // A layout with one more argument gets a zero of that type here; NoArgument puts nothing in
    // the call.
    Gap gap{};
    CurveGap curveGap{};
    Out<uint8_t> from = referenceRow<Steps, planes>(s);
    uint32_t state[3] = {};
    // Kernels expect the reference's weights first, whereas Scene keeps them last. These
    // initialisers read `s`, which must stay declared ahead of them.
    const int16_t* const w[3] = {s.weights[2].data(), s.weights[0].data(), s.weights[1].data()};
    const int16_t *const dLow = s.darkLuma.data(), *const dHigh = s.brightLuma.data(), *const b = s.b.data(),
                         *const d0 = s.brightChroma[0].data(), *const d1 = s.brightChroma[1].data();
    const void* const unread = nullptr;

    /// Weights that a stretch before this one has left.
    Plain begin(int takes, Ends ends) {
        Plain p{s, takes, ends, shift};
        if (takes & kFirst) p.before[0] = state[0] = 9000;
        // Kernels keep the weights of the frames they take without a gap, so the second frame
        // alone uses slot 0. The values are parts of 32768 and differ, so that mixed-up slots
        // would show in the first group.
        if (takes & kSecond) p.before[1] = state[takes == kBoth ? 1 : 0] = 4000;
        return p;
    }
    void expectState(const Plain& p) const {
        // The start of the last group that was written. For 37 pixels from column 8 that is column
        // 44.
        const int last = (end - 1 - kFrom) / 4 * 4 + kFrom;
        size_t i = 0;
        for (size_t f = 0; f < 2; ++f)
            if (p.takes >> f & 1) {
                EXPECT_EQ(state[i++], p.groupWeight(f, last));
            }
        if (p.takes) {
            // The reference's weight follows those of the frames taken. At the fourth pixel of a
            // group the fade is over, so this is what the next stretch has to start from. A merge
            // of the reference alone keeps no weights.
            EXPECT_EQ(state[i], p.weight(2, last + 3));
        }
    }

    template <class Call>
    void light(const char* name, int takes, Ends ends, const Call& call) {
        // Sets `state` as well, so it has to come before the call.
        const Plain p = begin(takes, ends);
        Out<uint16_t> out(Scene::kColumns);
        call(out);
        expectRow(out, end,
                  {[&](int x) { return p.lightSum(x); },
                   [&](int kind, int x) { return p.chromaSum(kind, x, false) >> 9; }},
                  name);
        expectState(p);
    }
    template <class Call>
    void tone(const char* name, int takes, bool strong, bool pale, bool twoCurves, const Call& call) {
        const Plain p = begin(takes, Ends::matched);
        Out<uint8_t> out(Scene::kColumns);
        call(out);
        const auto chroma = [&](int kind, int x) -> int64_t {
            // An index into 4096 entries, 16 for each level: grey is 2048 and 255 is 4080.
            int64_t i = p.chromaSum(kind, x, pale) >> 11;
            if (strong) {
                // Colours are made stronger, the more so the darker the pixel is after its tone.
                // At tone 0 the factor is 4448 of 1024 for the first kind and 3648 for the second;
                // at tone 255 the first has 3252.
                const int64_t lift = 4096 - 8 * p.tone(x), factor = ((kind ? 400 : 600) * lift >> 10) + 2048;
                // The distance from grey, 8192, is multiplied, so grey itself stays as it is. The
                // clamp comes before the division by 4, which leads back to an index of up to
                // 4095.
                i = Plain::clamp((((p.chromaSum(kind, x, false) >> 9) - 8192) * factor >> 10) + 8192,
                                 16383) >>
                    2;
            }
            return s.chromaCurve[static_cast<size_t>(i + (twoCurves && kind == 0 ? 4096 : 0))];
        };
        expectRow(out, end, {[&](int x) { return p.tone(x); }, chroma}, name);
        expectState(p);
    }
};

// Runs the kernels that leave light: with both frames, the first, the second or none, each without
// and with corrections. For the second frame alone the samples start 8 elements further on and 256
// leads to its table; with the reference alone the table pointer itself is moved by 512.
// `groupElements` names the samples for the kernels without corrections, since one layout takes
// bytes there. Those with corrections get 16-bit groups in each layout.
#define CHECK_LIGHT(f, layout, groupElements)                                                                \
    do {                                                                                                     \
        const uint16_t *const t = f.s.tables.data(), *const m = f.s.match.data();                            \
        const uint16_t* const g = f.s.groups.data() + 4 * kFrom;                                             \
        const auto* const plain = f.s.groupElements.data() + 4 * kFrom;                                      \
        f.light(#layout "_mergecombine", kBoth, Ends::ignored, [&](auto& out) {                              \
            test::callWith(KME_Combine##layout##_mergecombine, kFrom, 0, f.end, f.gap, &f.from, t, f.shift,  \
                           &out, plain, f.unread, f.w[0], f.w[1], f.w[2], f.state);                          \
        });                                                                                                  \
        f.light(#layout "_mergecombine2", kFirst, Ends::ignored, [&](auto& out) {                            \
            test::callWith(KME_Combine##layout##_mergecombine2, kFrom, 0, f.end, &f.from, t, f.shift, &out,  \
                           plain, f.unread, f.w[0], f.w[1], 0, f.state);                                     \
        });                                                                                                  \
        f.light(#layout "_mergecombine2, second", kSecond, Ends::ignored, [&](auto& out) {                   \
            test::callWith(KME_Combine##layout##_mergecombine2, kFrom, 0, f.end, &f.from, t, f.shift, &out,  \
                           plain + 8, f.unread, f.w[0], f.w[2], 256, f.state);                               \
        });                                                                                                  \
        f.light(#layout "_mergecombine3", kNone, Ends::ignored, [&](auto& out) {                             \
            test::callWith(KME_Combine##layout##_mergecombine3, kFrom, 0, f.end, &f.from, t + 512, f.shift,  \
                           &out);                                                                            \
        });                                                                                                  \
        f.light(#layout "_mergecombine_match", kBoth, Ends::matched, [&](auto& out) {                        \
            test::callWith(KME_Combine##layout##_mergecombine_match, kFrom, 0, f.end, f.gap, &f.from, t,     \
                           f.shift, &out, g, f.dLow, f.dHigh, f.d0, f.d1, f.w[0], f.w[1], f.w[2], f.b,       \
                           f.state, m);                                                                      \
        });                                                                                                  \
        f.light(#layout "_mergecombine2_match", kFirst, Ends::matched, [&](auto& out) {                      \
            test::callWith(KME_Combine##layout##_mergecombine2_match, kFrom, 0, f.end, &f.from, t, f.shift,  \
                           &out, g, f.dLow, f.dHigh, f.d0, f.d1, f.w[0], f.w[1], f.b, 0, f.state, m);        \
        });                                                                                                  \
        f.light(#layout "_mergecombine2_match2", kSecond, Ends::matched, [&](auto& out) {                    \
            test::callWith(KME_Combine##layout##_mergecombine2_match2, kFrom, 0, f.end, &f.from, t, f.shift, \
                           &out, g + 8, f.unread, f.dHigh, f.unread, f.unread, f.w[0], f.w[2], f.unread,     \
                           256, f.state, m);                                                                 \
        });                                                                                                  \
        f.light(#layout "_mergecombine3_match", kNone, Ends::matched, [&](auto& out) {                       \
            test::callWith(KME_Combine##layout##_mergecombine3_match, kFrom, 0, f.end, &f.from, t + 512,     \
                           f.shift, &out, f.dHigh, f.d0, f.d1, f.b, m);                                      \
        });                                                                                                  \
    } while (false)

// Runs the four kernels that end in 8 bits, for the variant whose name ends in `way`. `pale` does
// two things: all four then use two chroma curves, and the second frame's colours are weakened in
// the two kernels that take that frame. `strong` applies to all four.
#define CHECK_TONE(f, layout, way, strong, pale)                                                             \
    do {                                                                                                     \
        const uint16_t *const t = f.s.tables.data(), *const m = f.s.match.data(),                            \
                              *const gain = f.s.gain.data();                                                 \
        const uint16_t* const g = f.s.groups.data() + 4 * kFrom;                                             \
        const uint8_t *const y = f.s.lumaCurve.data(), *const c = f.s.chromaCurve.data();                    \
        f.tone(#layout "_match" #way, kBoth, strong, pale, pale, [&](auto& out) {                            \
            test::callWith(KME_Combine##layout##_mergecombine_match##way, kFrom, 0, f.end, &f.from, t,       \
                           f.shift, g, f.dLow, f.dHigh, f.d0, f.d1, f.w[0], f.w[1], f.w[2], f.b, f.state, m, \
                           gain, y, f.curveGap, c, &out);                                                    \
        });                                                                                                  \
        f.tone(#layout "2_match" #way, kFirst, strong, false, pale, [&](auto& out) {                         \
            test::callWith(KME_Combine##layout##_mergecombine2_match##way, kFrom, 0, f.end, &f.from, t,      \
                           f.shift, g, f.dLow, f.dHigh, f.d0, f.d1, f.w[0], f.w[1], f.b, 0, f.state, m,      \
                           gain, y, f.curveGap, c, &out);                                                    \
        });                                                                                                  \
        f.tone(#layout "2_match2" #way, kSecond, strong, pale, pale, [&](auto& out) {                        \
            test::callWith(KME_Combine##layout##_mergecombine2_match2##way, kFrom, 0, f.end, &f.from, t,     \
                           f.shift, g + 8, f.unread, f.dHigh, f.unread, f.unread, f.w[0], f.w[2], f.unread,  \
                           256, f.state, m, gain, y, f.curveGap, c, &out);                                   \
        });                                                                                                  \
        f.tone(#layout "3_match" #way, kNone, strong, false, pale, [&](auto& out) {                          \
            test::callWith(KME_Combine##layout##_mergecombine3_match##way, kFrom, 0, f.end, &f.from,         \
                           t + 512, f.shift, f.dHigh, f.d0, f.d1, f.b, m, gain, y, f.curveGap, c, &out);     \
        });                                                                                                  \
    } while (false)

/// Lengths with and without a part of a group, and a shift either way.
TEST(MergeKernels, AgreeWithOnePixelAtATimeInEveryLayout) {
    // 64 is made of whole groups, 1 is less than a group, and 37 and 106 end within one.
    for (const auto& [length, shift] : {std::pair{64, 2}, {1, 0}, {37, 1}, {106, 4}}) {
        // The length is the seed, so each case has its own data and a failure can be repeated.
        Scene s(static_cast<uint32_t>(length));
        const int end = kFrom + length;
        // These two share a type because their rows and arguments are alike. They differ in the
        // kernels called and in the samples for those without corrections.
        Family<PairSteps, 2, int, NoArgument> nv21{s, end, shift}, lpi{s, end, shift};
        Family<PackedSteps, 1, NoArgument, NoArgument> yuyv{s, end, shift};
        Family<PlanarSteps, 3, NoArgument, NoArgument> i420{s, end, shift};
        // This layout has one more pointer between the luma and the chroma curve, which is passed
        // as null.
        Family<PlanarSteps, 3, NoArgument, const void*> i422{s, end, shift};
        CHECK_LIGHT(nv21, NV21NV12, byteGroups);
        CHECK_LIGHT(lpi, LPI422H, groups);
        CHECK_LIGHT(yuyv, YUYV422, groups);
        CHECK_LIGHT(i420, I420, groups);
        CHECK_LIGHT(i422, I422H, groups);
        CHECK_TONE(nv21, NV21NV12, Tone, false, false);
        CHECK_TONE(lpi, LPI422H, Tone, false, true);
        CHECK_TONE(yuyv, YUYV422, Tone, false, false);
        CHECK_TONE(i420, I420, Tone, false, false);
        CHECK_TONE(i422, I422H, Tone, false, false);
        // The one variant with stronger colours, which exists for this layout alone among those
        // tested here.
        CHECK_TONE(i422, I422H, Tone1, true, false);
    }
}

}  // namespace
}  // namespace tov
