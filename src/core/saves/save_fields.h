// A save as bytes, for journals and saved states. As these may come from outside, the reader refuses whatever
// no title could have done to its save.
#pragma once

#include "base/compact.h"
#include "core/saves/title_save.h"

namespace core {

/// A name need not be UTF-8: its title chose the encoding.
inline constexpr auto name_as_bytes = [](auto& a, auto& name) {
    if constexpr (std::remove_cvref_t<decltype(a)>::reads) {
        std::span<const u8> bytes;
        a.bytes(bytes);
        name = base::text_of(bytes);
        a.require(is_sound_name(name));
    } else {
        a.bytes(base::bytes_of(name));
    }
};

template <class A, Like<SavedEntry> T> void fields(A& a, T& entry) {
    a.tag(entry.kind, base::EntryKind::file);
    a.opt(entry.target, name_as_bytes);
    bool is_held = entry.contents != nullptr;
    a.flag(is_held);
    a.require(entry.kind == base::EntryKind::file || (entry.kind != base::EntryKind::none && !is_held));
    if (!is_held) return;
    if constexpr (A::reads) entry.hold({});
    a.bytes(entry.contents->bytes);
}

template <class A, Like<TitleSave> T> void fields(A& a, T& save) {
    a.map(save.entries, name_as_bytes);
    a.map(save.changed, name_as_bytes,
          [](auto& b, auto& ranges) { b.map(ranges, base::as::u64, base::as::u64); });
    a.map(save.missing, name_as_bytes, base::as::u64);
    // "" must be a folder, and `format_name` must not.
    if constexpr (A::reads)
        for (const auto& [name, entry] : save.entries)
            a.require(name.starts_with('/') || (entry.kind == base::EntryKind::folder) == name.empty());
}

} // namespace core
