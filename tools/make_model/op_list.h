// Reads a network from a list of operators, one a line:
//
//     Conv t3 small num_output=16 kernel_h=3 kernel_w=3 pad_type=1 bias_term=1 @0:16x3x3x3 @1728:16
//
// The operator, its output, its inputs with commas between them ("-" for none), the fields of its record that
// differ from their defaults, and its constants: their place among the weights, in bytes, and their shape.
#pragma once

#include <string>
#include <vector>

#include "tools/make_model/graph_writer.h"

namespace tov::nn {

/// Appends the list's operators. `weights` are floats. Mistakes end the program with a message.
void readList(GraphWriter& writer, const std::string& path, const std::vector<uint8_t>& weights);

}  // namespace tov::nn
