// The convolution's state, which is part of graphs, and what binding it shares with the converter's steps.
#pragma once

#include "nn/vulkan/op.h"

namespace tov::nn::vulkan {

#pragma pack(push, 1)

struct ConvState : TovN_OpEnv_Stru {
    /// The sizes of a pass. Those of a graph are used where `fixed` says so, others are worked out.
    struct Work {
        WorkSize global, local;
    };

    uint32_t has_padding, winograd;
    KernelHandle padded;  ///< the input with its border
    KernelHandle padding;
    uint32_t padded_record;  ///< records count from 0
    Work padding_work;
    uint32_t padding_fixed;
    KernelHandle clear_right;
    Work right_work;
    uint32_t right_fixed;
    KernelHandle clear_bottom;
    Work bottom_work;
    uint32_t bottom_fixed;
    KernelHandle convolution;
    Work work;
    uint32_t variant;  ///< how many pixels an invocation makes
    uint32_t fixed;    ///< also for the three passes over tiles
    KernelHandle transformed, transform;
    uint32_t transformed_record;
    Work transform_work;
    KernelHandle product, multiply;
    uint32_t product_record;
    Work multiply_work;
    KernelHandle inverse;
    Work inverse_work;
    KernelHandle third;  ///< reserved by graphs, and never used
    uint32_t third_record;

    void release() {
        for (KernelHandle* const k :
             {&padding, &clear_right, &clear_bottom, &convolution, &transform, &multiply, &inverse}) {
            destroyKernel(*k);
        }
    }
    void forget() {
        for (KernelHandle* const k : {&padded, &padding, &clear_right, &clear_bottom, &convolution,
                                      &transformed, &transform, &product, &multiply, &inverse, &third}) {
            *k = {};
        }
    }
};

#pragma pack(pop)
static_assert(sizeof(ConvState) == 304);

struct Conv : Operator {
    using State = ConvState;
    static NetStatus prepare(const Call& c);
    static NetStatus plan(const Call& c);
    static NetStatus bind(const Call& c);
};

inline bool hasPads(const ConvOp& op) { return op.pad_top || op.pad_left || op.pad_bottom || op.pad_right; }

/// Whether a convolution goes by way of tiles: 2 x 2 outputs from 4 x 4 inputs.
inline bool usesTiles(const ConvOp& op) {
    return op.kernel_h == 3 && op.kernel_w == 3 && op.stride_h == 1 && op.stride_w == 1 &&
           op.dilation_h == 1 && op.dilation_w == 1 && op.group == 1;
}

struct Tiles {
    int32_t x, y, count;
    explicit Tiles(const Planes& out) : x((out.w + 1) / 2), y((out.h + 1) / 2), count(x * y) {}
};

/// The input with its border.
inline TovN_Blob_Stru padded(const ConvOp& op, const TovN_Blob_Stru& in) {
    TovN_Blob_Stru wide = in;
    wide.dims[2] += op.pad_top + op.pad_bottom;
    wide.dims[3] += op.pad_left + op.pad_right;
    return wide;
}

/// `tensor`, transformed for the tiles of an output: a column for each, and a row for each of their 16 places
/// and four channels.
inline TovN_Blob_Stru tilesOf(const TovN_Blob_Stru& tensor, const TovN_Blob_Stru& out) {
    TovN_Blob_Stru tiles = tensor;
    tiles.dims[1] = 4;
    tiles.dims[2] = 16 * planesOf(tensor).groups();
    tiles.dims[3] = Tiles(planesOf(out)).count;
    return tiles;
}

}  // namespace tov::nn::vulkan
