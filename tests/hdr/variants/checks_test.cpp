/*
 * Runs the checks that weaken corrections where luma is very bright or colours are too pale or too
 * strong, and compares what they leave of a correction of 64. A row holds the same pixels in
 * planar, paired and packed form, and small adapters give the checks of all layouts one signature,
 * so that one table of cases serves them all. The checks change the row in place, so each case
 * starts from a new one. The first two tests find out which rows and columns are touched, the last
 * one by how much.
 */
#include "hdr/merge/checks.h"

#include <gtest/gtest.h>

#include "support/hdr/many_frames.h"
#include "tovalin/toolkit/hdr_merge.h"

namespace tov {
namespace {

constexpr int kColumns = 24;

/// One row of every layout, all pixels alike, with corrections of 64 in the columns 8 to 15.
struct Row {
    explicit Row(int refU, int u, int luma) {
        // 256 is the full weight. Corrections fill the whole row, so that columns outside the
        // rectangle show whether a check strays.
        std::fill(std::begin(weight), std::end(weight), int16_t{256});
        std::fill(std::begin(lumaLine), std::end(lumaLine), int16_t{64});
        std::fill(std::begin(first), std::end(first), int16_t{64});
        std::fill(std::begin(second), std::end(second), int16_t{-64});
        for (int x = 0; x < kColumns; ++x) {
            // The single planes are set first because the packed and paired forms below are copied
            // from them. U goes to even columns and V to odd ones; V stays at the neutral 128, so
            // only U makes a colour strong.
            lumas[x] = packed[2 * x] = static_cast<uint8_t>(luma);
            us[x] = static_cast<uint8_t>(128 + u);
            refUs[x] = static_cast<uint8_t>(128 + refU);
            vs[x] = 128;
            packed[2 * x + 1] = x % 2 ? vs[x] : us[x];
            refPacked[2 * x + 1] = x % 2 ? vs[x] : refUs[x];
            pairs[x] = packed[2 * x + 1];
            refPairs[x] = refPacked[2 * x + 1];
        }
    }
    int16_t weight[kColumns], lumaLine[kColumns], first[kColumns], second[kColumns];
    uint8_t lumas[kColumns], us[kColumns], vs[kColumns], refUs[kColumns];
    // The luma bytes of refPacked are never set by the constructor and rely on this initializer;
    // the other arrays are filled completely.
    uint8_t packed[2 * kColumns], refPacked[2 * kColumns] = {}, pairs[kColumns], refPairs[kColumns];
};

using Check = void (*)(const KmeExpContext*, int y, Row&);
// Captures nothing, as a lambda must to become a plain function pointer.
constexpr Check kNv21 = [](const KmeExpContext* c, int y, Row& r) {
    KME_CheckYUVTransNV21(c, r.weight, y, r.lumas, nullptr, r.pairs, r.refPairs, nullptr, nullptr, r.lumaLine,
                          r.first, r.second);
};
// Luma and colour are checked by two functions in this layout, so both run to treat the row as the
// other adapters do.
constexpr Check kLpi = [](const KmeExpContext* c, int y, Row& r) {
    KME_CheckYUVTransLPI422H(c, r.weight, y, nullptr, nullptr, r.pairs, r.refPairs, nullptr, nullptr, nullptr,
                             r.first, r.second);
    KME_CheckYTransLPI422H(c, r.weight, y, r.lumas, nullptr, nullptr, nullptr, nullptr, nullptr, r.lumaLine);
};
constexpr Check kYuyvTone = [](const KmeExpContext* c, int y, Row& r) {
    KME_CheckYUVTransYUYV422(c, r.weight, y, r.packed, r.refPacked, nullptr, nullptr, r.lumaLine, r.first,
                             r.second);
};
constexpr Check kYuyv = [](const KmeExpContext* c, int y, Row& r) {
    KME_CheckYUVTrans(c, r.weight, y, r.packed, r.refPacked, nullptr, nullptr, r.lumaLine, r.first, r.second);
};
constexpr Check kI422 = [](const KmeExpContext* c, int y, Row& r) {
    KME_CheckYUVTransI422H(c, r.weight, y, r.lumas, nullptr, r.us, r.vs, r.refUs, r.vs, nullptr, nullptr,
                           r.lumaLine, r.first, r.second);
};
constexpr Check kI420 = [](const KmeExpContext* c, int y, Row& r) {
    KME_CheckYUVTransI420(c, r.weight, y, r.lumas, nullptr, r.us, r.vs, r.refUs, r.vs, nullptr, nullptr,
                          r.lumaLine, r.first, r.second);
};

TEST(BrightChecks, KeepCorrectionsInTheirRowsOnly) {
    const test::Context c = test::makeContext();
    // Left, top, width, height: columns 8 to 15 and the 30 rows from 20, which are exactly the
    // rows 20 to 49 expected for YUYV below.
    c->extent.validRect = {8, 20, 8, 30};
    c->alignment.alignOffsets[kDarkest] = {0, -3};
    const struct {
        const char* name;
        Check check;
        // Both rows are inclusive. They differ between layouts, so a change to one check mustn't
        // be carried over to the others unseen.
        int first, last;
    } cases[] = {{"NV21", kNv21, 24, 45}, {"LPI422H", kLpi, 1, 23}, {"YUYV, tone", kYuyvTone, 1, 23},
                 {"YUYV", kYuyv, 20, 49}, {"I422H", kI422, 20, 50}, {"I420", kI420, 17, 47}};
    for (const auto& e : cases)
        for (int y = 0; y < 60; ++y) {
            // A reference U of 228 is strong enough to clear the colour corrections, and luma 248
            // halves the one for luma.
            Row r(100, 0, 248);
            e.check(c.get(), y, r);
            const bool checked = y >= e.first && y <= e.last;
            EXPECT_EQ(r.first[8], checked ? 0 : 64) << e.name << " " << y;
            EXPECT_EQ(r.lumaLine[11], checked ? 32 : 64) << e.name << " " << y;
            EXPECT_EQ(r.first[4], 64) << "beside the rectangle";
            EXPECT_EQ(r.first[16], 64);
        }
}

/// Whatever the layout, luma alone is one function.
TEST(BrightChecks, LookAtLumaAlone) {
    const test::Context c = test::makeContext();
    c->extent.validRect = {8, 20, 8, 30};
    c->alignment.alignOffsets[kDarkest] = {0, -3};
    for (auto* check : {KME_CheckYTransNV21, KME_CheckYTransLPI422H, KME_CheckYTransYUYV422})
        for (int y = 0; y < 60; ++y) {
            Row r(100, 0, 248);
            check(c.get(), r.weight, y, r.lumas, nullptr, nullptr, nullptr, nullptr, nullptr, r.lumaLine);
            // NV21 has the same rows as the others here, 1 to 23, although its combined check
            // above works on rows 24 to 45.
            for (int x = 0; x < kColumns; ++x)
                ASSERT_EQ(r.lumaLine[x], y >= 1 && y <= 23 && x >= 8 && x < 16 ? 32 : 64) << x << ", " << y;
        }
}

TEST(BrightChecks, SpareColoursBetweenPaleAndStrong) {
    const test::Context c = test::makeContext();
    c->extent.validRect = {8, 0, 8, 40};
    const struct {
        // Distances of U from 128, `own` in the reference row and `other` in the row itself.
        int own, other, luma;
        int cleared, kept;  ///< what is left of 64, by whether rather pale colours keep theirs
        // Above 240 each level takes a sixteenth: 241 leaves 60, 248 leaves 32 and 255 leaves 4.
        int bright;
    } cases[] = {{4, 8, 240, 24, 24, 64}, {0, 0, 241, 0, 0, 60},  {7, 32, 0, 0, 64, 64},
                 {20, 0, 255, 0, 64, 4},  {48, 0, 0, 32, 32, 64}, {65, 0, 0, 0, 0, 64}};
    for (const auto& e : cases)
        for (const auto& [check, keeps] : {std::pair{kNv21, false},
                                           {kLpi, false},
                                           {kYuyvTone, false},
                                           {kYuyv, true},
                                           {kI422, true},
                                           {kI420, false}}) {
            Row r(e.own, e.other, e.luma);
            // Halves one weight only. It reaches the correction in column 14, while columns 8 to
            // 10 keep the full weight: where 24 is left there, column 14 has 12.
            r.weight[12] = 128;
            check(c.get(), 12, r);
            const int left = keeps ? e.kept : e.cleared;
            EXPECT_EQ(r.first[8], left) << e.own;
            EXPECT_EQ(r.second[10], -left) << e.own;
            EXPECT_EQ(r.first[14], left / 2) << "by half the weight";
            EXPECT_EQ(r.first[9], 64) << "no pair begins there";
            EXPECT_EQ(r.lumaLine[9], e.bright);
        }
    Row r(100, 0, 255);
    // Weight 0 means that the check passes the pixel by, not that it scales the correction to
    // nothing: even this strong colour at luma 255 keeps its 64.
    std::fill(std::begin(r.weight), std::end(r.weight), int16_t{0});
    kNv21(c.get(), 12, r);
    EXPECT_EQ(r.first[8], 64);
    EXPECT_EQ(r.lumaLine[8], 64);
}

}  // namespace
}  // namespace tov
