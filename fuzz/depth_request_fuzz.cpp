// Pairs of any size and content, with faces anywhere, through every matching method: depth that can be stored
// comes out, or a status.
#include <cstdlib>

#include "fuzz/input.h"
#include "tovalin/toolkit/engine.h"

namespace {

using tov::Input;

// Matches a pair of pictures under random settings and aborts if the resulting depth can't be
// parsed again. The function set prepares the context, with or without calibration and depth
// camera images, before the pair is made. The second picture is either unrelated or a shifted copy
// of the first, which gives the matching something to find. Three Regions supply the lists of
// faces, extras and bodies; they must live until the matching call is over, because the request
// holds pointers into their vectors.
struct Regions {
    explicit Regions(Input& in) {
        // A count of -1 adds nothing to the vectors but still reaches the list, as a length that
        // no array can have.
        const int count = in.ConsumeIntegralInRange(-1, 20);
        for (int i = 0; i < count; ++i) {
            rects.push_back(tov::rectFrom(in));
            values.push_back(in.ConsumeIntegralInRange(-1, 6));
        }
        // Has to follow the last push_back, since a growing vector moves its elements. For the
        // same reason a Regions shouldn't be copied: the copy's list would point into the vectors
        // of the first.
        list = {rects.data(), values.data(), count, 0};
    }
    std::vector<__tag_rect> rects;
    std::vector<int32_t> values;
    DisparityInputList list{};
};

void set(TovZvkContext* c, Input& in) {
    const auto upTo = [&](int most) { return in.ConsumeIntegralInRange(0, most); };
    // Methods 1 to 5; there is no 0 among them.
    TOVZVK_SetStereoMatchingMethod(c, 1 + upTo(4));
    TOVZVK_SetRecPreBlurSize(c, upTo(3), upTo(3));
    TOVZVK_SetAntiCornerDistortionParam(c, upTo(1), upTo(1));
    TOVZVK_SetbAntiHighAngleShot(c, upTo(1));
    TOVZVK_SetIsHDRInput(c, upTo(1));
    TOVZVK_SetNLXMode(c, upTo(1));
    if (upTo(1)) {
        // Fixed numbers except for two: the fourth is -20 or 20, and the fifth a whole number from
        // -20 to 20. A braced list is evaluated from left to right, so the input's bytes are used
        // in a fixed order.
        const float record[30] = {0.01f,
                                  0.01f,
                                  0.01f,
                                  in.ConsumeBool() ? -20.0f : 20.0f,
                                  static_cast<float>(upTo(40) - 20),
                                  0.1f,
                                  0.05f,
                                  -0.1f,
                                  16000,
                                  12000,
                                  0,
                                  0,
                                  0,
                                  0,
                                  0.05f,
                                  -0.1f,
                                  16000,
                                  12000,
                                  0,
                                  0,
                                  0,
                                  0,
                                  130,
                                  130,
                                  80,
                                  60,
                                  130,
                                  130,
                                  80,
                                  60};
        TOVZVK_SetCaliData(c, record, sizeof record);
    }
    if (upTo(1)) {
        tov::Picture depth(in, TOV_GRAY16, 40), infrared(in, TOV_GRAY16, 40);
        TOVZVK_SetDepthCamDepthUsageState(c, upTo(2));
        TOVZVK_SetDepthFromDepthCam(c, &depth);
        TOVZVK_SetIRFromDepthCam(c, &infrared);
        int32_t corners[8];
        // The images have sides of 40 at most, so -5 to 50 gives positions on them and on either
        // side.
        for (int32_t& x : corners) x = in.ConsumeIntegralInRange(-5, 50);
        TOVZVK_SetDepthCamDepthMaskCorners(c, corners, 8);
        // A single number from -100 to 100 fills all 64 places.
        const std::vector<double> calibration(64, upTo(200) - 100);
        TOVZVK_SetDepthCamCaliData(c, calibration.data(), 64);
    }
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    Input in(data, size);
    TovZvkContext* c = nullptr;
    if (TOVZVK_Init(&c, 1) != TOV_OK) return 0;
    set(c, in);
    const uint32_t format = in.ConsumeBool() ? TOV_NV21 : TOV_NV12;
    tov::Picture main(in, format, 300), other(in, format, 180), alike(in, format, main->width, main->height);
    const bool related = in.ConsumeBool();
    // A shift of up to 40 columns, with the brightness kept. Chroma moves by whole pairs: 17
    // columns become 16 bytes there. The bytes are consumed whether or not `alike` is used, so the
    // rest of the input keeps its meaning.
    alike.resemble(main, in.ConsumeIntegralInRange(0, 40), 1);
    tov::Picture& aux = related ? alike : other;
    const Regions faces(in), extras(in), bodies(in);
    DisparityInputInfo info;
    // Comes first because the assignments below replace some of the defaults.
    TOVZVK_GetDefaultParam(&info);
    info.faces = faces.list;
    info.extras = extras.list;
    info.bodies = bodies.list;
    // Either a plausible angle or any finite float, negative and huge ones included.
    info.fieldOfView = in.ConsumeBool() ? 60 : in.ConsumeFloatingPoint<float>();
    if (in.ConsumeBool()) {
        // Quarter turns from 0 to 360, the full turn included. The diagonal variant below gets any
        // whole degree instead, beyond a full turn in both directions.
        info.imageDegree = 90 * in.ConsumeIntegralInRange(0, 4);
        TOVZVK_CalcDisparityMap(c, &main, &aux, &info);
    } else {
        info.imageDegree = in.ConsumeIntegralInRange(-400, 400);
        TOVZVK_CalcDisparityMap_Diagonal(c, &main, &aux, &info);
    }

    tov::expectReadableDepth(c);
    TOVZVK_Uninit(&c);
    return 0;
}
