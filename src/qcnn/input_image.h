// The first layer of a network: the caller's pixels as planes of floats.
#pragma once

#include "qcnn/kernels/records.h"
#include "tovalin/export.h"

TOV_C_BEGIN

/// `layout` is QCNN_PIXEL_, or (wanted << 16) | given; `sample` is QCNN_SAMPLE_. Interleaved pixels are
/// brought to the map's size; planes have to have it, or only what both share is copied, with 0 around it.
/// Then the samples are shifted and scaled. An unknown layout leaves the map as it was. Returns 580 when the
/// pixels have other channels than the layout, or fewer planes than the map.
TOV_API uint32_t qcInpImgInter_c_Sgl(int32_t channels, int32_t width, int32_t height, const void* pixels,
                                     int32_t layout, int32_t sample, const QCNNMEANNORM* meanNorm,
                                     const QCNNIMG* out);
TOV_API uint32_t qcInpImgInter_neon_Sgl(int32_t channels, int32_t width, int32_t height, const void* pixels,
                                        int32_t layout, int32_t sample, const QCNNMEANNORM* meanNorm,
                                        const QCNNIMG* out);

/// x = (x - mean) * norm, in place, with one value for each channel.
TOV_API uint32_t qcSubMeanAndNorm_c_Sgl(const QCNNIMG* map, const QCNNMEANNORM* meanNorm);
TOV_API uint32_t qcSubMeanAndNorm_neon_Sgl(const QCNNIMG* map, const QCNNMEANNORM* meanNorm);

TOV_C_END
