// The task pool under the toolkit's names, and how many workers its operations ask for.
#include "tovalin/toolkit/bitmap.h"

QcvParallelPool* kplParallelInit(PlatMemHandle memory, uint32_t workers) {
    return qcvParallelInit(memory, workers);
}
int32_t kplParallelAddTask(QcvParallelPool* pool, QcvTaskFunc run, void* argument) {
    return qcvAddTask(pool, run, argument);
}
int32_t kplParallelWaitTask(QcvParallelPool* pool, int32_t id) { return qcvWaitTask(pool, id); }
int32_t kplParallelUninit(QcvParallelPool* pool) { return qcvParallelUninit(pool); }

int32_t getThreadsCnt() { return 8; }
int32_t getThreadsCntPerFace() { return 8; }
int32_t getThreadsCntFaces() { return 1; }
