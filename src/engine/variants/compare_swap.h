// The step that sorting networks are made of, for keys that carry something along, such as pixels and their
// places. Nothing calls it.
#pragma once

#include <utility>

namespace tov {

/// Puts the smaller key first; the payloads follow their keys. Equal keys stay.
template <class Key, class Payload>
constexpr void compareSwapWithPayload(Key& first, Key& second, Payload& firstPayload,
                                      Payload& secondPayload) {
    if (!(second < first)) return;
    std::swap(first, second);
    std::swap(firstPayload, secondPayload);
}

}  // namespace tov
