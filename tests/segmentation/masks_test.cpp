/*
 * Checks the steps that clean and combine finished masks, and the growing array of the same
 * toolkit. Masks are small drawings or filled blocks, one byte a pixel in rows without gaps, and
 * many of the functions change them in place, so the tests copy a mask where they need it again.
 * The median and the array are compared with plain versions built on the standard library, fed
 * from random numbers with fixed seeds, so that a failure can be repeated.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <string_view>
#include <vector>

#include "support/captured_log.h"
#include "tovalin/toolkit/segmentation_tools.h"

namespace {

/// A mask from a drawing: '#' is 255, a digit d is 25 d, anything else 0.
std::vector<uint8_t> drawn(std::string_view art) {
    std::vector<uint8_t> mask;
    for (const char c : art)
        if (c != '\n')
            mask.push_back(c == '#' ? 255 : c >= '0' && c <= '9' ? static_cast<uint8_t>(25 * (c - '0')) : 0);
    return mask;
}

TEST(LooseAreas, VanishUnlessTheyTouchAnEdge) {
    const std::vector<uint8_t> mask = drawn(
        "#....#..\n"
        "........\n"
        "..##..4.\n"
        ".#..#...\n"
        ".....#..\n"
        "......9.\n"
        ".##.....\n");
    int32_t count = 0;
    std::vector<uint8_t> result = mask;
    // Height comes before width. The pair in the lowest row goes, since 2 is less than 6, while
    // the single pixels in the top row stay: that edge protects what touches it, the lower one
    // doesn't.
    ASSERT_EQ(remove_isolated_area_TH(nullptr, result.data(), 7, 8, 6, &count), 0);
    // The diagonal chain of six stays, the lone pixels go; those at the upper edge stay.
    EXPECT_EQ(result, drawn("#....#..\n........\n..##....\n.#..#...\n.....#..\n......9.\n........\n"));
    result = mask;
    // Here the pair at the lower edge stays too, though it is far below the limit of 100.
    ASSERT_EQ(remove_isolated_area_for_handmerge(nullptr, result.data(), 7, 8, 100, &count), 0);
    EXPECT_EQ(result, drawn("#....#..\n........\n..##....\n.#..#...\n.....#..\n......9.\n.##.....\n"));
    result = mask;
    // This one takes no limit. The image has 7 x 8 = 56 pixels, and 2 % of them are 1.12.
    ASSERT_EQ(remove_isolated_area(nullptr, result.data(), 7, 8, &count), 0);
    // One pixel is less than 2 % of the image, two are more.
    EXPECT_EQ(result, drawn("#....#..\n........\n..##....\n.#..#...\n.....#..\n......9.\n.##.....\n"));
}

// Read from the top, the four teeth look like separate areas until the fourth row joins them.
// Counted apart, none would reach the limit; together they have 4 + 4 + 7 = 15 pixels. An area of
// just the limit stays, and with 16 the whole comb goes.
TEST(LooseAreas, BranchesThatMeetLateAreOneArea) {
    const std::vector<uint8_t> comb = drawn(
        ".........\n"
        ".#.#.#.#.\n"
        ".#.#.#.#.\n"
        ".#######.\n"
        ".........\n");
    std::vector<uint8_t> result = comb;
    int32_t count = 0;
    ASSERT_EQ(remove_isolated_area_TH(nullptr, result.data(), 5, 9, 15, &count), 0);
    EXPECT_EQ(result, comb);
    EXPECT_EQ(count, 3);  // nothing, the edge, the comb
    ASSERT_EQ(remove_isolated_area_TH(nullptr, result.data(), 5, 9, 16, &count), 0);
    EXPECT_EQ(std::count(result.begin(), result.end(), 0), 45);
}

TEST(MedianOfMask, IsTheMiddleOfEveryWholeWindow) {
    constexpr int kWidth = 23, kHeight = 14;
    std::mt19937 random(3);
    std::vector<uint8_t> source(kWidth * kHeight), result(source.size());
    for (uint8_t& p : source) p = static_cast<uint8_t>(random() % 3 ? random() : 0);
    for (const int k : {3, 4, 7}) {
        // An even size is raised to the next odd one, so 4 means a window of 5 x 5.
        const int window = k | 1, half = window / 2;
        ASSERT_EQ(media_filer(source.data(), result.data(), kHeight, kWidth, k), 0);
        for (int y = 0; y < kHeight; ++y) {
            for (int x = 0; x < kWidth; ++x) {
                uint8_t expected = source[static_cast<size_t>(y * kWidth + x)];
                // Pixels near the edges keep their source value. On the right and below, this
                // border is one pixel wider than half a window: for k = 3 and a width of 23, x
                // runs from 1 to 20.
                if (x >= half && y >= half && x < kWidth - half - 1 && y < kHeight - half - 1) {
                    std::vector<uint8_t> values;
                    for (int v = -half; v <= half; ++v)
                        for (int u = -half; u <= half; ++u)
                            values.push_back(source[static_cast<size_t>((y + v) * kWidth + x + u)]);
                    std::sort(values.begin(), values.end());
                    expected = values[values.size() / 2];
                }
                ASSERT_EQ(result[static_cast<size_t>(y * kWidth + x)], expected)
                    << k << " at " << x << ", " << y;
            }
        }
    }
    EXPECT_EQ(media_filer(source.data(), result.data(), kHeight, kWidth, 13), 2);
}

TEST(FaceAttention, MarksSquaresInsideThePicture) {
    // Filled with ones to show that the background is written as well and becomes 0.
    std::vector<uint8_t> mask(20 * 10, 1);
    // The second face lies wholly to the left and marks nothing. Of the third, 4 x 6 pixels are
    // inside the picture, and what is expected is a square of 5 x 5 with its corner at (15, 4).
    const __tag_rect faces[] = {{0, 0, 9, 9}, {-50, 2, -20, 8}, {16, 4, 40, 30}};
    ASSERT_EQ(adpseg_attention(faces, 20, 10, 3, mask.data()), 0);
    EXPECT_EQ(mask, drawn("#########...........\n#########...........\n#########...........\n"
                          "#########...........\n#########......#####\n#########......#####\n"
                          "#########......#####\n#########......#####\n#########......#####\n"
                          "....................\n"));
}

TEST(Hands, JoinTheBody) {
    constexpr int kSide = 40;
    std::vector<uint8_t> body(kSide * kSide), hand(100, 0);
    for (int y = 0; y < kSide; ++y)
        for (int x = 0; x < 15; ++x) body[static_cast<size_t>(y * kSide + x)] = 255;
    // Rows 2 to 7 of the hand are sure, the two above and below them faint. Its rectangle begins
    // at (15, 12), so the sure rows lie at y = 14 to 19 of the body.
    for (int i = 0; i < 100; ++i) hand[static_cast<size_t>(i)] = i / 10 > 1 && i / 10 < 8 ? 240 : 30;
    // Below the hand's faint part, a piece that only what lies under the hand itself joins to the body.
    for (int x = 15; x < 25; ++x) body[static_cast<size_t>(15 * kSide + x)] = 180;
    for (int y = 15; y < 21; ++y) body[static_cast<size_t>(y * kSide + 24)] = 180;
    const auto block = [&](int left, int top, int width, int height, uint8_t value) {
        for (int y = top; y < top + height; ++y)
            std::fill_n(&body[static_cast<size_t>(y * kSide + left)], width, value);
    };
    block(22, 20, 3, 2, 180);
    block(15, 20, 3, 2, 100);  // hardly seen
    block(19, 20, 3, 2, 230);  // surely seen, and loose
    block(19, 16, 3, 3, 255);  // surer than the hand
    const uint8_t* hands[] = {hand.data()};
    const __tag_rect rects[] = {{15, 12, 25, 22}};
    for (const auto merge : {Merge_Hands2bodyv2, Merge_Hands2body_Tovnet}) {
        std::vector<uint8_t> merged = body;
        ASSERT_EQ(merge(nullptr, hands, rects, 1, merged.data(), kSide, kSide, -1, -1), 0);
        const auto at = [&](int x, int y) { return merged[static_cast<size_t>(y * kSide + x)]; };
        // Just Merge_Hands2bodyv2 keeps a very sure body under the hand, 230 against 30 and 255
        // against 240. A body of 180, as at (23, 20), gives way to the hand's 30 in both
        // functions.
        const bool keepsSure = merge == Merge_Hands2bodyv2;
        EXPECT_EQ(at(16, 17), 240);
        EXPECT_EQ(at(16, 20), 30);
        EXPECT_EQ(at(20, 20), keepsSure ? 230 : 30);
        EXPECT_EQ(at(20, 17), keepsSure ? 255 : 240);
        EXPECT_EQ(at(5, 17), 255);
        EXPECT_EQ(at(23, 20), 30);
        EXPECT_EQ(at(35, 17), 0);
    }
    std::vector<uint8_t> untouched = body, smooth = body;
    // With a count of 0 the mask isn't even smoothed.
    EXPECT_EQ(Merge_Hands2bodyv2(nullptr, hands, rects, 0, untouched.data(), kSide, kSide, -1, -1), 0);
    EXPECT_EQ(untouched, body);
    // Without a hand in sight the mask is as smooth as with one.
    const __tag_rect empty[] = {{INT32_MAX, INT32_MAX, INT32_MIN, INT32_MIN}};
    ASSERT_EQ(media_filer(body.data(), smooth.data(), kSide, kSide, 3), 0);
    // If the median changed nothing, the comparison below would hold without any smoothing.
    ASSERT_NE(smooth, body);
    EXPECT_EQ(Merge_Hands2bodyv2(nullptr, hands, empty, 1, untouched.data(), kSide, kSide, -1, -1), 0);
    EXPECT_EQ(untouched, smooth);
    // A rectangle that reaches beyond the body's mask.
    const __tag_rect outside[] = {{35, -5, 45, 5}};
    EXPECT_EQ(Merge_Hands2bodyv2(nullptr, hands, outside, 1, untouched.data(), kSide, kSide, -1, -1), 0);
    EXPECT_EQ(untouched[kSide + 37], 240);
    EXPECT_EQ(untouched[4 * kSide + 37], 30);
}

TEST(Portraits, AreWhatIsConnectedToAFace) {
    std::vector<uint8_t> mask = drawn(
        "##....##\n"
        "##.#..##\n"
        "..#...##\n"
        "3......3\n");
    __tag_PXFR_OFFSCREEN image{TOV_GRAY8, 8, 4, {mask.data()}, {8}};
    // The face covers the upper left block. The pixels at (2, 2) and (3, 1) hang on it by their
    // corners alone and stay, while the block on the right has no link to it.
    const __tag_rect face{0, 0, 2, 2}, empty{INT32_MAX, INT32_MAX, INT32_MIN, INT32_MIN};
    // Both count one face. An empty rectangle stands for nobody, and then the whole mask is
    // cleared.
    const _tag_SEG_FACE_PARAM one{1, &face}, nobody{1, &empty};
    ASSERT_EQ(Remove_Noportrait_Area(nullptr, &image, &one, 100), 0);
    EXPECT_EQ(mask, drawn("##......\n##.#....\n..#.....\n........\n"));
    ASSERT_EQ(Remove_Noportrait_Area(nullptr, &image, &nobody, 100), 0);
    EXPECT_EQ(mask, std::vector<uint8_t>(32, 0));
}

TEST(Cvector, KeepsItsElementsWhileItGrowsAndShrinks) {
    _cvector* const v = cvector_create(sizeof(int32_t));
    ASSERT_NE(v, nullptr);
    std::vector<int32_t> expected;
    std::mt19937 random(5);
    // Applies the same random steps to both arrays. In the first half three of four steps add, in
    // the second three of four remove, so the array grows and then shrinks through many sizes.
    for (int i = 0; i < 6000; ++i) {
        const int32_t value = i, at = expected.empty() ? 0 : static_cast<int32_t>(random() % expected.size());
        const bool growing = i < 3000;
        if (growing ? random() % 4 != 0 : expected.empty() || random() % 4 == 0) {
            if (random() % 2) {
                EXPECT_EQ(cvector_pushback(v, &value), 0);
                expected.push_back(value);
            } else if (!expected.empty()) {
                EXPECT_EQ(cvector_insert_at(v, static_cast<size_t>(at), &value), 0);
                expected.insert(expected.begin() + at, value);
            }
        } else if (!expected.empty()) {
            EXPECT_EQ(cvector_rm_at(v, static_cast<size_t>(at)), 0);
            expected.erase(expected.begin() + at);
        }
        ASSERT_EQ(cvector_length(v), expected.size());
    }
    const auto* const first = static_cast<const int32_t*>(cvector_begin(v));
    EXPECT_EQ(std::vector<int32_t>(first, first + cvector_length(v)), expected);

    const int32_t last = 77;
    int32_t read = 0;
    // Inserting far behind the end stretches the array to far + 1 elements. What the gap holds
    // isn't checked.
    const size_t far = cvector_length(v) + 5000;
    EXPECT_EQ(cvector_insert_at(v, far, &last), 0);
    EXPECT_EQ(cvector_length(v), far + 1);
    EXPECT_EQ(cvector_val_at(v, far, &read), 0);
    EXPECT_EQ(read, last);
    EXPECT_EQ(cvector_val_at(v, far + 1, &read), 1);
    EXPECT_EQ(cvector_rm(v, cvector_end(v)), -1);
    EXPECT_EQ(cvector_insert(v, cvector_end(v), &last), -1);
    cvector_destroy(v);
}

TEST(Cvector, IsReadByIndexAndIterator) {
    _cvector* const v = cvector_create(sizeof(int32_t));
    for (const int32_t value : {10, 11, 12}) ASSERT_EQ(cvector_pushback(v, &value), 0);
    void* const second = cvector_next(v, cvector_begin(v));
    int32_t read = 0;
    for (const auto valueOf : {cvector_val, cvector_iter_val}) {
        EXPECT_EQ(valueOf(v, second, &read), 0);
        EXPECT_EQ(read, 11);
        // Cleared so that the second function can't pass with the first one's result.
        read = 0;
    }
    EXPECT_EQ(cvector_iter_val(v, cvector_end(v), &read), -1);
    EXPECT_EQ(cvector_iter_at(v, second), 1);
    EXPECT_EQ(cvector_iter_at(v, cvector_end(v)), -1);
    const int32_t other = 20;
    EXPECT_EQ(cvector_val_change(v, 1, &other), 0);
    EXPECT_EQ(cvector_val_change(v, 3, &other), 1);
    // Has to exist before the printing calls, whose output it collects.
    const tov::CapturedLog captured;
    cv_print(v);
    cv_info(v);
    const std::string printed = captured.text();
    EXPECT_NE(printed.find("20"), std::string::npos) << printed;
    for (const int32_t value : {12, 20, 10}) {
        EXPECT_EQ(cvector_popback(v, &read), 0);
        EXPECT_EQ(read, value);
    }
    EXPECT_EQ(cvector_popback(v, &read), 2);
    cvector_destroy(v);
}

}  // namespace
