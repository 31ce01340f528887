/*
 * Drives the C interface through creating, using and destroying a context, and pins the status
 * numbers that callers see. Bad arguments give 2 and a start without enough resources gives 4.
 * Further tests make allocations and thread starts fail, ask for engines that do not exist, and
 * read the default parameters.
 */
#include <gtest/gtest.h>

#include "engine/context/context.h"
#include "support/fail.h"

namespace {

TEST(Lifecycle, AContextComesAndGoes) {
    for (const int mode : {1, 2}) {
        TovZvkContext* c = nullptr;
        ASSERT_EQ(TOVZVK_Init(&c, mode), 0);
        EXPECT_EQ(TOVZVK_InitDeepPortraitSegmentationEngine(c, 60), 0);
        const SegEngine* const engine = c->segEngine;
        // Asking again for the same model must keep the existing engine, as the pointer comparison
        // shows.
        EXPECT_EQ(TOVZVK_InitDeepPortraitSegmentationEngine(c, 60), 0);
        EXPECT_EQ(c->segEngine, engine);
        EXPECT_EQ(TOVZVK_SetDeepPortraitSegmentationModel(c, 0), 0);  // the engine stays that of model 60
        // A refused model also drops the engine that was there.
        EXPECT_EQ(TOVZVK_InitDeepPortraitSegmentationEngine(c, 0), 2);
        EXPECT_EQ(c->segEngine, nullptr);
        EXPECT_EQ(TOVZVK_Reset(c), 0);
        EXPECT_EQ(TOVZVK_FreeMemAfterCalDepth(c), 0);
        EXPECT_EQ(TOVZVK_Uninit(&c), 0);
        EXPECT_EQ(c, nullptr);
        // The first call has set the pointer to null, so a second one is refused instead of
        // freeing twice.
        EXPECT_EQ(TOVZVK_Uninit(&c), 2);
    }
    TovZvkContext* c = nullptr;
    for (const int mode : {0, 3}) EXPECT_EQ(TOVZVK_Init(&c, mode), 2);
    EXPECT_EQ(TOVZVK_Init(nullptr, 1), 2);
}

TEST(Lifecycle, GivesEverythingBackWhenItCannotStart) {
    TovZvkContext* c = nullptr;
    const int allocations = tov::test::failEachAllocation([&] {
        const int32_t status = TOVZVK_Init(&c, 1);
        // A context is handed out exactly when the status is 0.
        EXPECT_EQ(c == nullptr, status != 0);
        return status;
    });
    EXPECT_GE(allocations, 5);
    // Releases the context of the run that succeeded, before the pointer is used again below.
    TOVZVK_Uninit(&c);
    for (int n = 1; n <= 9; ++n) {
        const tov::test::FailThread fail(n);
        EXPECT_EQ(TOVZVK_Init(&c, 1), 4);
    }
}

TEST(Lifecycle, HasNoEnginesForHandsHairAndPets) {
    TovZvkContext c;
    for (const auto init : {TOVZVK_InitDeepHandSegmentationEngine, TOVZVK_InitDeepPortraitMattingEngine,
                            TOVZVK_InitDeepPetSegmentationEngine}) {
        EXPECT_EQ(init(&c), TOV_UNSUPPORTED);
        // The null check comes before the answer that the engine is unsupported.
        EXPECT_EQ(init(nullptr), TOV_INVALID);
    }
    // Hosts may name models for them all the same.
    for (const auto set : {TOVZVK_SetDeepHandSegmentationModel, TOVZVK_SetDeepPortraitMattingModel}) {
        EXPECT_EQ(set(&c, 7), TOV_OK);
        EXPECT_EQ(set(nullptr, 7), TOV_INVALID);
    }
}

TEST(Lifecycle, DefaultParameters) {
    DisparityInputInfo info;
    ASSERT_EQ(TOVZVK_GetDefaultParam(&info), 0);
    EXPECT_EQ(info.fieldOfView, 69.0773f);
    EXPECT_EQ(info.faces.count, 0);
    EXPECT_EQ(TOVZVK_GetDefaultParam(nullptr), 2);
}

}  // namespace
