// The votes of single stages, for the tests and for engines with their own order of stages.
#pragma once

#include "tovalin/faces.h"

struct KfdHaarStage;

TOV_C_BEGIN

/// Of a window in an int32_t integral image. One function for each direction: up, left, right, down.
#define TOV_DECLARE_STAGE_SUM(name)                                                          \
    TOV_API int32_t name(const KfdHaarStage* stage, const int32_t* offsets, int32_t invNorm, \
                         const int32_t* window)
TOV_DECLARE_STAGE_SUM(kfComputeStageSum);
TOV_DECLARE_STAGE_SUM(kfComputeStageSum2);
TOV_DECLARE_STAGE_SUM(kfComputeStageSum3);
TOV_DECLARE_STAGE_SUM(kfComputeStageSum4);
#undef TOV_DECLARE_STAGE_SUM

/// Of a window at scale 1 in a uint16_t integral image of halved pixels with rows of 256 (_8) or 512 (_9)
/// elements.
#define TOV_DECLARE_SHORT_STAGE_SUM(name)                                                   \
    TOV_API int32_t name(const KfdHaarStage* stage, const uint32_t* codes, int32_t invNorm, \
                         const uint16_t* window)
TOV_DECLARE_SHORT_STAGE_SUM(kfComputeShortStageSum_8);
TOV_DECLARE_SHORT_STAGE_SUM(kfComputeShortStageSum2_8);
TOV_DECLARE_SHORT_STAGE_SUM(kfComputeShortStageSum3_8);
TOV_DECLARE_SHORT_STAGE_SUM(kfComputeShortStageSum4_8);
TOV_DECLARE_SHORT_STAGE_SUM(kfComputeShortStageSum_9);
TOV_DECLARE_SHORT_STAGE_SUM(kfComputeShortStageSum2_9);
TOV_DECLARE_SHORT_STAGE_SUM(kfComputeShortStageSum3_9);
TOV_DECLARE_SHORT_STAGE_SUM(kfComputeShortStageSum4_9);
#undef TOV_DECLARE_SHORT_STAGE_SUM

TOV_C_END
