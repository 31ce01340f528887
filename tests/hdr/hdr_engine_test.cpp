/*
 * Runs the engine through its public calls, inside a memory manager that itself works in a block
 * owned by the test. Host creates the manager and the engine, runs two frames and can tell whether
 * a run has returned its memory; Shot supplies two exposures of one room that are slightly out of
 * line. With these the tests check which errors win over others, how chroma order is kept, how
 * little memory is too little, and what remains after an allocation fails.
 */
#include "tovalin/toolkit/hdr_engine.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <bit>
#include <cstdlib>
#include <optional>
#include <vector>

#include "support/fail.h"
#include "support/hdr/two_frames.h"

namespace tov {
namespace {

using test::roomAround;

/// A manager of the host's, and an engine in it.
class Host {
  public:
    // The room is measured after the engine has been created, so that the engine's own memory
    // isn't taken for a leak.
    explicit Host(int64_t size) : block_(static_cast<size_t>(size)) {
        memory = PlatMemMgrCreate(block_.data(), size);
        EXPECT_EQ(KHDR_EXP_Init(memory, &engine), TOV_OK);
        room_ = room();
    }
    // The engine lives in the manager's memory and must go first. The block itself is released
    // only after this body, with the members.
    ~Host() {
        EXPECT_EQ(KHDR_EXP_Uninit(memory, engine), TOV_OK);
        PlatMemMgrDestroy(memory);
    }
    // A copy would take down the same engine and manager a second time.
    Host(const Host&) = delete;
    Host& operator=(const Host&) = delete;

    int32_t run(const __tag_PXFR_OFFSCREEN* frames, __tag_PXFR_OFFSCREEN& output) {
        const __tag_KHDR_Param param{20, -10, 0, 0, 0, 0, 30, 6, 0};
        return KHDR_Run(memory, engine, frames, 2, &output, &param, nullptr, nullptr);
    }
    /// Runs have given back all that they took.
    bool isTidy() const { return room() == room_; }

    PlatMemHandle memory = nullptr;
    KhdrHandle* engine = nullptr;

  private:
    /// The largest block that the manager has left.
    int64_t room() const {
        // Builds the size bit by bit from the highest power of two that fits the block, keeping
        // each step that can still be allocated. With 700 bytes free in 1024, 512 is kept, 256
        // fails, 128 is kept, and so on down to 700. Each trial is freed at once, so the search
        // leaves the manager as it was.
        int64_t most = 0;
        for (int64_t step = std::bit_floor(block_.size()); step > 0; step /= 2) {
            void* const block = PlatMemAlloc(memory, most + step);
            if (block) most += step;
            PlatMemFree(memory, block);
        }
        return most;
    }

    int64_t room_ = 0;
    std::vector<char> block_;
};

/// Two exposures, and room for what becomes of them.
struct Shot {
    scene::Frame taken[2], output;
    __tag_PXFR_OFFSCREEN frames[2];

    Shot(int width, int height) {
        const scene::Frame room = roomAround(width, height);
        taken[0] = expose(room, width, height, {.light = 3});
        // The second frame is darker, turned and shifted, so the engine has to align it and loses
        // some of the border.
        taken[1] = expose(room, width, height, {.light = 0.7, .degrees = 0.3, .dx = 4, .dy = -2});
        output = expose(room, width, height, {.light = 0});
        for (int i = 0; i < 2; ++i) frames[i] = taken[i].image;
    }
};

TEST(HdrEngine, LooksAtTheCallBeforeTheHandle) {
    Host host(1 << 20);
    std::vector<uint8_t> pixels(64 * 64 * 3 / 2, 128);
    const __tag_PXFR_OFFSCREEN image{TOV_NV21, 64, 64, {pixels.data(), pixels.data() + 64 * 64}, {64, 64}};
    const __tag_PXFR_OFFSCREEN frames[] = {image, image, image},
                               gray[] = {{TOV_GRAY8, 64, 64, {}, {}}, image};
    __tag_PXFR_OFFSCREEN mixed[] = {image, image};
    mixed[1].format = TOV_NV12;
    __tag_PXFR_OFFSCREEN output = image;
    __tag_KHDR_Param param{};
    // The order of the checks shows in the status. Bad modes and counts give TOV_INVALID even
    // without an engine, while gray frames give 21 without one and 22 with one, so the handle is
    // looked at before the format. The last case is the only run that succeeds.
    struct {
        int64_t mode;
        int32_t count;
        bool engine;
        const __tag_PXFR_OFFSCREEN* frames;
        int32_t status;
    } const cases[] = {
        {0x300, 2, false, frames, TOV_INVALID},
        {0x101, 2, false, frames, TOV_INVALID},
        {0x100 + (int64_t{1} << 32), 2, false, frames, TOV_INVALID},
        {0, 3, false, frames, TOV_INVALID},
        {0, 1, true, frames, TOV_INVALID},
        {0, 2, false, gray, 21},
        {0, 2, true, gray, 22},
        {0, 2, true, nullptr, TOV_INVALID},
        {0, 2, true, mixed, TOV_INVALID},
        {0x600, 2, true, frames, TOV_OK},
    };
    for (const auto& c : cases) {
        param.lMode = c.mode;
        EXPECT_EQ(KHDR_Run(host.memory, c.engine ? host.engine : nullptr, c.frames, c.count, &output, &param,
                           nullptr, nullptr),
                  c.status)
            << c.mode << ' ' << c.count;
    }
    // The crop is that of the successful last case: plain frames keep their full width.
    __tag_rect crop;
    EXPECT_EQ(KHDR_GetCropRect(host.engine, &crop), TOV_OK);
    EXPECT_EQ(crop.right, 64);
    int32_t other[64] = {};  // not an engine
    EXPECT_EQ(KHDR_EXP_Uninit(host.memory, reinterpret_cast<KhdrHandle*>(other)), 21);
}

/// Nothing in them to align by.
TEST(HdrEngine, ShowsTheBrightOneOfPlainFramesInOneOrderOfChromaOnly) {
    const struct {
        uint32_t format;
        int32_t status;
        int shown;
    } cases[] = {{TOV_NV21, TOV_OK, 200}, {TOV_NV12, TOV_UNSUPPORTED, 7}};
    for (const auto& c : cases) {
        std::vector<uint8_t> pixels[3];
        __tag_PXFR_OFFSCREEN images[3];
        for (size_t i = 0; i < 3; ++i) {
            // The frames hold 50 and 200 and the output starts as 7, so a 7 afterwards proves that
            // the refused format left the output untouched.
            pixels[i].assign(64 * 64 * 3 / 2, std::array<uint8_t, 3>{50, 200, 7}[i]);
            images[i] = {c.format, 64, 64, {pixels[i].data(), pixels[i].data() + 64 * 64}, {64, 64}};
        }
        Host host(1 << 20);
        EXPECT_EQ(host.run(images, images[2]), c.status);
        EXPECT_EQ(pixels[2], std::vector<uint8_t>(64 * 64 * 3 / 2, static_cast<uint8_t>(c.shown)));
    }
}

/// Also where the picture has another size than the frames.
TEST(HdrEngine, KeepsTheOrderOfChroma) {
    constexpr int kWidth = 320, kHeight = 240, kLuma = kWidth * kHeight;
    Shot shot(640, 480);
    std::vector<uint8_t> pictures[2];
    for (std::vector<uint8_t>& pixels : pictures) {
        pixels.resize(kLuma * 3 / 2);
        __tag_PXFR_OFFSCREEN output{
            shot.frames[0].format, kWidth, kHeight, {pixels.data(), pixels.data() + kLuma}, {kWidth, kWidth}};
        Host host(16 << 20);
        ASSERT_EQ(host.run(shot.frames, output), TOV_OK);
        // Turns the frames into the same picture with its chroma bytes swapped, for the second
        // round. It works in place, so it has to come after the first run.
        for (__tag_PXFR_OFFSCREEN& f : shot.frames) {
            f.format = TOV_NV12;
            for (int y = 0; y < f.height / 2; ++y)
                for (uint8_t* c = f.planes[1] + y * f.pitches[1];
                     c < f.planes[1] + y * f.pitches[1] + f.width; c += 2)
                    std::swap(c[0], c[1]);
        }
    }
    int off = 0;
    // kLuma is even, so i ^ 1 swaps the two bytes of a chroma pair and never leaves the chroma:
    // 76800 is compared with 76801 and the other way round.
    for (size_t i = kLuma; i < pictures[0].size(); ++i)
        off = std::max(off, std::abs(pictures[0][i] - pictures[1][i ^ 1]));
    EXPECT_LE(off, 2);
}

TEST(HdrEngine, WorksInItsCallersMemoryAlone) {
    const int64_t enough = 8 << 20;
    Shot shot(640, 480);
    Host ample(enough);
    ASSERT_EQ(ample.run(shot.frames, shot.output.image), TOV_OK);
    EXPECT_TRUE(ample.isTidy());
    // A copy, because later runs write to the same output.
    const std::vector<uint8_t> fused = shot.output.pixels;
    __tag_rect crop;
    ASSERT_EQ(KHDR_GetCropRect(ample.engine, &crop), TOV_OK);
    EXPECT_LT(crop.right - crop.left, 640);

    // 300 KiB is less than one of these frames, which takes 640 x 480 x 3 / 2 = 460800 bytes.
    Host tight(300 << 10);
    EXPECT_EQ(tight.run(shot.frames, shot.output.image), TOV_NO_MEMORY);
    EXPECT_TRUE(tight.isTidy());

    // Other sizes of output need room for the whole picture beside it.
    scene::Frame half = expose(roomAround(320, 240), 320, 240, {.light = 0});
    EXPECT_EQ(ample.run(shot.frames, half.image), TOV_OK);
    // Column 160 of row 120 is where a centred 320 x 240 cut-out of the 640 x 480 picture begins.
    EXPECT_EQ(half.pixels[0], fused[120 * 640 + 160]);
}

TEST(HdrEngine, GivesEverythingBackWhateverFails) {
    Shot shot(320, 240);
    Host host(8 << 20);
    ASSERT_EQ(host.run(shot.frames, shot.output.image), TOV_OK);
    const std::vector<uint8_t> fused = shot.output.pixels;
    int failures = 0;
    // Fails the first allocation, then the second and so on, until a run ends without reaching the
    // n-th.
    for (int n = 1;; ++n) {
        std::optional<test::FailAllocation> fail(n);
        const int32_t status = host.run(shot.frames, shot.output.image);
        // Must be read before the reset, which ends the failure. The reset in turn comes before
        // isTidy(), which allocates memory itself.
        const bool happened = fail->happened();
        fail.reset();
        ASSERT_TRUE(host.isTidy()) << "allocation " << n;
        if (!happened) break;
        // Without threads the run does all by itself, and without a network it finds nobody.
        ASSERT_TRUE(status == TOV_NO_MEMORY || status == TOV_OK) << "allocation " << n << " gives " << status;
        failures += status == TOV_NO_MEMORY;
    }
    EXPECT_GT(failures, 100);
    // The last run met no failure and must match the first, so none of the failed runs left
    // anything behind in the engine that changes the picture. EXPECT_TRUE keeps a mismatch from
    // printing both buffers.
    EXPECT_TRUE(shot.output.pixels == fused);
}

}  // namespace
}  // namespace tov
