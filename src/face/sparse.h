// Parts of a sparse cascade's judgement.
#pragma once

#include "tovalin/faces.h"

struct KfdSparseStage;

TOV_C_BEGIN
/// The sum of a stage's votes over 16-bit offsets. `offsets` holds two in each element, the first one in the
/// low half.
TOV_API int32_t kfComputeSparseStageSum(const KfdSparseStage* stage, const uint32_t* offsets, int32_t invNorm,
                                        const uint8_t* window);
TOV_C_END
