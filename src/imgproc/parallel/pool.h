// The way for banded operations into the task pool. Application code uses tovalin/parallel.h, pixel code
// uses bands.h.
#pragma once

#include "tovalin/parallel.h"

namespace tov {

/// Calls job(context, i) once for each i in [0, count) and returns when all calls have. The calling thread
/// takes jobs too, so that a busy pool, a full queue or no pool at all only costs time. Nothing is
/// allocated, and jobs may launch jobs themselves.
void runJobs(QcvParallelPool* pool, int count, void (*job)(void* context, int index), void* context);

}  // namespace tov
