/*
 * Checks a linked list of image copies with a cursor that walks it both ways. List starts out
 * zeroed, adds small pictures that can be told apart by their tags and frees them at the end,
 * while the tests look at order, count and cursor after adding, removing and running out of
 * memory.
 */
#include "tovalin/toolkit/hdr_image_list.h"

#include <gtest/gtest.h>

#include <vector>

#include "support/fail.h"

namespace {

struct List : KmeImageLinkAOD {
    List() : KmeImageLinkAOD{} {}
    ~List() { KME_FreeImageLink_AOD(this, nullptr); }
    // A copy would free the same images a second time.
    List(const List&) = delete;

    int32_t add(uint32_t tag, const uint8_t* side = nullptr, const __tag_rect* rect = nullptr) {
        std::vector<uint8_t> pixels(12 * 8);
        // Pixel i is tag + i, and the vector ends with this call, so the list has to keep copies.
        for (size_t i = 0; i < pixels.size(); ++i) pixels[i] = static_cast<uint8_t>(tag + i);
        const __tag_PXFR_OFFSCREEN image{TOV_GRAY8, 12, 8, {pixels.data()}, {12}};
        return rect ? KME_InsertImageToLinkROI_AOD(this, &image, side, rect, tag, tag + 1, nullptr)
                    : KME_InsertImageToLink_AOD(this, &image, side, tag, tag + 1, nullptr);
    }
    /// The first tags from the cursor on, and the other way.
    std::vector<uint32_t> walk(decltype(GetCurrentImage_AOD)& step) {
        // step moves the cursor as it goes, so the cursor must be set again before the next walk.
        std::vector<uint32_t> seen;
        KmeImageAOD* image;
        uint8_t* side;
        uint32_t tags[2];
        while (step(this, &image, &side, tags)) seen.push_back(tags[0]);
        return seen;
    }
};

using Tags = std::vector<uint32_t>;

TEST(HdrImageList, KeepsCopiesInOrder) {
    List list;
    EXPECT_EQ(list.walk(GetCurrentImage_AOD), Tags{});
    for (const uint32_t tag : {1u, 2u, 3u}) ASSERT_EQ(list.add(tag), 0);
    EXPECT_EQ(list.current, nullptr);
    SetCurrentImageToFirstOne_AOD(&list);
    EXPECT_EQ(list.walk(GetCurrentImage_AOD), (Tags{1, 2, 3}));
    SetCurrentImageToLastOne_AOD(&list);
    EXPECT_EQ(list.walk(GetCurrentImageINV_AOD), (Tags{3, 2, 1}));
    EXPECT_EQ(list.first->next->image->planes[0][5], 7);

    SetCurrentImageToLastOne_AOD(&list);
    RemoveLastImage_AOD(&list, nullptr);
    EXPECT_EQ(list.current, nullptr);
    RemoveFirstImage_AOD(&list, nullptr);
    // Removing the first image has also put the cursor on the next one, or this walk would find
    // nothing.
    EXPECT_EQ(list.walk(GetCurrentImage_AOD), Tags{2});
    RemoveFirstImage_AOD(&list, nullptr);
    // The list is already empty here, and removing more must not take the count below 0.
    RemoveFirstImage_AOD(&list, nullptr);
    RemoveLastImage_AOD(&list, nullptr);
    EXPECT_EQ(list.count, 0);
    EXPECT_TRUE(!list.first && !list.last && !list.current);
}

TEST(HdrImageList, KeepsPartsWithAllOfTheirSide) {
    List list;
    std::vector<uint8_t> side(96, 5);
    side.back() = 9;
    const __tag_rect part{2, 2, 10, 6}, outside{2, 2, 13, 6};
    ASSERT_EQ(list.add(0, side.data(), &part), 0);
    ASSERT_EQ(list.current, list.first);
    EXPECT_EQ(list.first->image->width, 8);
    EXPECT_EQ(list.first->image->height, 4);
    // Pixel 2, 2 of the picture, which is 12 wide, holds 2 * 12 + 2 = 26.
    EXPECT_EQ(list.first->image->planes[0][0], 26);
    EXPECT_EQ(list.first->side[95], 9);
    EXPECT_EQ(list.add(0, side.data(), &outside), TOV_INVALID);
    EXPECT_EQ(list.count, 1);
}

TEST(HdrImageList, StaysAsItWasWithoutMemory) {
    List list;
    const std::vector<uint8_t> side(96);
    EXPECT_EQ(tov::test::failEachAllocation([&] {
                  const uint32_t before = list.count;
                  const int32_t status = list.add(1, side.data());
                  // A failed add must leave the count alone, and one that works raises it by 1.
                  EXPECT_EQ(list.count, before + (status == 0));
                  return status;
              }),
              4);
}

}  // namespace
