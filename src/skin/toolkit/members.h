#pragma once

#include "tovalin/toolkit/skin_masks.h"

namespace tov::skin {

/// Which pixels belong: the caller's rule, or those of one value.
struct Members {
    MskdMember rule;
    int32_t value;
    bool operator()(uint8_t pixel) const { return rule ? rule(pixel, value) != 0 : pixel == value; }
};

}  // namespace tov::skin
