// What a test borrows from the computer and gives back at the end of its scope, and where it finds our files.
#pragma once

#include <filesystem>
#include <optional>
#include <string>

#include "base/text.h"

/// A new, empty folder.
class TempFolder {
public:
    TempFolder();
    TempFolder(const TempFolder&) = delete;
    ~TempFolder();

    std::filesystem::path operator/(std::string_view name) const { return path / base::text_to_path(name); }

    const std::filesystem::path path;
};

/// The working folder, for this program alone.
class ScopedWorkingFolder {
public:
    explicit ScopedWorkingFolder(const std::filesystem::path& folder);
    ScopedWorkingFolder(const ScopedWorkingFolder&) = delete;
    ~ScopedWorkingFolder();

private:
    std::filesystem::path before = std::filesystem::current_path();
};

/// An environment variable set, or removed with `std::nullopt`.
class ScopedVariable {
public:
    ScopedVariable(std::string variable, const std::optional<std::string>& value);
    ScopedVariable(const ScopedVariable&) = delete;
    ~ScopedVariable();

private:
    std::string name;
    std::optional<std::string> before;
};

/// A file that the build made from titles/, such as "hello.cxi" or "hello.elf".
std::filesystem::path title_file(std::string_view name);

/// A file of the source tree, such as "titles/hello/main.c".
std::filesystem::path source_file(std::string_view name);
