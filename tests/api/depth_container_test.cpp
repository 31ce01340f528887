/*
 * Packs a disparity blob into its container, opens it again and checks that the bytes come back,
 * that the layout stays fixed and that damaged input is refused. The tests share one reproducible
 * blob: pack wraps it, and StoredDepth::open accepts either the container or the bare blob. The
 * last test reads blobs directly and finds where the pixels begin behind a header of varying
 * length.
 */
#include "api/depth_container.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <numeric>
#include <random>
#include <vector>

#include "tovalin/refocus.h"

namespace tov {
namespace {

using Bytes = std::vector<uint8_t>;

/// A blob with an odd number of rows, random from its header on.
Bytes randomBlob() {
    constexpr int32_t kFlags = DisparityBlob::kHasRange;
    // The first word has its upper 16 bits set and the flags below them. Then come a width of 260,
    // 241 rows and a pitch of 264, so 4 bytes of each row are padding. The seven words take 28
    // bytes.
    const int32_t header[] = {-65536 + kFlags, 260, 241, 264, 0, 7, 9};
    Bytes blob(sizeof header + 264 * 241);
    std::mt19937 random(3);
    // The random bytes fill the whole blob, so the header has to be written after them.
    std::generate(blob.begin(), blob.end(), random);
    std::memcpy(blob.data(), header, sizeof header);
    return blob;
}

Bytes pack(Bytes blob) {
    Bytes container(blob.size() + kContainerOverhead);
    EXPECT_EQ(DepthmapEncoder::EncodeDepth(blob.data(), static_cast<int32_t>(blob.size()), container.data()),
              Status::ok);
    return container;
}

Status open(const Bytes& stored) {
    // Memory of exactly this size lets the address sanitizer watch its end.
    const auto exact = std::make_unique<uint8_t[]>(stored.size());
    std::copy(stored.begin(), stored.end(), exact.get());
    StoredDepth depth;
    return depth.open(exact.get(), static_cast<int32_t>(stored.size()));
}

TEST(DepthContainer, ComesBackAsItWas) {
    const Bytes blob = randomBlob(), container = pack(blob);
    StoredDepth packed, raw;
    ASSERT_EQ(packed.open(container.data(), static_cast<int32_t>(container.size())), Status::ok);
    EXPECT_EQ(Bytes(packed.data(), packed.data() + packed.size()), blob);
    ASSERT_EQ(raw.open(blob.data(), static_cast<int32_t>(blob.size())), Status::ok);
    // A bare blob is not copied: data() is the caller's own pointer, so the blob must outlive the
    // StoredDepth.
    EXPECT_EQ(raw.data(), blob.data());
}

TEST(DepthContainer, HasTheAgreedLayout) {
    const Bytes blob = randomBlob(), c = pack(blob);
    const Bytes start = {'P', 'M', 'P', 'D', 2, 0, 100, 0, 1, 0, 0, 0};
    EXPECT_TRUE(std::equal(start.begin(), start.end(), c.begin()));
    int32_t words[3];
    std::memcpy(words, &c[12], sizeof words);
    // The three words are the size of the container, the size of the blob and the offset at which
    // the blob's data begins.
    EXPECT_EQ(words[0], static_cast<int32_t>(c.size()));
    EXPECT_EQ(words[1], static_cast<int32_t>(blob.size()));
    EXPECT_EQ(words[2], 1056);
    Bytes filler(128);
    std::iota(filler.begin(), filler.end(), uint8_t{0});
    // The first 50 pieces are 1024 bytes of data followed by 128 of filler, 1152 together. For k =
    // 1 the filler starts at 1056 + 1152 + 1024 = 3232.
    for (int k = 0; k < 50; ++k)
        EXPECT_TRUE(std::equal(filler.begin(), filler.end(), &c[1056 + 1152 * k + 1024])) << k;
    // The last row of the depth comes first.
    EXPECT_TRUE(std::equal(&blob[28 + 240 * 264], &blob[28 + 241 * 264], &c[1056 + 28]));
}

TEST(DepthContainer, RefusesDamagedOnes) {
    const Bytes whole = pack(randomBlob());
    // The cuts fall after the letters, one byte before the end of the 32-byte header, just before
    // and at the start of the data, and after the fiftieth piece: 1056 + 50 * 1152 = 58656.
    for (const size_t size : {4, 31, 1055, 1056, 58656}) {
        EXPECT_EQ(open({whole.begin(), whole.begin() + static_cast<ptrdiff_t>(size)}), Status::badDisparity);
    }
    std::mt19937 random(5);
    for (int i = 0; i < 400; ++i) {
        Bytes damaged = whole;
        damaged[4 + random() % 28] ^= 1 << random() % 8;     // the container's header
        damaged[1056 + random() % 28] ^= 1 << random() % 8;  // the blob's
        const Status status = open(damaged);
        // Some flipped bits make no difference to reading, so success is allowed as well. No other
        // status is, and open lends the reader no byte beyond the container.
        EXPECT_TRUE(status == Status::ok || status == Status::badDisparity);
    }
    Bytes small(20000);
    // A blob of nothing but zeros has no usable header. It is refused although there is no target
    // to write to.
    EXPECT_EQ(DepthmapEncoder::EncodeDepth(small.data(), 20000, nullptr), Status::badDisparity);
}

/// Photos outlive the version of the library that stored their depth.
TEST(DepthContainer, ReadsEveryVersionOfItsLayout) {
    const Bytes blob = randomBlob();
    Bytes other = pack(blob);
    // The twelve bytes include the container's own size, so reading must not depend on that
    // either.
    std::fill_n(&other[4], 12, uint8_t{9});  // all between the first letters and the blob's size
    StoredDepth depth;
    ASSERT_EQ(depth.open(other.data(), static_cast<int32_t>(other.size())), Status::ok);
    EXPECT_EQ(Bytes(depth.data(), depth.data() + depth.size()), blob);
}

TEST(DepthContainer, FindsTheDepthBehindAnyHeader) {
    // One face, and the regions that other writers add: one of 20 and two of 16 bytes.
    constexpr int32_t kFlags = DisparityBlob::kHasExtras | DisparityBlob::kHasRange;
    // The parts are 20 bytes of header, 20 for the face, 12 of counts, 20 + 2 * 16 = 52 of regions
    // and 8 for the range, 112 before the pixels. Two rows of 4 bytes follow, 120 in all.
    Bytes blob(20 + 20 + 12 + 52 + 8 + 4 * 2);
    const int32_t header[] = {-65536 + kFlags, 3, 2, 4, 1}, extras[] = {1, 2, 0};
    std::memcpy(blob.data(), header, sizeof header);
    // The counts start at 20 + 20 = 40, behind the header and the one face.
    std::memcpy(&blob[40], extras, sizeof extras);
    int32_t width, height, pitch;
    EXPECT_EQ(TOV_ZVKP_GetHeaderSize(blob.data(), &width, &height, &pitch), 112);
    EXPECT_EQ(width, 3);
    EXPECT_EQ(height, 2);
    EXPECT_EQ(pitch, 4);
    __tag_PXFR_OFFSCREEN image{};
    EXPECT_EQ(TOV_ZVKP_GetDepthmapPXFR(blob.data(), static_cast<int32_t>(blob.size()), &image), 112);
    EXPECT_EQ(image.planes[0], &blob[112]);
    // With 119 bytes the last row is incomplete, so the blob is refused.
    EXPECT_EQ(TOV_ZVKP_GetDepthmapPXFR(blob.data(), static_cast<int32_t>(blob.size()) - 1, &image), -1);
}

}  // namespace
}  // namespace tov
