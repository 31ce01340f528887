// People in a picture as every module passes them on: where a face is, and where its head points.
#pragma once

#include <cstdint>
#include <span>

#include "tovalin/types.h"

namespace tov {

/// Hosts and stored depth may leave it open; detectors don't.
enum class Head : int32_t { unknown = 0, up = 1, left = 2, right = 3, down = 4 };

/// Detectors tell twelve directions; the nearest of the four. Anything else counts as upright, unless the
/// caller can do with less.
constexpr Head headFrom(int32_t detectorCode, Head otherwise = Head::up) {
    constexpr Head kHeads[] = {Head::up,   Head::left, Head::right, Head::down,  Head::up,    Head::left,
                               Head::left, Head::down, Head::down,  Head::right, Head::right, Head::up};
    return detectorCode >= 1 && detectorCode <= 12 ? kHeads[detectorCode - 1] : otherwise;
}

struct Face {
    __tag_rect rect{};
    Head head = Head::up;
};
using Faces = std::span<const Face>;

}  // namespace tov
