// The exported functions: arguments, the buffer for scores, and the engine behind the handle.
#include <algorithm>
#include <new>

#include "imgproc/image/layout.h"
#include "platform/log.h"
#include "segmentation/seg_engine.h"

using tov::refuse;
using tov::refuseNull;

namespace {

/// What a call ends with, and in the log which argument is to blame, if one is.
int32_t answer(int32_t status, const char* why, const char* call = __builtin_FUNCTION()) {
    // Only TOV_INVALID goes through refuse() with the reason; every other status is returned
    // untouched, so `why` may name a cause that applies to bad arguments alone. The default for
    // `call` is evaluated where answer() is called, which is how the name of the exported function
    // gets in.
    return status == TOV_INVALID ? refuse(status, why, call) : status;
}

constexpr char kNoModel[] = "the engine has no model",
               kNoAnswer[] = "the engine wasn't made to its end, or its model gives no such answer";

/// Runs the network into a buffer of its own and hands the scores on.
template <class Finish>
int32_t withScores(SegEngine& engine, const uint8_t* input, Finish finish,
                   const char* call = __builtin_FUNCTION()) {
    // The buffer belongs to this call and holds exactly engine.scoreCount() floats, taken from the
    // engine's own memory handle. It is released on return, so `finish` must not keep the pointer.
    const auto scores = tov::Buf<float>::alloc(engine.scoreCount(), engine.memory);
    if (!scores) return code(SegStatus::noMemory);
    const SegStatus status = engine.segment(input, scores.data());
    // `finish` runs only after a successful segment(); otherwise it is skipped and the engine's
    // status is what the caller gets. `call` is passed on because the default would name
    // withScores here.
    return answer(code(status == SegStatus::ok ? finish(scores.data()) : status), kNoAnswer, call);
}

/// Models that were trained on pictures reduced by means of areas.
bool trainedOnAreas(const SegEngine& engine) {
    // Both ends of a range belong to it: 5016 lies in {5015, 5018}, while 5009 lies in none. A
    // model with a single number needs the same number twice.
    constexpr struct {
        int first, last;
    } kRanges[] = {{55, 55}, {1038, 1038}, {5007, 5008}, {5015, 5018}, {5025, 5034}, {5037, 5049}};
    return engine.type == EngineType::matting ||
           std::any_of(std::begin(kRanges), std::end(kRanges),
                       [&](auto r) { return engine.modelId >= r.first && engine.modelId <= r.last; });
}

}  // namespace

// Makes the engine inside a block from the caller's memory handle. Once the block exists, *engine
// stays set even if init() fails, so after such a failure KSEG_Uninit still has to be called to
// give the block back.
int32_t KSEG_Init(PlatMemHandle memory, KSEG_MODEL model, SegEngine** engine) {
    if (!engine) return refuseNull();
    // The caller must set the pointer to null beforehand. An engine that is already there would
    // otherwise be overwritten and could no longer be released.
    if (*engine) return refuse(TOV_INVALID, "the pointer for the engine isn't null");
    if (model < 1 || model >= kModelNumbers) return refuse(TOV_INVALID, "models are 1 to 9999");
    init_global_list();
    // Since the object is built by placement new in this block, it must be ended by an explicit
    // destructor call and PlatMemFree, as KSEG_Uninit does, and not by delete.
    void* const block = PlatMemAlloc(memory, sizeof(SegEngine));
    if (!block) return code(SegStatus::noMemory);
    *engine = new (block) SegEngine(memory, model);
    const SegStatus status = (*engine)->init();
    return code(status == SegStatus::noModel ? refuse(status, "there is no such model") : status);
}

// Undoes KSEG_Init. The pointer is null afterwards, so a second call returns at once, and the same
// pointer can be handed to KSEG_Init again.
void KSEG_Uninit(SegEngine** engine) {
    if (!engine || !*engine) return;
    // The handle is a member of the engine, so it has to be copied before the destructor ends the
    // object; PlatMemFree needs it after that.
    const PlatMemHandle memory = (*engine)->memory;
    static_cast<void>((*engine)->uninit());
    (*engine)->~SegEngine();
    PlatMemFree(memory, *engine);
    *engine = nullptr;
}

int32_t KSEG_GetSegWHC(const SegEngine* engine, int32_t* width, int32_t* height, int32_t* channels) {
    if (!engine || !width || !height || !channels) return refuseNull();
    *width = engine->outputWidth;
    *height = engine->outputHeight;
    *channels = engine->outputChannels;
    return 0;
}

int32_t KSEG_PreProcess(SegEngine* engine, const __tag_PXFR_OFFSCREEN* frame, const __tag_rect* crop,
                        int32_t rotation, uint8_t* input) {
    // A null crop isn't refused here but passed on to the engine, unlike a missing frame or input.
    if (!engine || !frame || !input) return refuseNull();
    if (engine->inputWidth < 1) return refuse(TOV_INVALID, kNoModel);
    if (!tov::isNv12OrNv21(*frame) && frame->format != TOV_BGR888)
        return refuse(TOV_INVALID, "frames are TOV_NV12, TOV_NV21 or TOV_BGR888");
    // The planes serve only to find out whether the frame has pixels. The engine is given the
    // frame itself.
    tov::Plane<uint8_t> planes[4];
    if (planesOf(*frame, planes) != tov::Status::ok) return refuse(TOV_INVALID, "the frame lacks pixels");
    // The last argument is 1 for matting engines and the models listed in trainedOnAreas(), and 0
    // for the others, so that pictures are reduced the way the model saw them in training.
    return answer(code(engine->preprocess(frame, crop, rotation, input, trainedOnAreas(*engine) ? 1 : 0)),
                  "the crop lies beside the frame, or the rotation isn't 0, 90, 180 or 270");
}

// The height comes before the width here, the reverse of KSEG_GetSegWHC. Both are int32_t, so the
// compiler won't notice if they are exchanged.
int32_t KSEG_PostProcess(SegEngine* engine, const uint8_t* mask, const __tag_rect* crop, int32_t rotation,
                         uint8_t* output, int32_t height, int32_t width) {
    if (!engine || !mask || !output) return refuseNull();
    if (engine->outputWidth < 1) return refuse(TOV_INVALID, kNoModel);
    if (height < 1 || width < 1) return refuse(TOV_INVALID, "the frame has no size");
    return answer(code(engine->postprocess(mask, crop, rotation, output, 0, height, width)),
                  "the crop lies beside the mask, or the rotation isn't 0, 90, 180 or 270");
}

// `scores` must have room for engine->scoreCount() floats, the amount withScores() allocates for
// the same call to segment().
int32_t KSEG_DoSegment_RawOut(SegEngine* engine, const uint8_t* input, float* scores) {
    if (!engine || !input || !scores) return refuseNull();
    return answer(code(engine->segment(input, scores)), kNoAnswer);
}
int32_t KSEG_DoSegment_Floatout(SegEngine* engine, const uint8_t* input, float* scores) {
    return KSEG_DoSegment_RawOut(engine, input, scores);
}

int32_t KSEG_DoSegment_SoftMaskOut(SegEngine* engine, const uint8_t* input, uint8_t* mask) {
    if (!engine || !input || !mask) return refuseNull();
    // Matting engines write the finished mask themselves from two networks, so they need neither
    // the buffer for scores nor the step from scores to mask.
    if (engine->type == EngineType::matting)
        return answer(code(engine->segment_matting(input, mask)), kNoAnswer);
    const KSEG_MODEL id = engine->modelId;
    // These four models pass 0 as the last argument of get_softmask_from_logits, all others -1:
    // 8001 gives 0, 8002 gives -1.
    const bool peopleFirst = id == 8000 || id == 8001 || id == 8100 || id == 8101;
    return withScores(*engine, input, [&](float* scores) {
        return engine->get_softmask_from_logits(scores, mask, peopleFirst ? 0 : -1);
    });
}
int32_t KSEG_DoSegment(SegEngine* engine, const uint8_t* input, uint8_t* mask) {
    return KSEG_DoSegment_SoftMaskOut(engine, input, mask);
}

int32_t KSEG_DoSegment_HardMaskOut(SegEngine* engine, const uint8_t* input, uint8_t* classes) {
    if (!engine || !input || !classes) return refuseNull();
    return withScores(*engine, input,
                      [&](float* scores) { return engine->get_hardmask_from_logits(scores, classes); });
}

int32_t KSEG_DoInstSeg_SoftMaskOut(SegEngine* engine, const uint8_t* input, uint8_t* masks, int32_t* count) {
    if (!engine || !input || !masks || !count) return refuseNull();
    // The count is read inside the callback because that runs after the network. If segment()
    // fails, *count keeps the value the caller left there.
    return withScores(*engine, input, [&](float* scores) {
        *count = engine->instanceCount;
        return engine->get_softmask_from_logits_inst(scores, masks);
    });
}

int32_t KSEG_Input_SetFace(SegEngine* engine, const _tag_SEG_FACE_PARAM* faces) {
    if (!engine || !faces) return refuseNull();
    return answer(code(engine->set_face_attention(faces)), "the faces have no rectangles");
}
int32_t KSEG_Input_ResetPreFrame(SegEngine* engine) {
    if (!engine) return refuseNull();
    engine->forgetLastFrame();
    return 0;
}

int32_t KSEG_Output_MergeHand2Body(SegEngine* engine, const uint8_t* const* hands, const __tag_rect* rects,
                                   int32_t handCount, uint8_t* body, int32_t height, int32_t width,
                                   float minArea, int32_t handThreshold) {
    // Only the engine is checked here. The remaining arguments are judged by merge_hands2body,
    // whose refusal is logged with the text below.
    if (!engine) return refuseNull();
    // The last two arguments change places: this function takes minArea before handThreshold, the
    // engine takes them the other way round. Numbers convert silently, so a mix-up would still
    // compile.
    return answer(
        engine->merge_hands2body(hands, rects, handCount, body, height, width, handThreshold, minArea),
        "the hands, their rectangles or the body are missing, or it has no size");
}
int32_t KSEG_Output_Remove_Noportrait_Area(SegEngine* engine, __tag_PXFR_OFFSCREEN* mask,
                                           const _tag_SEG_FACE_PARAM* faces, int32_t threshold) {
    if (!engine || !mask || !faces) return refuseNull();
    return answer(engine->remove_noportrait_areas(mask, faces, threshold),
                  "the mask isn't a whole TOV_GRAY8 image, or the faces have no rectangles");
}

int32_t KSEG_ROIMatting(void) { return code(SegStatus::unsupported); }
int32_t KSEG_Input_SetDepth(void) { return code(SegStatus::unsupported); }
// Returns success without doing anything, whereas the two functions above report that they are
// unsupported.
int32_t KSEG_SetThreadNum(void) { return 0; }
