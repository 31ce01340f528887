// What back ends for devices know of their operators besides the class records.
#pragma once

#include <algorithm>
#include <iterator>

#include "nn/graph/classes.h"

namespace tov::nn {

struct Conversion {
    /// For the converter, in this order, before a graph is stored: constants become what kernels read, and
    /// what lies between an operator's kernels gets its place in the pool.
    Run prepare, plan;
    /// Clears what only a running net has, and files mustn't bring.
    void (*forget)(void* state);
};

/// The class that runs a type of operator.
struct Service {
    uint32_t id, type;
    const Conversion* conversion;
};

/// The first one with this id or type, or null.
template <size_t N>
const Service* find(const Service (&services)[N], uint32_t Service::*field, uint32_t value) {
    const Service* const s = std::find_if(std::begin(services), std::end(services),
                                          [=](const Service& e) { return e.*field == value; });
    return s == std::end(services) ? nullptr : s;
}

}  // namespace tov::nn
