// Makes and ends the context of a run, and takes what the host wants to say before it.
#include <algorithm>
#include <array>
#include <new>

#include "hdr/hdr_engine.h"
#include "hdr/shot/context.h"
#include "hdr/shot/refuse_shot.h"
#include "tovalin/toolkit/hdr_steps.h"

namespace tov {
namespace {

struct DefaultTables {
    std::array<uint16_t, 256> weights;  ///< full in the midtones, falling to both ends
    std::array<int32_t, 1024> reciprocals;
};

// Built on the first call and kept until the program ends, so contexts can hold plain pointers
// into the tables.
const DefaultTables& defaults() {
    static const DefaultTables tables = [] {
        DefaultTables t{};
        // The weight is 8 at level 0, reaches 256 at 31, stays there up to 224 and is back to 8 at
        // 255.
        for (int v = 0; v < 256; ++v) {
            t.weights[static_cast<size_t>(v)] =
                static_cast<uint16_t>(std::min(256, 8 * std::min(v + 1, 256 - v)));
        }
        // Entry 0 keeps its 0, as there is no reciprocal. Others are cut to whole numbers: 3 gives
        // 10922.
        for (int n = 1; n < 1024; ++n) t.reciprocals[static_cast<size_t>(n)] = 32768 / n;
        return t;
    }();
    return tables;
}

void setDefaults(KmeExpSettings& s) {
    // Clears all settings first, so the pointers must be set after it.
    const DefaultTables& t = defaults();
    s = {};
    s.lumWeightTable = KME_Degamma_Table;
    s.lumWeightTable10 = KME_Degamma_Table10;
    s.lumWeightTableAlt = KME_Degamma_Table12;
    s.gammaTable8 = KME_Gamma_Table8;
    s.mergeWeightTable = t.weights.data();
    s.weightRecipTable = t.reciprocals.data();
}

int32_t refuseMissing() { return code(refuseShot(Status::noMemory, "there is no context")); }

}  // namespace
}  // namespace tov

using namespace tov;

int32_t KME_EXP_Init(PlatMemHandle memory, int64_t mode, KmeExpContext** context) {
    if (!context) return code(refuseShot(Status::invalid, "there is no place for the context"));
    *context = nullptr;
    // The context lives in the host's memory, so it is constructed in place, and KME_EXP_Uninit
    // has to destroy and free it by hand.
    void* const block = PlatMemAlloc(memory, sizeof(KmeExpContext));
    if (!block) return TOV_NO_MEMORY;
    auto* const c = new (block) KmeExpContext;
    *context = c;
    setDefaults(*c);
    c->memory = memory;
    c->modeValue = static_cast<int32_t>(mode);
    c->pool = qcvParallelInit(nullptr, kHdrBands);  // without threads everything runs on the caller's
    // The context is already handed over here, so even if this status is an error the host must
    // still end it with KME_EXP_Uninit.
    return KHDR_EXP_Init(memory, &c->engineHandle);
}

int32_t KME_EXP_Uninit(PlatMemHandle memory, KmeExpContext* context) {
    if (!context) return refuseMissing();
    // The engine handle and the pool are read from the context, so both end before it does. The
    // status outlives it in a local. `memory` must be the one given to KME_EXP_Init.
    const int32_t status = KHDR_EXP_Uninit(memory, context->engineHandle);
    qcvParallelUninit(context->pool);
    context->~KmeExpContext();
    PlatMemFree(memory, context);
    return status;
}

int32_t KME_EXP_FreeBuffer(PlatMemHandle, KmeExpContext* context) {
    if (!context) return refuseMissing();
    // The cast limits the assignment to the run state.
    static_cast<HdrRunState&>(*context) = HdrRunState{};
    context->dropBlock();
    return TOV_OK;
}

int32_t KME_SetGhostSuppressionLevel(PlatMemHandle, KmeExpContext* context, int32_t level) {
    if (!context) return refuseMissing();
    // Only stored, without a check of its range, as in the setters below.
    context->ghostLevel = level;
    return TOV_OK;
}
int32_t KME_SetBacklightPortrait(PlatMemHandle, KmeExpContext* context, int32_t value) {
    if (!context) return refuseMissing();
    context->backlightPortrait = value;
    return TOV_OK;
}
int32_t KME_SetRawBlack(KmeExpContext* context, int32_t level) {
    if (!context) return refuseMissing();
    context->rawBlackLevel = level;
    return TOV_OK;
}
int32_t KME_SetSceneMode(PlatMemHandle, KmeExpContext* context, uint16_t mode) {
    if (!context) return refuseMissing();
    context->chromaMode = mode;
    return TOV_OK;
}
int32_t KME_GetCropRect() { return TOV_OK; }
int32_t KME_ProcessFrames() { return TOV_OK; }
