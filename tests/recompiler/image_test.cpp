#include <random>

#include <doctest/doctest.h>

#include "base/bytes.h"
#include "base/files.h"
#include "recompiler/discover/discover.h"
#include "recompiler/image/modules.h"
#include "support/packaged.h"
#include "support/sandbox.h"

using namespace recompiler;

namespace {

using Bytes = std::vector<u8>;

size_t find_text(const Bytes& bytes, std::string_view text) {
    return base::text_of(bytes).find(text);
}

base::Result<GuestImage> load(const Bytes& image, const Replacements& replacements = {}) {
    const TempFolder temp;
    REQUIRE(base::write_file(temp / "image", image));
    const auto title = read_title_image(temp / "image");
    TRY(title);
    return load_modules(*title, replacements);
}

Bytes variety(std::string_view extension) {
    return *base::read_file(title_file(fmt::format("variety.{}", extension)));
}

std::vector<u32> seeds_of(const GuestModule& module, StartKind kind) {
    std::vector<u32> values;
    for (const Seed& seed : module.seeds)
        if (seed.kind == kind) values.push_back(seed.value);
    return values;
}

Bytes plugin_file() {
    return read_cro_modules(*read_title_image(title_file("variety.cxi")), {}).at(0).bytes;
}

Replacements with_plugin(const Bytes& plugin) {
    return {.replacement_file = [plugin](const std::string& path) {
        return path == "code/Plugin.CRO" ? std::optional(plugin) : std::nullopt;
    }};
}

} // namespace

TEST_CASE("the executable and its module get their seeds") {
    const GuestImage image = *load(variety("cxi"));
    REQUIRE(image.size() == 2);
    CHECK(image[0].name == "executable");
    CHECK(image[0].module.seeds[0] == Seed{0x00100000, StartKind::EntryPoint});
    const std::vector<u32> exports = seeds_of(image[0].module, StartKind::Export);
    REQUIRE(exports.size() == 2);
    CHECK(exports[0] % 2 == 1);
    const std::vector<u32> pointers = seeds_of(image[0].module, StartKind::Pointer);
    CHECK(pointers.size() >= 2);
    Bytes with_bss_in_data = variety("cxi");
    ++with_bss_in_data[0x200 + 0x3A];
    CHECK(seeds_of(load(with_bss_in_data)->at(0).module, StartKind::Pointer) == pointers);

    // The module points at its hidden function from its data and from its code.
    const GuestModule& plugin = image[1].module;
    CHECK(image[1].name == "plugin");
    const std::vector<u32> targets = seeds_of(plugin, StartKind::RelocationTarget);
    REQUIRE(targets.size() == 2);
    std::vector<u32> words;
    for (const u32 address : *plugin.relocated_words) words.push_back(plugin.word(address));
    std::sort(words.begin(), words.end());
    CHECK(words == std::vector<u32>{0, targets[0]});
    REQUIRE(plugin.linked_branches.size() == 1);
    CHECK(plugin.word(plugin.linked_branches[0]) == 0xEBFFFFFE);
}

TEST_CASE("a call within a module gets its target, and one that leaves it none") {
    Bytes plugin = plugin_file();
    const u32 inner = base::load<u32>(&plugin[0x128]), outer = base::load<u32>(&plugin[0xF8]);
    constexpr u32 first_word = 0, second_word = 4 << 4, call = 28, thumb_call = 10, distance = 0x80;
    base::store(&plugin[0x12C], 1u);
    base::store(&plugin[inner], std::array<u32, 3>{first_word, call, distance});
    base::store(&plugin[outer], std::array<u32, 3>{second_word, thumb_call, 0});

    const GuestModule module = load(variety("cxi"), with_plugin(plugin))->at(1).module;
    CHECK(module.word(module.code_base) == 0xEB000020);
    CHECK(module.linked_branches == std::vector{module.code_base + 4});
}

TEST_CASE("an image that cannot be recompiled is refused with its reason") {
    const Bytes cxi = variety("cxi");
    const Bytes cia = variety("cia");
    const size_t exefs = find_text(cxi, ".code");
    const size_t footer = exefs + 0x200 + base::load<u32>(&cxi[exefs + 12]) - 8;
    const size_t tmd =
        0x2040 + align_up(base::load<u32>(&cia[8]), 64) + align_up(base::load<u32>(&cia[12]), 64);

    struct Case {
        Bytes image;
        std::vector<std::pair<size_t, u8>> changes;
        std::string message;
    };
    const Case cases[] = {
        {Bytes(511), {}, "failed to fill whole buffer"},
        {Bytes(512), {}, "not a 3DS cartridge image, .cia or executable"},
        {variety("cci"), {{0x120, 1}}, "the executable partition has no NCCH header"},
        {packaged_bytes("encrypted/whole.cxi"), {}, "the dump is encrypted, it has to be decrypted first"},
        {packaged_bytes("encrypted/code.cxi"), {}, "the dump is encrypted, it has to be decrypted first"},
        {cxi, {{exefs, 'x'}}, "the ExeFS has no .code"},
        {cxi,
         {{exefs, 'x'}, {0x18F, 0}},
         "the dump is encrypted, it has to be decrypted first (the ExeFS has no .code)"},
        {cxi, {{exefs + 15, 0xFF}}, "failed to fill whole buffer"},
        {cxi, {{footer + 7, 0xFF}}, "the compressed code's footer points outside it"},
        {cia, {{0x13, 0xFF}}, "failed to fill whole buffer"},
        {cia, {{0x20, 0}}, "the .cia has no executable"},
        {cia, {{tmd + 3, 6}}, "the .cia's TMD has an unknown signature"},
        {cia, {{tmd + 320 + 0x4F, 0x0E}}, "this .cia is an update, not a game"},
        {cia, {{tmd + 320 + 0x4F, 0x8C}}, "this .cia is downloadable content, not a game"},
        {cia, {{tmd + 320 + 0x9C4 + 7, 1}}, "the .cia is encrypted, it has to be decrypted first"},
    };
    for (Case each : cases) {
        for (const auto& [offset, value] : each.changes) each.image[offset] = value;
        CHECK(load(each.image).error().message == each.message);
    }

    Bytes without_romfs = cxi;
    without_romfs[find_text(cxi, "IVFC")] = 0;
    CHECK(load(without_romfs)->size() == 1);
    CHECK(load(packaged_bytes("encrypted/in_name.cxi")));
}

TEST_CASE("replaced code is laid out by a replaced extended header only when that is whole") {
    const Bytes image = variety("cxi");
    Bytes code(0x3000);
    Bytes exheader(exheader_size);
    base::store(&exheader[0x10], std::array<u32, 7>{0x00200000, 1, 8, 0, 0x00201000, 1, 12});
    base::store(&code[0x1000], std::array<u32, 3>{0x00200008, 0x00200001, 0x001FFFFF});

    const GuestModule module = load(image, {.code = code, .exheader = exheader})->front().module;
    CHECK(module.code.size() == 8);
    CHECK(seeds_of(module, StartKind::Pointer) == std::vector<u32>{0x00200001});

    CHECK(
        load(image, {.code = code, .exheader = std::span(exheader).first(1023)})->front().module.code_base ==
        0x00100000);
    CHECK(load(image, {.exheader = exheader})->front().module.code_base == 0x00100000);
}

TEST_CASE("a replaced module file counts even when it is no module") {
    CHECK(load(variety("cxi"), with_plugin({1, 2, 3}))->size() == 1);
}

TEST_CASE("anonymous imports seed the module that they name, and cannot multiply") {
    Bytes plugin = plugin_file();
    const u32 name = base::load<u32>(&plugin[0xC0]);
    const auto add_imports = [&](u32 modules, u32 count) {
        const u32 head = u32(plugin.size());
        for (u32 i = 0; i < count; ++i) base::append(plugin, std::array<u32, 2>{8 << 4, 0});
        base::store(&plugin[0xF0], std::array{u32(plugin.size()), modules});
        for (u32 i = 0; i < modules; ++i) base::append(plugin, std::array<u32, 5>{name, 0, 0, head, count});
    };

    add_imports(1, 1);
    const GuestModule module = load(variety("cxi"), with_plugin(plugin))->at(1).module;
    CHECK(seeds_of(module, StartKind::Import) == std::vector{module.code_base + 8});

    add_imports(100'000, 100'000);
    CHECK(!parse_cro(plugin));
}

TEST_CASE("damaged images and modules are read or refused, within bounds") {
    std::mt19937 random;
    const auto damaged = [&](Bytes bytes) {
        // Most of an image is padding, so the damage goes to words that hold something.
        for (int hits = 0; hits < 12;) {
            u8* word = &bytes[random() % (bytes.size() / 4) * 4];
            if (base::load<u32>(word) == 0) continue;
            base::store(word, u32(random() >> random() % 32) * (random() % 3 != 0));
            ++hits;
        }
        return bytes;
    };
    const Bytes cia = variety("cia");
    const Bytes plugin = plugin_file();
    int loaded = 0;
    for (int round = 0; round < 300; ++round) {
        const auto image = round % 2 ? load(damaged(cia)) : load(cia, with_plugin(damaged(plugin)));
        if (!image) continue;
        ++loaded;
        for (const NamedModule& each : *image) discover_functions(each.module);
    }
    CHECK(loaded > 150);
    CHECK(loaded < 300);
}
