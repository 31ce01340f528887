// Loops that are gone before the vectoriser looks at the loop around them.
#pragma once

#include <type_traits>
#include <utility>

namespace tov {

/// Calls body(0), ..., body(count - 1), each index a constant that may choose types and array elements.
template <int count, class Body>
constexpr void unroll(Body&& body) {
    [&]<int... i>(std::integer_sequence<int, i...>) { (body(std::integral_constant<int, i>{}), ...); }
    (std::make_integer_sequence<int, count>{});
}

}  // namespace tov
