// A module's calibration, whole or damaged, on its way from the handle to finished maps, and the engine's own
// record with any numbers in it.
#include <cmath>
#include <cstdlib>
#include <cstring>

#include "fuzz/input.h"
#include "tovalin/calibration.h"
#include "tovalin/toolkit/engine.h"
#include "tovalin/tuning.h"

namespace {

using tov::Input;

/// Mostly near `usual`.
double numberFrom(Input& in, double usual) {
    // Thirteen of the sixteen draws scale `usual` by 0.5 to 1.5, so 500 gives 250 to 750 and a
    // usual 0 stays 0. The other three give an arbitrary double, zero, or NaN or infinity.
    switch (in.ConsumeIntegralInRange(0, 15)) {
        case 0:
            return in.ConsumeFloatingPoint<double>();
        case 1:
            return 0;
        case 2:
            return in.ConsumeBool() ? NAN : INFINITY;
        default:
            return usual * in.ConsumeFloatingPointInRange(0.5, 1.5);
    }
}

/// The values of the engine's record, in its order.
constexpr double kUsual[30] = {0.01, 0.01, 0.01, -20, 0.1,  0.1,  0.05,  -0.1,  64000, 48000,
                               0.02, 0,    0,    0,   0.05, -0.1, 64000, 48000, 0.02,  0,
                               0,    0,    500,  500, 320,  240,  500,   500,   320,   240};

// After TOV_ZVKP_Init the statuses are ignored and nothing returns early. Later calls thus also
// meet a handle whose earlier set-up was refused, and Uninit is reached every time.
void fromContainer(Input& in) {
    _tag_TOV_ZVKP_Handle* handle = nullptr;
    if (TOV_ZVKP_Init(&handle, 1) != TOV_OK) return;
    const auto side = [&] { return in.ConsumeIntegralInRange(1, 700); };
    const _tagTOV_REFOCUSCAMERAIMAGE_PARAM camera = {side(), side(), side(), side()};
    TOV_ZVKP_SetCameraImageInfo(handle, &camera);
    // The descriptors carry a format and sizes but null planes; there are no pixels in this test.
    // Their sizes are drawn independently of those in `camera`.
    const __tag_PXFR_OFFSCREEN main = {TOV_NV21, side(), side(), {}, {}},
                               aux = {TOV_NV21, side(), side(), {}, {}};
    // Drawn before the calibration, because ConsumeRemainingBytes below leaves nothing for later
    // draws.
    const int type = in.ConsumeIntegralInRange(0, 6);

    std::vector<uint8_t> stored;
    if (in.ConsumeBool()) {
        // A record of doubles in a container whose checksums are right.
        double values[32];
        for (double& v : values) v = numberFrom(in, 500);
        constexpr uint32_t kTypes[] = {0xFFB1, 0xFFB2, 0xFFC1, 0xFFC2, 0xFFC3};
        stored.resize(2048);
        TovCalibDataCompose(in.PickValueInArray(kTypes), values, sizeof values, stored.data());
    } else {
        // The damaged case: any bytes at any length, even none, rather than a composed container
        // of 2048 bytes.
        stored = in.ConsumeRemainingBytes<uint8_t>();
    }
    const _tagTOV_ZV_CALDATA calibration = {stored.data(), static_cast<int32_t>(stored.size())};
    TOV_ZVKP_SetCaliData_Inter(handle, &calibration, type);
    int32_t sizes[4];
    TOV_ZVKP_GetImageSizeInCalibration(handle, &sizes[0], &sizes[1], &sizes[2], &sizes[3]);
    TOV_ZVKP_SetCaliTransParam(handle, &main, &aux);
    TOV_ZVKP_Uninit(&handle);
}

// Skips the container and gives the engine its record directly. Most set-up steps hang on a drawn
// bool, so the final calculation runs after many combinations of them.
void fromRecord(Input& in) {
    TovZvkContext* c = nullptr;
    if (TOVZVK_Init(&c, 1) != TOV_OK) return;
    float record[30], tables[2][11];
    std::transform(kUsual, kUsual + 30, record,
                   [&](double v) { return static_cast<float>(numberFrom(in, v)); });
    // The size is in bytes: 120 covers all 30 floats, 96 only the first 24.
    TOVZVK_SetCaliData(c, record, in.ConsumeBool() ? 120 : 96);
    const auto side = [&] { return in.ConsumeIntegralInRange(1, 700); };
    const auto factor = [&] { return static_cast<float>(numberFrom(in, 1)); };
    if (in.ConsumeBool()) {
        const double angles[3] = {numberFrom(in, 1), numberFrom(in, 1), numberFrom(in, 1)};
        // Drawing into locals fixes which bytes of the input become which value. The order in
        // which function arguments are evaluated is unspecified, so draws made there could differ
        // between compilers.
        const int w1 = side(), h1 = side(), w2 = side(), h2 = side();
        const float s1 = factor(), s2 = factor();
        TOVZVK_SetCaliTransParam(c, 38, w1, h1, w2, h2, angles, s1, s2);
    }
    if (in.ConsumeBool()) {
        // Each table usually falls from 0 in steps of about 0.3, so entry 10 lies between -1.5 and
        // -4.5, but any entry may also be NaN or infinite.
        for (auto& table : tables)
            for (int i = 0; i < 11; ++i) table[i] = static_cast<float>(numberFrom(in, -0.3 * i));
        TOVZVK_SetDistortionCoef(c, tables[0], tables[1]);
        TOVZVK_SetEnableDistortionCoef(c, in.ConsumeBool());
        TOVZVK_SetbEnableUnDisByTabFirst(c, in.ConsumeBool());
        // Both numbers go up to 11, the length of the tables, and include 0.
        TOVZVK_SetUseFullDistortionCoefParam(c, in.ConsumeBool(), in.ConsumeIntegralInRange(0, 11),
                                             in.ConsumeIntegralInRange(0, 11));
        if (in.ConsumeBool()) {
            int s[8];
            // Starts at -1, so that negative and zero sizes occur as well.
            for (int& x : s) x = in.ConsumeIntegralInRange(-1, 700);
            TOVZVK_SetDistortionTabTransParam(c, s[0], s[1], s[2], s[3], s[4], s[5], s[6], s[7], factor(),
                                              factor(), factor(), factor());
        }
    }
    const int sizes[4] = {side(), side(), side(), side()};
    // One of the two calculations always runs, with the same four sizes. The angle goes below zero
    // and beyond a full turn.
    if (in.ConsumeBool())
        TOVZVK_CalCaliData(c, sizes[0], sizes[1], sizes[2], sizes[3]);
    else
        TOVZVK_CalCaliData_Diagonal(c, sizes[0], sizes[1], sizes[2], sizes[3],
                                    in.ConsumeIntegralInRange(-360, 720));
    TOVZVK_Uninit(&c);
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    Input in(data, size);
    // The first draw picks the path, and the rest of the input belongs to that path alone.
    in.ConsumeBool() ? fromContainer(in) : fromRecord(in);
    return 0;
}
