// Rows of three frames in every layout, for tests that call the kernels by their names.
#pragma once

#include <random>
#include <tuple>
#include <vector>

#include "hdr/merge/rows.h"
#include "tovalin/toolkit/hdr_merge.h"

namespace tov::test {

/// The rows of a stretch as arguments: luma and both kinds of chroma, written and read in one way whatever
/// the layout.
template <class Steps, int planes, class T>
struct Row {
    explicit Row(int columns)
        : luma(static_cast<size_t>(columns * (planes == 1 ? 2 : 1)), T(77)),
          c0(static_cast<size_t>(columns), T(77)),
          c1(static_cast<size_t>(columns), T(77)) {}

    T& y(int x) { return luma[static_cast<size_t>(x * Steps::kLuma)]; }
    T& chroma(int kind, int x) {
        const auto i = static_cast<size_t>(x / 2 * Steps::kPair);
        if (planes == 1) return luma[i + (kind ? 3 : 1)];
        if (planes == 2) return c0[i + static_cast<size_t>(kind)];
        return kind ? c1[i] : c0[i];
    }
    auto arguments() {
        if constexpr (planes == 1) return std::tuple(luma.data());
        if constexpr (planes == 2) return std::tuple(luma.data(), c0.data());
        if constexpr (planes == 3) return std::tuple(luma.data(), c0.data(), c1.data());
    }
    std::vector<T> luma, c0, c1;
};

/// Calls `function` with all arguments. A pointer to rows stands for theirs.
template <class Function, class... Parts>
auto callWith(Function* function, Parts... parts) {
    const auto flat = [](auto& part) {
        if constexpr (requires { part->arguments(); }) {
            return part->arguments();
        } else if constexpr (requires { part.arguments(); }) {
            return part.arguments();
        } else {
            return std::tuple(part);
        }
    };
    return std::apply(function, std::tuple_cat(flat(parts)...));
}

}  // namespace tov::test
