// From a matrix's type code to a C++ type, for operations that serve every depth with one template.
#pragma once

#include "mat/image_mat.h"

namespace tov {

/// Calls f with a value of the C++ type of a depth; false for the depth that nothing computes with.
template <class F>
bool visitDepth(uint32_t type, F f) {
    switch (matDepth(type)) {
        case kU8:
            f(uint8_t{});
            return true;
        case kS8:
            f(int8_t{});
            return true;
        case kU16:
            f(uint16_t{});
            return true;
        case kS16:
            f(int16_t{});
            return true;
        case kS32:
            f(int32_t{});
            return true;
        case kF32:
            f(float{});
            return true;
        case kF64:
            f(double{});
            return true;
        default:
            return false;
    }
}

}  // namespace tov
