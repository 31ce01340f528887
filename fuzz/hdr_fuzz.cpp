// Two frames that needn't have anything in common become one picture, or a status.
#include "fuzz/input.h"
#include "tovalin/hdr.h"

// Merges two frames of one format into a picture, then asks for the crop rectangle. The second
// frame may be a copy of the first, up to 24 columns off and up to 8 times darker, so that
// aligning and merging get related content too. Statuses after the start are ignored.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    tov::Input in(data, size);
    TovHdr* hdr = nullptr;
    if (TOV_HDR_Init(&hdr, in.ConsumeBool() ? 256 : 0) != TOV_OK) return 0;
    const uint32_t format = in.ConsumeBool() ? TOV_NV21 : TOV_NV12;
    tov::Picture first(in, format, 400), second(in, format, first->width, first->height);
    tov::Picture other(in, format, 400), same(in, format, first->width, first->height);
    if (in.ConsumeBool())
        second.resemble(first, in.ConsumeIntegralInRange(0, 24), in.ConsumeIntegralInRange(1, 8));

    const auto near = [&] { return in.ConsumeIntegralInRange(-200, 200); };
    const _tag_TOV_ZVKP_HDR_PARAM param = {near(), near(), near(), near()};
    const int faceCount = in.ConsumeIntegralInRange(0, 12);
    std::vector<__tag_rect> rects;
    std::vector<int32_t> orientations;
    for (int i = 0; i < faceCount; ++i) {
        rects.push_back(tov::rectFrom(in));
        orientations.push_back(in.ConsumeIntegralInRange(0, 5));
    }
    const _tag_TOV_HDR_FACEINFO faces = {faceCount, rects.data(), orientations.data()};
    // These are copies of the descriptors only; the samples stay with `first` and `second`, which
    // must outlive the call.
    const __tag_PXFR_OFFSCREEN frames[2] = {*&first, *&second};
    // The result goes into a picture of the first frame's size or into one of any size.
    TOV_HDR_Process(hdr, &param, &faces, frames, 2, in.ConsumeBool() ? &same : &other);
    __tag_rect crop;
    TOV_HDR_GetCropRect(hdr, &crop);
    TOV_HDR_Uninit(&hdr);
    return 0;
}
