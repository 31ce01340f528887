// Making, emptying and freeing an engine context.
#include <new>
#include <utility>

#include "engine/context/context.h"
#include "engine/refocus.h"
#include "tovalin/segmentation.h"

// The build stops as soon as a change of the struct's fields or packing alters its size.
static_assert(sizeof(DisparityInputInfo) == 136);

namespace {

/// What was made for one picture only.
void releasePicture(TovZvkContext& c) {
    tov::matRelease(c.depth.auxResultMap);
    tov::releaseRefocusObject(c);
}

}  // namespace

// Clears the whole struct before it sets the field of view, so whatever the caller had filled in
// is lost.
int32_t TOVZVK_GetDefaultParam(DisparityInputInfo* info) {
    if (!info) return TOV_INVALID;
    *info = {};
    info->fieldOfView = 69.0773f;
    return TOV_OK;
}

// `*out` is written only on success and keeps the caller's value otherwise. Modes other than 1 and
// 2 are refused before anything is allocated.
int32_t TOVZVK_Init(TovZvkContext** out, int32_t mode) {
    if (!out || (mode != 1 && mode != 2)) return TOV_INVALID;
    auto* context = new (std::nothrow) TovZvkContext;
    if (!context) return TOV_NO_MEMORY;
    context->mode = mode;
    context->bandPool = qcvParallelInit(nullptr, 4);
    context->auxPoolA = qcvParallelInit(nullptr, 2);
    context->auxPoolB = qcvParallelInit(nullptr, 2);
    context->stagePool = qcvParallelInit(nullptr, 1);
    // One missing pool fails the whole call. The half-built context goes through TOVZVK_Uninit,
    // which frees the pools that were made along with the context.
    if (!context->bandPool || !context->auxPoolA || !context->auxPoolB || !context->stagePool) {
        TOVZVK_Uninit(&context);
        return TOV_NO_MEMORY;
    }
    *out = context;
    return TOV_OK;
}

// Takes the address of the caller's pointer in order to null it: a second call through the same
// pointer then returns TOV_INVALID instead of freeing twice.
int32_t TOVZVK_Uninit(TovZvkContext** context) {
    if (!context || !*context) return TOV_INVALID;
    TovZvkContext& c = **context;
    for (QcvParallelPool* pool : {c.bandPool, c.auxPoolA, c.auxPoolB, c.stagePool}) qcvParallelUninit(pool);
    KSEG_Uninit(&c.segEngine);
    releasePicture(c);
    delete *context;
    *context = nullptr;
    return TOV_OK;
}

// Empties the context for another picture but keeps its pools, mode and segmentation engine, so
// TOVZVK_Init need not run again.
int32_t TOVZVK_Reset(TovZvkContext* c) {
    if (!c) return TOV_INVALID;
    releasePicture(*c);
    tov::keepDepth(*c, {});
    tov::matRelease(c->depthCam.depth);
    c->focusDepthValue = -1;
    c->timeBudget.consumed = 0;
    c->timeBudget.isOverTime = false;
    return TOV_OK;
}

// Narrower than TOVZVK_Reset: the focus value and the time budget stay as they are.
int32_t TOVZVK_FreeMemAfterCalDepth(TovZvkContext* c) {
    if (!c) return TOV_INVALID;
    releasePicture(*c);
    c->maps = {};
    return TOV_OK;
}

// ---- segmentation engines ----

int32_t TOVZVK_SetDeepPortraitSegmentationModel(TovZvkContext* c, uint32_t model) {
    // Records the id only. An engine that already runs keeps its model until
    // TOVZVK_InitDeepPortraitSegmentationEngine compares the two ids.
    if (!c) return TOV_INVALID;
    c->segModelId = static_cast<int32_t>(model);
    return TOV_OK;
}

int32_t TOVZVK_InitDeepPortraitSegmentationEngine(TovZvkContext* c, uint32_t model) {
    if (!c) return TOV_INVALID;
    c->segModelId = static_cast<int32_t>(model);
    // Asking again for the model in use costs nothing; with another id the old engine is freed
    // before the new one is made.
    if (c->segEngine && c->segEngineModel == c->segModelId) return TOV_OK;
    KSEG_Uninit(&c->segEngine);
    c->segEngineModel = c->segModelId;
    return KSEG_Init(nullptr, c->segModelId, &c->segEngine);
}

// Nothing reads the models of these engines, which don't exist.
int32_t TOVZVK_SetDeepHandSegmentationModel(TovZvkContext* c, uint32_t) { return c ? TOV_OK : TOV_INVALID; }
int32_t TOVZVK_SetDeepPortraitMattingModel(TovZvkContext* c, uint32_t) { return c ? TOV_OK : TOV_INVALID; }
int32_t TOVZVK_InitDeepHandSegmentationEngine(TovZvkContext* c) { return c ? TOV_UNSUPPORTED : TOV_INVALID; }
int32_t TOVZVK_InitDeepPortraitMattingEngine(TovZvkContext* c) { return c ? TOV_UNSUPPORTED : TOV_INVALID; }
int32_t TOVZVK_InitDeepPetSegmentationEngine(TovZvkContext* c) { return c ? TOV_UNSUPPORTED : TOV_INVALID; }
int32_t TOVZVK_GetPortraitSegMask() { return TOV_OK; }
