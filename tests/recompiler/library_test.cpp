#include "recompiler/abi/library.h"

#include <doctest/doctest.h>

#include <algorithm>
#include <array>
#include <functional>

#include "base/files.h"
#include "base/process.h"
#include "base/thread.h"
#include "recompiler/abi/library_seal.h"
#include "recompiler/abi/table_check.h"
#include "recompiler/toolchain/install.h"
#include "support/fixtures.h"
#include "support/sandbox.h"

using recompiler::install_library;

namespace {

/// Differs from run to run, since one test puts a library beside the program.
const u64 title = 0x0004000000000000 | base::own_process_id();

/// A user without any library.
struct FreshUser {
    TempFolder temp;
    ScopedVariable data{"APPDATA", base::path_to_text(temp / "däta dir")};
    std::filesystem::path target = temp / "däta dir" / "tolvane" / contract::library_file_name(title);

    std::filesystem::path beside_target(const char* suffix) const {
        return std::filesystem::path(target) += suffix;
    }
};

} // namespace

TEST_CASE("a library is checked against the contract's version and its generation") {
    CHECK(contract::open_library(sample_library(3, newest)).error().message ==
          "it was built for version 3 of the interface, this is 8");
    CHECK(contract::open_library(sample_library(9, newest)).error().message ==
          "it was built for version 9 of the interface, this is 8");
    CHECK(contract::open_library(sample_library(0, newest))
              .error()
              .message.ends_with("failed for recomp_module_count"));

    const auto oldest = contract::open_library(sample_library(4, 0));
    CHECK(oldest->abi == 4);
    CHECK(oldest->generation == 0);
    CHECK(!oldest->natives);
    CHECK(!contract::open_library(sample_library(7, 2))->origins);

    const auto code = contract::open_library(sample_library(8, 3));
    CHECK(code->entries.back().address == 0x00100041);
    CHECK(code->modules.back().name == std::string("only"));
    CHECK(code->origins->count == 7);

    CHECK(contract::needs_recompile(sample_library(8, 3)));
    CHECK(contract::needs_recompile(sample_library(9, newest)));
    CHECK(!contract::needs_recompile(sample_library(8, newest)));

    const auto linked = contract::check_abi_version({.origins = code->origins, .abi = 8, .generation = 2});
    CHECK(linked->generation == newest);
    CHECK(!linked->origins);
}

TEST_CASE("a file that is no whole library is refused") {
    const TempFolder temp;
    const std::vector<u8> whole = *base::read_file(sample_library(8, newest));
    for (const size_t size : {0, 30, 2000}) {
        REQUIRE(base::write_file(temp / "cut.dll", std::span(whole).first(size)));
        CHECK(contract::needs_recompile(temp / "cut.dll"));
    }
    CHECK(contract::needs_recompile(temp / "missing.dll"));
}

TEST_CASE(
    "a library that lost its pages, or a single byte after it was sealed, is known before it is loaded") {
    const TempFolder temp;
    const std::vector<u8> whole = *base::read_file(sample_library(8, newest));
    const auto refused = [&](const std::vector<u8>& bytes) {
        REQUIRE(base::write_file(temp / "code.dll", bytes));
        CHECK(contract::needs_recompile(temp / "code.dll") == !contract::open_library(temp / "code.dll"));
        return contract::is_damaged(temp / "code.dll");
    };
    CHECK_FALSE(refused(whole));
    std::vector<u8> damaged = whole;
    std::fill(damaged.begin() + 4096, damaged.end(), u8{0});
    CHECK(refused(damaged));

    REQUIRE(base::write_file(temp / "sealed.dll", whole));
    REQUIRE(contract::seal_library(temp / "sealed.dll"));
    damaged = *base::read_file(temp / "sealed.dll");
    CHECK_FALSE(refused(damaged));
    damaged[damaged.size() / 2] ^= 1;
    CHECK(refused(damaged));
}

TEST_CASE("a library whose entries are out of order is refused") {
    const TempFolder temp;
    std::vector<u8> bytes = *base::read_file(sample_library(8, newest));
    const auto last_entry = std::ranges::search(bytes, std::array<u8, 8>{0x41, 0x00, 0x10});
    REQUIRE(!last_entry.empty());
    last_entry[2] = 0;
    REQUIRE(base::write_file(temp / "damaged.dll", bytes));
    CHECK(contract::open_library(temp / "damaged.dll").error().message == "its tables are damaged");
}

TEST_CASE("tables that would lead the host astray are found out") {
    struct Tables {
        u32 base = 0, owners[2] = {contract::no_origin, 1}, starts[2] = {};
        u8 stale[2] = {};
        contract::Entry entries[2] = {{0x10}, {0x21}};
        contract::Piece pieces[2] = {{0x10, 0x20}, {0x20, 0x30}};
        contract::Run runs[2] = {{0, 2}, {1, 2}};
        contract::Origin functions[2] = {{0, 1, 0x10}, {1, 1, 0x20}};
        contract::Module module{"plugin", &base, 0x30, 2, entries};
        contract::Origins origins[2] = {{}, {2, 2, pieces, functions, runs, owners, stale, starts}};

        bool sound() const {
            return contract::tables_are_sound({.modules = {&module, 1}, .origins = origins});
        }
    };
    const std::function<void(Tables&)> damages[] = {
        [](Tables& tables) { tables.owners[1] = 2; },
        [](Tables& tables) { tables.pieces[1].start = 0x0C; },
        [](Tables& tables) { tables.pieces[1].end = 0x08; },
        [](Tables& tables) { tables.runs[1].end = 3; },
        [](Tables& tables) { tables.functions[1].first = 0x40000000; },
        [](Tables& tables) { tables.module.name = nullptr; },
        [](Tables& tables) { tables.module.base = nullptr; },
        [](Tables& tables) { tables.origins[1].starts = nullptr; },
    };
    CHECK(Tables{}.sound());
    for (const auto& damage : damages) {
        CAPTURE(&damage - damages);
        Tables tables;
        damage(tables);
        CHECK_FALSE(tables.sound());
    }
}

TEST_CASE("only a setting of exactly 0 switches the natives off") {
    auto code = contract::open_library(sample_library(8, newest));
    for (const auto& [setting, expected] : {std::pair{"00", 1}, {"false", 1}, {"0", 0}}) {
        const ScopedVariable variable("MORVEK_NATIVES", setting);
        contract::apply_natives_setting(*code);
        CHECK(*code->natives == expected);
    }
}

TEST_CASE_FIXTURE(FreshUser, "a library is replaced while it is loaded") {
    CHECK(!contract::find_library_file(title));
    CHECK(*install_library(sample_library(8, 3), title) == target);
    CHECK(contract::find_library_file(title) == target);
    {
        const auto old = contract::open_library(target);
        for (int again = 0; again < 2; ++again) REQUIRE(install_library(sample_library(8, newest), title));
        CHECK(old->origins->count == 7);
    }
    CHECK(contract::open_library(target)->generation == newest);

    REQUIRE(install_library(sample_library(8, newest), title));
    CHECK(*base::list_folder(target.parent_path()) == std::vector{target});
}

TEST_CASE_FIXTURE(FreshUser, "a new library is opened, also while others check the old one") {
    REQUIRE(install_library(sample_library(8, 3), title));
    const auto checker = base::start_thread("checker", [&](const std::stop_token& stop) {
        while (!stop.stop_requested()) contract::needs_recompile(target);
    });
    for (u32 round = 0; round < 200; ++round) {
        const u32 generation = round % 2 == 0 ? newest : 3;
        REQUIRE(install_library(sample_library(8, generation), title));
        CHECK(contract::open_library(target)->generation == generation);
    }
}

TEST_CASE_FIXTURE(FreshUser, "an install that fails leaves the old library") {
    REQUIRE(install_library(sample_library(8, 3), title));
    CHECK(install_library(temp / "missing", title)
              .error()
              .message.starts_with("could not install " + base::path_to_text(target) + ", "));

    // Folders with something in them can neither be removed nor replaced.
    for (int number = 0; number <= 16; ++number)
        REQUIRE(base::create_folders(beside_target(fmt::format(".old{}/held", number).c_str())));
    CHECK(!install_library(sample_library(8, newest), title));
    CHECK(contract::open_library(target)->generation == 3);
    CHECK(!base::path_exists(beside_target(".new")));
}

TEST_CASE_FIXTURE(FreshUser, "a library beside the program wins until a recompile replaces an outdated one") {
    const auto shipped = *base::program_dir() / contract::library_file_name(title);
    REQUIRE(base::write_file(shipped, *base::read_file(sample_library(8, 3))));
    CHECK(contract::find_library_file(title) == shipped);
    REQUIRE(install_library(sample_library(8, newest), title));
    CHECK(contract::find_library_file(title) == target);
    REQUIRE(base::write_file(shipped, *base::read_file(sample_library(8, newest))));
    CHECK(contract::find_library_file(title) == shipped);
    std::filesystem::remove(shipped);
}
