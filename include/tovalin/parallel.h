/*
 * The task pool, events and threads of the image library. A pool is a fixed set of worker threads that
 * take tasks in the order in which they were added.
 */
#ifndef TOVALIN_PARALLEL_H
#define TOVALIN_PARALLEL_H

#include <stdint.h>

#include "tovalin/export.h"
#include "tovalin/memory.h"

TOV_C_BEGIN

typedef struct QcvParallelPool QcvParallelPool;
typedef struct QcvEvent QcvEvent;

/* A task; its result is ignored. */
typedef void* (*QcvTaskFunc)(void* argument);

/* PlatMemAlloc and PlatMemFree under the image library's own names. */
TOV_API void* qcvMemAlloc(PlatMemHandle memory, int32_t size);
TOV_API void qcvMemFree(PlatMemHandle memory, void* block);

/*
 * Starts min(workers, configured processors, 16) threads, or one for each online processor, up to 16, when
 * `workers` is 0. Returns null when memory or a thread can't be had.
 */
TOV_API QcvParallelPool* qcvParallelInit(PlatMemHandle memory, uint32_t workers);

/*
 * Lets running tasks finish, drops queued ones and frees the pool. Returns 0, -1 for a null pool, -3 when
 * the pool is already stopping.
 */
TOV_API int32_t qcvParallelUninit(QcvParallelPool* pool);

/* The number of worker threads; `pool` must not be null. */
TOV_API uint32_t qcvParallelEngineCores(QcvParallelPool* pool);

/*
 * Queues a task and returns its id (0 or more), to be waited for exactly once. `argument` stays valid
 * until then. Refusals, after which there is nothing to wait for: -1 null pool, -4 the queue holds 32
 * tasks already, or memory is exhausted.
 */
TOV_API int32_t qcvAddTask(QcvParallelPool* pool, QcvTaskFunc run, void* argument);

/*
 * Returns 0 once the task has finished, -1 for a null pool. Any number of threads may wait, in any order,
 * but no task may wait for another one of its own pool.
 */
TOV_API int32_t qcvWaitTask(QcvParallelPool* pool, int32_t id);

/* Brings offline processors online through the kernel's hot-plug files, and puts them back. Without the
 * right to do so, nothing happens. */
TOV_API void qcvTryFireCpu(QcvParallelPool* pool);
TOV_API void qcvTryRestoreCpu(QcvParallelPool* pool);

/* An event that one wait resets. */
TOV_API QcvEvent* qcvEventCreate(void);
TOV_API int32_t qcvEventDestroy(QcvEvent* event); /* 0; 2 for null */
/* Timeout -1 waits for the signal; any other value only takes a signal that is pending. 0; 1 when a system
 * call failed; 2 for null. */
TOV_API int32_t qcvEventWait(QcvEvent* event, int32_t timeout);
TOV_API int32_t qcvEventSignal(QcvEvent* event); /* 0; 1 when a system call failed; 2 for null */

/* Returns the thread's handle, or 0 when `start` is null or no thread can be had. */
TOV_API uint64_t qcvThreadCreate(void* (*start)(void*), void* argument);
/* Waits for the thread to end; 0 is ignored. Both return 0. */
TOV_API int32_t qcvThreadExit(uint64_t thread);
TOV_API int32_t qcvThreadDestory(uint64_t thread);

TOV_C_END

#endif
