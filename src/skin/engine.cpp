#include "skin/engine.h"

#include <new>

#include "skin/toolkit/chroma_layout.h"

using namespace tov::skin;

KseEngine::~KseEngine() {
    while (KseGivenMask* const mask = given) {
        given = mask->next;
        PlatMemFree(memory, mask->pixels);
        PlatMemFree(memory, mask);
    }
}

int32_t KseEngine::give(MskdMsk& mask, int64_t width, int64_t height) {
    auto entry = tov::Buf<KseGivenMask>::alloc(1, memory);
    if (!entry) return MSKD_NO_MEMORY;
    MSKD_TRY(kfvideomskd_MskCreate(memory, &mask, static_cast<int32_t>(width), static_cast<int32_t>(height)));
    entry[0] = {mask.data, given};
    given = entry.release();
    return 0;
}

namespace tov::skin {

bool isAccepted(const MskdImg& image) {
    return image.format == MSKD_YUYV || chromaOf(image.format).planes != 0;
}

bool fits(const MskdMsk& mask, const MskdImg& image) {
    return mask.width >= 1 && mask.height >= 1 && image.width / mask.width == image.height / mask.height &&
           mask.pitch >= mask.width;
}

}  // namespace tov::skin

int64_t KSE_Create(PlatMemHandle memory, KseEngine** engine) {
    if (!engine) return MSKD_NULL;
    void* const block = PlatMemAlloc(memory, sizeof(KseEngine));
    *engine = block ? new (block) KseEngine(memory) : nullptr;
    return block ? 0 : MSKD_NO_MEMORY;
}

int64_t KSE_Release(KseEngine* engine) {
    if (!engine) return 0;
    const PlatMemHandle memory = engine->memory;
    engine->~KseEngine();
    PlatMemFree(memory, engine);
    return 0;
}
