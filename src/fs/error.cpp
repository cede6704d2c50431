/*
 * Turns an `FsError` into the sentence that the user sees. `message()` visits the variant, and
 * overload resolution picks the `text` function for the alternative it holds, so a new alternative
 * in `Kind` does not compile until it has one here. `romfs_unreadable` takes the same path: it
 * renders an inner error and wraps the result in a new one.
 */
#include "fs/error.h"

#include <fmt/ranges.h>

namespace fs {

namespace {

using namespace fs_error;

std::string text(const Io& error) {
    return fmt::format("i/o error: {}", error.reason);
}
// The bytes print as decimal numbers, not as letters: an expected "NCCH" shows as [78, 67, 67,
// 72].
std::string text(const BadMagic& error) {
    return fmt::format("bad magic at 0x{:X}: expected [{}], got [{}]", error.offset,
                       fmt::join(error.expected, ", "), fmt::join(error.got, ", "));
}
std::string text(const OutOfRange& error) {
    return fmt::format("read past end of data: offset 0x{:X} in a {}-byte region", error.offset,
                       error.length);
}
std::string text(UnrecognizedFormat) {
    return "unrecognized ROM format";
}
std::string text(NoExecutablePartition) {
    return "cartridge has no executable partition";
}
std::string text(EncryptedNcch error) {
    return fmt::format("this NCCH is encrypted (crypto method 0x{:02X}); Morvek needs a decrypted dump",
                       error.crypto_method);
}
std::string text(EncryptedCia) {
    return "this .cia is encrypted; Morvek needs a decrypted one";
}
std::string text(NotAGame error) {
    return fmt::format("this .cia is {}, not a game", error.kind);
}
std::string text(MalformedCia error) {
    return fmt::format("malformed CIA: {}", error.reason);
}
std::string text(const RomFsUnreadable& error) {
    return fmt::format("the RomFS can't be read, the dump is still partly encrypted or damaged: {}",
                       error.inner);
}
std::string text(NoCodeSection) {
    return "ExeFS has no .code section";
}
std::string text(MalformedBlz error) {
    return fmt::format("malformed BLZ stream: {}", error.reason);
}
std::string text(MalformedRomFs error) {
    return fmt::format("malformed RomFS: {}", error.reason);
}
std::string text(const PathNotFound& error) {
    return fmt::format("path not found in RomFS: {}", error.path);
}
std::string text(MalformedPatch error) {
    return fmt::format("malformed patch: {}", error.reason);
}
std::string text(PatchWrongVersion) {
    return "the patch is for another version of the file";
}

} // namespace

std::string FsError::message() const {
    return std::visit([](const auto& error) { return text(error); }, kind);
}

// The inner error survives only as text, plus the one fact whether it was `OutOfRange`. An error
// that is already wrapped holds `RomFsUnreadable`, so wrapping it again would set that flag to
// false.
FsError romfs_unreadable(const FsError& inner) {
    return {RomFsUnreadable{inner.message(), std::holds_alternative<OutOfRange>(inner.kind)}};
}

} // namespace fs
