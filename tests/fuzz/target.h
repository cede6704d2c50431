// A fuzz target hands any bytes to one reader of outside input, and uses what that gives as the program
// would. Each is a file of targets/, whose "Watches:" lines name the sources that `run` instruments for it.
//
//   run              fuzzes one target, through fuzzer.cpp
//   replay_test.cpp  feeds every target its seeds and its findings/, in all builds
//   folders.h        a folder of files as one input
#pragma once

#include <filesystem>
#include <map>
#include <memory>
#include <span>
#include <string>
#include <vector>

#include "base/bytes.h"
#include "base/result.h"

using Input = std::span<const u8>;
using Seeds = std::vector<std::vector<u8>>;

/// Its constructor sets up what all inputs share.
struct FuzzTarget {
    virtual ~FuzzTarget() = default;

    /// Sound inputs, from which the fuzzer starts.
    virtual Seeds seeds() = 0;
    virtual void feed(Input input) = 0;
};

/// All targets that are linked in, by the names of their files. A fuzzer has just one.
std::map<std::string, std::unique_ptr<FuzzTarget> (*)()>& fuzz_targets();

template <class Target> struct Listed {
    explicit Listed(const char* name) {
        fuzz_targets()[name] = []() -> std::unique_ptr<FuzzTarget> { return std::make_unique<Target>(); };
    }
};

/// The files of findings/<name>: inputs that once did harm.
std::vector<std::filesystem::path> findings_of(std::string_view name);

/// Throws `std::logic_error` when a reader breaks a promise that its callers rely on.
void promised(bool holds, const char* promise);

template <class T> bool succeeded(const base::Result<T>& result) {
    promised(result || !result.error().message.empty(), "an error has a sentence");
    return result.ok();
}

/// Well-formed, and without control characters.
bool is_one_clean_line(std::string_view text);

Seeds seeds_of_texts(std::initializer_list<std::string_view> texts);
/// Seeds that are files which the build made from titles/, such as "packaged/game.cci".
Seeds seeds_of_titles(std::initializer_list<std::string_view> names);
