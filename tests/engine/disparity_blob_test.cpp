/*
 * Turns refocus depth records into blobs and back, and checks the bytes, the status and the loaded
 * fields. The tests start from a small record made by hand and then cut, overwrite, flip or reload
 * its blob. Comparing the blobs of two contexts checks the stored fields together, without naming
 * them.
 */
#include "engine/disparity_blob.h"

#include <gtest/gtest.h>

#include <cstring>
#include <random>
#include <vector>

namespace tov {
namespace {

ImageMat randomPlane(int rows, int cols, unsigned seed) {
    ImageMat m;
    matCreate(m, rows, cols, kU8);
    std::mt19937 random(seed);
    // The pixels are written as one run, so rows have to follow each other without padding, or the
    // last ones would stay unfilled.
    for (int i = 0; i < rows * cols; ++i) m.data[i] = static_cast<uint8_t>(random());
    return m;
}

std::vector<uint8_t> blobOf(TovZvkContext& c) {
    uint32_t size = 0;
    EXPECT_EQ(TOVZVK_GetDispMapSize(&c, &size), 0);
    std::vector<uint8_t> blob(size);
    EXPECT_EQ(TOVZVK_GetDisparityMap(&c, blob.data()), 0);
    return blob;
}

void fill(TovZvkContext& c) {
    c.depth.disparityMap8 = randomPlane(6, 8, 1);
    c.depth.segNetMask = randomPlane(4, 5, 2);
    c.depth.faces.faceCount = 2;
    c.depth.faces.face[0] = {{1, 2, 3, 4}, Head::left};
    c.depth.faces.face[1].head = Head::unknown;
    c.depth.segMaskRect = {0, 1, 8, 6};
    c.depth.disparityOffset = -5;
    c.depth.disparityRange = 64;
    c.depth.largeRegionFlag = true;
}

TEST(Blob, ComesBackAsItWasStored) {
    TovZvkContext from, to;
    fill(from);
    const std::vector<uint8_t> blob = blobOf(from);
    // 72 fixed bytes, 40 for two faces, 48 for the map and 20 for the mask make 180.
    EXPECT_EQ(blob.size(), 72u + 2 * 20 + 6 * 8 + 4 * 5);
    ASSERT_EQ(loadRefocusDepthRecord(blob.data(), static_cast<int64_t>(blob.size()), to.depth), Status::ok);
    EXPECT_EQ(blobOf(to), blob);
}

TEST(Blob, OlderFormHasNoMarker) {
    const int32_t header[] = {3, 2, 4, 0};
    // The header's 16 bytes are followed by 2 rows of 4 bytes, of which 3 are the width.
    std::vector<uint8_t> blob(16 + 8, 9);
    std::memcpy(blob.data(), header, 16);
    TovZvkContext c;
    ASSERT_EQ(loadRefocusDepthRecord(blob.data(), 24, c.depth), Status::ok);
    EXPECT_EQ(c.depth.disparityMap8.cols, 3);
}

TEST(Blob, DamageIsAStatusAndChangesNothing) {
    TovZvkContext from, c;
    fill(from);
    const std::vector<uint8_t> blob = blobOf(from);
    for (size_t size = 0; size < blob.size(); ++size) {
        // The same context is used for every length, so a map left behind by one of these loads
        // would show after the loop.
        const std::vector<uint8_t> cut(blob.begin(), blob.begin() + static_cast<std::ptrdiff_t>(size));
        ASSERT_EQ(loadRefocusDepthRecord(cut.data(), static_cast<int64_t>(size), c.depth),
                  Status::badDisparity);
    }
    EXPECT_TRUE(c.depth.disparityMap8.empty());
    // Any header word may say anything; the planes follow from it or the blob is refused.
    for (size_t word = 0; word < 8; ++word) {
        for (const int32_t value : {-1, 0, 1, 7, 0x10000, 0x7FFFFFFF, INT32_MIN}) {
            // Each try changes one word of a fresh copy. The results are ignored, since some of
            // the values may be valid.
            std::vector<uint8_t> odd = blob;
            std::memcpy(&odd[word * 4], &value, 4);
            (void)loadRefocusDepthRecord(odd.data(), static_cast<int64_t>(odd.size()), c.depth);
            TOVZVK_FlipDisparityMap(&c, odd.data(), static_cast<int32_t>(odd.size()), 1);
        }
    }
}

TEST(Blob, RectanglesStayWithinWhatStagesCanCount) {
    TovZvkContext from, c;
    fill(from);
    from.depth.faces.face[0].rect = {INT32_MIN, -3, INT32_MAX, 4};
    from.depth.segMaskRect = {INT32_MAX, INT32_MAX, INT32_MIN, INT32_MIN};
    const std::vector<uint8_t> blob = blobOf(from);
    ASSERT_EQ(loadRefocusDepthRecord(blob.data(), static_cast<int64_t>(blob.size()), c.depth), Status::ok);
    EXPECT_EQ(c.depth.faces.face[0].rect.top, -3);
    for (const __tag_rect& r : {c.depth.faces.face[0].rect, c.depth.segMaskRect}) {
        // The differences are taken in 64 bits because INT32_MAX - INT32_MIN does not fit into 32.
        // The absolute value is for rectangles whose edges are reversed.
        EXPECT_LT(std::abs((int64_t{r.right} - r.left) * (int64_t{r.bottom} - r.top)), int64_t{1} << 31);
    }
}

/// Hosts fetch a map, edit it, load it and refocus as before.
TEST(Blob, ALoadedMapKeepsWhatWasMeasured) {
    TovZvkContext c;
    fill(c);
    const std::vector<uint8_t> before = blobOf(c);
    const ImageMat map = c.depth.disparityMap8;
    __tag_PXFR_OFFSCREEN image{TOV_GRAY8, map.cols, map.rows, {map.data}, {map.step}};
    ASSERT_EQ(TOVZVK_LoadDisparityMap(&c, &image), 0);
    EXPECT_EQ(blobOf(c), before);

    // One of half the size shows the same things at half the place.
    image.width /= 2;
    // The step stays as it was, so this image is the top left quarter of the map, 4 x 3 pixels.
    image.height /= 2;
    ASSERT_EQ(TOVZVK_LoadDisparityMap(&c, &image), 0);
    EXPECT_EQ(c.depth.faces.face[0].rect.bottom, 2);
    EXPECT_EQ(c.depth.segMaskRect.right, 4);
    EXPECT_EQ(c.depth.disparityRange, 64);
}

TEST(Blob, FlipsWithItsFaces) {
    TovZvkContext c;
    fill(c);
    std::vector<uint8_t> before = blobOf(c);
    constexpr int kSecondHead = 32 + DisparityBlob::kFaceBytes;
    before[kSecondHead] = 5;  // no direction that we know
    for (const int flip : {0, 1}) {
        std::vector<uint8_t> blob = before;
        const int32_t size = static_cast<int32_t>(blob.size());
        ASSERT_EQ(TOVZVK_FlipDisparityMap(&c, blob.data(), size, flip), 0);
        TovZvkContext flipped;
        ASSERT_EQ(loadRefocusDepthRecord(blob.data(), size, flipped.depth), Status::ok);
        EXPECT_EQ(flipped.depth.faces.face[0].head, flip ? Head::right : Head::left);
        EXPECT_EQ(blob[kSecondHead], 5);
        // Each edge is mirrored under its own name, without a swap: left 1 becomes 8 - 1 = 7, and
        // bottom 4 becomes 6 - 4 = 2.
        EXPECT_EQ(flipped.depth.faces.face[0].rect.left, flip ? 7 : 1);
        EXPECT_EQ(flipped.depth.faces.face[0].rect.bottom, flip ? 4 : 2);
        // Column 2 comes from 8 - 1 - 2 = 5, and row 1 from 6 - 1 - 1 = 4.
        EXPECT_EQ(flipped.depth.disparityMap8.row(1)[2],
                  flip ? c.depth.disparityMap8.row(1)[5] : c.depth.disparityMap8.row(4)[2]);
        ASSERT_EQ(TOVZVK_FlipDisparityMap(&c, blob.data(), size, flip), 0);
        EXPECT_EQ(blob, before);
        EXPECT_EQ(TOVZVK_FlipDisparityMap(&c, blob.data(), size - 1, flip), 5);
        EXPECT_EQ(TOVZVK_FlipDisparityMap(&c, blob.data(), size, 2), 2);
    }
}

}  // namespace
}  // namespace tov
