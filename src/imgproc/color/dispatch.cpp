/*
 * Chooses conversions by the formats that the images themselves carry, on the calling thread or on
 * a pool. The single call accepts whatever canConvert knows and two NV41 pairs besides; the
 * threaded one accepts only the pairs in kThreaded. For threads, a record is made once by the init
 * function, used for any number of pictures and given back with the same memory handle at the end.
 */
#include <algorithm>
#include <iterator>
#include <new>

#include "imgproc/color/convert.h"
#include "imgproc/parallel/bands.h"
#include "tovalin/parallel.h"
#include "tovalin/toolkit/color.h"

namespace {

using tov::Image;

struct Pair {
    uint32_t from, to;
};

/// What the threads convert, in the order of the numbers that callers know.
constexpr Pair kThreaded[] = {
    {TOV_NV21, TOV_RGBA8888},    {TOV_NV21, TOV_RGB888},      {TOV_NV21, TOV_BGR888},
    {TOV_NV21, TOV_I420},        {TOV_NV21, TOV_BGRA8888},    {TOV_NV12, TOV_I420},
    {TOV_NV12, TOV_RGBA8888},    {TOV_NV12, TOV_BGRA8888},    {TOV_NV12, TOV_BGR888},
    {TOV_I420, TOV_RGBA8888},    {TOV_I420, TOV_RGB888},      {TOV_I420, TOV_NV21},
    {TOV_I420, TOV_YUYV},        {TOV_I420, TOV_BGRA8888},    {TOV_I420, TOV_BGR888},
    {TOV_RGBA8888, TOV_NV21},    {TOV_RGBA8888, TOV_NV12},    {TOV_RGBA8888, TOV_I420},
    {TOV_BGRA8888, TOV_NV21},    {TOV_BGRA8888, TOV_NV12},    {TOV_BGRA8888, TOV_I420},
    {TOV_RGB888, TOV_I420},      {TOV_BGR888, TOV_I420},      {TOV_BGR888, TOV_NV21},
    {TOV_BGR888, TOV_NV12},      {TOV_I422H, TOV_I420},       {TOV_I422H, TOV_NV21},
    {TOV_I422H, TOV_NV12},       {TOV_I422H, TOV_YUYV},       {TOV_I422H, TOV_LPI422H},
    {TOV_I422V, TOV_I420},       {TOV_I422V, TOV_NV21},       {TOV_I422V, TOV_NV12},
    {TOV_I422V, TOV_YUYV},       {TOV_I422V, TOV_LPI422H},    {TOV_I444, TOV_I420},
    {TOV_I444, TOV_NV21},        {TOV_I444, TOV_NV12},        {TOV_I444, TOV_YUYV},
    {TOV_I444, TOV_LPI422H},     {TOV_BGRA8888, TOV_LPI422H}, {TOV_LPI422H, TOV_BGRA8888},
    {TOV_RGBA8888, TOV_LPI422H}, {TOV_LPI422H, TOV_RGBA8888}, {TOV_YUYV, TOV_BGR888},
    {TOV_BGR888, TOV_YUYV},
};
// A pair's index is the number that qcvColorCvtFunc returns, so new pairs belong at the end;
// inserting one would renumber all that follow.
static_assert(std::size(kThreaded) == 46);

}  // namespace

// Holds no format or size, so one record can serve different pairs and pictures in turn.
struct QcvColorCvtThreadRecord {
    QcvParallelPool* pool;
};

int32_t qcvColorCvt(const Image* source, const Image* destination, uint8_t alpha) {
    if (!source || !destination) return -1;
    const uint32_t from = source->format, to = destination->format;
    // The NV41 pairs have functions of their own and are taken out before canConvert is asked.
    if (from == TOV_NV21 && to == TOV_NV41) return qcvColorNV21toNV41_2(source, destination);
    if (from == TOV_NV41 && to == TOV_NV21) return qcvColorNV41toNV21_2(source, destination);
    return tov::canConvert(from, to) ? tov::convertColor(source, from, destination, to, alpha) : -2;
}

int32_t qcvColorCvtFunc(const Image* source, const Image* destination) {
    if (!source || !destination) return -1;
    const auto* const found = std::find_if(std::begin(kThreaded), std::end(kThreaded), [&](const Pair& p) {
        return p.from == source->format && p.to == destination->format;
    });
    // TOV_NV21 to TOV_RGBA8888 gives 0, TOV_BGR888 to TOV_YUYV gives 45. An unlisted pair gives
    // -1, just as a null image does.
    return found == std::end(kThreaded) ? -1 : static_cast<int32_t>(found - kThreaded);
}

QcvColorCvtThreadRecord* qcvColorCvtInit_MultiThreads(PlatMemHandle memory) {
    QcvParallelPool* const pool = qcvParallelInit(nullptr, 4);
    if (!pool) return nullptr;
    void* const block = PlatMemAlloc(memory, sizeof(QcvColorCvtThreadRecord));
    if (!block) {
        // The pool exists before the record, so a failed allocation has to give it back here.
        qcvParallelUninit(pool);
        return nullptr;
    }
    // Comes after both steps that can fail, so no failure path has to undo it; the uninit function
    // calls the counterpart.
    qcvTryFireCpu(pool);
    return new (block) QcvColorCvtThreadRecord{pool};
}

int32_t qcvColorCvtProcess_MultiThreads(QcvColorCvtThreadRecord* record, const Image* source,
                                        const Image* destination, const uint8_t* alpha) {
    if (!record || !source || !destination) return -1;
    // A pair that qcvColorCvt would convert is still refused here unless it is in the table.
    if (qcvColorCvtFunc(source, destination) < 0) return -2;
    const auto conversion =
        tov::planConversion(*source, source->format, *destination, destination->format, alpha ? *alpha : 255);
    if (!conversion) return -2;
    // Bands have to begin on even rows, so that two rows sharing chroma stay together. The lambda
    // refers to the local `conversion`, so every band must be done before this function returns.
    tov::forBands(record->pool, conversion->height, tov::evenBands(16, 16),
                  [&](int first, int end, int) { conversion->qcvColorBandWorker(first, end); });
    return 0;
}

int32_t qcvColorCvtUnInit_MultiThreads(PlatMemHandle memory, QcvColorCvtThreadRecord* record) {
    if (!record) return -1;
    qcvTryRestoreCpu(record->pool);
    // On -6 the record is not freed and stays with the caller.
    if (qcvParallelUninit(record->pool) < 0) return -6;
    PlatMemFree(memory, record);
    return 0;
}
