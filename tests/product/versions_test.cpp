/*
 * Collects the build dates that the libraries' version functions report and checks that they share
 * one form, with two digits for month and day and four for the year.
 */
#include <gtest/gtest.h>

#include <cstdio>
#include <string>

#include "tovalin/calibration.h"
#include "tovalin/faces.h"
#include "tovalin/hdr.h"
#include "tovalin/light.h"
#include "tovalin/toolkit/engine.h"

namespace {

/// 12/23/2026
bool isDate(const std::string& text) {
    int month, day, year, end = 0;
    const bool numbers = std::sscanf(text.c_str(), "%2d/%2d/%4d%n", &month, &day, &year, &end) == 3;
    // The numbers are read only if all three were found. "1/2/2026" has three as well, but ends
    // after 8 characters and is refused.
    return numbers && end == 10 && text.size() == 10 && month >= 1 && month <= 12 && day >= 1 && day <= 31 &&
           year >= 2020;
}

TEST(Versions, DatesAreWrittenAlike) {
    TovZvkVersion engine;
    TOVZVK_GetVersion(&engine);
    _tag_KDL_VERSION light;
    KDL_GetDynamiclightVersion(&light);
    for (const char* const date :
         {engine.buildDate, light.buildDate, TOV_ZVKP_GetVersion()->buildDate,
          TOV_HDR_GetVersion()->buildDate, TOV_HDR_GetVersion_Inter()->buildDate,
          TOV_GEOMKIT_GetVersion()->buildDate, Tovalin_Face_Detection_GetVersion()->buildDate})
        EXPECT_TRUE(isDate(date)) << date;
}

}  // namespace
