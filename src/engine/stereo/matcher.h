// Finds the disparity of every pixel of a rectified pair. A request goes through four steps: costs, their
// aggregation, the choice of winners, and the removal of what can't be right. The methods differ in the
// second:
//
//     1  blocks        fast, for simple devices
//     2  support regions only
//     3  support regions, then semi-global matching (default)
//     4  the same, guided by a depth camera
//     5  semi-global matching over a pyramid
//
//     MatcherParams params;
//     stereoMatchParamsInit(params, 3);
//     MatchingStageOutput result;
//     TOV_TRY(stereoMatcherRun(pool, input, params, result));
#pragma once

#include "base/status.h"
#include "engine/postproc/disparity.h"
#include "engine/postproc/post_process.h"
#include "engine/stereo/depth_prior.h"
#include "mat/image_mat.h"
#include "tovalin/parallel.h"

namespace tov {

struct MatcherParams {
    int method = 3;
    int costKind = 1;  ///< a CostKind; method 1 takes 3 only
    int minD = 0;      ///< the smallest disparity that is searched, and how many: 1 to 128
    int numD = 128;
    float scaleRows = 1;  ///< working size / frame size
    float scaleCols = 1;
};

/// The defaults of a method. unsupported: there is no such method.
Status stereoMatchParamsInit(MatcherParams& params, int method);

struct MatchingStageInput {
    Plane<const uint8_t> mainLuma;
    Plane<const ChromaPair> mainChroma;  ///< V, U; as large as the luma or half of it
    Plane<const uint8_t> auxLuma;
    /// Of the main frame in the auxiliary one, in its size. An empty one will do for frames of one size.
    __tag_rect placement{};

    /// Valid parts of the main frame, both or neither. Methods 4 and 5 match all of it.
    const RowSpan* rowSpans = nullptr;
    const ColumnSpan* columnSpans = nullptr;

    bool lowLightMode = false;
    /// Features found in both views, and the disparities that they suggest.
    const PointMatch* points = nullptr;
    int pointCount = 0;
    int minDisparityHint = 0, maxDisparityHint = 128;

    /// For method 4, which without it is method 3 on half the rows.
    const MatcherPriorRecord* prior = nullptr;
};

/// All in the main frame's size. 8-bit disparities run from 255 (nextMinD) down to 1; 0 is no value.
struct MatchingStageOutput {
    ImageMat disparity;
    ImageMat second;      ///< before the views were compared and gaps filled
    ImageMat confidence;  ///< 32 bits; 16384 is certain, 0 without disparity
    ImageMat texture;     ///< horizontal structure around each pixel, 0 to 31
    int nextMinD = 0;     ///< the range that was found, with some room: what the 8-bit disparities refer to
    int nextNumD = 0;
    int dispMin = 0;  ///< the smallest and largest disparity found, in 1/16 pixel; both 0 without any
    int dispMax = 0;
};

/// Whether a scene is so flat that its disparities differ by less than `limit` sixteenths of a pixel: for
/// callers that save themselves what follows.
constexpr bool stereoMatcherRangeBelow(const MatchingStageOutput& result, int limit) {
    return result.dispMax - result.dispMin < limit;
}

/// Invalid: sizes that don't fit together, or parameters out of range.
Status stereoMatcherRun(QcvParallelPool* pool, const MatchingStageInput& input, const MatcherParams& params,
                        MatchingStageOutput& result);

/// Chooses the range to search from the disparities that feature matches suggest, in whole pixels.
void setDisparityRange(MatcherParams& params, int smallest, int largest);

}  // namespace tov
