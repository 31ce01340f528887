// qcvResize, the entry for row ranges, and the same on a task pool.
#include <atomic>
#include <new>

#include "base/buf.h"
#include "imgproc/parallel/bands.h"
#include "tovalin/toolkit/resize.h"

// Made by qcvResizeMultiThreadsInit and released by qcvResizeMultiThreadsUninit. It does not note
// whether the pool was the caller's or its own.
struct QcvResizeThreadRecord {
    QcvParallelPool* pool;
    int32_t workers;
};

using namespace tov;

namespace {

constexpr int64_t kScratchPerColumn = 12;

bool sidesFit(int32_t width, int32_t height) { return width > 2 && height > 2; }

}  // namespace

// Checks sizes, scratch and row range, then hands rows startRow to endRow to the routine for the
// format and method. Formats other than TOV_GRAY8 and TOV_NV21 end in -2.
int32_t qcvResize(void* scratch, int32_t scratchBytes, const __tag_PXFR_OFFSCREEN* src,
                  __tag_PXFR_OFFSCREEN* dst, int32_t method, int32_t startRow, int32_t endRow) {
    if (!src || !dst) return -1;
    if (!sidesFit(dst->width, dst->height) || src->height <= 2) return -2;
    const int64_t needed = kScratchPerColumn * dst->width;
    Buf<uint8_t> own;
    // Without scratch from the caller, scratchBytes is replaced too; the buffer lives until this
    // call returns.
    if (!scratch) {
        own = Buf<uint8_t>::alloc(needed);
        if (!own) return -1;
        scratch = own.data();
        scratchBytes = static_cast<int32_t>(needed);
    }
    if (needed > scratchBytes) return -2;
    if (startRow < 0 || startRow > dst->height || endRow < 0 || endRow > dst->height) return -2;
    if (src->format != dst->format) return -2;

    // Any method other than QCV_RESIZE_NEAREST means bilinear.
    const bool nearest = method == QCV_RESIZE_NEAREST;
    const auto resize =
        src->format == TOV_GRAY8
            ? (nearest ? qcvResizeSingleComponentNearestByRows : qcvResizeSingleComponentBilinearByRows)
        : src->format == TOV_NV21 ? (nearest ? qcvResizeNV21NearestByRows : qcvResizeNV21BilinearByRows)
                                  : nullptr;
    return resize ? resize(scratch, scratchBytes, src, dst, startRow, endRow) : -2;
}

// A null pool makes the record run on a pool created here. Uninit must then also be given null, as
// that is how it learns to shut the pool down.
QcvResizeThreadRecord* qcvResizeMultiThreadsInit(QcvParallelPool* pool) {
    QcvParallelPool* const own = pool ? nullptr : qcvParallelInit(nullptr, 0);
    if (!pool) pool = own;
    if (!pool) return nullptr;
    auto* const record =
        static_cast<QcvResizeThreadRecord*>(PlatMemAlloc(nullptr, sizeof(QcvResizeThreadRecord)));
    if (!record) {
        // Only a pool created here is undone; the caller's is left running.
        if (own) qcvParallelUninit(own);
        return nullptr;
    }
    qcvTryFireCpu(pool);
    return new (record) QcvResizeThreadRecord{pool, static_cast<int32_t>(qcvParallelEngineCores(pool))};
}

int32_t qcvResizeMultiThreadsProcess(QcvResizeThreadRecord* record, const __tag_PXFR_OFFSCREEN* src,
                                     __tag_PXFR_OFFSCREEN* dst, int32_t method) {
    if (!record || !src || !dst) return -1;
    if (src->format != dst->format) return -2;
    if (!sidesFit(src->width, src->height) || !sidesFit(dst->width, dst->height)) return -2;
    // Each band has a slice of its own, since bands may run at the same time. Three workers and a
    // width of 640 need 4 * 7680 = 30720 bytes.
    const int64_t perBand = kScratchPerColumn * dst->width;
    const int count = record->workers + 1;  // the calling thread takes a band too
    const Buf<uint8_t> scratch = Buf<uint8_t>::alloc(count * perBand);
    if (!scratch) return -1;
    // Every band comes to the same result, which hangs on the images alone.
    std::atomic<int32_t> result{0};
    // Even bands, so that no two of them share a chroma row.
    forBands(record->pool, dst->height, evenBands(count, 32), [&](int first, int end, int band) {
        // The band number picks the slice, and the row range keeps the bands' output apart.
        result = qcvResize(scratch.data() + band * perBand, static_cast<int32_t>(perBand), src, dst, method,
                           first, end);
    });
    return result;
}

// Restoring the CPU state uses the pool, so it comes before the shutdown. If the shutdown fails,
// -6 is returned and the record stays allocated.
int32_t qcvResizeMultiThreadsUninit(QcvParallelPool* pool, QcvResizeThreadRecord* record) {
    if (!record) return -1;
    qcvTryRestoreCpu(record->pool);
    if (!pool && qcvParallelUninit(record->pool) < 0) return -6;
    PlatMemFree(nullptr, record);
    return 0;
}
