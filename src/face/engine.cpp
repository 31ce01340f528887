// Makes and frees detectors.
#include "face/engine.h"

#include <algorithm>
#include <bit>

#include "face/embedded.h"
#include "face/memory.h"
#include "face/report.h"

namespace {

using tov::Buf;

constexpr int kScales = 5;  // at which the LUT-Haar cascades are bound
constexpr int kMostScale = 1000;

/// In the order of the models. Every second one of the turned and tilted heads mirrors the one before.
struct Tables {
    const uint8_t *lutHaar, *sparse;
    int mirrors;  ///< number of the base, -1 for none
};
const Tables* trainedTables() {
    using namespace tov::embedded;
    static const Tables tables[tov::kModels] = {{haar_frontal.data(), sparse_frontal.data(), -1},
                                                {haar_yaw60.data(), sparse_yaw60.data(), -1},
                                                {haar_yawn60.data(), sparse_yawn60.data(), 1},
                                                {haar_roll30.data(), sparse_roll30.data(), -1},
                                                {haar_rolln30.data(), sparse_rolln30.data(), 3}};
    return tables;
}

bool createImages(KfdFaceEngine& e, int workSize, PlatMemHandle memory) {
    // Images hardly larger than a window get a border, and features of the last window reach one pixel
    // further.
    const int side = workSize + 24;
    const int columns = static_cast<int>(std::bit_ceil(static_cast<uint32_t>(std::max(side + 1, 512))));
    const int mask = (workSize + 1) / 2, frame = tov::kCanvas + 2;
    const struct {
        KfdImage** image;
        KfdSize size;
        uint32_t depth;
    } wanted[] = {{&e.workGray, {workSize, workSize}, KFD_DEPTH_U8},
                  {&e.skinMask, {mask, mask}, KFD_DEPTH_U8},
                  {&e.scanSums, {columns, side + 1}, KFD_DEPTH_S16},
                  {&e.scanSquares, {columns, side + 1}, KFD_DEPTH_S32},
                  {&e.canvasFrame, {frame, frame}, KFD_DEPTH_U8},
                  {&e.canvasSums, {frame + 1, frame + 1}, KFD_DEPTH_S32},
                  {&e.canvasSquares, {frame + 1, frame + 1}, KFD_DEPTH_S32}};
    // The levels lie one after the other in one block: so the sparse cascades address them.
    const KfdSize levels{side, 4 * side}, level{side, side};
    int64_t bytes = tov::managedImageBytes(levels, KFD_DEPTH_U8) + 6 * 64;
    for (const auto& w : wanted) bytes += tov::managedImageBytes(w.size, w.depth);
    if (bytes > INT32_MAX) return false;
    e.memManager = fpkf_kfCreateMemManager(static_cast<int32_t>(bytes), memory);
    if (!e.memManager) return false;
    PlatMemSet(e.memManager->base, 0, bytes);
    for (const auto& w : wanted) *w.image = fpkf_kfCreateImage(w.size, w.depth, 1, e.memManager);
    const KfdImage* const all = fpkf_kfCreateImage(levels, KFD_DEPTH_U8, 1, e.memManager);
    for (int i = 0; i < 4; ++i) {
        uint8_t* const pixels = all->pixels + int64_t{i} * side * all->rowBytes;
        e.scanLevels[i] = fpkf_kfCreateImageHeader(level, KFD_DEPTH_U8, 1, pixels, e.memManager);
    }
    uint8_t* const inner = e.canvasFrame->pixels + e.canvasFrame->rowBytes + 1;
    e.canvas = fpkf_kfCreateImageHeader({tov::kCanvas, tov::kCanvas}, KFD_DEPTH_U8, 1, inner, e.memManager);
    e.canvas->rowBytes = e.canvasFrame->rowBytes;

    // The grid of one scale takes less than half of this, whatever the shape of the image.
    e.positions = Buf<KfdWindow>::alloc(int64_t{side} * side, memory);
    e.passed = Buf<uint8_t>::alloc(int64_t{side} * side / 2, memory);
    return e.positions && e.passed;
}

bool loadCascades(KfdFaceEngine& e, PlatMemHandle memory) {
    for (size_t i = 0; i < tov::kModels; ++i) {
        const Tables& t = trainedTables()[i];
        const auto base = static_cast<size_t>(std::max(t.mirrors, 0));
        KfdHaarCascade* const lut =
            fpkf_LoadLUTHidCascade(memory, t.mirrors < 0 ? nullptr : e.lutCascades[base], t.lutHaar, kScales);
        KfdSparseCascade* const sparse = fpkf_LoadLUTHidSparseCascade(
            memory, t.mirrors < 0 ? nullptr : e.sparseCascades[base], t.sparse, kScales);
        e.lutCascades[i] = lut;
        e.sparseCascades[i] = sparse;
        if (!lut || !sparse) return false;
        kfInitialSparseCascade_32shift(sparse, e.scanSums, e.scanSquares, e.scanSums, e.scanLevels);
        kfSetImagesForSparseClassifierCascade(sparse, 1);
    }
    return true;
}

KfdTrackList* createTracks(int capacity, PlatMemHandle memory) {
    constexpr int64_t kEntry = sizeof(__tag_rect) + 3 * sizeof(int32_t);
    const int64_t bytes = static_cast<int64_t>(sizeof(KfdTrackList)) + capacity * kEntry;
    auto* const tracks = static_cast<KfdTrackList*>(PlatMemAlloc(memory, bytes));
    if (!tracks) return nullptr;
    PlatMemSet(tracks, 0, bytes);
    tracks->rects = reinterpret_cast<__tag_rect*>(tracks + 1);
    tracks->present = reinterpret_cast<int32_t*>(tracks->rects + capacity);
    tracks->verified = tracks->present + capacity;
    tracks->views = tracks->verified + capacity;
    return tracks;
}

int32_t create(KfdFaceHandle& handle, int32_t mode, int32_t scale, int32_t maxFaceNum, PlatMemHandle memory) {
    handle.engine = tov::createIn<KfdFaceEngine>(memory);
    if (!handle.engine) return TOV_NO_MEMORY;
    KfdFaceEngine& e = *handle.engine;
    const int capacity = maxFaceNum + tov::kSpareTracks;
    e.rects = Buf<__tag_rect>::zeroed(capacity, memory);
    e.codes = Buf<int32_t>::zeroed(capacity, memory);
    handle.tracks = createTracks(capacity, memory);
    if (!e.rects || !e.codes || !handle.tracks) return TOV_NO_MEMORY;
    e.result = {e.rects.data(), 0, e.codes.data()};
    handle.result = &e.result;
    e.maxFaceNum = maxFaceNum;
    e.directionMode = mode >= 2 && mode <= 9 ? mode : 2;
    e.scaleParam = std::max(scale, 2);
    if (!createImages(e, tov::kWindow * e.scaleParam, memory)) return TOV_NO_MEMORY;
    if (!loadCascades(e, memory)) return KFD_BAD_MODEL;
    return TOV_OK;
}

}  // namespace

int32_t KFD_InitialFaceEngine(PlatMemHandle memory, KfdFaceHandle** handle, int32_t directionMode,
                              int32_t scale, int32_t maxFaceNum) {
    constexpr int32_t kMostFaces = 1 << 20;
    if (!handle) return tov::refuse("there is no place for the detector");
    if (maxFaceNum < 1 || maxFaceNum > kMostFaces)
        return tov::refuse("a detector looks for 1 to 1048576 faces");
    if (scale > kMostScale) return tov::refuse("the scale is beyond 1000");
    auto* const made = tov::createIn<KfdFaceHandle>(memory);
    if (!made) return TOV_NO_MEMORY;
    const int32_t status = create(*made, directionMode, scale, maxFaceNum, memory);
    if (status == TOV_OK)
        *handle = made;
    else
        KFD_UninitialFaceEngine(memory, made);
    return status;
}

int32_t KFD_UninitialFaceEngine(PlatMemHandle memory, KfdFaceHandle* handle) {
    if (!handle) return TOV_OK;
    if (KfdFaceEngine* const e = handle->engine) {
        fpkf_kfDestroyMemManager(&e->memManager);
        for (KfdHaarCascade* const c : e->lutCascades) tov::destroyIn(memory, c);
        for (KfdSparseCascade* const c : e->sparseCascades) tov::destroyIn(memory, c);
        tov::destroyIn(memory, e);
    }
    PlatMemFree(memory, handle->tracks);
    tov::destroyIn(memory, handle);
    return TOV_OK;
}

int32_t KFD_SetFaceOutPriority(KfdFaceHandle* handle, int32_t priority) {
    if (!handle || !handle->engine) return tov::refuse("there is no detector");
    const bool known = priority == KFD_CENTRE_FIRST || priority == KFD_LARGEST_FIRST;
    handle->engine->outputPriority = known ? priority : int32_t{KFD_BEST_FIRST};
    return TOV_OK;
}

const KfdVersion* Tovalin_Face_Detection_GetVersion() {
    static const KfdVersion pfkfFD_Version = {{1, 0, 0, 1}, "1.0.0.1", "12/23/2026", "All rights reserved."};
    return &pfkfFD_Version;
}
