// Calls a function with each of its pointers null in turn, and everything else as it should be:
//
//     refusesNull(TOV_INVALID, "TOV_ZVKP_SetCaliData", TOV_ZVKP_SetCaliData, handle, &calibration);
//
// A pointer that is null already is one that may be. Gives the number of the others.
#pragma once

#include <gtest/gtest.h>

#include <cstdint>
#include <tuple>
#include <type_traits>
#include <utility>

namespace tov::test {

template <class... P, class... A>
int refusesNull(int32_t status, const char* name, int32_t (*function)(P...), A... arguments) {
    const std::tuple<P...> good{static_cast<P>(arguments)...};
    int pointers = 0;
    const auto withNull = [&]<size_t I>(std::integral_constant<size_t, I>) {
        using Argument = std::tuple_element_t<I, std::tuple<P...>>;
        if constexpr (std::is_pointer_v<Argument>) {
            if (!std::get<I>(good)) return;
            std::tuple<P...> bad = good;
            std::get<I>(bad) = nullptr;
            ++pointers;
            EXPECT_EQ(std::apply(function, bad), status) << name << ", argument " << I + 1;
        }
    };
    [&]<size_t... I>(std::index_sequence<I...>) { (withNull(std::integral_constant<size_t, I>{}), ...); }
    (std::index_sequence_for<P...>{});
    EXPECT_GT(pointers, 0) << name;
    return pointers;
}

}  // namespace tov::test

#define REFUSES_NULL(status, function, ...) ::tov::test::refusesNull(status, #function, function, __VA_ARGS__)
