#include "tovalin/hdr.h"

#include "api/session.h"
#include "support/fail.h"
#include "support/temp_folder.h"

namespace tov {
namespace {

using test::Image;

struct Frames {
    std::vector<uint8_t> pixels = std::vector<uint8_t>(16 * 8 * 3 / 2, 7);
    Image images[2] = {};

    Frames() {
        for (Image& i : images) {
            i.format = TOV_NV21;
            i.width = i.pitches[0] = i.pitches[1] = 16;
            i.height = 8;
            i.planes[0] = pixels.data();
            i.planes[1] = pixels.data() + 16 * 8;
        }
    }
};

TEST(Hdr, KnowsItsParameters) {
    TovHdr* hdr;
    ASSERT_EQ(TOV_HDR_Init(&hdr, 5), 0);
    __tag_KHDR_Param all;
    int64_t performance, ghostLevel;
    ASSERT_EQ(TOV_HDR_GetDefaultParam_Inter(hdr, &all, &performance, &ghostLevel), 0);
    EXPECT_EQ(all.brightness, -10);
    EXPECT_EQ(all.curveContrast, 30);
    EXPECT_EQ(all.ghostThreshold, 6);
    EXPECT_EQ(all.cameraType, 0);
    EXPECT_EQ(TOV_HDR_Uninit(&hdr), 0);
    EXPECT_EQ(TOV_HDR_Uninit(&hdr), TOV_INVALID);
    ASSERT_EQ(TOV_HDR_Init(&hdr, 256), 0);
    ASSERT_EQ(TOV_HDR_GetDefaultParam_Inter(hdr, &all, &performance, &ghostLevel), 0);
    EXPECT_EQ(all.cameraType, 256);
    EXPECT_EQ(TOV_HDR_Uninit(&hdr), 0);
}

TEST(Hdr, TakesTwoFramesAndSaysWhatIsMissing) {
    TovHdr* hdr;
    ASSERT_EQ(TOV_HDR_Init(&hdr, 0), 0);
    _tag_TOV_ZVKP_HDR_PARAM param;
    ASSERT_EQ(TOV_HDR_GetDefaultParam(hdr, &param), 0);
    const Frames in;
    Frames out;
    EXPECT_EQ(TOV_HDR_Process(hdr, &param, nullptr, in.images, 1, &out.images[0]), TOV_INVALID);
    EXPECT_EQ(TOV_HDR_Process(hdr, &param, nullptr, in.images, 2, &out.images[0]), TOV_UNSUPPORTED);

    const test::TempFolder folder;
    ASSERT_EQ(TOV_HDR_SetDumpInfo(hdr, 77, 10), 0);
    __tag_KHDR_Param all;
    int64_t performance, ghostLevel;
    TOV_HDR_GetDefaultParam_Inter(hdr, &all, &performance, &ghostLevel);
    EXPECT_EQ(TOV_HDR_Process_Inter(hdr, &all, nullptr, in.images, 2, &out.images[0], performance, ghostLevel,
                                    1, folder.path().c_str()),
              TOV_UNSUPPORTED);
    EXPECT_EQ(folder.names(),
              (std::set<std::string>{"TOVZVQPI_77_10_16X8.NV21", "TOVZVQPI_77_12_16X8.NV21"}));
    TOV_HDR_Uninit(&hdr);
}

TEST(Hdr, WorksThroughARefocusHandle) {
    _tag_TOV_ZVKP_Handle* handle;
    ASSERT_EQ(TOV_ZVKP_Init(&handle, 2), 0);
    _tag_TOV_ZVKP_HDR_PARAM param{};
    ASSERT_EQ(TOV_ZVKP_GetDefaultParam_HDR(handle, &param), 0);
    EXPECT_EQ(param.toneLength, 20);
    const Frames in;
    Frames out;
    const uint8_t depth[64] = {};
    _tag_TOV_ZVKP_EHINPUTINFO frames{2, {&in.images[0], &in.images[1]}};
    const auto process = [&] {
        return TOV_ZVKP_HDRProcess(handle, &frames, depth, sizeof depth, &param, nullptr, &out.images[0],
                                   nullptr);
    };
    EXPECT_EQ(process(), TOV_UNSUPPORTED);
    frames.count = 3;
    EXPECT_EQ(process(), TOV_INVALID);
    frames.count = 1000;
    EXPECT_EQ(process(), TOV_INVALID);
    TOV_ZVKP_Uninit(&handle);
}

TEST(Hdr, AHandleThatCannotBeMadeLeavesNothing) {
    for (int n = 1;; ++n) {
        const test::FailAllocation fail(n);
        TovHdr* hdr = nullptr;
        const int32_t status = TOV_HDR_Init(&hdr, 0);
        if (!fail.happened()) {
            EXPECT_EQ(TOV_HDR_Uninit(&hdr), 0);
            EXPECT_GT(n, 2);
            break;
        }
        EXPECT_EQ(status, TOV_NO_MEMORY);
        EXPECT_EQ(hdr, nullptr);
    }
}

}  // namespace
}  // namespace tov
