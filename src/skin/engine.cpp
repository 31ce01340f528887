/*
 * Holds the parts of the skin engine that its other functions share: its creation and release, the
 * masks that it hands out, the forgetting of film state, the mixing of masks and the checks of
 * what a host passes in. Masks made by give go on a list that the destructor empties, so their
 * pixels last as long as the engine. Film state is dropped at two levels, one face or the whole
 * film.
 */
#include "skin/engine.h"

#include <new>

#include "platform/log.h"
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
    // The list entry is allocated before the pixels, so nothing can fail between their creation
    // and their place on the list.
    auto entry = tov::Buf<KseGivenMask>::alloc(1, memory);
    if (!entry) return MSKD_NO_MEMORY;
    MSKD_TRY(kfvideomskd_MskCreate(memory, &mask, static_cast<int32_t>(width), static_cast<int32_t>(height)));
    entry[0] = {mask.data, given};
    given = entry.release();
    return 0;
}

namespace tov::skin {

// `from` must not be this mask's own plane, because create replaces the pixels before they are
// copied.
bool FrameMask::copy(PlatMemHandle memory, Plane<const uint8_t> from) {
    if (!create(memory, from.width, from.height)) return false;
    copyPlane(from, plane());
    return true;
}

void KSE_ReleaseFaceSlot(FaceSlot& slot) {
    slot.history = FaceHistory();
    slot.smooth.reset();
}

// `output` stays, since a caller's record may point into it. The kept points stay too, but count
// for nothing until a slot has a mask again.
void KSE_ReleaseVideoState(FilmState& film) {
    film.anyValid = false;
    for (FaceSlot& slot : film.slots) {
        KSE_ReleaseFaceSlot(slot);
        slot.mask.reset();
    }
    film.previous.reset();
    film.smooth.reset();
}

// 200 and 100 give (300 + 200) >> 2 = 125. Both planes are written, so the result is also the
// history for the next call.
void KSE_BlendWithPrevMask(Plane<uint8_t> before, Plane<uint8_t> now) {
    forPlacesOf(now, [&](int x, int y) {
        uint8_t &a = before.at(x, y), &b = now.at(x, y);
        a = b = static_cast<uint8_t>((3 * std::min(a, b) + std::max(a, b)) >> 2);
    });
}

void KSE_MergeMaskMax(Plane<const uint8_t> from, Plane<uint8_t> to) {
    forPlacesOf(to, [&](int x, int y) { to.at(x, y) = std::max(to.at(x, y), from.at(x, y)); });
}

int32_t refuse(int32_t status, const char* why) { return tov::refuse(status, why, "Skin"); }

int32_t openImage(const MskdImg& given, MskdImg& image) {
    image = given;
    if (image.format != MSKD_YUYV && chromaOf(image.format).planes == 0)
        return refuse(MSKD_UNSUPPORTED, "the image isn't YUYV, NV21, NV12, I420, NV16 or I422");
    if (image.width < 1 || image.height < 1) return refuse(MSKD_NO_SCALE, "the image has no pixels");
    const Layout layout = layoutOf(image.format, image.width, image.height);
    for (int p = 0; p < layout.planes; ++p) {
        const auto [rowBytes, rows] = layout.plane[p];
        if (image.pitch[p] == 0) image.pitch[p] = static_cast<int32_t>(rowBytes);
        // A plane without bytes may be missing.
        if (rowBytes * rows > 0 && (!image.plane[p] || image.pitch[p] < rowBytes))
            return refuse(MSKD_INVALID,
                          "a plane of the image is missing, or its pitch is shorter than a row");
    }
    return 0;
}

int32_t endOfFace(int32_t status) {
    if (status == 0 || status == MSKD_NO_MEMORY) return status;
    return refuse(status, status == MSKD_NO_SCALE
                              ? "a face shows no colour to tell its skin by"
                              : "a face has no size in the image, or its points can't be right");
}

// Compares whole quotients, which forgives rounded sides: 1920 x 1080 fits 360 x 202, as both give
// 5.
bool fits(const MskdMsk& mask, const MskdImg& image) {
    return mask.width >= 1 && mask.height >= 1 && image.width / mask.width == image.height / mask.height &&
           mask.pitch >= mask.width;
}

// A face 140 wide in a frame of 360 x 202 gives scale 2 and a mask of 180 x 101.
MaskSize maskSizeFor(const MskdFaceInfo& faces, int width, int height) {
    int64_t widest = 0;
    for (int64_t i = 0; i < faces.count; ++i)
        widest = std::max(widest, int64_t{faces.rects[i].right} - faces.rects[i].left);
    const float scale = std::max(static_cast<float>(widest) / 70, 1.0f);
    const auto side = [=](int size) { return std::max(truncSat<int>(static_cast<float>(size) / scale), 1); };
    return {side(width), side(height)};
}

}  // namespace tov::skin

int64_t KSE_Create(PlatMemHandle memory, KseEngine** engine) {
    if (!engine) return refuse(MSKD_NULL, "there is no place for the engine");
    void* const block = PlatMemAlloc(memory, sizeof(KseEngine));
    *engine = block ? new (block) KseEngine(memory) : nullptr;
    return block ? 0 : MSKD_NO_MEMORY;
}

int64_t KSE_Release(KseEngine* engine) {
    if (!engine) return 0;
    // The handle lies inside the block, so it is read before the engine is destroyed.
    const PlatMemHandle memory = engine->memory;
    engine->~KseEngine();
    PlatMemFree(memory, engine);
    return 0;
}
