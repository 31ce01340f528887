// A stored depth blob comes from a picture file that anybody may have written. Whatever it holds, and
// whatever the picture and the settings, a context mirrors it, masks with it and renders with it.
#include "fuzz/input.h"
#include "tovalin/toolkit/engine.h"

namespace {

using tov::Input;

// Gives an engine context random settings, then takes one depth blob through flipping, masking and
// refocusing. All calls share the context and the blob's buffer, so each one meets what the
// earlier ones left behind. Their statuses are ignored: a run fails by crashing, by a sanitizer's
// report, or when the depth that the context gives out at the end can't be parsed.
void set(TovZvkContext* c, Input& in) {
    const auto upTo = [&](int most) { return in.ConsumeIntegralInRange(0, most); };
    TOVZVK_SetRefocusMethod(c, upTo(2));
    TOVZVK_SetbBigBokeh(c, upTo(1));
    TOVZVK_SetbRefocusNoDownScale(c, upTo(1));
    TOVZVK_SetRefocusEffectMode(c, upTo(4));
    TOVZVK_SetShineParma(c, upTo(5), upTo(255));
    TOVZVK_SetRemoveLargeShineArea(c, upTo(1));
    TOVZVK_SetEnhanceColorSpotLevel(c, upTo(3));
    TOVZVK_SetSpotSharpenParam(c, upTo(400), upTo(3));
    TOVZVK_SetAddNoiseMode(c, upTo(2));
    TOVZVK_SetAddNoiseParam(c, upTo(5), upTo(5));
    TOVZVK_SetAddRandomNoiseParam(c, upTo(1), upTo(3), static_cast<float>(upTo(20)), 0.5f);
    TOVZVK_SetbRemoveBokehStairArtifact(c, upTo(1));
    TOVZVK_SetDOFRangeChangePara(c, upTo(1), upTo(100), 25, 10);
    TOVZVK_SetFocusDepthVal(c, upTo(1) ? upTo(255) : -1);
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    Input in(data, size);
    TovZvkContext* c = nullptr;
    if (TOVZVK_Init(&c, 2) != TOV_OK) return 0;
    set(c, in);

    constexpr uint32_t kFormats[] = {TOV_NV21, TOV_NV12, TOV_BGR888, TOV_RGB888};
    const uint32_t format = in.PickValueInArray(kFormats);
    tov::Picture source(in, format, 160);
    // The source's width or height may have been made 0, -1 or -2; this constructor raises such a
    // side to 0, which gives an empty destination.
    tov::Picture destination(in, format, source->width, source->height);
    tov::Picture mask(in, TOV_GRAY8, 200);
    const bool likely = in.ConsumeBool();
    // One flag decides for all three numbers: either 0 to 160, the range of the source's sides, or
    // anything that 32 bits hold.
    const auto number = [&] {
        return likely ? in.ConsumeIntegralInRange(0, 160) : in.ConsumeIntegral<int32_t>();
    };
    const _tag_REFOCUS_PARAM request = {number(), number(), number()};
    const int flip = in.ConsumeIntegralInRange(0, 2);

    // Either a blob whose layout is in order, with sides from 0 to 120, or the remaining bytes as
    // they are, possibly none.
    std::vector<uint8_t> blob =
        in.ConsumeBool() ? tov::blobFrom(in, 0, 120) : in.ConsumeRemainingBytes<uint8_t>();
    const auto blobSize = static_cast<int32_t>(blob.size());
    // Takes the blob as writable memory and comes first, so the calls below work on whatever it
    // leaves there.
    TOVZVK_FlipDisparityMap(c, blob.data(), blobSize, flip);
    int32_t threshold;
    TOVZVK_GetDepthMaskForNLX(c, blob.data(), blobSize, &source, &request, &mask);
    TOVZVK_DoRefocus(c, blob.data(), blobSize, &source, &request, &destination);
    TOVZVK_GetDepthMaskAfterRefocus(c, &mask);
    TOVZVK_GetDepthMask(c, blob.data(), blobSize, &source, &request, &mask, &threshold);

    tov::expectReadableDepth(c);
    TOVZVK_Uninit(&c);
    return 0;
}
