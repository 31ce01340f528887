/*
 * Hands the library's C functions null pointers, impossible sizes and meaningless calibrations,
 * and checks the status that each gives back. A fixture opens one refocus handle and one HDR
 * handle for each test and keeps a valid argument of every kind, nearly all of them backed by one
 * shared buffer. The null tests go through reportsNull, which also compares the number of refusals
 * with the number of lines in the captured log. The other tests spoil one value at a time, so that
 * a refusal has a single cause.
 */
#include <vector>

#include "support/captured_log.h"
#include "support/refuses_null.h"
#include "tovalin/calibration.h"
#include "tovalin/hdr.h"
#include "tovalin/tuning.h"

namespace {

using Image = __tag_PXFR_OFFSCREEN;

// The function under test is the first of the arguments, followed by its own valid ones; name
// serves only the messages.
template <class... A>
void reportsNull(int32_t status, const char* name, A... arguments) {
    // Capturing has to begin before the first call, or the lines of early refusals would be
    // missed.
    const tov::CapturedLog log;
    const int refusals = tov::test::refusesNull(status, name, arguments...);
    const std::string line = "status " + std::to_string(status) + ", an argument is null";
    int lines = 0;
    // Each hit moves the search on by one character, so the next find cannot return the same line
    // again. The loop ends when nothing more is found.
    for (size_t at = 0; (at = log.text().find(line, at)) != std::string::npos; ++at) ++lines;
    // The numbers must be equal: too few lines means a silent refusal, too many means one that was
    // logged twice.
    EXPECT_EQ(lines, refusals) << name << " says: " << log.text();
}
/// REFUSES_NULL, and every refusal has its line in the log.
#define REPORTS_NULL(status, function, ...) reportsNull(status, #function, function, __VA_ARGS__)

/// A handle and something valid of every kind.
class Arguments : public testing::Test {
  protected:
    void SetUp() override {
        ASSERT_EQ(TOV_ZVKP_Init(&handle, 2), TOV_OK);
        ASSERT_EQ(TOV_HDR_Init(&hdr, 0), TOV_OK);
    }
    // GoogleTest runs this even when an assertion in SetUp has failed, so either pointer may still
    // be null here.
    void TearDown() override {
        TOV_ZVKP_Uninit(&handle);
        TOV_HDR_Uninit(&hdr);
    }

    _tag_TOV_ZVKP_Handle* handle = nullptr;
    TovHdr* hdr = nullptr;
    // One NV21 picture of 64 by 64 needs 4096 bytes of brightness and 2048 of colour, 6144 in all.
    // The members below point into this vector, so it has to be declared before them and must not
    // grow.
    std::vector<uint8_t> bytes = std::vector<uint8_t>(64 * 64 * 3 / 2);
    uint8_t* data = bytes.data();
    Image image{TOV_NV21, 64, 64, {data, data + 64 * 64}, {64, 64}};
    _tagTOV_REFOCUSCAMERAIMAGE_PARAM sizes{64, 64, 64, 64};
    // The 2048 bytes announced here and the 512 of the record's header both fit into the 6144 of
    // the buffer.
    _tagTOV_ZV_CALDATA calibration{data, 2048};
    _tag_TOV_ZVKP_METADATA metadata{};
    _tag_TOV_ZVKP_REFOCUS_PARAM request{32, 32, 50};
    __tag_rect rect{0, 0, 32, 32};
    _tagTOV_ZVK_GDepthData record{image, data, 512};
    Zorvane_Param_Image params{};
    _tag_TOV_ZVK_METADATA_INTER inner{};
    float table[11] = {};
    _tag_TOV_ZVKP_PARAM reserved{};
    int32_t number = 0;
    uint32_t size = 0;
    int64_t wide = 0;
};

TEST_F(Arguments, NullIsRefusedForDepthAndPictures) {
    // Source and target are the same image, which is enough where only the pointers are of
    // interest.
    const Image *const in = &image, *const out = &image;
    REPORTS_NULL(TOV_INVALID, TOV_ZVKP_Init, &handle, 1);
    REPORTS_NULL(TOV_INVALID, TOV_ZVKP_GetDefaultParam, &reserved);
    REPORTS_NULL(TOV_INVALID, TOV_ZVKP_Reset, handle);
    REPORTS_NULL(TOV_INVALID, TOV_ZVKP_SetCameraImageInfo, handle, &sizes);
    // The literal nullptr at the end is already null in the call as written; the pointers under
    // test are the handle and the sizes.
    REPORTS_NULL(TOV_INVALID, TOV_ZVKP_SetCameraImageInfo_Inter, handle, &sizes, 0, nullptr);
    REPORTS_NULL(TOV_INVALID, TOV_ZVKP_SetCaliData, handle, &calibration);
    REPORTS_NULL(TOV_INVALID, TOV_ZVKP_SetCaliData_Inter, handle, &calibration, 0);
    REPORTS_NULL(TOV_INVALID, TOV_ZVKP_SetDistortionCoef, handle, table, table);
    REPORTS_NULL(TOV_INVALID, TOV_ZVKP_GetImageSizeInCalibration, handle, nullptr, nullptr, nullptr, nullptr);
    REPORTS_NULL(TOV_INVALID, TOV_ZVKP_SetCaliTransParam, handle, in, in);
    REPORTS_NULL(TOV_INVALID, TOV_ZVKP_CalcDisparityData, handle, in, in, &metadata);
    REPORTS_NULL(TOV_INVALID, TOV_ZVKP_CalcDisparityData_Inter, handle, in, in, &params, &inner, 0, nullptr);
    REPORTS_NULL(TOV_INVALID, TOV_ZVKP_SetCameraRoll, handle, 1);
    REPORTS_NULL(TOV_INVALID, TOV_ZVKP_SetImageDegree, handle, 90);
    REPORTS_NULL(TOV_INVALID, TOV_ZVKP_GetDisparityDataSize, handle, &size);
    REPORTS_NULL(TOV_INVALID, TOV_ZVKP_GetDisparityData, handle, data);
    // The three functions that read stored depth without a handle answer -1 instead of
    // TOV_INVALID.
    REPORTS_NULL(-1, TOV_ZVKP_DecodeDepthmap, data, 64, &data, &number, &wide);
    REPORTS_NULL(-1, TOV_ZVKP_GetDepthmapPXFR, data, 64, &image);
    REPORTS_NULL(-1, TOV_ZVKP_GetHeaderSize, data, &number, &number, &number);
    REPORTS_NULL(TOV_INVALID, TOV_ZVKP_Process, handle, data, 64, in, &request, out);
    REPORTS_NULL(TOV_INVALID, TOV_ZVKP_Process_Inter, handle, in, data, 64, &params, &inner, out, 0, nullptr);
    REPORTS_NULL(TOV_INVALID, TOV_ZVKP_GetGDepthData, handle, &record);
    REPORTS_NULL(TOV_INVALID, TOV_ZVKP_ProcessWithGDepth, handle, in, &record, &request, nullptr, out);
    REPORTS_NULL(TOV_INVALID, TOV_ZVKP_ProcessWithGDepth_Inter, handle, in, &record, &params, &inner, out, 0,
                 nullptr);
    REPORTS_NULL(TOV_INVALID, TOV_ZVKP_GetDepthMaskForNLX, handle, data, 64, in, &params, &inner, out);
    REPORTS_NULL(TOV_INVALID, TOV_ZVKP_SetDumpInfo, handle, 1, 0);
}

TEST_F(Arguments, NullIsRefusedForEffects) {
    REPORTS_NULL(TOV_INVALID, TOV_ZVKP_SetCropRect, handle, &rect);
    REPORTS_NULL(TOV_INVALID, TOV_ZVKP_SetCurrentISO, handle, 100);
    REPORTS_NULL(TOV_INVALID, TOV_ZVKP_SetFilterMode, handle, 1);
    REPORTS_NULL(TOV_INVALID, TOV_ZVKP_SetFilterIntensity, handle, 1);
    REPORTS_NULL(TOV_INVALID, TOV_ZVKP_SetNoiseOnOff, handle, 1);
    REPORTS_NULL(TOV_INVALID, TOV_ZVKP_SetNoiseLevel, handle, 1);
    REPORTS_NULL(TOV_INVALID, TOV_ZVKP_SetShineParam, handle, 1, 1);
    REPORTS_NULL(TOV_INVALID, TOV_ZVKP_SetVyrBokehMask, handle, &image);
    REPORTS_NULL(TOV_INVALID, TOV_ZVKP_SetVyrBokehDegree, handle, 1);
    REPORTS_NULL(TOV_INVALID, TOV_ZVKP_SetVyrBokehMaskKey, handle, "sixteen letters!");
    REPORTS_NULL(TOV_INVALID, TOV_ZVKP_SetRefocusEffectMode, handle, 1);
    REPORTS_NULL(TOV_INVALID, TOV_ZVKP_SetFullWeakBlur, handle, 1);
    REPORTS_NULL(TOV_INVALID, TOV_ZVKP_SetCameraID, handle, 1);
    REPORTS_NULL(TOV_INVALID, TOV_ZVKP_Enhancement, handle, data, data, data, nullptr, 0);
    // Called directly, with a null handle as the only null argument, so just the status is checked
    // here and not the log.
    EXPECT_EQ(TOV_ZVKP_SetEncodedVyrBokehMask(nullptr, data, 64), TOV_INVALID);
}

TEST_F(Arguments, NullIsRefusedForHdr) {
    _tag_TOV_ZVKP_HDR_PARAM param{};
    __tag_KHDR_Param all{};
    // The TOV_HDR functions take the frames as one array with a count, while TOV_ZVKP_HDRProcess
    // takes pointers to them inside a struct. Both forms are therefore needed.
    const Image frames[] = {image, image};
    const _tag_TOV_ZVKP_EHINPUTINFO pair{2, {&image, &image}};
    REPORTS_NULL(TOV_INVALID, TOV_HDR_Init, &hdr, 0);
    REPORTS_NULL(TOV_INVALID, TOV_HDR_Uninit, &hdr);
    REPORTS_NULL(TOV_INVALID, TOV_HDR_GetDefaultParam, hdr, &param);
    REPORTS_NULL(TOV_INVALID, TOV_HDR_GetDefaultParam_Inter, hdr, &all, &wide, &wide);
    REPORTS_NULL(TOV_INVALID, TOV_HDR_Process, hdr, &param, nullptr, frames, 2, &image);
    REPORTS_NULL(TOV_INVALID, TOV_HDR_Process_Inter, hdr, &all, nullptr, frames, 2, &image, 0, 0, 0, nullptr);
    REPORTS_NULL(TOV_INVALID, TOV_HDR_GetCropRect, hdr, &rect);
    REPORTS_NULL(TOV_INVALID, TOV_HDR_SetPortraitImg, hdr, &image);
    REPORTS_NULL(TOV_INVALID, TOV_HDR_SetDepthMap, hdr, &image);
    REPORTS_NULL(TOV_INVALID, TOV_HDR_SetDumpInfo, hdr, 1, 1);
    REPORTS_NULL(TOV_INVALID, TOV_ZVKP_GetDefaultParam_HDR, handle, &param);
    REPORTS_NULL(TOV_INVALID, TOV_ZVKP_HDRProcess, handle, &pair, data, 64, &param, nullptr, &image, nullptr);
}

TEST_F(Arguments, SizesThatCannotBeAreRefused) {
    const Image *const in = &image, *const out = &image;
    // The copy shares its planes with the valid image, so the width of 0 is all that is wrong with
    // it.
    Image flat = image;
    flat.width = 0;
    // This changes the fixture's own member, which is harmless to other tests because GoogleTest
    // builds a new fixture for each.
    calibration.size = 0;
    EXPECT_EQ(TOV_ZVKP_SetCaliData(handle, &calibration), TOV_INVALID);
    EXPECT_EQ(TOV_ZVKP_CalcDisparityData(handle, &flat, in, &metadata), TOV_INVALID);
    EXPECT_EQ(TOV_ZVKP_CalcDisparityData(handle, in, &flat, &metadata), TOV_INVALID);
    EXPECT_EQ(TOV_ZVKP_Process(handle, data, 0, in, &request, out), TOV_INVALID);
    // A negative size gives TOV_FAILED, whereas a size of 0 in the line before gives TOV_INVALID.
    EXPECT_EQ(TOV_ZVKP_Process(handle, data, -1, in, &request, out), TOV_FAILED);
    EXPECT_EQ(TOV_ZVKP_DecodeDepthmap(data, 0, &data, &number, &wide), -1);
    EXPECT_EQ(TOV_ZVKP_GetDepthMaskForNLX(handle, data, 0, in, &params, &inner, out), TOV_INVALID);
    const _tag_TOV_ZVKP_HDR_PARAM param{};
    // One count is below zero and the other is one more than the six pointers supplied. All six
    // are valid, so only the count can be the cause.
    for (const int64_t count : {-1, 7}) {
        const _tag_TOV_ZVKP_EHINPUTINFO frames{count, {in, in, in, in, in, in}};
        EXPECT_EQ(TOV_ZVKP_HDRProcess(handle, &frames, data, 64, &param, nullptr, &image, nullptr),
                  TOV_INVALID);
    }
}

/// The decoders read containers of a fixed size, whatever a host hands over.
TEST_F(Arguments, CalibrationsOfAnyLengthStayInTheirBuffer) {
    // The block is as long as the largest length below, so even that one stays within memory the
    // test owns.
    std::vector<uint8_t> block(8192, 0xA5);
    for (const int32_t type : {0, 1, 2, 3, 4, 5}) {
        for (const int32_t length : {1, 512, 2048, 4096, 8192}) {
            calibration = {block.data(), length};
            // The status is TOV_OK for all 30 pairs of type and length, even for a single byte:
            // setting a calibration doesn't judge its contents here.
            EXPECT_EQ(TOV_ZVKP_SetCaliData_Inter(handle, &calibration, type), TOV_OK);
        }
    }
}

}  // namespace
