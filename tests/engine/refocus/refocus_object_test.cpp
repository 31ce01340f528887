/*
 * Checks the conversion of highlight areas and counts between the caller's units and the stored
 * ones, both ways. An area of 60 is stored as 5 * 60 + 50 = 350 and a count of 3 as 4, while a
 * stored 49 or 0 comes back as 0, not as a negative number.
 */
#include "engine/refocus/refocus_object.h"

#include <gtest/gtest.h>

namespace tov {
namespace {

TEST(RefocusObject, CountsHighlightsInTheCallersUnits) {
    const struct {
        int areaValue, countValue, area, count;
    } cases[] = {{49, 0, 0, 0}, {56, 1, 1, 0}, {350, 4, 60, 3}};
    for (const auto& c : cases) {
        RefocusObject r;
        r.vyrBokehAreaValue = c.areaValue;
        r.vyrBokehCountValue = c.countValue;
        r.vyrBokehState = 1;
        int area, count;
        EXPECT_EQ(refocusGetAutoLevels(r, area, count), 1);
        EXPECT_EQ(area, c.area);
        EXPECT_EQ(count, c.count);
    }
    RefocusObject r;
    refocusSetLevels(r, 5, 60, 3);
    EXPECT_EQ(r.largeShineLevel, 200);
    EXPECT_EQ(r.vyrBokehAreaParam, 350);
    EXPECT_EQ(r.vyrBokehCountParam, 4);
}

}  // namespace
}  // namespace tov
