// What a failed test shows of texts that are a `const char*`, of which doctest has only the address, and of
// lists, tuples, results and optional values, where it has only "{?}".
#pragma once

#include <optional>
#include <ostream>
#include <ranges>
#include <tuple>

#include <doctest/doctest.h>

#include "support/finding.h"

template <> struct doctest::StringMaker<const char*> {
    static String convert(const char* text) { return text ? text : "nullptr"; }
};

// Keeps the list printer below away from ranges that can already be streamed. A `std::string` is a
// range of characters too, and would otherwise be printed letter by letter.
template <class T>
concept HasOwnText = requires(std::ostream& out, const T& value) {
    out << value;
};

template <std::ranges::input_range List>
requires(!HasOwnText<List>) struct doctest::StringMaker<List> {
    static String convert(const List& list) {
        constexpr size_t enough = 256;
        String text;
        size_t count = 0;
        // Counting goes on past the limit so that the total can be told: 300 elements print the
        // first 256 and then " ... of 300". Nested lists come back here through `toString`.
        for (const auto& element : list)
            if (++count <= enough) text += (count > 1 ? ", " : "") + toString(element);
        return "[" + text + (count > enough ? " ... of " + toString(count) : "") + "]";
    }
};

template <class... T> struct doctest::StringMaker<std::tuple<T...>> {
    static String convert(const std::tuple<T...>& values) {
        String text;
        const auto add = [&](const auto& value) { text += (text.size() ? ", " : "") + toString(value); };
        std::apply([&](const T&... value) { (add(value), ...); }, values);
        return "(" + text + ")";
    }
};

/// For `base::Result` and types like it.
template <class T>
concept MayHaveFailed = requires(const T& value) {
    value.ok();
    value.error();
};

template <class R>
requires(MayHaveFailed<R>) struct doctest::StringMaker<R> {
    static doctest::String convert(const R& result) {
        if (result.ok()) return "a success";
        // Prefers the message of an error that has one; another kind of error needs a printer of
        // its own. The value of a success is not shown.
        if constexpr (requires { result.error().message; })
            return result.error().message.c_str();
        else
            return doctest::toString(result.error());
    }
};

// Goes through a tuple, so a pair of 1 and 2 prints as (1, 2).
template <class First, class Second> struct doctest::StringMaker<std::pair<First, Second>> {
    static String convert(const std::pair<First, Second>& pair) { return toString(std::tuple(pair)); }
};

template <class T> struct doctest::StringMaker<std::optional<T>> {
    static String convert(const std::optional<T>& value) { return value ? toString(*value) : "nothing"; }
};

template <> struct doctest::StringMaker<Finding> {
    static String convert(const Finding& finding) {
        // The joined text is a temporary that lives until the end of this statement, long enough
        // for `String` to copy the characters.
        return finding.found ? "found" : ("not found, only " + finding.instead).c_str();
    }
};
