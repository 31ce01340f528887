// Operators that the Vulkan device doesn't have, made of those that it has.
#pragma once

#include <string>

#include "tools/make_model/graph_writer.h"

namespace tov::nn {

/// Appends what computes the same as an operator of a list, and returns its tensor; 0 for all that the device
/// has itself or that can't be replaced. The inputs must have their sizes.
///
/// A DeConv that makes squares of 2 x 2 pixels becomes one that has them in its channels: channel 4o + 2y + x
/// of the result is pixel (x, y) of the squares of channel o.
/// No other operator understands that.
uint32_t replaceForVulkan(GraphWriter& writer, const std::string& op, const std::vector<uint32_t>& inputs,
                          const std::vector<Constant>& constants);

/// Works out the sizes of an operator's outputs. Its record must be complete.
void inferShape(GraphWriter& writer, uint32_t op);

}  // namespace tov::nn
