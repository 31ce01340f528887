/*
 * Runs the sparse classifier cascades on synthetic pictures and checks that different ways of
 * judging a window agree: by direction, mirrored, in batches and with 16-bit sums. load() reads a
 * table into pool memory and binds it to the sums of a Bindings picture; judge() then normalises
 * one window and classifies it. A result of 1 is a face, while negative results are rejections
 * whose size grows with the stage reached. A cascade has to be bound before it can normalise or
 * judge.
 */
#include "face/sparse_batch.h"

#include <gtest/gtest.h>

#include "face/cascade.h"
#include "face/embedded.h"
#include "face/images.h"

namespace tov {
namespace {

using test::Bindings;

test::Gray blobs(int seed = 0) {
    // For coordinates and seeds from 0 up, values stay between 90 and 90 + 96 + 60 = 246 and fit a
    // byte.
    return [=](int x, int y) { return 90 + (x * x / 3 + y * (5 + seed)) % 97 + (x / 7 + y / 5) % 3 * 30; };
}

KfdSparseCascade* load(PlatMemHandle memory, std::span<const uint8_t> table, Bindings& image,
                       const KfdSparseCascade* base = nullptr) {
    KfdSparseCascade* const c = fpkf_LoadLUTHidSparseCascade(memory, base, table.data(), 5);
    kfInitialSparseCascade_32shift(c, &image.sum, &image.squares16, &image.sum16, image.levels);
    kfSetImagesForSparseClassifierCascade(c, 1);
    return c;
}

// A window is known by its index in the sum table, y * kColumns + x. Its inverse norm must be
// computed first, because the classifier gets it with the window, where it starts as 0.
Judgement judge(const KfdSparseCascade* c, int x, int y, int direction, int startStage = 0) {
    KfdWindow window{y * Bindings::kColumns + x, 0};
    fpkf_ComputeSparseInvVar_32shift(c, 4, &window, 1);
    Judgement j{};
    j.result = runSparseClassifier_32shift(c, &window, direction, &j.confidence, startStage);
    return j;
}

TEST(SparseCascade, TurnsWithTheWindow) {
    const test::Pool24MiB memory;
    int deepest = 0;
    for (int seed = 0; seed < 30; ++seed) {
        const test::Gray upright = blobs(seed);
        Judgement first{};
        for (int d = 1; d <= 4; ++d) {
            // Just the 20 x 20 window at (7, 11) holds the pattern, turned to direction d; the
            // black around it is the same for all directions.
            Bindings image([&](int x, int y) {
                return x >= 7 && x < 27 && y >= 11 && y < 31 ? test::turnedPixel(upright, d, x - 7, y - 11)
                                                             : 0;
            });
            const Judgement j = judge(load(memory, embedded::sparse_frontal, image), 7, 11, d);
            if (d == 1) first = j;
            EXPECT_EQ(j, first) << "direction " << d;
        }
        deepest = std::max(deepest, -first.result);
    }
    // At least one pattern has to get past the first stages, or equal results would prove little.
    EXPECT_GT(deepest, 1);
}

TEST(SparseCascade, AMirroredTableSeesTheMirroredImage) {
    const test::Pool24MiB memory;
    const test::Gray gray = blobs();
    Bindings image(gray), mirrored([&](int x, int y) { return gray(Bindings::kSide - 1 - x, y); });
    const KfdSparseCascade* const left = load(memory, embedded::sparse_roll30, image);
    const KfdSparseCascade* const right = load(memory, embedded::sparse_rolln30, mirrored, left);
    for (int y = 0; y < 44; y += 3) {
        // A window of 20 pixels at x covers x to x + 19, which the mirrored picture of 64 shows
        // from 63 - (x + 19) = 44 - x on.
        for (int x = 0; x < 44; ++x)
            ASSERT_EQ(judge(right, 44 - x, y, 1), judge(left, x, y, 1)) << x << ", " << y;
    }
}

TEST(SparseCascade, WindowsAreJudgedTogetherAsAlone) {
    const test::Pool24MiB memory;
    Bindings image(blobs());
    KfdSparseCascade* const c = load(memory, embedded::sparse_yaw60, image);
    const int stages = c->stageCount;
    const auto compare = [&](int count, int start) {
        KfdWindow windows[kBatch];
        // Forty windows share a row and the next forty lie three rows lower: window 77 is at
        // column 37, row 3.
        for (int i = 0; i < count; ++i) windows[i].position = i / 40 * 3 * Bindings::kColumns + i % 40;
        fpkf_ComputeSparseInvVar_32shift(c, 4, windows, count);
        Judgement together[kBatch];
        judgeTogether(*c, windows, count, 3, start, stages, together);
        for (int i = 0; i < count; ++i) {
            Judgement alone{};
            alone.result = runSparseClassifier_32shift(c, &windows[i], 3, &alone.confidence, start);
            // The batch reports confidence for faces only, so that of a rejected window is dropped
            // before comparing.
            if (alone.result != 1) alone.confidence = 0;
            ASSERT_EQ(together[i], alone) << i << " of " << count << " from stage " << start;
        }
    };
    for (const int count : {1, 8, 77, kBatch}) {
        for (const int start : {0, 3, stages}) compare(count, start);
    }
    // Now every window sees all stages, and their margins count.
    for (KfdSparseStage& s : c->stages) s.threshold = -(1 << 20);
    compare(kBatch, 2);
}

/// All ways to run a cascade agree where the small ones fit.
TEST(SparseCascade, SmallBindingsJudgeAlike) {
    const test::Pool24MiB memory;
    Bindings image(blobs());
    const KfdSparseCascade* const c = load(memory, embedded::sparse_frontal, image);
    KfdSparseCascade* const small =
        fpkf_LoadLUTHidSparseCascade(memory, nullptr, embedded::sparse_frontal.data(), 5);
    fpkf_InitialSparseCascade(small, &image.sum16, &image.squares16, &image.sum16, image.levels,
                              image.levels);
    kfSetImagesForSparseClassifierCascade(small, 1);
    for (int y = 0; y < 44; y += 7) {
        for (int x = 0; x < 44; x += 2) {
            const int32_t expected = judge(c, x, y, 2).result;
            KfdWindow window{y * 256 + x, 0};
            fpkf_ComputeSparseInvVar(small, 4, &window, 1);
            int32_t confidence;
            EXPECT_EQ(fpkf_runSparseClassifier(small, &window, 2, &confidence, 0), expected);
            // These two take the corner itself instead of a prepared window, so no norm is
            // computed for them beforehand.
            EXPECT_EQ(fpkf_kfRunLUTSparseClassifierCascade(small, {x, y}, 2, &confidence), expected);
            EXPECT_EQ(fpkf_kfRunLUTSparseClassifierCascade_32shift(small, {x, y}, 2, &confidence), expected);
        }
    }
}

/// Offsets of 16 bits don't reach through larger levels.
TEST(SparseCascade, LargeLevelsStayUnbound) {
    const test::Pool24MiB memory;
    Bindings image(blobs());
    KfdSparseCascade* const c =
        fpkf_LoadLUTHidSparseCascade(memory, nullptr, embedded::sparse_frontal.data(), 5);
    // The last pixel of 200 x 200 has offset 39999, above the 32767 of a signed 16-bit number. No
    // pixels are given, because an unbound cascade must not read them.
    const KfdImage large{sizeof(KfdImage), 200, 200, KFD_DEPTH_U8, 1, 200, nullptr};
    const KfdImage* const levels[4] = {&large, &large, &large, &large};
    fpkf_InitialSparseCascade(c, &image.sum16, &image.squares16, &image.sum16, levels, levels);
    const KfdWindow window{0, 1};
    int32_t confidence = 9;
    EXPECT_EQ(fpkf_runSparseClassifier(c, &window, 1, &confidence, 0), 0);
    EXPECT_EQ(fpkf_kfRunLUTSparseClassifierCascade(c, {0, 0}, 1, &confidence), 0);
    EXPECT_EQ(confidence, 0);
}

/// The sum of a bright window doesn't fit 16 bits, but its halves do.
TEST(SparseCascade, BrightWindowsAreNormalisedToo) {
    const test::Pool24MiB memory;
    // The 400 pixels of a bright window average 245 and add up to 98000, above 65535, while half
    // of them give 49000. The two pictures differ in brightness alone, with stripes 20 apart in
    // both, so their norms must be equal.
    const auto stripes = [](int bright) { return [=](int x, int) { return x % 2 ? bright : bright - 20; }; };
    Bindings bright(stripes(255)), dark(stripes(30));
    const auto invNorm = [&](Bindings& image) {
        KfdWindow window{5 * 256 + 4, 0};
        fpkf_ComputeSparseInvVar_32shift(load(memory, embedded::sparse_frontal, image), 4, &window, 1);
        return window.invNorm;
    };
    EXPECT_EQ(invNorm(bright), invNorm(dark));
}

TEST(SparseCascade, NothingLeftToAskIsAFaceWithoutConfidence) {
    const test::Pool24MiB memory;
    Bindings image(blobs());
    const KfdSparseCascade* const c = load(memory, embedded::sparse_frontal, image);
    // Starting at the stage count skips every stage, so neither a rejection nor a margin can
    // arise.
    EXPECT_EQ(judge(c, 3, 3, 1, c->stageCount), (Judgement{1, 0}));
}

}  // namespace
}  // namespace tov
