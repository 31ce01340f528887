// A new handle reads whatever lies in its tuning files, and takes the shape of highlights as it comes.
#include <cstdio>

#include "fuzz/input.h"
#include "fuzz/memory_file.h"
#include "tovalin/tuning.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    tov::Input in(data, size);
    // Static storage starts zeroed, and each input overwrites the fields assigned below.
    static Zorvane_Image_IQTuning tuning;
    tuning.useCalibrationFile = in.ConsumeBool();
    tuning.calibrationType = in.ConsumeIntegralInRange(-1, 6);
    tuning.useDistortionFiles = in.ConsumeBool();
    tuning.useCropSizeFile = in.ConsumeBool();
    tuning.overrideEffects = in.ConsumeBool();
    tuning.useDisparitySize = in.ConsumeBool();
    tuning.disparityWidth = in.ConsumeIntegralInRange(-1, 300);
    tuning.disparityHeight = in.ConsumeIntegralInRange(-1, 300);
    tuning.vyrBokehDegree = in.ConsumeIntegral<int32_t>();
    // About half of the inputs get 71 outright, a value that a free int32 would hardly ever hit.
    tuning.maskWidth = in.ConsumeBool() ? 71 : in.ConsumeIntegral<int32_t>();
    tuning.maskHeight = in.ConsumeBool() ? 71 : in.ConsumeIntegral<int32_t>();
    const auto side = [&] { return in.ConsumeIntegralInRange(0, 400); };
    const __tag_PXFR_OFFSCREEN main = {TOV_NV21, side(), side(), {}, {}},
                               aux = {TOV_NV21, side(), side(), {}, {}};
    // Long enough for a mask, now and then.
    const size_t length = in.ConsumeBool() ? in.ConsumeIntegralInRange(0, 21000) : 0;
    // Takes all that is left, so everything else drawn from the input must be drawn before this.
    std::vector<uint8_t> content = in.ConsumeRemainingBytes<uint8_t>();
    // Only ever lengthens: 5 bytes with a length of 100 get 95 bytes of 77 behind them, while
    // longer content stays whole.
    content.resize(std::max(content.size(), length), 77);

    const tov::MemoryFile file(content.data(), content.size());
    // All five paths name the same file. The bound is maskFile's size for each, so no other array
    // may be smaller.
    for (char* const path : {tuning.calibrationFile, tuning.mainDistortionFile, tuning.auxDistortionFile,
                             tuning.cropSizeFile, tuning.maskFile})
        std::snprintf(path, sizeof tuning.maskFile, "%s", file.path());
    _tag_TOV_ZVKP_Handle* handle = nullptr;
    if (TOV_ZVKP_Init_Inter(&handle, 1, &tuning) != TOV_OK) return 0;
    TOV_ZVKP_SetCaliTransParam(handle, &main, &aux);
    TOV_ZVKP_SetVyrBokehMask(handle, &main);
    // Gets the very bytes that the mask file was filled with.
    TOV_ZVKP_SetEncodedVyrBokehMask(handle, content.data(), static_cast<uint32_t>(content.size()));
    TOV_ZVKP_Uninit_Inter(&handle);
    return 0;
}
