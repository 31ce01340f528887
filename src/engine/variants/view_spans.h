// Which parts of a pair's pictures are valid, row by row.
#pragma once

#include "base/buf.h"
#include "base/status.h"
#include "mat/spans.h"

namespace tov {

struct ViewSpans {
    Buf<RowSpan> spans;      ///< of the mask, without 30 rows at the upper and the lower end of each column
    int64_t validCount = 0;  ///< pixels between the first and the last one of each row that isn't black
};

/// Nothing without a mask, which has the image's size.
Status maskRowSpans(QcvParallelPool* pool, Plane<const uint8_t> image, Plane<const uint8_t> mask,
                    ViewSpans& result);

}  // namespace tov
