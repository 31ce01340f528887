// The last steps of a graph for the Vulkan device: operators convert their constants, and tensors share the
// objects of the device's pool.
#pragma once

#include <cstdint>
#include <vector>

#include "nn/registry.h"

namespace tov::nn {

/// Operators must have their states and tensors their sizes. `weights` is written anew.
NetStatus planOnVulkan(TovN_Net_Stru* net, TovN_Env_Stru* env, std::vector<uint8_t>& weights);

}  // namespace tov::nn
