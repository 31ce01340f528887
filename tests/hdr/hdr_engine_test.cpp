#include "hdr/hdr_engine.h"

#include <gtest/gtest.h>

#include <vector>

namespace tov {
namespace {

TEST(HdrEngine, LooksAtTheCallBeforeTheHandle) {
    KhdrHandle* engine = nullptr;
    ASSERT_EQ(KHDR_EXP_Init(nullptr, &engine), 0);
    std::vector<uint8_t> pixels(64 * 64 * 3 / 2, 128);
    const __tag_PXFR_OFFSCREEN image{TOV_NV21, 64, 64, {pixels.data(), pixels.data() + 64 * 64}, {64, 64}};
    const __tag_PXFR_OFFSCREEN frames[] = {image, image, image};
    __tag_PXFR_OFFSCREEN output = image;
    const auto run = [&](KhdrHandle* handle, int32_t count, int64_t mode) {
        __tag_KHDR_Param param{};
        param.lMode = mode;
        return KHDR_Run(handle, frames, count, &output, &param);
    };
    EXPECT_EQ(run(nullptr, 2, 0), kHdrBadHandle);
    EXPECT_EQ(run(nullptr, 3, 0), TOV_INVALID);
    for (const int64_t mode : {int64_t{0x300}, int64_t{0x101}, int64_t{0x100} + (int64_t{1} << 32)})
        EXPECT_EQ(run(nullptr, 2, mode), TOV_INVALID) << mode;
    EXPECT_EQ(run(engine, 1, 0), TOV_INVALID);
    EXPECT_EQ(run(engine, 2, 0x600), 0);
    EXPECT_EQ(KHDR_EXP_Uninit(nullptr, engine), 0);
}

}  // namespace
}  // namespace tov
