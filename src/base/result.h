// A value, or the reason why there is none. Both convert to a `Result` by themselves, so a function
// says `return value;`, `return base::fail("no such file: {}", name);` or `return other.error();`.
#pragma once

#include <optional>
#include <stdexcept>
#include <string>
#include <utility>
#include <variant>

#include <fmt/format.h>

#include "base/types.h"

namespace base {

/// The usual error: a plain sentence.
struct Error {
    std::string message;
    /// What the library that failed calls it, for a caller who has to tell failures apart.
    i32 code = 0;

    bool operator==(const Error&) const = default;
};

template <class... Args> Error fail(fmt::format_string<Args...> text, Args&&... args) {
    return {fmt::format(text, std::forward<Args>(args)...)};
}

/// Taking the value of a failure throws the failure's text.
template <class T, class E = Error> class [[nodiscard]] Result {
public:
    template <class U = T>
    requires(std::convertible_to<U, T> && !std::same_as<std::remove_cvref_t<U>, E> &&
             !std::same_as<std::remove_cvref_t<U>, Result>) Result(U&& value)
        : content(std::in_place_index<0>, std::forward<U>(value)) {}
    Result(E error) : content(std::in_place_index<1>, std::move(error)) {}

    bool ok() const { return content.index() == 0; }
    explicit operator bool() const { return ok(); }

    T& operator*() & { return ok() ? std::get<0>(content) : refuse(); }
    const T& operator*() const& { return ok() ? std::get<0>(content) : refuse(); }
    T&& operator*() && { return std::move(**this); }
    T* operator->() { return &**this; }
    const T* operator->() const { return &**this; }

    T value_or(T fallback) const& { return ok() ? **this : std::move(fallback); }
    T value_or(T fallback) && { return ok() ? std::move(**this) : std::move(fallback); }

    const E& error() const { return std::get<1>(content); }

private:
    [[noreturn, gnu::cold]] T& refuse() const {
        if constexpr (fmt::is_formattable<E>::value) throw std::runtime_error(fmt::format("{}", error()));
        throw std::bad_variant_access();
    }

    std::variant<T, E> content;
};

/// Success is `return {};`.
template <class E> class [[nodiscard]] Result<void, E> {
public:
    Result() = default;
    Result(E error) : failure(std::move(error)) {}

    bool ok() const { return !failure; }
    explicit operator bool() const { return ok(); }

    const E& error() const { return failure.value(); }

private:
    std::optional<E> failure;
};

} // namespace base

template <> struct fmt::formatter<base::Error> : fmt::formatter<std::string_view> {
    auto format(const base::Error& error, format_context& context) const {
        return formatter<std::string_view>::format(error.message, context);
    }
};

/// Leaves the function with the error of a failed `Result`: `TRY(write_file(path, bytes));`, or
/// `auto bytes = read_file(path); TRY(bytes);` when the value is wanted.
#define TRY(result)                                                                                          \
    do {                                                                                                     \
        if (const auto& tried_ = (result); !tried_) return tried_.error();                                   \
    } while (false)
