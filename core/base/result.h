#pragma once

// What every fallible function speaks: TRY hands a failure up, match takes a variant apart.
//
// Take TRY's value into a local or a member first, never in the middle of a braced value: g++ 12 does not
// destroy the members that were already made when TRY returns from there.

#include <concepts>
#include <expected>
#include <type_traits>
#include <utility>
#include <variant>

namespace aiselkwin_core::detail {

// An error on its way up. It becomes any std::expected whose error can be made from it.
template <class Error> struct Failure {
    Error error;
    template <class T, class E>
    requires std::constructible_from<E, Error>
    operator std::expected<T, E>() && { return std::expected<T, E>(std::unexpect, std::move(error)); }
};

template <class T, class E> Failure<E> failure_of(std::expected<T, E>&& result) {
    return {std::move(result).error()};
}

template <class T, class E> T value_of(std::expected<T, E>&& result) {
    if constexpr (!std::is_void_v<T>) return *std::move(result);
}

template <class... Cases> struct Match : Cases... { using Cases::operator()...; };

} // namespace aiselkwin_core::detail

namespace aiselkwin_core {

// match(shape, [](Circle const& c) { ... }, [](Square const& s) { ... })
template <class Variant, class... Cases> decltype(auto) match(Variant&& value, Cases&&... cases) {
    return std::visit(detail::Match<std::decay_t<Cases>...>{std::forward<Cases>(cases)...},
                      std::forward<Variant>(value));
}

} // namespace aiselkwin_core

// __extension__ quiets -Wpedantic; __COUNTER__ lets TRYs nest without shadowing.
#define TRY(...) TRY_COUNTED(__COUNTER__, __VA_ARGS__)
#define TRY_COUNTED(counter, ...) TRY_NAMED(counter, __VA_ARGS__)
#define TRY_NAMED(counter, ...)                                                                              \
    __extension__({                                                                                          \
        auto try_##counter = (__VA_ARGS__);                                                                  \
        if (!try_##counter) return ::aiselkwin_core::detail::failure_of(std::move(try_##counter));           \
        ::aiselkwin_core::detail::value_of(std::move(try_##counter));                                        \
    })
