#include "hdr/frames/light_tables.h"

#include <gtest/gtest.h>

namespace tov {
namespace {

TEST(HdrLight, LeadsBackToTheSameValue) {
    const HdrLightTables& t = hdrLightTables();
    EXPECT_EQ(t.KME_Degamma_Table[188], 2059);  // about half the light
    EXPECT_EQ(t.KME_Degamma_Table10[1023], 4095);
    // Below 20, steps of linear light are wider than those of pixel values.
    for (size_t i = 20; i < 256; ++i) ASSERT_EQ(t.KME_Gamma_Table8[t.KME_Degamma_Table[i]], i);
}

}  // namespace
}  // namespace tov
