// Parts of pooling layers that the library also exports on their own.
#pragma once

#include "qcnn/kernels/kernels.h"

TOV_C_BEGIN

/// The windows of `param` over a map that has its border already. Returns 0, 35 without data, 36 for an
/// unknown method.
QCNN_KERNEL(qcPoolCommon_Sgl, const QCNNIMG* in, const QCNNPOOLPARAM* param, const QCNNIMG* out);

/// qcUnpooling_c without the checks of `param`.
QCNN_KERNEL(qcUnpooling_Common, const QCNNIMG* pooled, const QCNNIMG* source, const QCNNPOOLPARAM* param,
            const void* spare, const QCNNIMG* out);

TOV_C_END
