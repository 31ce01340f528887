/*
 * Checks that depth exported as a record of a header and a grey image works like the stored block
 * it came from. A session measures a scene and exports the record; a fresh handle then renders
 * from the record alone, and the picture is compared with one made from the block. Further tests
 * change the row pitch, edit the depth, add a person's mask that lengthens the header, and damage
 * single fields to see which error comes back.
 */
#include <cstring>

#include "api/handle.h"
#include "api/session.h"
#include "engine/context/context.h"

namespace tov {
namespace {

using test::Image;
using test::Picture;
using test::Session;
using Record = _tagTOV_ZVK_GDepthData;
using Bytes = std::vector<uint8_t>;

constexpr int kWidth = 800, kHeight = 600;

const scene::Rig& rig() {
    static const scene::Rig once = test::rigOf(kWidth, kHeight);
    return once;
}
const scene::Shot& shot() {
    static const scene::Shot once = test::photographOf(rig());
    return once;
}

/// Copies of both parts, as a photo file keeps them.
struct Stored {
    Bytes header, pixels;
    Record record;

    // The copied record still points at the original data, so both pointers are moved to the
    // vectors afterwards. A plain copy of a Stored would share the first one's vectors in the same
    // way, which is why copies are built from a record.
    explicit Stored(const Record& from)
        : header(from.header, from.header + from.headerSize),
          pixels(from.image.planes[0],
                 from.image.planes[0] + static_cast<ptrdiff_t>(from.image.pitches[0]) * from.image.height),
          record(from) {
        record.header = header.data();
        record.image.planes[0] = pixels.data();
    }
};

/// The picture that a fresh handle without depth of its own makes of the record.
int32_t process(const Record& record, Picture& out) {
    _tag_TOV_ZVKP_Handle* handle;
    EXPECT_EQ(TOV_ZVKP_Init(&handle, 2), 0);
    const _tag_TOV_ZVKP_REFOCUS_PARAM request = {280, 360, 80};
    const int32_t status =
        TOV_ZVKP_ProcessWithGDepth(handle, &shot().main.image, &record, &request, nullptr, &out.image);
    TOV_ZVKP_Uninit(&handle);
    return status;
}

TEST(GDepth, MakesTheSamePictureAsTheStoredBlock) {
    const Session session(rig());
    Bytes block;
    ASSERT_EQ(session.measure(shot(), block), 0);
    Record record{};
    ASSERT_EQ(TOV_ZVKP_GetGDepthData(session, &record), 0);
    // `\144` is octal, so the four bytes after the letters are 4, 0, 100 and 0.
    EXPECT_EQ(std::memcmp(record.header, "PMDG\4\0\144\0", 8), 0);
    EXPECT_EQ(record.headerSize, 512);
    Stored stored(record);

    Picture fromRecord(shot().main), fromBlock(shot().main);
    ASSERT_EQ(process(stored.record, fromRecord), 0);
    _tag_TOV_ZVKP_Handle* handle;
    // This handle is made with 17 and the one in `process` with 2; the pictures must be equal all
    // the same.
    ASSERT_EQ(TOV_ZVKP_Init(&handle, 17), 0);
    const _tag_TOV_ZVKP_REFOCUS_PARAM request = {280, 360, 80};
    ASSERT_EQ(TOV_ZVKP_Process(handle, block.data(), static_cast<int32_t>(block.size()), &shot().main.image,
                               &request, &fromBlock.image),
              0);
    TOV_ZVKP_Uninit(&handle);
    EXPECT_EQ(fromRecord.pixels, fromBlock.pixels);
    EXPECT_NE(fromRecord.pixels, shot().main.pixels);

    // Read back with other gaps between the rows.
    Image& image = stored.record.image;
    // The buffer ends with the last pixel of the last row, so reading a whole pitch there would
    // run past it. The depth may be at most 1000 wide for this to work.
    Bytes wide(static_cast<size_t>(image.height - 1) * 1000 + static_cast<size_t>(image.width));
    for (int y = 0; y < image.height; ++y)
        std::copy_n(&stored.pixels[size_t(y) * image.pitches[0]], image.width, &wide[size_t(y) * 1000]);
    image.planes[0] = wide.data();
    image.pitches[0] = 1000;
    Picture fromWide(shot().main);
    ASSERT_EQ(process(stored.record, fromWide), 0);
    EXPECT_EQ(fromWide.pixels, fromBlock.pixels);

    // Without gaps, which may be said with a pitch of 0.
    Bytes tight;
    for (int y = 0; y < image.height; ++y)
        tight.insert(tight.end(), &wide[size_t(y) * 1000], &wide[size_t(y) * 1000] + image.width);
    Record gapless = stored.record;
    gapless.image.planes[0] = tight.data();
    gapless.image.pitches[0] = 0;
    Picture fromTight(shot().main);
    ASSERT_EQ(process(gapless, fromTight), 0);
    EXPECT_EQ(fromTight.pixels, fromBlock.pixels);

    // An edited depth counts.
    for (int y = 0; y < image.height; ++y)
        std::fill_n(&wide[size_t(y) * 1000 + image.width / 2], image.width / 2, uint8_t{30});
    ASSERT_EQ(process(stored.record, fromWide), 0);
    EXPECT_NE(fromWide.pixels, fromBlock.pixels);
}

TEST(GDepth, TakesAHeaderOfAnyLength) {
    const Session session(rig());
    Record record{};
    ASSERT_EQ(TOV_ZVKP_GetGDepthData(session, &record), 0);
    EXPECT_EQ(record.image.planes[0], nullptr) << "there is no depth yet";
    Bytes block;
    ASSERT_EQ(session.measure(shot(), block), 0);

    // As if a person had been outlined.
    TovZvkContext& engine = *static_cast<_tag_TOV_ZVKP_Handle*>(session)->engine;
    matCreate(engine.depth.segNetMask, 48, 64, kU8);
    matSetTo(engine.depth.segNetMask, {{200}});
    engine.depth.segMaskRect = {10, 10, 200, 200};
    ASSERT_EQ(TOV_ZVKP_GetGDepthData(session, &record), 0);
    // The mask adds one byte for each of its values: 36 + 72 + 3072 = 3180 bytes, where the header
    // without a person has 512.
    EXPECT_EQ(record.headerSize, 36 + 72 + 48 * 64);
    Picture out(shot().main);
    EXPECT_EQ(process(record, out), 0);
}

TEST(GDepth, RefusesDamagedRecords) {
    const Session session(rig());
    Bytes block;
    ASSERT_EQ(session.measure(shot(), block), 0);
    Record record{};
    ASSERT_EQ(TOV_ZVKP_GetGDepthData(session, &record), 0);
    const Stored good(record);
    Picture out(shot().main);
    // Each damage is done to a fresh copy, so only one thing is wrong at a time.
    const auto expect = [&](int32_t status, auto damage) {
        Stored bad(good.record);
        damage(bad);
        EXPECT_EQ(process(bad.record, out), status);
    };
    // The length is a 32-bit number at byte 8. Of 512 bytes, 36 at the front leave 476, so 477 is
    // one too many, and adding anything to INT32_MAX would overflow.
    for (const int32_t length : {-1, 0, 15, 477, INT32_MAX})
        expect(TOV_BAD_DISPARITY, [=](Stored& s) { std::memcpy(&s.header[8], &length, 4); });
    expect(TOV_BAD_DISPARITY, [](Stored& s) { s.record.headerSize = 35; });
    // The kind of damage decides the error: a height that no longer fits is bad depth, a width of
    // 0 is a failure, and a pitch below the width is an invalid argument.
    expect(TOV_BAD_DISPARITY, [](Stored& s) { --s.record.image.height; });
    expect(TOV_FAILED, [](Stored& s) { s.record.image.width = 0; });
    expect(TOV_INVALID, [](Stored& s) { s.record.image.pitches[0] = 1; });
    expect(TOV_INVALID, [](Stored& s) { s.record.header = nullptr; });
}

}  // namespace
}  // namespace tov
