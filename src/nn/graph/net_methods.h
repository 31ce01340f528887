// A front end: the functions behind the public ones, for the nets of one kind of device.
#pragma once

#include "nn/graph/graph.h"
#include "tovalin/network.h"

namespace tov::nn {

/// Buffers that a net is made from. The workspace may be null.
struct NetBuffers {
    TovN_Net_Stru* graph;
    int64_t graphSize;
    const void* weights;
    int64_t weightSize;
    void* workspace;
    int64_t workspaceSize;
};

/// `Net` is the net's own record, which has this table's address at byte 8: a graph, or what a front end
/// keeps instead. An index beyond the last input or output sets nothing, and gives a scale of 1 and zeros.
struct NetMethods {
    using Net = TovN_Net_Stru;
    struct Ends {
        void (*set_data)(Net*, uint32_t i, uint64_t address);
        void (*set_shape)(Net*, uint32_t i, const int32_t* dims);
        void (*set_param4)(Net*, uint32_t i, const int32_t* align);
        void (*set_data_type)(Net*, uint32_t i, uint32_t type);
        void (*set_layout)(Net*, uint32_t i, uint32_t layout);
        float (*scale)(Net*, uint32_t i);
        int32_t (*zero_point)(Net*, uint32_t i);
    };

    NetStatus (*create)(Net** net, const NetBuffers& buffers);
    NetStatus (*forward)(Net*, const TovN_Option* argument);
    NetStatus (*release)(Net*);
    Ends input, output;
    NetStatus (*reserved)(Net*, void* argument);
    NetStatus (*create_with_workspace)(Net** net, const NetBuffers& buffers);
    int32_t (*input_shape)(Net*, uint32_t i, int32_t* out, int32_t capacity);
    int32_t (*output_shape)(Net*, uint32_t i, int32_t* out, int32_t capacity);
    uint32_t (*query)(const TovN_Net_Stru* graph, uint32_t kind);
    void (*set_op_param)(Net*, uint32_t id, const void* value, uint32_t type);  ///< may be null
};
static_assert(sizeof(NetMethods) == 23 * sizeof(void*));

/// Takes up to `count` sizes from a caller, and stops before the first one below 1. True if that changed
/// something.
inline bool storeSizes(const int32_t* given, int count, int32_t* stored) {
    bool changed = false;
    for (int i = 0; i < count && given[i] >= 1; ++i) {
        changed |= stored[i] != given[i];
        stored[i] = given[i];
    }
    return changed;
}

/// How many of N, C, H, W, D matter; with `out` also up to `capacity` of them and, if there is room, a 0
/// behind them. Then the count is of those copied.
inline int32_t reportSizes(const int32_t* dims, int32_t* out, int32_t capacity) {
    int32_t rank = 5;
    while (rank > 1 && dims[rank - 1] < 2) --rank;
    if (!out) return rank;
    const int32_t count = rank < capacity ? rank : capacity;
    for (int32_t i = 0; i < count; ++i) out[i] = dims[i];
    if (rank < capacity) out[rank] = 0;
    return count < 0 ? 0 : count;
}

}  // namespace tov::nn
