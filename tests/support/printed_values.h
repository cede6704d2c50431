// What a failed comparison shows of lists, tuples and optional values, where doctest has only "{?}".
#pragma once

#include <optional>
#include <ostream>
#include <ranges>
#include <tuple>

#include <doctest/doctest.h>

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

template <class First, class Second> struct doctest::StringMaker<std::pair<First, Second>> {
    static String convert(const std::pair<First, Second>& pair) { return toString(std::tuple(pair)); }
};

template <class T> struct doctest::StringMaker<std::optional<T>> {
    static String convert(const std::optional<T>& value) { return value ? toString(*value) : "nothing"; }
};
