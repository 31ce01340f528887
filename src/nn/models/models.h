// The networks that the library carries with it.
#pragma once

#include <cstdint>

#include "nn/graph/graph.h"

namespace tov::nn {

/// Buffers for TovN_CreateNet: copy the graph into one of TovN_GetModelMemSize(graph, TOVN_GRAPH_SIZE) bytes,
/// since it's changed while it runs. The weights are only read, and aligned; they can stay where they are.
struct LinkedModel {
    const uint8_t* graph;
    int64_t graphSize;
    const uint8_t* weights;
    int64_t weightSize;
};

/// Portrait segmentation, 60 for pictures of 448 x 448 and 35 for 320 x 320; no graph for other ids.
///
/// Input: planes of B, G, R as floats from 0 to 1. Output: two planes of floats of the picture's size, whose
/// softmax is the probability of background and person.
///
/// `device` is kNeon, which is the fast one on every processor; kOpenCl; or kHost, whose operators are the
/// reference.
LinkedModel linkedModel(uint32_t id, uint32_t device = kNeon);

/// The device to try first: phones have a GPU with an OpenCL driver. Elsewhere such a driver often is the
/// processor itself, which is faster without it.
constexpr uint32_t preferredDevice() {
#ifdef __ANDROID__
    return kOpenCl;
#else
    return kNeon;
#endif
}

}  // namespace tov::nn
