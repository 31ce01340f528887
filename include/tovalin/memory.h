/*
 * libtovcore.so: the memory interface that the camera libraries share.
 *
 * Handle 0 (null) is the process heap. Any other handle is a manager made by PlatMemMgrCreate.
 * All functions may be called from any thread.
 */
#ifndef TOVALIN_MEMORY_H
#define TOVALIN_MEMORY_H

#include <stddef.h>
#include <stdint.h>

#include "tovalin/export.h"

TOV_C_BEGIN

typedef void* PlatMemHandle;

/* Returns `size` bytes aligned to 64, or null when memory is exhausted or `size` is not positive. */
TOV_API void* PlatMemAlloc(PlatMemHandle handle, int64_t size);

/* Gives back a block of the same handle; null is ignored. */
TOV_API void PlatMemFree(PlatMemHandle handle, void* block);

TOV_API void PlatMemSet(void* destination, int32_t value, int64_t size);
TOV_API void PlatMemCpy(void* destination, const void* source, int64_t size);
/* Like PlatMemCpy, for ranges that may overlap. */
TOV_API void PlatMemMove(void* destination, const void* source, int64_t size);

/*
 * Makes a manager that hands out parts of `block` (`size` bytes, owned by the caller, in use until the
 * manager is destroyed), and never more than that. Returns null when the block is null or too small for the
 * manager's own record.
 */
TOV_API PlatMemHandle PlatMemMgrCreate(void* block, int64_t size);

/* Ends the manager. Everything it handed out becomes invalid. */
TOV_API void PlatMemMgrDestroy(PlatMemHandle handle);

TOV_C_END

#endif
