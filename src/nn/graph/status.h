// What the functions of the first network engine return. Exported ones return the same numbers.
#pragma once

#include <cstdint>

namespace tov::nn {

enum class [[nodiscard]] NetStatus : uint32_t{
    ok = 0,
    noMemory = 1,      ///< an allocation failed, or a buffer is smaller than the graph needs
    invalid = 2,       ///< an argument or a configuration that can't be used
    noDevice = 3,      ///< nothing here runs graphs for that device
    badShape = 4,      ///< tensors whose sizes don't fit the operator
    badVersion = 5,    ///< made for another engine, or graph and weights don't belong together
    interrupted = 6,   ///< call again to go on
    unsupported = 101  ///< a type, layout or option that the operator or device doesn't know
};

}  // namespace tov::nn

/// Leaves the enclosing function with the status of `call` unless that is ok.
#define NN_TRY(call)                                                                          \
    do {                                                                                      \
        if (const ::tov::nn::NetStatus status_ = (call); status_ != ::tov::nn::NetStatus::ok) \
            return status_;                                                                   \
    } while (false)
