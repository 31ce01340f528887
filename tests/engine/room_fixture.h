// What the tests of the depth computation begin with: a photographed room, and a context for it.
#pragma once

#include <gtest/gtest.h>

#include <vector>

#include "engine/context/context.h"
#include "support/scene/scene.h"
#include "tovalin/calibration.h"

namespace tov::test {

// The tests of a suite share one rig and one photograph, while each test gets a context of its
// own.
class Room : public testing::Test {
  protected:
    static constexpr int kWidth = 1600, kHeight = 1200;

    static void SetUpTestSuite() {
        rig_ = new scene::Rig(scene::phoneRig(kWidth, kHeight));
        rig_->translation = {-20, 0, 0};
        rig_->drift = {};
        shot_ = new scene::Shot(photograph(scene::livingRoom(), *rig_));
    }
    static void TearDownTestSuite() {
        delete shot_;
        delete rig_;
    }

    // A failure here skips the test body, but TearDown still runs.
    void SetUp() override { ASSERT_EQ(TOVZVK_Init(&context_, 1), 0); }
    void TearDown() override { TOVZVK_Uninit(&context_); }

    // Takes the rig's calibration from module bytes through a container to the record that the
    // context is given. The default argument is evaluated at each call, so it finds the rig made
    // by SetUpTestSuite. A failed assertion leaves only this function, and the calling test goes
    // on.
    void calibrate(const scene::Rig& rig = *rig_) {
        const std::vector<uint8_t> module = scene::moduleCalibration(rig);
        uint8_t container[2048];
        CalibRecordF24 record;
        ASSERT_EQ(TOV_GEOMKIT_Encode4QZ(module.data(), 512, 1, container, 2048), 0);
        ASSERT_EQ(TOV_GEOMKIT_DecodeF(container, 2048, &record), 0);
        ASSERT_EQ(TOVZVK_SetCaliData(context_, &record, sizeof record), 0);
    }

    static inline scene::Shot* shot_;
    static inline scene::Rig* rig_;
    TovZvkContext* context_ = nullptr;
};

}  // namespace tov::test
