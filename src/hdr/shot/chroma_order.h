// Statistics and merges take both kinds of chroma in the order in which a layout stores them.
#pragma once

#include <array>

#include "imgproc/image/layout.h"

namespace tov {

constexpr bool storesUFirst(const Layout& l) {
    return l.u.plane != l.v.plane ? l.u.plane < l.v.plane : l.u.offset < l.v.offset;
}

constexpr std::array<Samples, 2> chromaInOrder(const Layout& l) {
    return storesUFirst(l) ? std::array{l.u, l.v} : std::array{l.v, l.u};
}

}  // namespace tov
