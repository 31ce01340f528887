/*
 * Checks which pairs of pictures are accepted for refocusing. Each altered picture is paired with
 * one good NV21 picture in both orders, so a fault must be found in the source as well as in the
 * destination.
 */
#include "engine/refocus/attach.h"

#include <gtest/gtest.h>

#include <vector>

namespace tov {
namespace {

TEST(RefocusPictures, AreRefusedUnlessBothHoldTheSamePixels) {
    // Three bytes a pixel suffice for the largest case, packed colours with rows of 120 bytes.
    std::vector<uint8_t> pixels(3 * 40 * 30);
    uint8_t* const p = pixels.data();
    // Chroma follows directly after the 40 * 30 bytes of luma.
    const __tag_PXFR_OFFSCREEN good{TOV_NV21, 40, 30, {p, p + 40 * 30}, {40, 40}};
    const struct {
        const char* name;
        __tag_PXFR_OFFSCREEN image;
        Status status;
    } cases[] = {
        {"the same layout", good, Status::ok},
        {"packed colours", {TOV_RGB888, 40, 30, {p}, {120}}, Status::ok},
        {"no pixels", {TOV_NV21, 40, 30, {}, {40, 40}}, Status::invalid},
        {"no chroma", {TOV_NV21, 40, 30, {p}, {40, 40}}, Status::invalid},
        {"rows too short", {TOV_NV21, 40, 30, {p, p + 40 * 30}, {39, 40}}, Status::invalid},
        {"another width", {TOV_NV21, 38, 30, {p, p + 40 * 30}, {40, 40}}, Status::invalid},
        {"another height", {TOV_NV21, 40, 28, {p, p + 40 * 30}, {40, 40}}, Status::invalid},
        {"a gray image", {TOV_GRAY8, 40, 30, {p}, {40}}, Status::unsupported},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(checkPictures(c.image, good), c.status) << "from " << c.name;
        EXPECT_EQ(checkPictures(good, c.image), c.status) << "into " << c.name;
    }
    // Both pictures agree, but a height of 1 leaves no whole row of half-height chroma.
    const __tag_PXFR_OFFSCREEN line{TOV_NV21, 40, 1, {p, p + 40 * 30}, {40, 40}};
    EXPECT_EQ(checkPictures(line, line), Status::invalid);
}

}  // namespace
}  // namespace tov
