// The HDR toolkit's threads and events are those of the image library, with statuses of their own.
#include "tovalin/parallel.h"
#include "tovalin/toolkit/hdr_tools.h"

namespace {

// A KmeEvent is a QcvEvent under another type, so the pointers must come from KME_MEventCreate.
QcvEvent* inner(KmeEvent* event) { return reinterpret_cast<QcvEvent*>(event); }
// Maps 0 to 0 and 2 to -2; every other result becomes -1.
int64_t status(int32_t inner) { return inner == 0 ? 0 : inner == 2 ? -2 : -1; }

}  // namespace

KmeEvent* KME_MEventCreate() { return reinterpret_cast<KmeEvent*>(qcvEventCreate()); }
int64_t KME_MEventDestroy(PlatMemHandle, KmeEvent* event) { return status(qcvEventDestroy(inner(event))); }
int64_t KME_MEventSignal(KmeEvent* event) { return status(qcvEventSignal(inner(event))); }
int64_t KME_MEventWait(KmeEvent* event, int32_t timeout) {
    return status(qcvEventWait(inner(event), timeout));
}

uint64_t KME_MThreadCreate(void* (*start)(void*), void* argument) { return qcvThreadCreate(start, argument); }
// The second argument is ignored, and the call is the same as that of KME_MThreadExit.
int64_t MWaitForSingleThread(uint64_t thread, uint32_t) { return qcvThreadExit(thread); }
int64_t KME_MThreadExit(uint64_t thread) { return qcvThreadExit(thread); }
int64_t KME_MThreadDestory(uint64_t) { return 0; }
