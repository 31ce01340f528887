#include "retinex/fore_mask.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <vector>

namespace tov {
namespace {

TEST(ForeMask, KeepsADarkCompactForeground) {
    std::vector<uint8_t> pixels(90 * 60, 200);
    __tag_PXFR_OFFSCREEN image{};
    image.format = TOV_GRAY8;
    image.width = 90;
    image.height = 60;
    image.planes[0] = pixels.data();
    _tag_KNS_BOKEHBASE_HANDLE* handle;
    ASSERT_EQ(BOKEHBASE_KNS_Init(nullptr, &handle), 0);

    EXPECT_EQ(BOKEHBASE_KNS_SetForeMaskImg(handle, &image), 0);
    EXPECT_FALSE(handle->foreMask) << "nothing stands out";

    for (int y = 0; y < 20; ++y) std::fill_n(&pixels[y * 90 + 5], 10, uint8_t{40});
    EXPECT_EQ(BOKEHBASE_KNS_SetForeMaskImg(handle, &image), 0);
    EXPECT_FALSE(handle->foreMask) << "two levels: nothing lies below the threshold";

    std::fill_n(&pixels[5], 10, uint8_t{41});
    EXPECT_EQ(BOKEHBASE_KNS_SetForeMaskImg(handle, &image), 0);
    ASSERT_TRUE(handle->foreMask);
    EXPECT_EQ(handle->foreMask[90 + 5], 255);
    EXPECT_EQ(handle->foreMask[90 + 4], 0);
    EXPECT_EQ(handle->foreMask[5], 0) << "at the threshold";
    EXPECT_EQ(::otsuThreshold(&image), 41);
    KNS_FOR_BOKEH::ReleaseForeMaskMemory(nullptr, &handle);
    EXPECT_FALSE(handle->foreMask);

    std::fill(pixels.begin(), pixels.end(), uint8_t{200});
    for (int i = 0; i < 90 * 60; i += 7) pixels[i] = static_cast<uint8_t>(40 + i % 2);
    EXPECT_EQ(BOKEHBASE_KNS_SetForeMaskImg(handle, &image), 0);
    EXPECT_FALSE(handle->foreMask) << "a scattered foreground";

    image.format = TOV_NV21;
    EXPECT_EQ(BOKEHBASE_KNS_SetForeMaskImg(handle, &image), TOV_UNSUPPORTED);
    EXPECT_EQ(BOKEHBASE_KNS_Uninit(&handle), 0);
    EXPECT_EQ(handle, nullptr);
}

TEST(BokehBase, TakesItsDefaultsFromTheLightEnhancer) {
    _tag_KNS_BOKEHBASE_PARAM param;
    ASSERT_EQ(BOKEHBASE_KNS_GetDefaultParam(&param), 0);
    EXPECT_EQ(BOKEHBASE_KNS_GetRefNum(&param), -10);
    EXPECT_EQ(BOKEHBASE_KNS_GetSaturation(&param), 32);
    EXPECT_EQ(BOKEHBASE_KNS_GetBorderReduceRate(&param), 80);
    EXPECT_EQ(BOKEHBASE_KNS_GetRealInputImgNum(&param), 0);
    BOKEHBASE_KNS_SetEnableSegment(&param, int64_t{1} << 40);
    EXPECT_EQ(BOKEHBASE_KNS_GetEnableSegment(&param), int64_t{1} << 40);
}

TEST(BokehBase, KeepsEveryParameterInItsField) {
    _tag_KNS_BOKEHBASE_PARAM param{};
    int value = -7;
#define TOV_SET(setter, getter, field) setter(&param, ++value);
    TOV_KNS_FIELDS(TOV_SET)
    value = -7;
#define TOV_COMPARE(setter, getter, field)      \
    EXPECT_EQ(param.field, ++value) << #setter; \
    EXPECT_EQ(getter(&param), value) << #getter;
    TOV_KNS_FIELDS(TOV_COMPARE)
}

}  // namespace
}  // namespace tov
