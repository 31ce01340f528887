// The exported functions: arguments, the buffer for scores, and the engine behind the handle.
#include <algorithm>
#include <new>

#include "segmentation/seg_engine.h"

namespace {

/// Runs the network into a buffer of its own and hands the scores on.
template <class Finish>
int32_t withScores(SegEngine& engine, const uint8_t* input, Finish finish) {
    const auto scores = tov::Buf<float>::alloc(engine.scoreCount(), engine.memory);
    if (!scores) return code(SegStatus::noMemory);
    const SegStatus status = engine.segment(input, scores.data());
    return code(status == SegStatus::ok ? finish(scores.data()) : status);
}

/// Models that were trained on pictures reduced by means of areas.
bool trainedOnAreas(const SegEngine& engine) {
    constexpr struct {
        int first, last;
    } kRanges[] = {{55, 55}, {1038, 1038}, {5007, 5008}, {5015, 5018}, {5025, 5034}, {5037, 5049}};
    return engine.type == EngineType::matting ||
           std::any_of(std::begin(kRanges), std::end(kRanges),
                       [&](auto r) { return engine.modelId >= r.first && engine.modelId <= r.last; });
}

}  // namespace

int32_t KSEG_Init(PlatMemHandle memory, KSEG_MODEL model, SegEngine** engine) {
    if (!engine || *engine || model < 1 || model >= kModelNumbers) return code(SegStatus::invalid);
    init_global_list();
    void* const block = PlatMemAlloc(memory, sizeof(SegEngine));
    if (!block) return code(SegStatus::noMemory);
    *engine = new (block) SegEngine(memory, model);
    return code((*engine)->init());
}

void KSEG_Uninit(SegEngine** engine) {
    if (!engine || !*engine) return;
    const PlatMemHandle memory = (*engine)->memory;
    static_cast<void>((*engine)->uninit());
    (*engine)->~SegEngine();
    PlatMemFree(memory, *engine);
    *engine = nullptr;
}

int32_t KSEG_GetSegWHC(const SegEngine* engine, int32_t* width, int32_t* height, int32_t* channels) {
    if (!engine || !width || !height || !channels) return code(SegStatus::invalid);
    *width = engine->outputWidth;
    *height = engine->outputHeight;
    *channels = engine->outputChannels;
    return 0;
}

int32_t KSEG_PreProcess(SegEngine* engine, const __tag_PXFR_OFFSCREEN* frame, const __tag_rect* crop,
                        int32_t rotation, uint8_t* input) {
    if (!engine) return code(SegStatus::invalid);
    return code(engine->preprocess(frame, crop, rotation, input, trainedOnAreas(*engine) ? 1 : 0));
}

int32_t KSEG_PostProcess(SegEngine* engine, const uint8_t* mask, const __tag_rect* crop, int32_t rotation,
                         uint8_t* output, int32_t height, int32_t width) {
    if (!engine) return code(SegStatus::invalid);
    return code(engine->postprocess(mask, crop, rotation, output, 0, height, width));
}

int32_t KSEG_DoSegment_RawOut(SegEngine* engine, const uint8_t* input, float* scores) {
    return engine ? code(engine->segment(input, scores)) : code(SegStatus::invalid);
}
int32_t KSEG_DoSegment_Floatout(SegEngine* engine, const uint8_t* input, float* scores) {
    return KSEG_DoSegment_RawOut(engine, input, scores);
}

int32_t KSEG_DoSegment_SoftMaskOut(SegEngine* engine, const uint8_t* input, uint8_t* mask) {
    if (!engine || !input || !mask) return code(SegStatus::invalid);
    if (engine->type == EngineType::matting) return code(engine->segment_matting(input, mask));
    const KSEG_MODEL id = engine->modelId;
    const bool peopleFirst = id == 8000 || id == 8001 || id == 8100 || id == 8101;
    return withScores(*engine, input, [&](float* scores) {
        return engine->get_softmask_from_logits(scores, mask, peopleFirst ? 0 : -1);
    });
}
int32_t KSEG_DoSegment(SegEngine* engine, const uint8_t* input, uint8_t* mask) {
    return KSEG_DoSegment_SoftMaskOut(engine, input, mask);
}

int32_t KSEG_DoSegment_HardMaskOut(SegEngine* engine, const uint8_t* input, uint8_t* classes) {
    if (!engine || !input || !classes) return code(SegStatus::invalid);
    return withScores(*engine, input,
                      [&](float* scores) { return engine->get_hardmask_from_logits(scores, classes); });
}

int32_t KSEG_DoInstSeg_SoftMaskOut(SegEngine* engine, const uint8_t* input, uint8_t* masks, int32_t* count) {
    if (!engine || !input || !masks || !count) return code(SegStatus::invalid);
    return withScores(*engine, input, [&](float* scores) {
        *count = engine->instanceCount;
        return engine->get_softmask_from_logits_inst(scores, masks);
    });
}

int32_t KSEG_Input_SetFace(SegEngine* engine, const _tag_SEG_FACE_PARAM* faces) {
    return engine ? code(engine->set_face_attention(faces)) : code(SegStatus::invalid);
}
int32_t KSEG_Input_ResetPreFrame(SegEngine* engine) {
    if (!engine) return code(SegStatus::invalid);
    engine->forgetLastFrame();
    return 0;
}

int32_t KSEG_Output_MergeHand2Body(SegEngine* engine, const uint8_t* const* hands, const __tag_rect* rects,
                                   int32_t handCount, uint8_t* body, int32_t height, int32_t width,
                                   float minArea, int32_t handThreshold) {
    if (!engine) return code(SegStatus::invalid);
    return engine->merge_hands2body(hands, rects, handCount, body, height, width, handThreshold, minArea);
}
int32_t KSEG_Output_Remove_Noportrait_Area(SegEngine* engine, __tag_PXFR_OFFSCREEN* mask,
                                           const _tag_SEG_FACE_PARAM* faces, int32_t threshold) {
    if (!engine) return code(SegStatus::invalid);
    return engine->remove_noportrait_areas(mask, faces, threshold);
}

int32_t KSEG_ROIMatting(void) { return code(SegStatus::unsupported); }
int32_t KSEG_Input_SetDepth(void) { return code(SegStatus::unsupported); }
int32_t KSEG_SetThreadNum(void) { return 0; }
