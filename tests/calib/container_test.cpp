/*
 * Composes calibration segments into a container and reads them back through the decomposer
 * handle, the older one-call decoders and the record interpreters, and tests what is refused and
 * with which log text. The bytes are stored back to front, so a position is counted either from
 * the start of the storage or, in reading order, from its end. A decomposer has to be initialised
 * before it is queried and released afterwards. Damaged inputs start as a valid container of which
 * one byte is replaced.
 */
#include "calib/container.h"

#include <gtest/gtest.h>

#include <bit>
#include <cstring>
#include <numeric>
#include <vector>

#include "support/captured_log.h"
#include "support/fail.h"
#include "tovalin/calibration.h"

namespace tov {
namespace {

using Bytes = std::vector<uint8_t>;

/// A container that says `type` around `payload`, changed where `at` and `value` say, in reading order.
Bytes container(const Bytes& payload, uint32_t type = kSameView, int at = -1, uint8_t value = 0) {
    Bytes out(kContainerSize);
    EXPECT_EQ(TovCalibDataCompose(type, payload.data(), static_cast<int32_t>(payload.size()), out.data()), 0);
    // Reading order runs backwards through the storage: position 2025 is out[22]. The byte is
    // replaced after composing, so the stored sum remains that of the unchanged payload.
    if (at >= 0) out[kContainerSize - 1 - at] = value;
    return out;
}

Bytes counting(size_t size) {
    Bytes b(size);
    std::iota(b.begin(), b.end(), uint8_t{1});
    return b;
}

TEST(Container, SegmentsComeBackAsTheyWere) {
    const Bytes first = counting(256), second = counting(33);
    Bytes stored(kContainerSize);
    ASSERT_EQ(TovCalibDataCompose2(0xFFB1, first.data(), 256, 0xFFE1, second.data(), 33, stored.data()), 0);
    EXPECT_EQ(stored[0], 0xFF);
    EXPECT_EQ(stored[8], 2);
    CalibDecomposer* d = nullptr;
    ASSERT_EQ(TovCalibDataDecomposerInit(stored.data(), &d), 0);
    uint32_t count = 0;
    // Starts at neither 0 nor 1, so the 0 expected below must have been written by the call.
    uint64_t big = 7;
    CalibSegmentInfo info{};
    EXPECT_EQ(TovCalibDataDecomposerGetDataSegmentCnt(d, &count), 0);
    EXPECT_EQ(count, 2u);
    EXPECT_EQ(TovCalibDataDecomposerGetEndianess(d, &big), 0);
    EXPECT_EQ(big, 0u);
    EXPECT_EQ(TovCalibDataDecomposerGetDataSegmentInfo(d, 1, &info), 0);
    EXPECT_EQ(info.type, 0xFFE1u);
    EXPECT_EQ(info.size, 33u);
    EXPECT_EQ(TovCalibDataDecomposerGetDataSegmentInfo(d, 2, &info), 2);
    EXPECT_EQ(TovCalibDataDecomposerGetDataSegmentInfo(d, -1, &info), 2);

    // A 33rd double becomes 0 where there is room for it, and only there.
    for (const int32_t room : {0, 100, 256, 257, 263, 264, 512}) {
        Bytes out(static_cast<size_t>(room), 0xEE);  // exactly as large as said
        // An empty vector may have a null pointer. With room 0 the call gets another valid
        // address, so that only the size is put to the test.
        ASSERT_EQ(TovCalibDataDecomposerGetDataSegmentData(d, 0, out.data() ? out.data() : &stored[0], room),
                  0);
        // With room 263 the seven bytes behind the payload stay 0xEE, since a double needs eight;
        // with 512 those from 264 on do.
        for (int i = 0; i < room; ++i)
            EXPECT_EQ(out[i], i < 256 ? first[i] : room >= 264 && i < 264 ? 0 : 0xEE) << room << ", " << i;
    }
    EXPECT_EQ(TovCalibDataDecomposerGetDataSegmentData(d, 0, stored.data(), -1), 2);
    TovCalibDataDecomposerUninit(d);
    TovCalibDataDecomposerUninit(nullptr);
}

TEST(Container, ReadsInItsOwnOrderWithTheSumOfItsBytes) {
    const Bytes payload = counting(300);  // from 1 to 255, then from 0 on
    Bytes stored = container(payload);
    TovEncryptCalibData(stored.data());
    EXPECT_TRUE(std::equal(payload.begin(), payload.end(), stored.begin()));
    const uint16_t sum = TovCalibGetCheckSum16(payload.data(), 300);
    // 32640 for 1 to 255 and 990 for 0 to 44 make 33630, which is 0x835E: 0x83 stands at 2030 and
    // 0x5E at 2031.
    EXPECT_EQ(sum, 255 * 256 / 2 + 44 * 45 / 2);
    EXPECT_EQ(stored[2030] << 8 | stored[2031], sum);
    EXPECT_EQ(TovCalibGetCheckSum16(payload.data(), 0), 0);
    const Bytes most(300, 255);
    // 76500 doesn't fit into 16 bits; the sum wraps to 10964.
    EXPECT_EQ(TovCalibGetCheckSum16(most.data(), 300), 300 * 255 - 65536);
    EXPECT_EQ(TovIsDeviceBigEndian(), stored[2037]);
    EXPECT_EQ(TovCalibUtils_IsDeviceBigEndian(), stored[2037]);
}

TEST(Container, DirectoriesThatCantBeAreRefused) {
    // In reading order the first segment's entry has its type at 2024, offset at 2026, size at
    // 2028 and sum at 2030, each with the high byte first. An 8 at 2026 thus makes the offset at
    // least 2048.
    const struct {
        int at;
        uint8_t value;
        bool valid;
    } cases[] = {
        {2025, 0xB2, true},                     // another known type
        {2025, 0xB3, false},                    // an unknown one
        {2024, 0, false},    {2026, 8, false},  // offset beyond the end
        {2029, 0, false},                       // no size
        {2039, 201, false},  {2039, 0, true},   // no segments at all
        {2036, 1, true},                        // not in use
        {2040, 0xFE, false},
    };
    // 255 is 0x00FF, so clearing the low byte at 2029 leaves a size of 0. With 300, which is
    // 0x012C, 256 would be left.
    const Bytes payload = counting(255);
    for (const auto& c : cases) {
        const Bytes stored = container(payload, kSameView, c.at, c.value);
        // Not null at first, so a refusal has to clear the handle itself; otherwise the release
        // below would get this address.
        CalibDecomposer* d = reinterpret_cast<CalibDecomposer*>(1);
        EXPECT_EQ(TovCalibDataDecomposerInit(stored.data(), &d), c.valid ? 0 : 2) << c.at;
        EXPECT_EQ(d != nullptr, c.valid);
        TovCalibDataDecomposerUninit(d);
    }
    CalibDecomposer* d = nullptr;
    EXPECT_EQ(TovCalibDataDecomposerInit(nullptr, &d), 2);
    const Bytes stored = container(payload);
    test::FailAllocation fail(1);
    EXPECT_EQ(TovCalibDataDecomposerInit(stored.data(), &d), 4);

    // Only the first type is set, the others are 0. Composing 200 of them still succeeds, so types
    // aren't checked there.
    const uint32_t types[201] = {kSameView};
    const void* payloads[201];
    int32_t sizes[201];
    std::fill_n(payloads, 201, payload.data());
    std::fill_n(sizes, 201, 1);
    Bytes out(kContainerSize);
    EXPECT_EQ(TovCalibDataComposeN(types, payloads, sizes, 0, out.data()), 2);
    EXPECT_EQ(TovCalibDataComposeN(types, payloads, sizes, 200, out.data()), 0);
    EXPECT_EQ(TovCalibDataComposeN(types, payloads, sizes, 201, out.data()), 2);
    // 1 and -5 add up to a harmless total, so the sizes have to be checked one by one.
    sizes[1] = -5;
    EXPECT_EQ(TovCalibDataComposeN(types, payloads, sizes, 2, out.data()), 2);
}

TEST(Container, OlderReadersTakeBytesFromTheStart) {
    const Bytes payload = counting(512), stored = container(payload), before = stored;
    Bytes all(512), first(256), second(256);
    EXPECT_EQ(TovCalibDataDecompose32D(stored.data(), all.data(), 512), 0);
    EXPECT_EQ(all, payload);
    all.assign(512, 0);
    EXPECT_EQ(TovCalibDataDecompose64D(stored.data(), all.data(), 512), 0);
    EXPECT_EQ(all, payload);
    EXPECT_EQ(TovCalibDataDecompose64D(stored.data(), all.data(), 511), 2);
    EXPECT_EQ(TovCalibDataDecompose32D_Tricam(stored.data(), first.data(), second.data(), 256), 0);
    first.insert(first.end(), second.begin(), second.end());
    EXPECT_EQ(first, payload);
    EXPECT_EQ(stored, before);

    // A size from a damaged directory may be larger than the container.
    const Bytes damaged = container(payload, kSameView, 2028, 0xFF);
    // 0xFF in the high byte turns the size 512, 0x0200, into 0xFF00. Copying has to stop after
    // 2048 bytes; the last one read is the first one stored, 0xFF.
    Bytes large(4096, 0xEE);
    EXPECT_EQ(TovCalibDataDecompose32D(damaged.data(), large.data(), 4096), 0);
    EXPECT_EQ(large[2047], 0xFF);
    EXPECT_EQ(large[2048], 0xEE);
}

TEST(Container, PackedSizesAreTakenApart) {
    CalibRecord32 r{};
    // Values equal to their index show where a slot was filled from: slot 1 from v[10], slot 9
    // from v[22].
    for (int i = 0; i < 32; ++i) r.v[i] = i;
    // A packed value is 100 times a size plus a small coefficient, split at the nearest multiple
    // of 100. 299999.9 is thus 3000 and -0.1; cutting off the digits would give 2999 and 99.9.
    r.v[8] = 400012.5, r.v[9] = 299999.9, r.v[18] = 200000, r.v[19] = 150000.25;
    CalibInterpRecord d;
    ASSERT_EQ(TovCalibDataInterpretWT(0xFFC1, &r, 256, 0, &d), 0);
    EXPECT_EQ(d.width[0], 4000);
    EXPECT_EQ(d.tangential[0][0], 12.5);
    EXPECT_EQ(d.height[0], 3000);
    EXPECT_NEAR(d.tangential[0][1], -0.1, 1e-9);
    EXPECT_EQ(d.height[1], 1500);
    EXPECT_EQ(d.tangential[1][1], 0.25);
    EXPECT_EQ(d.kind, 30);
    // Readers of the record see 27 slots of 8 bytes.
    double slots[27];
    static_assert(sizeof slots == sizeof d);
    std::memcpy(slots, &d, sizeof d);
    EXPECT_EQ(slots[1], 10);
    EXPECT_EQ(slots[9], 22);
    EXPECT_EQ(slots[16], 15);
    EXPECT_EQ(slots[26], 13);

    // Type and size belong together: 0xFFC1 is accepted with 256 bytes and 0xFFC2 with 512.
    for (const auto& [type, size] : {std::pair{0xFFC1u, 512}, {0xFFC2u, 256}, {0xFFB1u, 256}, {0xFFC3u, 256}})
        EXPECT_EQ(TovCalibDataInterpretWT(type, &r, size, 0, &d), 2);
    EXPECT_EQ(TovCalibDataInterpretWT(0xFFC2, &r, 512, 0, &d), 0);
    EXPECT_EQ(TovCalibDataInterpretSameFOV(0xFFB1, &r, 256, 0, &d), 0);
    EXPECT_EQ(d.kind, 31);
    EXPECT_EQ(TovCalibDataInterpretSameFOV(0xFFC1, &r, 256, 0, &d), 2);
}

TEST(Container, SaysWhyItIsRefused) {
    // The first payload byte becomes 99 instead of 1, so the stored sum no longer fits.
    const Bytes whole = container(counting(256)), damaged = container(counting(256), kSameView, 0, 99);
    // Nine segments of 256 bytes are 2304, more than 2048 even before the directory.
    const std::vector<uint32_t> types(9, kSameView);
    const std::vector<const void*> payloads(9, whole.data());
    const std::vector<int32_t> sizes(9, 256);
    double out[64];
    CalibDecomposer* d = nullptr;
    Bytes composed(kContainerSize);
    CapturedLog log;
    EXPECT_EQ(TOV_GEOMKIT_DecodeForMTK(whole.data(), 2047, nullptr), 2);
    EXPECT_EQ(
        log.take(),
        "TOV_GEOMKIT_DecodeForMTK: status 2, an argument is missing, or a size or number can't be right");
    EXPECT_EQ(TovCalibDataDecomposerInit(damaged.data(), &d), 2);
    EXPECT_EQ(log.take(),
              "TovCalibDataDecomposerInit: status 2, there is no usable calibration in these data");
    EXPECT_EQ(TOV_GEOMKIT_Decode_EX(whole.data(), 0, out, 64, 1), 32768);
    EXPECT_EQ(log.take(), "TOV_GEOMKIT_Decode_EX: status 32768, there is no such segment");
    // The room is counted in doubles: 31 are 248 bytes, 8 short of the segment.
    EXPECT_EQ(TOV_GEOMKIT_Decode_EX(whole.data(), 0, out, 31, 0), 32769);
    EXPECT_EQ(log.take(), "TOV_GEOMKIT_Decode_EX: status 32769, the segment is larger than the buffer");
    EXPECT_EQ(TovCalibDataComposeN(types.data(), payloads.data(), sizes.data(), 9, composed.data()), 9);
    EXPECT_EQ(log.take(), "TovCalibDataComposeN: status 9, the segments don't fit into a container");
}

}  // namespace
}  // namespace tov
