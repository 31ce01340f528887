#include <gtest/gtest.h>

#include <regex>

#include "tovalin/calibration.h"
#include "tovalin/engine.h"
#include "tovalin/faces.h"
#include "tovalin/hdr.h"
#include "tovalin/light.h"

namespace {

TEST(Versions, DatesAreWrittenAlike) {
    TovZvkVersion engine;
    TOVZVK_GetVersion(&engine);
    _tag_KDL_VERSION light;
    KDL_GetDynamiclightVersion(&light);
    for (const char* const date :
         {engine.buildDate, light.buildDate, TOV_ZVKP_GetVersion()->buildDate,
          TOV_HDR_GetVersion()->buildDate, TOV_HDR_GetVersion_Inter()->buildDate,
          TOV_GEOMKIT_GetVersion()->buildDate, Tovalin_Face_Detection_GetVersion()->buildDate})
        EXPECT_TRUE(std::regex_match(date, std::regex(R"((0\d|1[0-2])/[0-3]\d/20\d\d)"))) << date;
}

}  // namespace
