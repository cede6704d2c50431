// What the file-system service answers when it cannot do as asked. For a file or directory that is missing or
// in the way, each archive has codes of its own (archive_rules.h).
#pragma once

#include "base/result.h"
#include "core/result_code.h"

namespace core {

namespace fs_result {

inline constexpr ResultCode success{0};
inline constexpr ResultCode unknown_handle{0xC8A0445A};
/// The path would leave its archive, or the host cannot take it as a plain name.
inline constexpr ResultCode invalid_path{0xE0E046BE};
/// Changing what is read-only, or opening a directory as a file.
inline constexpr ResultCode unsupported{0xE0C04702};
/// An archive that we don't have, or content that no archive has.
inline constexpr ResultCode no_such_content{0xC8804478};
inline constexpr ResultCode no_such_archive{0xC8A04478};
inline constexpr ResultCode not_formatted{0xC8A04554};
/// The reason is in the log.
inline constexpr ResultCode host_failure{0xD960442C};

} // namespace fs_result

/// A value, or the code that the title is told.
template <class T = void> using FsOutcome = base::Result<T, ResultCode>;

template <class T> ResultCode code_of(const FsOutcome<T>& outcome) {
    return outcome ? fs_result::success : outcome.error();
}

/// For the log.
template <class T> std::string outcome_text(const FsOutcome<T>& outcome) {
    return outcome ? "ok" : "failed, " + debug_text(outcome.error());
}

} // namespace core
