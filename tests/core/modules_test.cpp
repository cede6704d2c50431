// "ldr:ro" and the linker behind it, with the modules of titles/modules, whole and damaged. That title shows
// the linking itself.
#include <doctest/doctest.h>

#include <random>

#include "base/bytes.h"
#include "base/files.h"
#include "fs/cro_format.h"
#include "support/bare_console.h"
#include "support/link_module.h"
#include "support/log_capture.h"
#include "support/sandbox.h"

using namespace memory;
using namespace fs;
using namespace core;

namespace {

using Words = std::vector<u32>;

// The whole reply to a refused LoadCRO: its header announces the result code alone, while success
// answers 0x00040080 with the result and a size.
const Words refused = {0x00040040, 0xD9012402};

/// A module's file, to be changed before it is loaded.
struct ModuleFile {
    explicit ModuleFile(std::string_view name)
        : bytes(*base::read_file(title_file(fmt::format("modules.{}.cro", name)))) {}

    u32 word(u32 offset) const { return base::load<u32>(&bytes.at(offset)); }
    void set(u32 offset, u32 value) { base::store(&bytes.at(offset), value); }
    // Where an entry lies in the file. The header word at offset_at is a file offset here, but an
    // address once the module is loaded, so this does not serve for reading a loaded module.
    u32 entry(cro::Table table, u32 index = 0) const {
        return word(table.offset_at) + index * table.entry_size;
    }

    std::vector<u8> bytes;
};

struct Options {
    /// 0 stands for the file's own size.
    u32 size = 0;
    u32 data_size = 0x100;
    u32 bss_size = 0x100;
    bool auto_link = true;
    u32 trim_level = 0;
};

// A console whose executable is already registered with "ldr:ro", ready for modules at the
// addresses below. Copies of modules come out of the system region and the buffers out of the
// application region, which lets pages_taken() count the copies alone.
struct Loader : BareConsole {
    static constexpr u32 buffers = 0x08000000, buffers_size = 0x100000;
    static constexpr u32 data = scratch + 0xE000, bss = scratch + 0xF000;
    static constexpr u32 executable = 0x600000, first = 0x700000, second = 0x720000, third = 0x740000;

    Loader() {
        const u32 pages = *take_pages(memory, FcramRegion::application, buffers_size, PageSearch::upwards);
        memory.map_physical(buffers, pages, buffers_size, permission::read_write, MemoryState::Private);
        REQUIRE(request("ldr:ro", {0x000100C2, put(ModuleFile("static")), page_size, executable}) ==
                Words{0x00010040, 0});
    }

    // Gives each file a slot of 0x10000 bytes, moving on before it writes. The constructor fills
    // the first slot at 0x08010000 and the last one ends at 0x08100000, so 15 files fit; a case
    // that loads more has to set buffer back.
    u32 put(const ModuleFile& file) {
        buffer += 0x10000;
        write_bytes(buffer, file.bytes);
        return buffer;
    }

    // Returns the reply as it is: header, result, then the size left after trimming, which is 0 at
    // trim level 0. Checking for success is up to the caller. Modules loaded this way share one
    // data and one bss buffer.
    Words load(const ModuleFile& file, u32 address, Options options = {}) {
        const u32 size = options.size != 0 ? options.size : static_cast<u32>(file.bytes.size());
        return request("ldr:ro", {0x000402C2, put(file), address, size, data, 0, options.data_size, bss,
                                  options.bss_size, options.auto_link, options.trim_level});
    }

    void unload(u32 address) { REQUIRE(request("ldr:ro", {0x000500C2, address}) == Words{0x00050040, 0}); }

    u32 word(u32 address) { return bus_read32(memory, address); }
    u32 pages_taken() const { return used_bytes(memory, FcramRegion::system) / page_size; }

    // The flag is kept in the import's batch, not in its entry, so this follows the entry's
    // pointer first. It needs the address of an entry in a loaded module.
    bool is_resolved(u32 import_entry) {
        return bus_read8(memory, word(import_entry + cro::import_batch_at) + cro::batch_resolved_at) != 0;
    }

    /// How many of a module's imports lead to something real.
    u32 resolved_imports(u32 module) {
        u32 count = 0;
        for (const cro::Table table : {cro::named_imports, cro::indexed_imports, cro::tag_imports})
            for (u32 index = 0; index < word(module + table.count_at()); ++index)
                count += is_resolved(word(module + table.offset_at) + index * table.entry_size);
        return count;
    }

    /// Follows the chain forwards, and checks that the links backwards agree.
    Words chain(u32 head_at) {
        // The executable holds two heads: the one at next_at for modules with auto link, the one
        // at previous_at for those without. The limit of nine ends the walk even if the chain runs
        // in a circle.
        Words modules;
        for (u32 at = word(executable + head_at); at != 0 && modules.size() < 9; at = word(at + cro::next_at))
            modules.push_back(at);
        // The first module's backward link leads to the last one, while the last one's forward
        // link is 0. With first, second and third loaded, first leads back to third; a lone module
        // leads back to itself.
        for (size_t index = 0; index < modules.size(); ++index)
            CHECK(word(modules[(index + 1) % modules.size()] + cro::previous_at) == modules[index]);
        return modules;
    }

    /// The address of the buffer that was used last.
    u32 buffer = buffers;
    ModuleFile shapes{"shapes"}, tally{"tally"};
};

} // namespace

TEST_CASE_FIXTURE(Loader, "a module runs from a copy, which trimming shrinks and unloading frees") {
    // 0x3200 bytes take four whole pages, hence the 0x4000 below.
    CHECK(load(shapes, first, {.size = 0x3200}) == Words{0x00040080, 0, 0});
    CHECK(memory.query(first) == MemoryInfo{first, 0x4000, 7, MemoryState::Code});
    CHECK(read_bytes(buffer, 0x3200) == read_bytes(first, 0x3200));
    unload(first);
    CHECK(pages_taken() == 0);
    CHECK_FALSE(memory.is_mapped(first));
    // The buffer matched the linked copy while the module was loaded; unloading leaves these first
    // 0x138 bytes as the file has them.
    CHECK(read_bytes(buffer, 0x138) == std::vector(shapes.bytes.begin(), shapes.bytes.begin() + 0x138));

    // Import names of 0x1800 bytes make the levels differ in pages: level 1 keeps them and needs
    // 0x2000 bytes, while levels 2 and 3 give them up and need 0x1000.
    shapes.set(cro::import_names.count_at(), 0x1800);
    for (const auto& [level, size, first_empty] : {std::tuple{1u, 0x2000u, cro::static_symbols},
                                                   {2, 0x1000, cro::import_modules},
                                                   {3, 0x1000, cro::named_exports}}) {
        CHECK(load(shapes, first, {.size = 0x3200, .trim_level = level}) == Words{0x00040080, 0, size});
        CHECK(memory.query(first).size == size);
        CHECK(pages_taken() == size / page_size);
        CHECK(word(first + cro::trimmed_size_at) == size);
        for (const cro::Table table : cro::tables) {
            // A table given up is empty and starts at the end of what is left. Each level gives up
            // its first table and those that come later in the header.
            const bool given_up = read_words(first + table.offset_at, 2) == Words{first + size, 0};
            CHECK(given_up == (table.offset_at >= first_empty.offset_at));
        }
        unload(first);
    }
}

TEST_CASE_FIXTURE(Loader, "a module without a place of its own runs from its buffer") {
    CHECK(load(shapes, 0)[1] == 0);
    CHECK(system.modules.loaded.back().base == buffer);

    // With no system page left, no copy can be made, and the loader falls back to mirroring the
    // buffer at the wanted address.
    take_pages(memory, FcramRegion::system, region_bytes(memory, FcramRegion::system), PageSearch::upwards);
    const LogCapture log;
    CHECK(load(tally, first)[1] == 0);
    CHECK(memory.query(first).state == MemoryState::Mirror);
    // A size of nearly 4 GB cannot be mirrored either, so the last resort is the buffer itself.
    // The load still succeeds.
    CHECK(load(tally, second, {.size = 0xFFFFFFFF})[1] == 0);
    CHECK(system.modules.loaded.back().base == buffer);
    CHECK(log.count("-byte module, running it from its buffer") == 2);
    CHECK(log.count("could not mirror") == 1);
    CHECK(system.ldr_ro.copies.empty());
}

TEST_CASE_FIXTURE(Loader, "a module that does not fit is refused, and trying again leaks nothing") {
    const LogCapture log;
    CHECK(load(shapes, first, {.data_size = 3}) == refused);
    CHECK(log.has("CRO at 0x00700000: data segment is 0x8 bytes but only 0x3 were provided"));
    CHECK(load(shapes, first, {.bss_size = 0}) == refused);
    CHECK(log.has("BSS is 0x4 bytes"));
    // One byte past the end of the module is enough. The log shows 0x00701001, the offset already
    // added to the load address 0x00700000.
    shapes.set(shapes.entry(cro::segments, 1), 0x1001);
    CHECK(load(shapes, first) == refused);
    CHECK(log.has("segment 1 (RoData) starts at 0x00701001, past the end of the 0x1000-byte module"));
    CHECK(log.count("ldr:ro LoadCRO failed: BadSegment") == 3);
    CHECK(system.modules.loaded.size() == 1);

    // Loading to an address in use replaces the module there: one page and one link in the chain
    // remain, not two. The page count also shows that the refused loads gave back theirs.
    CHECK(load(tally, first)[1] == 0);
    CHECK(load(tally, first)[1] == 0);
    CHECK(pages_taken() == 1);
    CHECK(chain(cro::next_at) == Words{first});
    // No module was ever put at the very start of the buffers, since put() moves on before it
    // writes.
    CHECK(request("ldr:ro", {0x000100C2, buffers, page_size, 0}) == Words{0x00010040, 0xD9012402});
}

TEST_CASE_FIXTURE(Loader, "modules are chained by their kind, and leave from any place") {
    // The condition permutes before the body runs, so the rounds go from {first, third, second} to
    // {third, second, first}.
    for (Words order = {first, second, third}; std::ranges::next_permutation(order).found;) {
        Words left = {first, second, third};
        // Without auto link, this one goes into the other chain, where it has to stay untouched
        // while the three come and go.
        load(tally, 0x760000, {.auto_link = false});
        for (const u32 address : left) load(shapes, address);
        for (const u32 address : order) {
            CHECK(chain(cro::next_at) == left);
            unload(address);
            std::erase(left, address);
        }
        CHECK(chain(cro::next_at).empty());
        CHECK(chain(cro::previous_at) == Words{0x760000});
        // Each round fills four slots, so five rounds would run past the buffers. The next file
        // goes to 0x08020000, which spares the executable's slot.
        buffer = buffers + 0x10000;
    }
}

TEST_CASE_FIXTURE(Loader, "without auto link, a module is not found by name later and not told of a loss") {
    load(shapes, first, {.auto_link = false});
    CHECK(resolved_imports(executable) == 2);
    load(tally, second, {.auto_link = false});
    CHECK(resolved_imports(first) == 2);
    CHECK(resolved_imports(second) == 3);
    // Each module wants a name from the other. The first came before there was a tally, and the
    // tally does not find shape_area although the module that has it is loaded.
    CHECK(system.modules.unresolved_names == std::vector<std::string>{"tally_note", "shape_area"});

    // The imports keep their resolved mark although the module they lead to is gone.
    unload(first);
    CHECK(resolved_imports(second) == 3);
    CHECK(resolved_imports(executable) == 2);
}

TEST_CASE_FIXTURE(Loader, "modules register destructors with the library, which has another name for it") {
    // Puts the new name behind the file's own 0x1000 bytes and points the table's first entry at
    // it, so a longer name overwrites nothing. The zeros from resize() end the string.
    const auto rename = [](ModuleFile& file, cro::Table table, std::string_view name) {
        constexpr u32 behind_all = 0x1000;
        file.bytes.resize(behind_all + 0x100);
        std::ranges::copy(name, file.bytes.begin() + behind_all);
        file.set(file.entry(table), behind_all);
    };
    rename(tally, cro::named_imports, "__aeabi_atexit");
    rename(shapes, cro::named_exports, "nnroAeabiAtexit_");
    const u32 import = second + tally.entry(cro::named_imports);
    unload(executable); // which has the function too
    load(tally, second);
    CHECK_FALSE(is_resolved(import));
    load(shapes, first);
    CHECK(is_resolved(import));
    unload(first);
    CHECK_FALSE(is_resolved(import));
    // Now the other way round: the export is there before the module that imports it.
    load(shapes, first);
    load(tally, second);
    CHECK(is_resolved(import));
}

TEST_CASE_FIXTURE(Loader, "the executable gets the addresses that a module has for it") {
    ModuleFile doors("doors");
    const ModuleFile program("static");
    // Turns a tag, which packs a segment's number and an offset into it, into an address. The
    // executable's segment table holds addresses already, so no base is added, unlike for the
    // module's code below.
    const auto place = [&](u32 tag) {
        return program.word(program.entry(cro::segments, cro::tag_segment(tag))) + cro::tag_offset(tag);
    };
    const u32 word_of_constructor = place(doors.word(doors.entry(cro::static_patches)));
    const u32 code = doors.word(doors.entry(cro::segments));
    const u32 constructor = cro::tag_offset(doors.word(doors.entry(cro::static_symbols)));
    load(doors, first);
    CHECK(word(word_of_constructor) == first + code + constructor);

    // A batch's offset may also count from the table that it is in.
    doors.set(doors.entry(cro::static_symbols) + cro::static_batch_at, 0);
    // The first copy stays loaded and its address is still in the word, so the check passes only
    // if this load writes its own.
    load(doors, second);
    CHECK(word(word_of_constructor) == second + code + constructor);
}

TEST_CASE_FIXTURE(Loader, "the loader can be started again with what the first start left") {
    const std::vector<u8> started = read_bytes(executable, page_size);
    // The first round hands over the buffer as the constructor's start left it, the second one the
    // file's bytes again. Both must give the same page and no second entry for the executable.
    for (const bool is_fresh : {false, true}) {
        if (is_fresh) write_bytes(buffer, ModuleFile("static").bytes);
        CHECK(request("ldr:ro", {0x000100C2, buffer, page_size, executable}) == Words{0x00010040, 0});
        CHECK(read_bytes(executable, page_size) == started);
        CHECK(system.modules.loaded.size() == 1);
    }
}

TEST_CASE_FIXTURE(Loader, "each type of relocation, in the data segment") {
    constexpr u32 code_segment = 0, data_segment = 2, addend = 0x24;
    const u32 record = shapes.entry(cro::internal_relocations);
    const u32 symbol = first + shapes.word(shapes.entry(cro::segments, code_segment)) + addend;
    const u32 in_image = first + shapes.word(shapes.entry(cro::segments, data_segment));
    shapes.set(cro::internal_relocations.count_at(), 1);
    // A tag of just the segment's number has offset 0, so the record writes to the segment's first
    // word.
    shapes.set(record, data_segment);
    shapes.set(record + cro::addend_at, addend);

    const LogCapture log(base::LogLevel::warn);
    // Types 2 and 38 write the symbol's address, 3 and 41 its distance from the data buffer. Types
    // 0 and 4 leave the word at 0.
    for (const auto& [type, value] :
         {std::pair{2u, symbol}, {38, symbol}, {3, symbol - data}, {41, symbol - data}, {0, 0}, {4, 0}}) {
        shapes.set(record + cro::relocation_type_at, type | code_segment << 8);
        load(shapes, first);
        CHECK(word(in_image) == value);
    }
    // The distances count from the data buffer, but the writes went to the segment inside the
    // image.
    CHECK(word(data) == 0);
    CHECK(log.messages() == std::vector<std::string>{"CRO relocation type Unknown(4) is not implemented"});
}

TEST_CASE_FIXTURE(Loader, "a branch is written as the GNU linker does, and not at all when it is too far") {
    constexpr u32 code_segment = 0, call = 28, jump = 29, thumb_call = 10, short_distance = 42;
    const u32 record = shapes.entry(cro::internal_relocations);
    const u32 code = shapes.word(shapes.entry(cro::segments, code_segment));
    shapes.set(cro::internal_relocations.count_at(), 1);
    // The branch is the first word of the code and its symbol counts from the same segment, so the
    // addend is the distance itself.
    shapes.set(record, code_segment);

    // The word before, the distance and the word after. A call over 0x01FFFFFC stores a quarter of
    // it, 0x7FFFFF, below 0xEB. An odd distance leads to Thumb code and turns the call into 0xFB;
    // an even one turns a Thumb call from 0xF802 into 0xE802. A jump keeps its condition, and type
    // 42 keeps the top bit. The last five are out of reach or impossible and leave the word alone.
    const struct {
        u32 type, before, distance, after;
    } cases[] = {
        {call, 0, 0x01FFFFFC, 0xEB7FFFFF},
        {call, 0, 0xFE000000, 0xEB800000},
        {call, 0, 0x01FFFFFF, 0xFB7FFFFF},
        {jump, 0x1BFFFFFE, 4, 0x1B000001},
        {jump, 0xEAFFFFFE, 0xFE000000, 0xEA800000},
        {thumb_call, 0, 5, 0xF802F000},
        {thumb_call, 0, 4, 0xE802F000},
        {thumb_call, 0, 0xFFC00001, 0xF800F400},
        {thumb_call, 0, 0x003FFFFC, 0xEFFEF3FF},
        {short_distance, 0x80000000, 0x3FFFFFFE, 0xBFFFFFFE},
        {short_distance, 0, 0xC0000000, 0x40000000},

        {call, 0xEBFFFFFE, 0x02000000, 0xEBFFFFFE},
        {jump, 0xEAFFFFFE, 0xFDFFFFFC, 0xEAFFFFFE},
        {jump, 0xEAFFFFFE, 5, 0xEAFFFFFE}, // no jump leads to Thumb code
        {thumb_call, 0xFFFEF7FF, 0x00400000, 0xFFFEF7FF},
        {short_distance, 0x80000000, 0x40000000, 0x80000000},
    };
    for (const auto& each : cases) {
        CAPTURE(each.type);
        CAPTURE(each.distance);
        shapes.set(code, each.before);
        shapes.set(record + cro::relocation_type_at, each.type | code_segment << 8);
        shapes.set(record + cro::addend_at, each.distance);
        // Sixteen cases and the constructor's file would need 17 slots, so each case uses the same
        // one again.
        buffer = buffers;
        const LogCapture log(base::LogLevel::warn);
        load(shapes, first);
        CHECK(word(first + code) == each.after);
        // The comparison counts as 1 or 0: one warning if the word was left alone, none if it was
        // written.
        CHECK(log.count("cannot lead to") == (each.before == each.after));
    }
}

TEST_CASE_FIXTURE(Loader, "a batch without an end stops after 4097 records") {
    constexpr u32 batch = 0x1000, record_size = cro::import_patches.entry_size, bss_segment = 3;
    // Room for 5000 records behind the module's own 0x1000 bytes, and just the size of one slot.
    tally.bytes.resize(0x10000);
    for (u32 index = 0; index < 5000; ++index) {
        // Each record writes the symbol plus its own index to the same word of the bss, so that
        // word tells which record was the last to be applied. None has an end marker.
        tally.set(batch + index * record_size, bss_segment);
        tally.set(batch + index * record_size + cro::relocation_type_at, 2);
        tally.set(batch + index * record_size + cro::addend_at, index);
    }
    tally.set(tally.entry(cro::indexed_imports) + cro::import_batch_at, batch);
    load(shapes, first);
    const LogCapture log;
    load(tally, second);
    // Indices 0 to 4096 are 4097 records.
    CHECK(word(bss) == system.modules.find(first)->indexed_exports.at(0) + 4096);
    CHECK(log.count("CRO relocation batch at 0x00721000 has no end marker") == 1);
    CHECK(resolved_imports(second) == 4);
}

TEST_CASE_FIXTURE(Loader, "tables are walked in proportion to the module, whatever they claim") {
    // The segment table keeps its count, so the load does not fail over its segments.
    for (const cro::Table table : cro::tables)
        if (table.offset_at > cro::segments.offset_at) tally.set(table.count_at(), 0xFFFFFFFF);
    const LogCapture log;
    CHECK(load(tally, first)[1] == 0);
    CHECK(log.count("its tables do not fit its 0x1000 bytes") == 1);
    load(shapes, second);
    unload(second);
    unload(first);
    // Walking four billion claimed entries would read far beyond the module; the count of unmapped
    // accesses shows that loading and unloading both stop early.
    CHECK(memory.unmapped_accesses.total < 100'000);
}

TEST_CASE_FIXTURE(Loader, "an image that mirrors stretch over gigabytes has tables of a bounded size") {
    constexpr u32 start = 0x40000000, size = 0x40000000;
    shapes.set(cro::indexed_exports.count_at(), 0xFFFFFFFF);
    write_bytes(buffers, shapes.bytes);
    // 1024 mirrors of the same megabyte make a gigabyte in which each address can be read, so
    // unmapped memory does not end the walk over the table.
    for (u32 done = 0; done < size; done += buffers_size) memory.mirror(start + done, buffers, buffers_size);
    CHECK(request("ldr:ro", {0x000402C2, start, 0, size, data, 0, 0x100, bss, 0x100, 1, 0})[1] == 0);
    // The header claims 0xFFFFFFFF exports and the image has room for far more than the 4194304
    // allowed here.
    CHECK(system.modules.loaded.back().indexed_exports.size() <= 4 << 20);
}

TEST_CASE("modules with any words in them come and go") {
    // The fixed seed gives the same 300 modules in each run, so a failure can be repeated.
    std::mt19937 random(1);
    for (int round = 0; round < 300; ++round) {
        ModuleFile file(round % 2 ? "shapes" : "tally");
        // Changes fall on the words in front of the data bytes, where the header lies.
        const u32 used_words = file.word(cro::data_bytes.offset_at) / 4;
        for (int change = 0; change < 12; ++change) {
            const auto value = static_cast<u32>(random());
            const auto place = static_cast<u32>(random() % used_words);
            // Shifting by 0 to 31 bits mixes small values with huge ones; a shift of 31 leaves 0
            // or 1. Small values are more likely to pass as offsets or counts and get further into
            // the linker.
            file.set(4 * place, value >> random() % 32);
        }
        CHECK(link_module(file.bytes));
    }
}
