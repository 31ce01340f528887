/*
 * The refocus engine. Applications normally use refocus.h, which does the set-up and the calibration for
 * them; a host may also drive the engine directly through these functions.
 *
 * A context belongs to one calling thread at a time. Functions return TOV_OK or one of the codes in types.h.
 */
#ifndef TOVALIN_ENGINE_H
#define TOVALIN_ENGINE_H

#include <stdarg.h>
#include <stdint.h>

#include "tovalin/export.h"
#include "tovalin/types.h"

TOV_C_BEGIN

typedef struct TovZvkContext TovZvkContext;

/* ---- log, version, time budget ---- */

/* Receives a tag, a printf format and its arguments, from any thread of the engine. */
typedef int (*TovZvkLogHook)(const char* tag, const char* format, va_list arguments);

/* Installs the log hook of the whole process; null silences the engine. Set it before any work starts. */
TOV_API int32_t TOVZVK_SetPrintf(TovZvkContext* context, TovZvkLogHook hook);

typedef struct TovZvkVersion {
    int32_t major;
    int32_t minor;
    int32_t build;
    int32_t revision;
    const char* version; /* the texts are constants */
    const char* buildDate;
    const char* copyright;
} TovZvkVersion;

TOV_API void TOVZVK_GetVersion(TovZvkVersion* out);

/* Lets a depth request end with TOV_OVER_TIME once it has taken `thresholdMilliseconds`. */
TOV_API int32_t TOVZVK_SetCheckTimePara(TovZvkContext* context, int64_t enable,
                                        int64_t thresholdMilliseconds);

TOV_C_END

#endif
