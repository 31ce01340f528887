/*
 * Follows a calibration record and the lens settings through the engine up to the maps made from
 * them. The fixture stores a record made for a simulated phone; a test then changes settings on
 * the context, calls prepare(), and looks at the maps or at the settings they were made from.
 * Setters just store values, so their effect shows after the next prepare().
 */
#include "engine/calibration.h"

#include <gtest/gtest.h>

#include <numeric>

#include "engine/context/context.h"
#include "support/captured_log.h"
#include "support/scene/scene.h"
#include "tovalin/calibration.h"

namespace tov {
namespace {

constexpr int kWidth = 400, kHeight = 300;

class Calibration : public testing::Test {
  protected:
    void SetUp() override {
        const std::vector<uint8_t> module = scene::moduleCalibration(scene::phoneRig(kWidth, kHeight));
        uint8_t container[2048];
        CalibRecordF24 record;
        ASSERT_EQ(TOV_GEOMKIT_Encode4QZ(module.data(), 512, 1, container, 2048), 0);
        ASSERT_EQ(TOV_GEOMKIT_DecodeF(container, 2048, &record), 0);
        ASSERT_EQ(TOVZVK_SetCaliData(&c_, &record, sizeof record), 0);
    }
    int32_t prepare() { return TOVZVK_CalCaliData(&c_, kWidth, kHeight, kWidth, kHeight); }
    // These are the settings that the current maps were made from, after fitting to the crop. What
    // the host has set stays in c_.distortion, and the two may differ.
    const DistortionSettings& used() const { return c_.maps.madeFrom.distortion; }

    TovZvkContext c_;
};

TEST_F(Calibration, OldRecordsLeaveWhatTheyLack) {
    float old[24];
    // Each value is its index plus one, so a value found in the full record tells which old slot
    // it came from.
    std::iota(old, old + 24, 1.0f);
    ASSERT_EQ(TOVZVK_SetCaliData(&c_, old, sizeof old), 0);
    const CalibrationFloats& all = *c_.calibration;
    // The first eleven values keep their places. The twelfth moves to 14 and the seventeenth to
    // 22, which leaves two gaps of three that must read as zero.
    EXPECT_EQ(all[10], 11);
    EXPECT_EQ(all[14], 12);
    EXPECT_EQ(all[22], 17);
    for (const size_t i : {11, 12, 13, 19, 20, 21}) EXPECT_EQ(all[i], 0) << i;
}

TEST_F(Calibration, WorksAtTheSizeThatTheHostOrTheLevelAsksFor) {
    // Levels 0 and 1 work at a quarter of the frame, 2 at a fifth, and 3 at about a seventh.
    const struct {
        int level, width, height;
    } levels[] = {{0, 1000, 750}, {1, 1000, 750}, {2, 800, 600}, {3, 570, 428}};
    for (const auto& x : levels) {
        const MatSize size = workingSizeFor(4000, 3000, x.level);
        EXPECT_EQ(size.width, x.width) << x.level;
        EXPECT_EQ(size.height, x.height) << x.level;
    }
    ASSERT_EQ(TOVZVK_SetDispResolution(&c_, kWidth, kHeight, 200, 150), 0);
    ASSERT_EQ(prepare(), 0);
    EXPECT_EQ(c_.workWidth, 200);
    EXPECT_EQ(c_.workHeight, 150);
    EXPECT_TRUE(c_.maps.mapsReady);
}

// The tables count from the lens's centre to the corner of the calibrated frame; a crop moves both.
TEST_F(Calibration, FitsDistortionTablesToTheCrop) {
    const float table[11] = {0, 0.1f, 0.2f, 0.4f, 0.7f, 1, 1.4f, 1.8f, 2.3f, 2.9f, 3.5f};
    const auto tableFor = [&](float x, float y) {
        EXPECT_EQ(TOVZVK_SetDistortionCoef(&c_, table, table), 0);
        EXPECT_EQ(TOVZVK_SetDistortionTabTransParam(&c_, kWidth, kHeight, kWidth / 2, kHeight / 2, kWidth,
                                                    kHeight, kWidth / 2, kHeight / 2, x, y, 0, 0),
                  0);
        EXPECT_EQ(prepare(), 0);
        // Returned by value, so a later preparation can't change a table that is still to be
        // compared.
        return *used().distortionTableMain;
    };
    const DistortionTable unused = tableFor(210, 140);
    EXPECT_TRUE(std::equal(unused.begin(), unused.end(), table)) << "nobody has switched the tables on";

    ASSERT_EQ(TOVZVK_SetEnableDistortionCoef(&c_, 1), 0);
    const DistortionTable cropped = tableFor(210, 140);
    // The centre (210, 140) lies off the middle of the frame, so a fit that ignored it would have
    // another corner to reach.
    EXPECT_LT(cropped[10], 0.6f * table[10]) << "half the size ends nearer to the centre";
    EXPECT_TRUE(std::equal(table, table + 11, c_.distortion.distortionTableMain->begin()))
        << "the host's stay";

    // Without a centre, it is that of the calibration.
    const CalibrationFloats& all = *c_.calibration;
    // The recorded centre refers to a frame whose size is kept times 100. Half of the difference
    // in size comes off it: a recorded 48000 against 400 would move x by (480 - 400) / 2 = 40.
    const float x = all[24] - (all[8] / 100 - kWidth) / 2, y = all[25] - (all[9] / 100 - kHeight) / 2;
    // One zero is enough for the centre to count as missing. The 140 is then ignored as well, or
    // the two tables would differ.
    const DistortionTable derived = tableFor(0, 140), given = tableFor(x, y);
    for (size_t i = 0; i < given.size(); ++i) EXPECT_FLOAT_EQ(derived[i], given[i]) << i;

    // The other camera's lens has a centre of its own.
    (*c_.calibration)[28] += 30;
    const float auxX = all[28] - (all[16] / 100 - kWidth) / 2, auxY = all[29] - (all[17] / 100 - kHeight) / 2;
    DistortionTable aux[2];
    for (const int i : {0, 1}) {
        ASSERT_EQ(
            TOVZVK_SetDistortionTabTransParam(&c_, kWidth, kHeight, kWidth / 2, kHeight / 2, kWidth, kHeight,
                                              kWidth / 2, kHeight / 2, x, y, i ? auxX : 0, i ? auxY : 0),
            0);
        ASSERT_EQ(prepare(), 0);
        aux[i] = *used().distortionTableAux;
    }
    for (size_t i = 0; i < aux[0].size(); ++i) EXPECT_FLOAT_EQ(aux[0][i], aux[1][i]) << i;
}

// The maps of a crop that wasn't understood would be those of whole frames.
TEST_F(Calibration, CropsTheRecordAsItIsDescribedOrNotAtAll) {
    const double none[3] = {};
    // The setter accepts any of these counts; it is the preparation that refuses one it can't
    // interpret.
    const auto cropped = [&](int32_t count) {
        EXPECT_EQ(TOVZVK_SetCaliTransParam(&c_, count, kWidth, kHeight, kWidth, kHeight, none, 0.5f, 0.5f),
                  0);
        return prepare();
    };
    ASSERT_EQ(cropped(38), 0);
    const RectifyCameraParams whole = c_.maps.madeFrom.cameras;
    ASSERT_EQ(cropped(32), 0);
    EXPECT_EQ(c_.maps.madeFrom.cameras, whole);
    // Has to exist before the call that fails, and starts after the good ones, so it holds the
    // message of this failure.
    const CapturedLog log;
    EXPECT_EQ(cropped(20), TOV_INVALID);
    EXPECT_NE(log.text().find("a record of 20 values"), std::string::npos) << log.text();
}

TEST_F(Calibration, NewLensSettingsMakeNewMaps) {
    const float table[11] = {0, 0.1f, 0.2f, 0.4f, 0.7f, 1, 1.4f, 1.8f, 2.3f, 2.9f, 3.5f};
    ASSERT_EQ(TOVZVK_SetDistortionCoef(&c_, table, table), 0);
    ASSERT_EQ(prepare(), 0);
    // The corner lies farthest from the centre, where a change of the distortion moves the map
    // most.
    const auto corner = [&] { return c_.maps.mainMapX[0]; };
    const float plain = corner();
    ASSERT_EQ(TOVZVK_SetEnableDistortionCoef(&c_, 1), 0);
    ASSERT_EQ(prepare(), 0);
    const float byTable = corner();
    EXPECT_NE(byTable, plain);
    ASSERT_EQ(TOVZVK_SetUseFullDistortionCoefParam(&c_, 1, 11, 11), 0);
    // The table has 11 entries, so 12 is out of range. The refused call must leave the previous 11
    // and 11 in force, which the next preparation relies on.
    EXPECT_EQ(TOVZVK_SetUseFullDistortionCoefParam(&c_, 1, 12, 0), TOV_INVALID);
    ASSERT_EQ(prepare(), 0);
    EXPECT_NE(corner(), byTable) << "all of it from the lens polynomial";

    c_.distortion.largeFovEnabled = true;
    ASSERT_EQ(prepare(), 0);
    EXPECT_TRUE(used().largeFovEnabled);
    ASSERT_EQ(TOVZVK_SetbEnableUnDisByTabFirst(&c_, 1), 0);
    ASSERT_EQ(prepare(), 0);
    EXPECT_FALSE(used().largeFovEnabled) << "frames are straightened first";
}

}  // namespace
}  // namespace tov
