// Why a title image, a part of it or a patch cannot be used. `message()`, which is also what `{}` prints, is
// a sentence fit to show to the user as it is.
#pragma once

#include <array>
#include <string>
#include <string_view>
#include <variant>

#include "base/result.h"

namespace fs {

/// The kinds of `FsError`. A `std::string_view` in them is static text.
namespace fs_error {

struct Io {
    base::Error reason;
};
struct BadMagic {
    u64 offset;
    std::array<u8, 4> expected;
    std::array<u8, 4> got;
};
struct OutOfRange {
    u64 offset; ///< Where the field is that does not fit.
    u64 length; ///< How long the region is that it should lie in.
};
struct UnrecognizedFormat {};
struct NoExecutablePartition {};
struct EncryptedNcch {
    u8 crypto_method;
};
struct EncryptedCia {};
struct NotAGame {
    std::string_view kind;
};
struct MalformedCia {
    std::string_view reason;
};
struct RomFsUnreadable {
    std::string inner;
    bool out_of_range;
};
struct NoCodeSection {};
struct MalformedBlz {
    std::string_view reason;
};
struct MalformedRomFs {
    std::string_view reason;
};
struct PathNotFound {
    std::string path;
};
struct MalformedPatch {
    std::string_view reason;
};
struct PatchWrongVersion {};

using Kind = std::variant<Io, BadMagic, OutOfRange, UnrecognizedFormat, NoExecutablePartition, EncryptedNcch,
                          EncryptedCia, NotAGame, MalformedCia, RomFsUnreadable, NoCodeSection, MalformedBlz,
                          MalformedRomFs, PathNotFound, MalformedPatch, PatchWrongVersion>;

} // namespace fs_error

struct FsError {
    fs_error::Kind kind;

    std::string message() const;
};

template <class T> using FsResult = base::Result<T, FsError>;

/// Tells the user what a failure inside a RomFS usually means.
FsError romfs_unreadable(const FsError& inner);

} // namespace fs

template <> struct fmt::formatter<fs::FsError> : fmt::formatter<std::string_view> {
    auto format(const fs::FsError& error, format_context& context) const {
        return formatter<std::string_view>::format(error.message(), context);
    }
};
